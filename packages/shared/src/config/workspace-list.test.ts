/*
 * Tests the list of workspaces against real folders in the default location. Each test begins with
 * that location removed and an empty list saved, then goes through the functions of `storage.ts`
 * and checks their results and what is left on disk. Several tests write a folder's `config.json`
 * by hand, to act as a folder that was copied or edited outside the program.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_WORKSPACES_DIR } from '../workspaces/paths.ts';
import { createWorkspaceAtPath } from '../workspaces/storage.ts';
import { CONFIG_DIR } from './paths.ts';
import * as store from './storage.ts';

const folder = (name: string) => join(DEFAULT_WORKSPACES_DIR, name);
const put = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};

beforeEach(() => {
  store.ensureConfigDir();
  // Leftover folders would be found by `syncWorkspaces` and would lend their names to entries of
  // the next test.
  rmSync(DEFAULT_WORKSPACES_DIR, { recursive: true, force: true });
  store.saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
});

test('workspaces show the name and the icon of their folders', async () => {
  // The folder exists before it is listed, so its own name 'Sales' is shown and not the 'Given' of
  // the entry. The slug comes from the folder name.
  createWorkspaceAtPath(folder('sales-2'), 'Sales');
  const added = await store.addWorkspace({ name: 'Given', rootPath: folder('sales-2') });
  put(join(folder('sales-2'), 'icon.png'), '');
  // With both icons present, the SVG is the one expected. The `t` in its address is the file's
  // modification time.
  put(join(folder('sales-2'), 'icon.svg'), '');
  expect(store.getWorkspaces()).toMatchObject([
    { id: added.id, name: 'Sales', slug: 'sales-2', iconUrl: expect.stringMatching(/^file:\/\/.*\/icon\.svg\?t=\d/) },
  ]);
  expect(store.getWorkspaceByNameOrId('sales')?.id).toBe(added.id);

  // The same path again: id and creation time stay, and a web address for the icon now wins over
  // the icon file.
  await store.addWorkspace({ name: 'Again', rootPath: folder('sales-2'), iconUrl: 'https://x/y.png' });
  expect(store.getWorkspaces()).toMatchObject([
    { id: added.id, createdAt: added.createdAt, iconUrl: 'https://x/y.png' },
  ]);
});

test('a name that is no text hides no other workspace', async () => {
  const odd = await store.addWorkspace({ name: 'A', rootPath: folder('a') });
  const { id } = await store.addWorkspace({ name: 'B', rootPath: folder('b') });
  // The name is a number, and this entry is searched before 'B'. Without the conversion to a
  // string, lowercasing it would throw and 'B' would not be found.
  put(join(folder('a'), 'config.json'), '{"id":"ws_1","name":2026,"createdAt":7}');
  expect([store.getWorkspaceByNameOrId('b')?.id, store.getWorkspaceByNameOrId('2026')?.id]).toEqual([id, odd.id]);
});

test('the first workspace is active, and the next one takes over when it goes', async () => {
  const first = await store.addWorkspace({ name: 'A', rootPath: folder('a') });
  const second = await store.addWorkspace({ name: 'B', rootPath: folder('b') });
  expect(store.getActiveWorkspace()?.id).toBe(first.id);
  // Creates the data folder, so that its absence after the removal proves something.
  store.saveWorkspacePlan(first.id, { steps: [] });

  expect(await store.removeWorkspace(first.id)).toBe(true);
  expect(store.getActiveWorkspace()?.id).toBe(second.id);
  expect(existsSync(folder(first.id))).toBe(false);
  // The workspace's own folder must outlive its entry in the list.
  expect(existsSync(join(folder('a'), 'config.json'))).toBe(true);
  expect(await store.removeWorkspace(first.id)).toBe(false);
});

test('the token of a remote server is in no list and no file', async () => {
  const remoteServer = { url: 'wss://far', remoteWorkspaceId: 'r', token: 'R-1' };
  const { id } = await store.addWorkspace({ name: 'A', rootPath: folder('a'), remoteServer });
  expect(store.getWorkspaces()[0]?.remoteServer).toEqual({ url: 'wss://far', remoteWorkspaceId: 'r' });
  expect(readFileSync(store.getConfigPath(), 'utf8')).not.toContain('R-1');
  expect(await store.getWorkspaceRemoteServer(id)).toEqual(remoteServer);

  // Same server and no token given: the stored token stays.
  const moved = { url: 'wss://far', remoteWorkspaceId: 'r2' };
  await store.updateWorkspaceRemoteServer(id, moved);
  expect(await store.getWorkspaceRemoteServer(id)).toEqual({ ...moved, token: 'R-1' });
  // Another server and no token given: the old token is deleted, so that it is not sent to the new
  // address.
  const other = { url: 'wss://other', remoteWorkspaceId: 'r' };
  await store.updateWorkspaceRemoteServer(id, other);
  expect(await store.getWorkspaceRemoteServer(id)).toEqual(other);
  await store.updateWorkspaceRemoteServer(id, undefined);
  expect(await store.getWorkspaceRemoteServer(id)).toBeNull();
  await expect(store.updateWorkspaceRemoteServer('nobody', remoteServer)).rejects.toThrow('Workspace not found');
});

test('a found folder cannot choose an id that leads elsewhere or is taken', async () => {
  put(join(folder('good'), 'config.json'), '{"id":"ws_0a1b2c3d","name":"Good","createdAt":7}');
  // A copied folder brings the id of its original. One of the two keeps it, depending on the order
  // of discovery, so the test counts the id and does not ask who has it.
  put(join(folder('copy'), 'config.json'), '{"id":"ws_0a1b2c3d","name":"Copy","createdAt":7}');
  put(join(folder('evil'), 'config.json'), '{"id":"../..","name":"Evil","createdAt":7}');
  store.syncWorkspaces();
  const ids = store.getWorkspaces().map((workspace) => workspace.id);
  expect(new Set(ids).size).toBe(3);
  expect(ids.filter((id) => id === 'ws_0a1b2c3d')).toHaveLength(1);
  expect(ids).not.toContain('../..');
  // The second sync finds all three paths listed and must leave the file exactly as it is.
  const saved = readFileSync(store.getConfigPath(), 'utf8');
  store.syncWorkspaces();
  expect(readFileSync(store.getConfigPath(), 'utf8')).toBe(saved);
});

test('an id from an edited file deletes nothing but data', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  put(join(folder('other'), 'config.json'), '{"id":"ws_1","name":"Other","createdAt":7}');
  // '..' points above the default location, and 'other' names a real workspace folder beside the
  // data folders. Neither may be deleted.
  for (const id of ['..', 'other']) {
    // Writes the entry directly, since `addWorkspace` would generate an id of its own.
    store.updateStoredConfig((config) => {
      config.workspaces = [{ id, name: 'X', slug: 'x', rootPath: folder('x'), createdAt: 1 }];
    });
    // The entry is removed and the result is true even though no folder is deleted.
    expect(await store.removeWorkspace(id)).toBe(true);
  }
  expect(existsSync(join(folder('other'), 'config.json'))).toBe(true);
  expect(existsSync(join(CONFIG_DIR, 'config.json'))).toBe(true);
  error.mockRestore();
});

test('switching gives a session and keeps what was changed meanwhile', async () => {
  await store.addWorkspace({ name: 'A', rootPath: folder('a') });
  const { id } = await store.addWorkspace({ name: 'B', rootPath: folder('b') });
  // Not awaited yet: the call has read the list and waits for the session while the colour is set.
  // It must then update the current configuration, not the copy it read earlier.
  const switched = store.switchWorkspaceAtomic(id);
  store.setColorTheme('nord');
  expect(await switched).toMatchObject({ workspace: { id }, session: { workspaceRootPath: folder('b') } });
  expect(store.loadStoredConfig()).toMatchObject({ activeWorkspaceId: id, colorTheme: 'nord' });
  expect(await store.switchWorkspaceAtomic('nobody')).toBeNull();
});

test('a conversation is saved without what has no JSON form', () => {
  const logs = [vi.spyOn(console, 'error'), vi.spyOn(console, 'log')].map((spy) => spy.mockImplementation(() => {}));
  const input: Record<string, unknown> = {};
  // An object that contains itself makes `JSON.stringify` throw, which forces the second,
  // sanitized attempt.
  input.self = input;
  const messages = [
    { type: 'user', content: 'hi' },
    { type: 'tool', toolName: 'x', toolInput: input },
  ];
  store.saveWorkspaceConversation('ws_1', messages, { total: 1 });
  expect(store.loadWorkspaceConversation('ws_1')).toMatchObject({
    messages: [{ content: 'hi' }, { toolInput: { error: '[non-serializable input]' } }],
    tokenUsage: { total: 1 },
  });
  store.clearWorkspaceConversation('ws_1');
  // Clearing leaves a file with `{}` in it, which counts as no conversation.
  expect(store.loadWorkspaceConversation('ws_1')).toBeNull();
  for (const log of logs) log.mockRestore();
});
