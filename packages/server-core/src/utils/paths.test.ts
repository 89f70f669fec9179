/*
 * Tests the path checks in two stages: first the form, judged from the text alone, then what is on
 * disk, in a fresh temporary folder. The form table passes the platform in, so Windows rows run on
 * any system. The disk test leaves it out and so uses the rules of the system it runs on.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isValidWorkingDirectory, isValidWorkspaceRootPath, validatePathFormat } from './paths.ts';

test.each([
  ['linux', ' ', 'Path is required.'],
  ['linux', 'C:\\Users', /^Windows drive path/],
  ['linux', 'C:', /^Windows drive path/],
  ['linux', '\\\\server\\share', /^UNC path/],
  ['linux', 'folder', /must be absolute/],
  ['linux', ' /folder ', undefined],
  ['win32', '/folder', /^Unix path/],
  ['win32', 'folder', /absolute Windows path/],
  ['win32', '\\\\server\\share', undefined],
  ['win32', 'c:/folder', undefined],
] as const)('on %s the path "%s" is judged by its form', (platform, path, reason) => {
  const check = validatePathFormat(path, platform);
  // A string in the table is matched as a pattern too, so a part of the reason is enough.
  expect(check).toEqual(reason ? { valid: false, reason: expect.stringMatching(reason) } : { valid: true });
});

test('a working folder exists; a workspace may still be created', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-paths-'));
  const file = join(folder, 'file');
  writeFileSync(file, '');
  expect(isValidWorkingDirectory(folder)).toEqual({ valid: true });
  expect(isValidWorkingDirectory(file)).toMatchObject({ reason: `Not a directory: ${file}` });
  // No folder can have the second name, which reading reports as another error.
  for (const missing of ['new', 'x'.repeat(300)].map((name) => join(folder, name))) {
    expect(isValidWorkingDirectory(missing)).toMatchObject({ reason: `Directory not found: ${missing}` });
  }

  // Neither `new/deeper` nor `new` exists, so the search climbs two levels to `folder`, which is a
  // directory.
  expect(isValidWorkspaceRootPath(join(folder, 'new/deeper'))).toEqual({ valid: true });
  expect(isValidWorkspaceRootPath(file)).toMatchObject({ reason: `Not a directory: ${file}` });
  // The reason names the file where the climb stopped, not the path that was asked for.
  expect(isValidWorkspaceRootPath(join(file, 'new'))).toMatchObject({
    reason: `Parent path is not a directory: ${file}`,
  });
});
