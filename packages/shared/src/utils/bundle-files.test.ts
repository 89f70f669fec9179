/*
 * Collects a folder into bundle entries and writes them back elsewhere, then checks how faulty
 * entries are answered. `validateBundleFile` is tried alone for its messages; `restoreFiles` is
 * tried for what ends up on disk, both when an entry is refused and when one is left out without
 * an error.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { collectDirectoryFiles, restoreFiles, validateBundleFile } from './bundle-files.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'bundle-'));
});

test('a folder comes back as it was, without hidden and skipped entries', () => {
  const source = join(folder, 'source');
  for (const dir of ['b/tmp', '.git', 'tmp']) mkdirSync(join(source, dir), { recursive: true });
  for (const file of ['b/a.txt', 'a.txt', 'b/tmp/x', 'tmp/x', '.git/x', '.DS_Store', 'b/skip']) {
    writeFileSync(join(source, file), `content of ${file}`);
  }
  // A link counts neither as a file nor as a folder in the listing, so it is left out whatever it
  // points to.
  symlinkSync('/etc/hostname', join(source, 'link'));
  const files = collectDirectoryFiles(source, { skipFiles: new Set(['skip']), skipDirs: new Set(['tmp']) });
  expect(files.map((file) => file.relativePath)).toEqual(['a.txt', 'b/a.txt']);
  restoreFiles(join(folder, 'target'), files);
  expect(readFileSync(join(folder, 'target/b/a.txt'), 'utf8')).toBe('content of b/a.txt');
  expect(collectDirectoryFiles(join(folder, 'missing'))).toEqual([]);
});

// Each case but the last changes one field of a valid entry for `a`, whose content `AQID` decodes
// to 3 bytes. `..hidden` is refused as well, since the check looks for two dots anywhere in the
// path.
test.each([
  [{ relativePath: '' }, 'Missing or invalid relativePath'],
  [{ relativePath: 'a/../../b' }, 'Path traversal detected: a/../../b'],
  [{ relativePath: '..hidden' }, 'Path traversal detected: ..hidden'],
  [{ relativePath: '/etc/x' }, 'Absolute path not allowed: /etc/x'],
  [{ relativePath: 'a\\b' }, 'Backslash path separator not allowed: a\\b'],
  [{ relativePath: 'a//b' }, 'Invalid path (double slash): a//b'],
  [{ contentBase64: undefined }, 'Invalid contentBase64 for a'],
  [{ size: Number.NaN }, 'Invalid size for a'],
  [{ size: 4 }, 'Size mismatch for a: declared 4, actual 3'],
  [{}, null],
])('%j is answered by %j', (change, problem) => {
  expect(validateBundleFile({ relativePath: 'a', contentBase64: 'AQID', size: 3, ...change })).toBe(problem);
});

// The path `.` passes `validateBundleFile` but names the target folder itself, which the later
// check refuses. The entry before it has been written by then and stays.
test('a bad entry stops the restoring, and nothing leaves the folder', () => {
  const file = { contentBase64: 'AQID', size: 3 };
  const target = join(folder, 'target');
  expect(() =>
    restoreFiles(target, [
      { ...file, relativePath: 'good' },
      { ...file, relativePath: '.' },
    ]),
  ).toThrow('Path escapes target directory');
  expect(readFileSync(join(target, 'good'))).toHaveLength(3);
});

test('a bundle brings no git repository', () => {
  const file = { contentBase64: 'AQID', size: 3 };
  const names = ['data/r/.git/config', 'data/bare/HEAD', 'data/bare/config'];
  restoreFiles(
    folder,
    names.map((relativePath) => ({ ...file, relativePath })),
  );
  // `data/bare` lacks its `HEAD` and so is no repository for git, which lets its `config` stay.
  expect(names.map((name) => existsSync(join(folder, name)))).toEqual([false, false, true]);
});
