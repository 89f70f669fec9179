/*
 * Exercises the file helpers against real files in a new temporary folder per test, and the pure
 * ones through tables of cases. The tables sit on the edges: sizes exactly at and just past a
 * limit, names without an extension, and paths that merely resemble the working directory.
 */
import { mkdirSync, mkdtempSync, readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  atomicWriteFileSync,
  formatPathsToRelative,
  formatToolInputPaths,
  getFileType,
  getMimeType,
  readFileAttachment,
  readJsonFileSync,
  validateImageForClaudeAPI,
} from './files.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'files-'));
});

test('a write replaces the whole file or leaves nothing behind', () => {
  const file = join(folder, 'a.json');
  writeFileSync(file, 'a long old text');
  atomicWriteFileSync(file, '\uFEFF{"a":1}');
  expect(readJsonFileSync(file)).toEqual({ a: 1 });

  // A file can't be renamed onto a folder that has contents, so the write fails at its last step;
  // the listing then shows that the temporary file is gone.
  mkdirSync(join(folder, 'taken/inner'), { recursive: true });
  expect(() => atomicWriteFileSync(join(folder, 'taken'), 'b')).toThrow();
  expect(readdirSync(folder).sort()).toEqual(['a.json', 'taken']);
});

// The name ".env" counts as having no extension, so its MIME type is the generic one, while
// "prod.env" is found in the table of text files. The type falls back to text for both.
test.each([
  ['photo.JPG', 'image', 'image/jpeg'],
  ['report.pdf', 'pdf', 'application/pdf'],
  ['memo.docx', 'office', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['clip.webm', 'audio', 'audio/webm'],
  ['prod.env', 'text', 'text/plain'],
  ['.env', 'text', 'application/octet-stream'],
  ['movie.mp4', 'text', 'application/octet-stream'],
])('%s is %s of %s', (name, type, mimeType) => {
  expect([getFileType(name), getMimeType(name)]).toEqual([type, mimeType]);
});

test('attachments carry text or base64, and long text without half a character', () => {
  const write = (name: string, data: string | Buffer) => {
    writeFileSync(join(folder, name), data);
    return readFileAttachment(join(folder, name));
  };
  expect(write('a.png', Buffer.from([1, 2, 3]))).toMatchObject({ type: 'image', size: 3, base64: 'AQID' });
  expect(write('a.txt', 'x'.repeat(102_400))?.text).toHaveLength(102_400);
  // The emoji takes two UTF-16 units, at 102,399 and 102,400, so a cut after 102,400 units would
  // split it; it is dropped whole. In bytes it takes four: 102,399 + 4 + 153,597 = 256,000, the
  // 250KB of the note.
  const cut = write('b.txt', `${'x'.repeat(102_399)}😀${'y'.repeat(153_597)}`)?.text;
  expect(cut).toBe(`${'x'.repeat(102_399)}\n\n[File truncated - showing first 100KB of 250KB]`);

  expect(readFileAttachment(folder)).toBeUndefined();
  expect(readFileAttachment(join(folder, 'missing'))).toBeUndefined();
  // Extends the file to 35MB without writing that much; the size is checked before anything is
  // read.
  truncateSync(join(folder, 'a.txt'), 35 * 1024 * 1024);
  expect(() => readFileAttachment(join(folder, 'a.txt'))).toThrow('File too large: a.txt (35MB > 20MB limit)');
});

test('an attachment in the home folder may be named with "~"', () => {
  writeFileSync(join(process.env.HOME ?? '', 'note.txt'), 'hello');
  expect(readFileAttachment('~/note.txt')).toMatchObject({ name: 'note.txt', text: 'hello' });
});

// Exactly 5MB passes and one byte more fails, though it still rounds to 5.0MB. For 1569×1000 the
// height becomes 1000 × 1568 / 1569 = 999.4, rounded to 999. When size and dimensions both break a
// limit, the size is reported.
test.each([
  [[5_242_880, 1568, 1000], { valid: true }],
  [[100, 1569, 1000], { valid: true, needsResize: true, suggestedSize: { width: 1568, height: 999 } }],
  [[100, 8001, 10], { valid: false, errorCode: 'dimension_exceeded' }],
  [[5_242_881, 8001, 10], { valid: false, errorCode: 'size_exceeded', error: expect.stringContaining('(5.0MB)') }],
] as const)('an image of %j is checked', ([size, width, height], expected) => {
  expect(validateImageForClaudeAPI(size, width, height)).toMatchObject(expected);
});

// A row with undefined expects its text back unchanged: "project" only starts like "proj", "/usr"
// is not a known root, and a slash after a letter starts no path. The root folder and a bare drive
// would contain everything, so they count as no base.
test.each([
  ['see /Users/me/proj/a.md, and ~/x', '/Users/me/proj/', 'see ./a.md, and ~/x'],
  ['/Users/me/proj/a.md:12 "/Users/me/proj"', '/Users/me/proj', './a.md:12 "/Users/me/proj"'],
  ['/Users/me/project/x /usr/bin/env x/Users/me/proj/a', '/Users/me/proj', undefined],
  ['/Users/me/a', '/', undefined],
  ['/Users/me/a', 'C:', undefined],
])('%j in %s reads %j', (text, workingDirectory, expected = text) => {
  expect(formatPathsToRelative(text, workingDirectory)).toBe(expected);
});

test('path fields of a tool input are rewritten whatever their root', () => {
  const input = { file_path: '/srv/x/y.txt', command: 'cat /srv/x/y.txt', options: { path: '/srv/x/y.txt' } };
  // Only `file_path` changes: free text is searched for known roots, and "/srv" is none, while
  // nested objects are passed over.
  expect(formatToolInputPaths(input, '/srv/x')).toEqual({ ...input, file_path: './y.txt' });
});
