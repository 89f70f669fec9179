/*
 * Checks how paths are expanded, stored and compared, where bundled assets are looked for, and how
 * a workspace gets its slug. Expected values are built from the real home folder, and cases that
 * need files use fresh temporary folders.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { expandPath, getBundledAssetsDir, pathStartsWith, toPortablePath } from './paths.ts';
import { extractWorkspaceSlug } from './workspace.ts';

const home = homedir();

// "$HOMEX" and "~al" merely begin like the home forms, so they are ordinary names under the base.
test.each([
  ['~', home],
  ['~/a/../b', `${home}/b`],
  ['$HOME/x', `${home}/x`],
  [`\${HOME}/x`, `${home}/x`],
  ['$HOMEX', '/base/$HOMEX'],
  ['~al/x', '/base/~al/x'],
  ['rel/./x', '/base/rel/x'],
  ['', ''],
])('%j expands to %s', (path, expected) => {
  expect(expandPath(path, '/base')).toBe(expected);
});

test.each([
  [home, '~'],
  [`${home}/a//b`, '~/a/b'],
  [`${home}ice/a`, `${home}ice/a`],
])('%s is stored as %s', (path, expected) => {
  expect(toPortablePath(path)).toBe(expected);
});

test('a folder holds what lies under it, not what merely begins like it', () => {
  expect([pathStartsWith('/a/b', '/a/b/'), pathStartsWith('/a/b/c', '/'), pathStartsWith('/a/bc', '/a/b')]).toEqual([
    true,
    true,
    false,
  ]);
});

test('what ships with the application never comes from the working directory', () => {
  const project = mkdtempSync(join(tmpdir(), 'project-'));
  // Has the layout of a real assets folder, so a search of the working directory would find it.
  mkdirSync(join(project, 'resources/planted'), { recursive: true });
  const before = process.cwd();
  process.chdir(project);
  try {
    expect(getBundledAssetsDir('planted')).toBeUndefined();
  } finally {
    // The working directory belongs to the whole process and must be restored even when the
    // expectation fails.
    process.chdir(before);
  }
});

test('a workspace is known by its plugin name, then by its folder', () => {
  const root = mkdtempSync(join(tmpdir(), 'workspace-'));
  const manifest = join(root, '.claude-plugin/plugin.json');
  mkdirSync(join(root, '.claude-plugin'));
  // An empty name counts as none, so the folder's name is used; "/" has no name either, which
  // leaves the given id.
  writeFileSync(manifest, '{"name":""}');
  expect(extractWorkspaceSlug(`${root}/`, 'id')).toBe(root.split('/').pop());
  writeFileSync(manifest, '{"name":"my-plugin"}');
  expect(extractWorkspaceSlug(root, 'id')).toBe('my-plugin');
  expect(extractWorkspaceSlug('/', 'id')).toBe('id');
});
