/** What is chosen in a list. */
export interface Selection {
  /** The one whose details show. */
  selected: string | null;
  /**
   * The functions here build a new set rather than change this one, so earlier selections stay
   * intact.
   */
  selectedIds: ReadonlySet<string>;
  /** Where a range begins. */
  anchorId: string | null;
  /**
   * -1 without an anchor. It can be out of date once the list changes, so `findAnchor` checks it
   * against the id.
   */
  anchorIndex: number;
}

export const NO_SELECTION: Selection = { selected: null, selectedIds: new Set(), anchorId: null, anchorIndex: -1 };

export function selectOne(id: string, index: number): Selection {
  return { selected: id, selectedIds: new Set([id]), anchorId: id, anchorIndex: index };
}

/**
 * The toggled item becomes the anchor even when it was taken out, so the next range starts there.
 */
export function toggleOne(selection: Selection, id: string, index: number): Selection {
  const isAdded = !selection.selectedIds.has(id);
  const selectedIds = new Set(selection.selectedIds);
  if (isAdded) selectedIds.add(id);
  else selectedIds.delete(id);
  // An added item is shown at once; removing one changes what is shown only if it was the shown
  // one.
  const selected = isAdded ? id : keepSelected(selection.selected, selectedIds);
  return { selected, selectedIds, anchorId: id, anchorIndex: index };
}

/** Everything between the anchor and the item at the index. */
export function selectRange(selection: Selection, index: number, orderedIds: readonly string[]): Selection {
  if (orderedIds.length === 0) return selection;
  // Holds the index within the list, so -4 becomes 0 and 9 in a list of five becomes 4.
  const target = Math.min(Math.max(index, 0), orderedIds.length - 1);
  // Without a usable anchor the target serves as one, and the range is that single item.
  const anchorIndex = findAnchor(selection, orderedIds) ?? target;
  // The target may lie on either side of the anchor, and `slice` leaves out its end, hence the 1:
  // anchor 3 and target 1 give `slice(1, 4)`.
  const range = orderedIds.slice(Math.min(anchorIndex, target), Math.max(anchorIndex, target) + 1);
  return {
    selected: orderedIds[target] ?? null,
    selectedIds: new Set(range),
    anchorId: orderedIds[anchorIndex] ?? null,
    anchorIndex,
  };
}

/** The list may have changed since the anchor was set. */
function findAnchor({ anchorId, anchorIndex }: Selection, orderedIds: readonly string[]): number | undefined {
  if (anchorId === null) return undefined;
  // Spares the search when nothing has moved.
  if (orderedIds[anchorIndex] === anchorId) return anchorIndex;
  const index = orderedIds.indexOf(anchorId);
  return index === -1 ? undefined : index;
}

/**
 * The anchor stays as it was, and the shown item too if it is among the ids.
 */
export function selectAll(selection: Selection, ids: readonly string[]): Selection {
  const selectedIds = new Set(ids);
  return { ...selection, selectedIds, selected: keepSelected(selection.selected, selectedIds) };
}

/** Leaves the one whose details show. */
export function clearMultiSelect(selection: Selection): Selection {
  const { selected } = selection;
  return { ...selection, selectedIds: new Set(selected === null ? [] : [selected]) };
}

/** For items that are gone. */
export function removeFromSelection(selection: Selection, ids: readonly string[]): Selection {
  const selectedIds = new Set(selection.selectedIds);
  for (const id of ids) selectedIds.delete(id);
  // An anchor that stays keeps its index even if items before it went; `findAnchor` looks up the
  // new place at the next range.
  const isAnchorGone = selection.anchorId !== null && ids.includes(selection.anchorId);
  return {
    selected: keepSelected(selection.selected, selectedIds),
    selectedIds,
    anchorId: isAnchorGone ? null : selection.anchorId,
    anchorIndex: isAnchorGone ? -1 : selection.anchorIndex,
  };
}

/**
 * Keeps the shown item while it is selected. Otherwise the last one added takes over, so a and b
 * without b show a; an empty set gives null.
 */
function keepSelected(selected: string | null, ids: ReadonlySet<string>): string | null {
  if (selected !== null && ids.has(selected)) return selected;
  return [...ids].at(-1) ?? null;
}
