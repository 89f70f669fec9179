/*
 * Exercises workspace storage against real files: creation, renaming, deletion, normalizing of
 * stored defaults, themes, the switch for local tool servers and discovery. Apart from the last
 * test, each works in a fresh folder directly under the home folder, which keeps the default
 * workspaces folder untouched until discovery is tested.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { syncConfigDefaults } from '../config/config-defaults.ts';
import { CONFIG_DIR } from '../config/paths.ts';
import { createLabel } from '../labels/edit.ts';
import { getLabel } from '../labels/storage.ts';
import { readPluginName } from '../utils/workspace.ts';
import { DEFAULT_WORKSPACES_DIR, getWorkspacePath } from './paths.ts';
import {
  createWorkspaceAtPath,
  deleteWorkspaceFolder,
  discoverWorkspacesInDefaultLocation,
  generateSlug,
  generateUniqueWorkspacePath,
  getWorkspaceColorTheme,
  getWorkspaceSummary,
  isLocalMcpEnabled,
  loadWorkspace,
  loadWorkspaceConfig,
  renameWorkspaceFolder,
  saveWorkspaceConfig,
  setWorkspaceColorTheme,
} from './storage.ts';

const folder = () => mkdtempSync(join(homedir(), 'workspace-'));
const readConfig = (root: string) => JSON.parse(readFileSync(join(root, 'config.json'), 'utf8'));

beforeAll(() => {
  // Without `recursive` this throws if the folder is already there, so the run needs a home folder
  // that has none. The defaults follow at once because `createWorkspaceAtPath` loads them.
  mkdirSync(CONFIG_DIR);
  syncConfigDefaults();
});

afterEach(() => vi.unstubAllEnvs());

test('a new workspace is complete, and keeps its names when it is renamed', () => {
  const root = join(folder(), 'new');
  const config = createWorkspaceAtPath(root, 'My Workspace!', { workingDirectory: join(homedir(), 'code') });
  expect(config).toMatchObject({ id: expect.stringMatching(/^ws_[0-9a-f]{8}$/), slug: 'my-workspace' });
  // The file holds the portable form, while loading gives the absolute path back.
  expect(readConfig(root).defaults).toMatchObject({ workingDirectory: '~/code', enabledSourceSlugs: [] });
  expect(loadWorkspaceConfig(root)?.defaults?.workingDirectory).toBe(join(homedir(), 'code'));
  for (const path of [
    'sources',
    'sessions',
    'skills',
    'statuses/config.json',
    'statuses/icons/done.svg',
    'labels/config.json',
  ]) {
    expect(existsSync(join(root, path)), path).toBe(true);
  }

  expect(renameWorkspaceFolder(root, ' Other ')).toBe(true);
  mkdirSync(join(root, 'sources/github'));
  // A plain file among the sources must not be counted, since only directories are.
  writeFileSync(join(root, 'sources/notes.txt'), '');
  expect(loadWorkspace(root)).toMatchObject({
    config: { name: 'Other', slug: 'my-workspace' },
    sourceSlugs: ['github'],
  });
  expect(getWorkspaceSummary(root)).toMatchObject({ sourceCount: 1, sessionCount: 0 });
  // The manifest dates from the creation, so it still carries the first name. The last hyphen
  // comes from the "!" in "My Workspace!".
  expect(readPluginName(root)).toBe('orvik-workspace-my-workspace-');
  expect([deleteWorkspaceFolder(root), deleteWorkspaceFolder(root)]).toEqual([true, false]);
});

test('a workspace that lost its config.json keeps its labels and statuses', () => {
  const root = folder();
  createWorkspaceAtPath(root, 'W');
  createLabel(root, { name: 'Mine' });
  // A bare JSON string differs from any default configuration, so an overwrite by the second
  // creation would show.
  writeFileSync(join(root, 'statuses/config.json'), '"mine"');
  rmSync(join(root, 'config.json'));
  createWorkspaceAtPath(root, 'W');
  expect(getLabel(root, 'mine')?.name).toBe('Mine');
  expect(readFileSync(join(root, 'statuses/config.json'), 'utf8')).toBe('"mine"');
});

// Repeated modes collapse, and ['ask', 'ask'] leaves one, fewer than the two needed, so all three
// modes come back. Unknown entries such as 'x' and 7 are dropped, and older names are translated.
// A single value that is unknown becomes undefined, which `toEqual` treats like a missing key.
test.each([
  [{ cyclablePermissionModes: ['ask', 'ask'] }, { cyclablePermissionModes: ['safe', 'ask', 'allow-all'] }],
  [{ cyclablePermissionModes: ['allow-all', 'x', 7, 'safe'] }, { cyclablePermissionModes: ['allow-all', 'safe'] }],
  [
    { permissionMode: 'Execute', thinkingLevel: 'think' },
    { permissionMode: 'allow-all', thinkingLevel: 'medium' },
  ],
  [{ permissionMode: 'x', thinkingLevel: 'x', other: 1 }, { other: 1 }],
])('stored defaults %j', (stored, loaded) => {
  const root = folder();
  writeFileSync(join(root, 'config.json'), JSON.stringify({ defaults: stored, extra: { a: 1 } }));
  const config = loadWorkspaceConfig(root);
  expect(config?.defaults).toEqual(loaded);
  // Saving what was loaded must write the normalized defaults and still keep `extra`, a key the
  // types do not know.
  if (config) saveWorkspaceConfig(root, config);
  expect(readConfig(root)).toMatchObject({ defaults: loaded, extra: { a: 1 } });
});

test('themes are stored by id, and only by id', () => {
  const root = folder();
  createWorkspaceAtPath(root, 'W');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const set = (theme: string | undefined) => {
    setWorkspaceColorTheme(root, theme);
    return getWorkspaceColorTheme(root);
  };
  // The path, the id with a space and the one of 65 characters are refused and leave 'nord' in
  // place. Undefined is no refusal but clears the theme, hence three warnings for six calls.
  expect(['nord', '../x', 'a b', 'x'.repeat(65), 'default', undefined].map(set)).toEqual([
    'nord',
    'nord',
    'nord',
    'nord',
    'default',
    undefined,
  ]);
  expect(warn).toHaveBeenCalledTimes(3);
  warn.mockRestore();
});

test('the environment decides about local tool servers before the workspace does', () => {
  const root = folder();
  // There is no config.json yet, so this is the answer for a workspace that says nothing.
  expect(isLocalMcpEnabled(root)).toBe(true);
  writeFileSync(join(root, 'config.json'), '{"localMcpServers": {"enabled": false}}');
  expect(isLocalMcpEnabled(root)).toBe(false);
  for (const [value, enabled] of [
    ['TRUE', true],
    ['1', false],
    ['', false],
  ] as const) {
    // The workspace says no at this point, so 'TRUE' shows that the variable wins. '1' does not
    // count as a yes.
    vi.stubEnv('ORVIK_LOCAL_MCP_ENABLED', value);
    expect(isLocalMcpEnabled(root)).toBe(enabled);
  }
});

test('workspaces of the default folder are found, and new ones get free names', () => {
  const base = DEFAULT_WORKSPACES_DIR;
  expect(discoverWorkspacesInDefaultLocation()).toEqual([]);
  createWorkspaceAtPath(getWorkspacePath('a'), 'A');
  // This folder has no config.json: discovery passes over it, yet its name is taken, so the next
  // free one is `a-3`.
  mkdirSync(join(base, 'a-2'));
  expect(discoverWorkspacesInDefaultLocation()).toEqual([join(base, 'a')]);
  expect(generateUniqueWorkspacePath('A', base)).toBe(join(base, 'a-3'));
  // A name without usable characters falls back to 'workspace', a leading "Ü" vanishes while the
  // inner "ï" turns into a hyphen, and 60 letters are cut to 50.
  expect(['!!!', 'Ünïcode', 'X'.repeat(60)].map(generateSlug)).toEqual(['workspace', 'n-code', 'x'.repeat(50)]);
});
