/*
 * Checks that badges land on their mentions even when stored positions are missing or stale, and
 * that paths lose their workspace and session folders.
 */
import { expect, test } from 'vitest';
import { findBadges, shortenBadgePath } from './message-badges.ts';

test('badges stand in the order of the text, each over its own mention', () => {
  // The mentions span 4 to 15 and 20 to 31. A search resumes where the last placed badge ended, so
  // equal mentions get separate places.
  const text = 'see [file:a.ts] and [file:a.ts]';
  const badge = { rawText: '[file:a.ts]', label: 'a.ts', type: 'file', filePath: 'a.ts' };
  const places = (badges: Parameters<typeof findBadges>[1]) =>
    findBadges(text, badges).map(({ start, end }) => [start, end]);
  const both = [
    [4, 15],
    [20, 31],
  ];
  expect(
    places([
      { ...badge, start: 20 },
      { ...badge, start: 4 },
    ]),
  ).toEqual(both);
  // The text was trimmed or changed after the mention.
  expect(places([{ ...badge, start: 6 }, badge, { ...badge, rawText: '[file:gone]' }])).toEqual(both);
});

test('a path is named from its session or workspace on', () => {
  const home = '/home/a/.orvik-agent/workspaces/main/';
  expect([`${home}sessions/s1/data/x.csv`, `${home}notes.md`, 'src/a.ts'].map(shortenBadgePath)).toEqual([
    'data/x.csv',
    'notes.md',
    'src/a.ts',
  ]);
});
