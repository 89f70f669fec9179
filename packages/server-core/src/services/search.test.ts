/*
 * Runs SessionSearch with the real ripgrep on session folders written to the temporary directory,
 * and compares ids, counts, line numbers and snippets with what was written. The tests share one
 * search object, which stops its running search when another starts, so they await one before the
 * next except where that stop is the subject.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLogger } from '@orvik/shared/utils/debug';
import { afterAll, expect, test } from 'vitest';
import { SessionSearch } from './search.ts';

const search = new SessionSearch(createLogger('test'));
afterAll(() => search.dispose());

type Line = { type: string; content: string; [field: string]: unknown };

function writeSessions(sessions: Record<string, Line[]>): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-search-'));
  for (const [id, lines] of Object.entries(sessions)) {
    mkdirSync(join(folder, id));
    const header = { id, name: 'needle', type: 'user', content: 'needle' };
    const text = [header, ...lines].map((line) => JSON.stringify(line)).join('\n');
    writeFileSync(join(folder, id, 'session.jsonl'), `${text}\n`);
  }
  return folder;
}

test('finds what users and agents wrote, most matches first', async () => {
  const folder = writeSessions({
    few: [{ content: 'A Needle', type: 'user' }],
    many: Array.from({ length: 5 }, (_, index) => ({ type: 'assistant', content: `${index} needle` })),
    none: [
      { content: 'needle', type: 'tool' },
      { content: 'hay', type: 'user', toolIntent: 'needle' },
      { content: 'needle', type: 'assistant', isIntermediate: true },
      { content: 'needle base64', type: 'user' },
    ],
  });
  // Ripgrep would obey this file and find nothing without --no-ignore.
  writeFileSync(join(folder, '.ignore'), '*');
  const [first, second, ...rest] = await search.search('needle', folder);
  expect(first).toMatchObject({ sessionId: 'many', matchCount: 5, matches: [{ lineNumber: 2 }, {}, {}] });
  expect(second).toEqual({
    sessionId: 'few',
    matchCount: 1,
    matches: [{ sessionId: 'few', lineNumber: 2, snippet: 'A Needle', matchText: 'Needle' }],
  });
  expect(rest).toEqual([]);
});

test.each([
  ['a.b', 'axb', 'a.b'],
  ['say "hi"', 'say hi', 'they say "hi" to all'],
  ['C:\\new', 'C:new', 'in C:\\new'],
  ['型号', '型', '新型号'],
])('takes the query %s literally', async (query, other, text) => {
  const folder = writeSessions({ no: [{ content: other, type: 'user' }], yes: [{ content: text, type: 'user' }] });
  const found = await search.search(query, folder);
  expect(found).toMatchObject([{ sessionId: 'yes', matches: [{ snippet: text, matchText: query }] }]);
});

test('a snippet shows where the match stands', async () => {
  const content = `${'a'.repeat(200)}\nneedle\n${'b'.repeat(200)}`;
  const [result] = await search.search('needle', writeSessions({ one: [{ content, type: 'user' }] }));
  // The match is at 201, so the cut runs from 126 to 276: 74 a, a space for the line break, 6 for
  // needle, a space and 68 b make 150.
  expect(result?.matches[0]?.snippet).toBe(`...${'a'.repeat(74)} needle ${'b'.repeat(68)}...`);
  const faces = `${'😀'.repeat(99)}needle${'😀'.repeat(99)}`;
  const [cut] = await search.search('needle', writeSessions({ one: [{ content: faces, type: 'user' }] }));
  // A face takes two units. The match is at 198 and the cut runs from 123 to 273, through a face
  // at both ends; those halves are dropped, which leaves 37 and 34 whole ones.
  expect(cut?.matches[0]?.snippet).toBe(`...${'😀'.repeat(37)}needle${'😀'.repeat(34)}...`);
});

test('all sessions are found, fifty come with their matches', async () => {
  const sessions = Array.from({ length: 60 }, (_, index) => [`s${index}`, [{ content: 'needle', type: 'user' }]]);
  const found = await search.search('needle', writeSessions(Object.fromEntries(sessions)));
  expect(found).toHaveLength(60);
  expect(found.filter(({ matches }) => matches.length > 0)).toHaveLength(50);
});

test('a newer search ends the running one, and what cannot match starts none', async () => {
  const folder = writeSessions({ one: [{ content: 'needle', type: 'user' }] });
  // The first search gives whatever it had when it was stopped, which depends on timing, so its
  // result is not checked.
  const [, second] = await Promise.all([search.search('needle', folder), search.search('needle', folder)]);
  expect(second).toHaveLength(1);
  // Where the system refuses so long an argument, the error is logged and the result stays empty.
  expect(await search.search('x'.repeat(200_000), folder)).toEqual([]);
  expect(await search.search('  ', folder)).toEqual([]);
  expect(await search.search('needle', join(folder, 'missing'))).toEqual([]);
});
