/*
 * Tests the selection functions on plain values, with each result written as one short string to
 * compare.
 */
import { expect, test } from 'vitest';
import { NO_SELECTION, removeFromSelection, type Selection, selectOne, selectRange, toggleOne } from './selection.ts';

const ids = ['a', 'b', 'c', 'd', 'e'];
/**
 * Gives the shown id, the selected ids in insertion order, then the anchor's id and index; without
 * an anchor the end reads `null-1`.
 */
const show = ({ selected, selectedIds, anchorId, anchorIndex }: Selection) =>
  `${selected} [${[...selectedIds].join('')}] ${anchorId}${anchorIndex}`;

// Indexes outside the list are included on purpose: -4 ends at the first item and 9 at the last of
// five.
test.each<[string, Selection, number, string[], string]>([
  ['down', selectOne('b', 1), 3, ids, 'd [bcd] b1'],
  ['up, past the start', selectOne('b', 1), -4, ids, 'a [ab] b1'],
  ['the anchor has moved', selectOne('b', 1), 3, ['b', 'a', 'c', 'd'], 'd [bacd] b0'],
  ['the anchor is gone', selectOne('x', 1), 2, ids, 'c [c] c2'],
  ['without an anchor', NO_SELECTION, 9, ids, 'e [e] e4'],
  ['an empty list', selectOne('b', 1), 3, [], 'b [b] b1'],
])('range: %s', (_name, selection, index, list, expected) => {
  expect(show(selectRange(selection, index, list))).toBe(expected);
});

test('a second range starts at the same anchor', () => {
  // The first range is c to e; the second drops d and e because it starts from c again.
  expect(show(selectRange(selectRange(selectOne('c', 2), 4, ids), 0, ids))).toBe('a [abc] c2');
});

test('taking out the shown item shows another one of the selection', () => {
  const two = toggleOne(selectOne('a', 0), 'b', 1);
  // Toggling leaves the anchor on the item just taken out, whereas removal clears it.
  expect(show(toggleOne(two, 'b', 1))).toBe('a [a] b1');
  expect(show(removeFromSelection(two, ['b']))).toBe('a [a] null-1');
  expect(show(removeFromSelection(two, ['a', 'b']))).toBe('null [] null-1');
});
