/*
 * Checks the text helpers behind the composer's menus: finding and removing a trigger, ranking
 * entries, statuses and files, and replacing arrows on a blank.
 */
import { expect, test } from 'vitest';
import { findInlineTrigger, removeTrigger } from './inline-trigger.ts';
import { filterSections, filterStatesByQuery, type MenuEntry, rankFiles } from './menu-search.ts';
import { replaceOnSpace } from './typography.ts';

/** The bar is the caret. */
function at(marked: string): { text: string; caret: number } {
  // "fix /pla|n" gives the text "fix /plan" and caret 8. A string without a bar would give caret
  // -1.
  return { text: marked.replace('|', ''), caret: marked.indexOf('|') };
}

// "/usr/bin" finds nothing: a command's filter can't hold a slash, and the second slash has no
// blank before it. "看@" does ask for a mention, since only ASCII word characters and a few signs
// before the @ rule it out.
test.each([
  ['/|', 'command', ''],
  ['a /pla|n', 'command', 'pla'],
  ['a/b|', undefined, undefined],
  ['/usr/bin|', undefined, undefined],
  ['#area/sub|', 'label', 'area/sub'],
  ['改 #需求|', 'label', '需求'],
  ['看@需求/a.md|', 'mention', '需求/a.md'],
  ['me@example|', undefined, undefined],
  ['@a b|', undefined, undefined],
])('%s asks for %s %s', (marked, kind, filter) => {
  const found = findInlineTrigger(at(marked));
  expect([found?.kind, found?.filter]).toEqual([kind, filter]);
});

test('a chosen command leaves the text around it', () => {
  const step = at('fix /pla|n');
  expect(removeTrigger(step, { kind: 'command', index: 4, filter: 'pla' })).toEqual(at('fix |n'));
  // The blanks on both sides go too, so the text is empty and the caret is held at 0.
  expect(removeTrigger(at(' /pla| '), { kind: 'command', index: 1, filter: 'pla' })).toEqual(at('|'));
});

test('letters with others between them find something only where nothing else fits', () => {
  const items = ['Explore', 'Execute'].map((label): MenuEntry => ({ id: label, type: 'mode', label }));
  const find = (query: string) =>
    filterSections([{ id: 'modes', label: '', items }], query).flatMap((section) => section.items.map(({ id }) => id));
  // "exe" starts Execute (score 3) but fits Explore only loosely (1), so Explore drops out. For
  // "ee" both score 1, and loose matches are let in.
  expect([find('exe'), find('ee'), find('x'), find('zz')]).toEqual([
    ['Execute'],
    ['Explore', 'Execute'],
    ['Explore', 'Execute'],
    [],
  ]);
});

test('statuses are looked for by the first step of the query', () => {
  const states = [{ label: 'Needs Review' }, { label: 'Done' }, { label: 'Backlog' }];
  expect(filterStatesByQuery(states, ' done / sub')).toEqual([{ label: 'Done' }]);
  // A lone slash leaves no step to look for, so the list comes back unfiltered and in its own
  // order.
  expect(filterStatesByQuery(states, '/')).toEqual(states);
});

test('files that hold the query come before those that hold its letters, 20 at most', () => {
  const file = (relativePath: string) => {
    const name = relativePath.split('/').at(-1) ?? '';
    return { name, relativePath, path: `/w/${relativePath}`, type: 'file' as const };
  };
  const files = ['rust.md', 'src/run.ts', 'src/Runner.ts', 'x.ts'].map(file);
  // Both names start with "run" and tie, so they keep the order of the input; "rust.md" has no "n"
  // and falls out.
  expect(rankFiles(files, 'run ').map(({ path }) => path)).toEqual(['src/run.ts', 'src/Runner.ts']);
  expect(rankFiles(files, 'rts').map(({ label }) => label)).toEqual(['run.ts', 'Runner.ts']);
  expect(rankFiles(Array(30).fill(file('a')), 'a')).toHaveLength(20);
  expect(rankFiles(files, ' ')).toEqual([]);
});

test.each([
  ['a -> |b', 'a → |b'],
  ['a <-> |', 'a ↔ |'],
  ['`a -> |b`', undefined],
  ['a ->|', undefined],
  ['a - |', undefined],
])('a blank turns "%s" into "%s"', (typed, expected) => {
  // An undefined expectation is passed on as it is: nothing is to be replaced.
  expect(replaceOnSpace(at(typed))).toEqual(expected && at(expected));
});
