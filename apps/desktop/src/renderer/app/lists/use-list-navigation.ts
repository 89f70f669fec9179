import { type KeyboardEvent, type MouseEvent, type RefObject, useEffect, useRef } from 'react';
import { getLastFocused } from '../../ui/focus/return-focus.ts';
import { useActionHandler } from '../../ui/hotkeys/HotkeyProvider.tsx';
import type { createSelectionStore } from '../../ui/selection/create-selection-store.ts';

export type SelectionStore = ReturnType<typeof createSelectionStore>;

export interface ListNavigationOptions {
  /** Of the rows, in their order. */
  ids: readonly string[];
  selection: SelectionStore;
  /** The item whose details show. */
  openId: string | null;
  onOpen: (id: string) => void;
  /** Called besides for Enter, with which one goes on to the item itself. */
  onEnter?: ((id: string) => void) | undefined;
  /** The list's element: around all rows. */
  listRef: RefObject<HTMLElement | null>;
}

/** Attributes of a row, and of the button in it that opens the item and takes the focus. */
export interface RowProps {
  row: { 'data-item-id': string; 'data-selected': boolean | undefined };
  button: {
    'data-item-button': true;
    tabIndex: 0 | -1;
    'aria-current': true | undefined;
    'aria-pressed': boolean | undefined;
  };
}

/**
 * Makes a list of rows work like the file lists people know: the arrow keys open one after the other, with Shift they
 * select a range; Control or Command adds single rows.
 */
export function useListNavigation({ ids, selection, openId, onOpen, onEnter, listRef }: ListNavigationOptions) {
  const state = selection.useSelection();
  const { selected, isMultiSelectActive } = state;
  // What opens a session elsewhere, such as a link, chooses it here too.
  const latest = useRef({ ids, state });
  latest.current = { ids, state };
  useEffect(() => {
    const { ids, state } = latest.current;
    if (openId !== null && openId !== state.selected) state.select(openId, ids.indexOf(openId));
  }, [openId]);
  const shown = useRef(ids);
  useEffect(() => {
    const before = shown.current;
    shown.current = ids;
    // The row that had the focus has left the list, as after archiving it: the next one takes its place.
    // Its menu may still be closing, with the focus in it.
    const { activeElement, body } = document;
    const isFree = activeElement === body || activeElement?.closest('[role=menu]');
    const lost = isFree && findItemId(getLastFocused() ?? body);
    const index = lost && !ids.includes(lost) ? before.indexOf(lost) : -1;
    const next = index >= 0 && (ids[index] ?? ids.at(-1));
    if (next) findButton(listRef.current, next)?.focus();
  }, [ids, listRef]);
  useActionHandler('navigator.clearSelection', state.clearMultiSelect, { enabled: () => isMultiSelectActive });

  const open = (id: string) => {
    state.select(id, ids.indexOf(id));
    onOpen(id);
  };

  const moveTo = (index: number, event: KeyboardEvent) => {
    const id = ids[Math.min(Math.max(index, 0), ids.length - 1)];
    if (id === undefined) return;
    event.preventDefault();
    if (event.shiftKey) state.selectRange(index, ids);
    else open(id);
    findButton(listRef.current, id)?.focus();
  };

  const listProps = {
    onMouseDown(event: MouseEvent) {
      const id = findItemId(event.target);
      if (id === null || event.button !== 0) return;
      const isAdding = event.ctrlKey || event.metaKey;
      if (isAdding) state.toggle(id, ids.indexOf(id));
      else if (event.shiftKey) state.selectRange(ids.indexOf(id), ids);
      else return open(id);
      // No text is selected on the way.
      event.preventDefault();
      findButton(listRef.current, id)?.focus();
    },
    onClick(event: MouseEvent) {
      // The mouse has acted when it was pressed: this is Enter, Space or a screen reader.
      const id = event.detail === 0 ? findItemId(event.target) : null;
      if (id === null) return;
      open(id);
      onEnter?.(id);
    },
    onKeyDown(event: KeyboardEvent) {
      const id = isItemButton(event.target) ? findItemId(event.target) : null;
      if (id === null || event.altKey) return;
      const index = ids.indexOf(id);
      if (event.ctrlKey || event.metaKey) {
        if (event.key !== 'a') return;
        event.preventDefault();
        state.selectAll(ids);
      } else if (event.key === 'ArrowDown') moveTo(index + 1, event);
      else if (event.key === 'ArrowUp') moveTo(index - 1, event);
      else if (event.key === 'Home') moveTo(0, event);
      else if (event.key === 'End') moveTo(ids.length - 1, event);
    },
  };

  const tabStop = [selected, openId].find((id) => id !== null && ids.includes(id)) ?? ids[0];
  const getRowProps = (id: string): RowProps => {
    const isSelected = isMultiSelectActive && state.isSelected(id);
    return {
      row: { 'data-item-id': id, 'data-selected': isSelected || id === openId || undefined },
      button: {
        'data-item-button': true,
        tabIndex: id === tabStop ? 0 : -1,
        'aria-current': id === openId || undefined,
        'aria-pressed': isMultiSelectActive ? isSelected : undefined,
      },
    };
  };

  return {
    listProps,
    getRowProps,
    /** More than one, or none. */
    multiSelectedIds: isMultiSelectActive ? state.selectedIds : NONE,
    /** For the focus zone of the list. */
    focusList: () => tabStop !== undefined && findButton(listRef.current, tabStop)?.focus(),
  };
}

const NONE: ReadonlySet<string> = new Set();

/** The row under a pointer or with the focus; null on its other controls. */
export function findItemId(target: EventTarget): string | null {
  if (!(target instanceof Element)) return null;
  const control = target.closest('button, a, input, [role="menu"]');
  if (control && !isItemButton(control)) return null;
  return target.closest('[data-item-id]')?.getAttribute('data-item-id') ?? null;
}

function isItemButton(target: EventTarget): boolean {
  return target instanceof Element && target.hasAttribute('data-item-button');
}

function findButton(list: HTMLElement | null, id: string): HTMLElement | null {
  return list?.querySelector<HTMLElement>(`[data-item-id="${CSS.escape(id)}"] [data-item-button]`) ?? null;
}
