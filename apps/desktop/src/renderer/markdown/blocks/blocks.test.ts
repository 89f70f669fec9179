/*
 * Pins down how the text helpers behind the blocks and viewers read their input: shell commands,
 * patches, JSON, terminal text and languages. Strings go in and plain values come out, with
 * nothing rendered. In the tables the last columns hold what is expected.
 */
import { expect, test } from 'vitest';
import { parseAnsi } from '../viewers/ansi.ts';
import { detectLanguage } from '../viewers/detect-language.ts';
import { toTree } from '../viewers/JsonOverlay.tsx';
import { formatJson } from './deep-parse-json.ts';
import { languageFromExtension } from './languages.ts';
import { getDiffStats, normalizePatch } from './patch.ts';
import { extractShellCommands, extractShellCommandsFromText } from './shell-commands.ts';

// Output is dropped and a line ending in a backslash takes the next one along. In a `bash` fence
// one line without a prompt keeps the whole text, `$` included; blank lines do not count as such.
test.each([
  ['console', '$ ls \\\n  -la\nfile.txt\n$ pwd', 'ls \\\n  -la\npwd'],
  ['bash', '$ ls\nplain\n', '$ ls\nplain'],
  ['SH', '  $ ls\n\n$ pwd', 'ls\npwd'],
  ['bash', ' \n\n', undefined],
  ['python', '$ ls', undefined],
])('commands of a %s fence: %j', (language, body, command) => {
  expect(extractShellCommands(body, language)).toBe(command);
});

test('a fence without a language, and text from a prompt on, are read as a console', () => {
  expect(extractShellCommandsFromText('```\n$ ls\nout\n```\n')).toBe('ls');
  expect(extractShellCommandsFromText('\n$ ls\r\nout')).toBe('ls');
  expect(extractShellCommandsFromText('ls\n$ pwd')).toBeUndefined();
});

const FILE = '--- a/x.ts\n+++ b/x.ts\n';

// The counts are worked out from the lines: `a`, the blank line and `-b` are the 3 old ones, `a`,
// the blank line and `+c` the 3 new ones. An undefined last column takes the default, so the patch
// must come back unchanged.
test.each([
  ['without headers', '-a\n+b\n+c', '--- a/file\n+++ b/file\n@@ -1,1 +1,2 @@\n-a\n+b\n+c'],
  ['with a hunk only', '@@ -3 +3 @@\n-a\n+b', '--- a/file\n+++ b/file\n@@ -3 +3 @@\n-a\n+b'],
  ['with an empty hunk header', `${FILE}@@ ... @@\n a\n-b`, `${FILE}@@ -1,2 +1,1 @@\n a\n-b`],
  [
    'with bare and miscounted lines',
    `${FILE}@@ -1,9 +1,9 @@\na\n\n-b\n+c\n`,
    `${FILE}@@ -1,3 +1,3 @@\n a\n \n-b\n+c\n`,
  ],
  ['that is right', `${FILE}@@ -1,2 +1,2 @@ fn\n a\n-b\n+c\n\\ No newline at end of file`, undefined],
  ['of two files', `${FILE}@@ -1 +1 @@\n-a\n+b\n${FILE}@@ -1 +1 @@\n-a\n+b`, undefined],
])('a patch %s', (_, patch, normalized = patch) => {
  expect(normalizePatch(patch)).toBe(normalized);
});

// Inside a hunk `--- a` is a removed line and no file header. For a deleted file the path is the
// old one, not `/dev/null`.
test.each([
  [`${FILE}@@ -1 +1 @@\n--- a\n+b`, 'x.ts', 1, 1],
  ['--- a/old.ts\n+++ /dev/null\n@@ -1 +0,0 @@\n-a', 'old.ts', 0, 1],
  ['diff --git a/x b/y\nsimilarity index 100%', 'y', 0, 0],
  ['+a\n+b\n-c', undefined, 2, 1],
])('counts of %j', (patch, path, additions, deletions) => {
  expect(getDiffStats(patch)).toEqual({ path, additions, deletions });
});

test('JSON opens the JSON in its texts, and always has a root', () => {
  // Two levels are opened here: the array in a text, and the object in a text of that array.
  // `{no}` does not parse and stays text.
  expect(toTree('{"a":"[1,\\"{\\\\\\"b\\\\\\":2}\\"]","c":"{no}"}')).toEqual({ a: [1, { b: 2 }], c: '{no}' });
  // The first number is beyond what a double holds exactly, so it has to come as a BigInt and be
  // written back without quotes.
  const ids = '[\n  12345678901234567890,\n  1.5\n]';
  expect(toTree(ids)).toEqual([12345678901234567890n, 1.5]);
  expect(formatJson(toTree(ids))).toBe(ids);
  expect([42, null, undefined, '"[1]"'].map(toTree)).toEqual([
    { '(root)': 42 },
    { '(empty)': null },
    { '(empty)': null },
    { '(root)': '"[1]"' },
  ]);
});

test('terminal text has the styles of its codes and nothing of other sequences', () => {
  // Taken from the parser itself, so that the test does not depend on the shade.
  const red = parseAnsi('\x1b[31mx')[0]?.fg;
  expect(red).toBeTruthy();
  expect(parseAnsi('\x1b[31mred\x1b[m plain')).toEqual([
    { text: 'red', fg: red, bg: undefined, bold: false },
    { text: ' plain', fg: undefined, bg: undefined, bold: false },
  ]);
  // The numbers of a colour are no codes of their own.
  expect(parseAnsi('\x1b[38;5;1ma\x1b[1;38;2;0;0;0mb\x1b[22mc').map(({ text, bold }) => [text, bold])).toEqual([
    ['a', false],
    ['b', true],
    ['c', false],
  ]);
  // A lone `\r` starts the line over, so only `done` is left of it, while `\r\n` stays. `toEqual`
  // takes the absent colours as undefined.
  const long = 'x'.repeat(200_000);
  expect(parseAnsi(`10%\r50%\rdone\r\n${long}`)).toEqual([{ text: `done\r\n${long}`, bold: false }]);
  expect(parseAnsi('\x1b]0;title\x07\x1b[2K\x1b[1Aa\x1b(Bb').map(({ text }) => text)).toEqual(['a', 'b']);
});

// Just the last extension counts, in any case, and a dot in a folder's name does not.
test.each([
  ['/srv/Dockerfile', 'dockerfile'],
  ['archive.tar.gz', 'text'],
  ['a.d/Run.TSX', 'typescript'],
])('%s is %s', (path, language) => {
  expect(languageFromExtension(path)).toBe(language);
});

test.each([
  [' {"a": 1}', 'json'],
  ['{a}', 'text'],
  ['#!/usr/bin/env python3\nx', 'python'],
  ['import a from "b";\nconst c = 1;', 'typescript'],
  ['# Title\n\ntext', 'markdown'],
])('%j looks like %s', (text, language) => {
  expect(detectLanguage(text)).toBe(language);
});
