/*
 * Wraps the pure functions of `selection.ts` in jotai atoms, so that components share one
 * selection. One atom holds the whole state and two more derive from it. Actions pass through the
 * setter of the first, and every hook reads from these atoms.
 */
import { atom, type PrimitiveAtom, useAtom, useAtomValue } from 'jotai';
import { useMemo } from 'react';
import {
  clearMultiSelect,
  NO_SELECTION,
  removeFromSelection,
  type Selection,
  selectAll,
  selectOne,
  selectRange,
  toggleOne,
} from './selection.ts';

/**
 * The index given to `select` or `toggle` is stored as the anchor from which a later `selectRange`
 * starts.
 */
export interface SelectionActions {
  select(id: string, index: number): void;
  toggle(id: string, index: number): void;
  selectRange(index: number, orderedIds: readonly string[]): void;
  selectAll(ids: readonly string[]): void;
  clearMultiSelect(): void;
  removeFromSelection(ids: readonly string[]): void;
  reset(): void;
}

/** The selection of one navigator list, shared by all who call its hooks. Make it outside of components. */
export function createSelectionStore() {
  // Each call creates separate atoms, so two lists do not mix. Created during a render, they would
  // be new each time and the selection would be lost.
  const selectionAtom = atom<Selection>(NO_SELECTION);
  selectionAtom.debugLabel = 'selectionAtom';
  // Components that read only the count do not render again when the selection moves from one
  // single item to another.
  const countAtom = atom((get) => get(selectionAtom).selectedIds.size);
  const isMultiSelectAtom = atom((get) => get(countAtom) > 1);
  return {
    useSelection: () => useSelectionOf(selectionAtom),
    useSelectionStore: () => useAtom(selectionAtom),
    useIsMultiSelectActive: () => useAtomValue(isMultiSelectAtom),
    useSelectedIds: () => useAtomValue(selectionAtom).selectedIds,
    useSelectionCount: () => useAtomValue(countAtom),
  };
}

function useSelectionOf(selectionAtom: PrimitiveAtom<Selection>) {
  const [selection, setSelection] = useAtom(selectionAtom);
  // The setter is stable, so the actions keep their identity between renders and can serve as
  // effect dependencies. They must therefore not read `selection` from this render: the updater
  // form gets the current value, and two toggles in one event build on each other.
  const actions = useMemo<SelectionActions>(
    () => ({
      select: (id, index) => setSelection(selectOne(id, index)),
      toggle: (id, index) => setSelection((current) => toggleOne(current, id, index)),
      selectRange: (index, orderedIds) => setSelection((current) => selectRange(current, index, orderedIds)),
      selectAll: (ids) => setSelection((current) => selectAll(current, ids)),
      // Passed as the updater itself, so it receives the current selection.
      clearMultiSelect: () => setSelection(clearMultiSelect),
      removeFromSelection: (ids) => setSelection((current) => removeFromSelection(current, ids)),
      reset: () => setSelection(NO_SELECTION),
    }),
    [setSelection],
  );
  return {
    ...selection,
    ...actions,
    isMultiSelectActive: selection.selectedIds.size > 1,
    selectionCount: selection.selectedIds.size,
    // Made anew on each render, because it reads that render's selection.
    isSelected: (id: string) => selection.selectedIds.has(id),
  };
}
