/*
 * Checks how bracketed mentions are found, listed, put in plain words or removed. Listing and
 * token search take the known slugs and leave unknown sources out, while the resolving functions
 * rewrite whatever has the right form.
 */
import { expect, test } from 'vitest';
import {
  findMentionTokens,
  parseMentions,
  resolveFileMentions,
  resolveSkillMentions,
  resolveSourceMentions,
  toPlainWords,
} from './mentions.ts';

test('a message lists each thing that it mentions once', () => {
  // A slug takes no dot, so "[skill:a.b]" is not even an invalid skill; an unknown source is
  // dropped without a trace.
  const text =
    '[skill:report] [skill:My Space 2.0:report] [skill:nope] [skill:a.b] [source:crm] [source:gone] [file:a b.txt] [folder:src] [file:]';
  expect(parseMentions(text, ['report'], ['crm'])).toEqual({
    skills: ['report'],
    invalidSkills: ['nope'],
    sources: ['crm'],
    files: ['a b.txt'],
    folders: ['src'],
  });
});

test('mentions stand in the order of the text, once for each place', () => {
  // The second file mention starts at 40 and is 19 characters long, so the source mention inside
  // it, at 47, lies before its end at 59 and is dropped.
  const text = '[file:a] [skill:b:report] [source:gone] [file:x[source:crm] [source:crm] [file:a]';
  expect(findMentionTokens(text, ['report'], ['crm'])).toEqual([
    { type: 'file', id: 'a', fullMatch: '[file:a]', startIndex: 0 },
    { type: 'skill', id: 'report', fullMatch: '[skill:b:report]', startIndex: 9 },
    { type: 'file', id: 'x[source:crm', fullMatch: '[file:x[source:crm]', startIndex: 40 },
    { type: 'source', id: 'crm', fullMatch: '[source:crm]', startIndex: 60 },
    { type: 'file', id: 'a', fullMatch: '[file:a]', startIndex: 73 },
  ]);
});

test('skills and sources are put in plain words', () => {
  // "$&" in a name must come out as written, which holds because the replacement is a function and
  // not a pattern string.
  const text = '[skill:My Space:report] [skill:other] [skill:a.b] [source:gone]';
  expect(resolveSourceMentions(resolveSkillMentions(text, new Map([['report', 'Cost $& report']])))).toBe(
    '[Mentioned skill: Cost $& report (slug: report)] [Mentioned skill: other (slug: other)] [skill:a.b] [Mentioned source: gone]',
  );
});

// A path that ends in a slash has no last part, so the whole path serves as the name.
test.each([
  ['[file:src/a.ts]', '/home/u/proj', '[Mentioned file: a.ts (at /home/u/proj/src/a.ts)]'],
  ['[file:a.ts]', '/', '[Mentioned file: a.ts (at /a.ts)]'],
  ['[file:a.ts]', 'C:\\proj', '[Mentioned file: a.ts (at C:\\proj\\a.ts)]'],
  ['[folder:~/docs/]', '/w', '[Mentioned folder: ~/docs/ (at ~/docs/)]'],
  ['[file:D:/x/a.ts]', 'C:\\proj', '[Mentioned file: a.ts (at D:/x/a.ts)]'],
  ['[folder:\\\\host\\share]', 'C:\\proj', '[Mentioned folder: \\\\host\\share (at \\\\host\\share)]'],
  ['[file:]', '/w', '[file:]'],
  ['[file:\nand [folder:\nb]', '/w', '[file:\nand [folder:\nb]'],
])('%s in %s becomes %s', (text, folder, expected) => {
  expect(resolveFileMentions(text, folder)).toBe(expected);
});

// Edit requests go before single tags; the other way round "old" would stay behind as a word.
test.each([
  ['[file:/a b.txt]  ', ''],
  ['Fix <edit_request>\n<x>old</x>\n</edit_request> it', 'Fix it'],
  ['a < b <b>c</b>', 'a c'],
  ['1 < 2 and [file: open', '1 < 2 and [file: open'],
  ['[skill:My Space:writer] poem [skill:a:b:c]', 'poem [skill:a:b:c]'],
  ['[source:mail] new  letters [folder:/x]', 'new letters'],
])('the words of %j are %j', (message, words) => {
  expect(toPlainWords(message)).toBe(words);
});

test('a large text without closing marks is searched quickly', () => {
  // Neither ">" nor "]" occurs in these 700,000 characters, so the patterns get an empty text to
  // search; otherwise each "<" would scan to the end.
  const text = '<[file:'.repeat(100_000);
  const started = performance.now();
  toPlainWords(text);
  parseMentions(text, [], []);
  expect(resolveFileMentions(text, '/w')).toBe(text);
  expect(performance.now() - started).toBeLessThan(2000);
});
