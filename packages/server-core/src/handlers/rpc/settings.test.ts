/*
 * Checks settings, preferences, drafts, the model of a session and the folder picker through
 * clients of one headless server. The cases share that server and its configuration, so what one
 * of them changes is there for the next. The case about defaults therefore has to come first,
 * while nothing has been stored yet.
 */
import { readFileSync, renameSync } from 'node:fs';
import { homedir } from 'node:os';
import { getConfigPath } from '@orvik/shared/config/storage';
import { CLIENT_OPEN_FILE_DIALOG } from '@orvik/shared/protocol/capabilities';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
beforeAll(async () => {
  host = await startHeadlessServer();
});
afterAll(() => host.dispose());

test('a fresh installation answers with defaults, which a change replaces', async () => {
  const { client } = host;
  expect(await client.invoke('settings:getDefaultThinkingLevel')).toBe('medium');
  expect(await client.invoke('input:getSendMessageKey')).toBe('enter');
  expect(await client.invoke('appearance:getRichToolDescriptions')).toBe(true);
  expect(await client.invoke('settings:getNetworkProxy')).toBeUndefined();

  await client.invoke('input:setSendMessageKey', 'cmd-enter');
  await client.invoke('appearance:setRichToolDescriptions', false);
  await client.invoke('settings:setDefaultThinkingLevel', 'high');
  expect(await client.invoke('input:getSendMessageKey')).toBe('cmd-enter');
  expect(await client.invoke('appearance:getRichToolDescriptions')).toBe(false);
  expect(await client.invoke('settings:getDefaultThinkingLevel')).toBe('high');
  // `JSON.parse` returns `any`, which carries a level past the compiler that the typed call would
  // not accept. The expected text is only the beginning of the message.
  await expect(client.invoke('settings:setDefaultThinkingLevel', JSON.parse('"think"'))).rejects.toThrow(
    "Invalid thinking level: think. Valid values: 'off', 'low'",
  );
});

test('a setting that cannot be kept is no success', async () => {
  const path = getConfigPath();
  // With the configuration moved away, the switch has nowhere to be stored. The `finally` block
  // puts it back even when the expectation fails, as the later cases need the file.
  renameSync(path, `${path}.away`);
  try {
    await expect(host.client.invoke('input:setSpellCheck', true)).rejects.toThrow('cannot be saved');
  } finally {
    renameSync(`${path}.away`, path);
  }
});

test('settings of a workspace are checked before they are written', async () => {
  const { client, workspace } = host;
  const update = (key: string, value: unknown) => client.invoke('workspaceSettings:update', workspace.name, key, value);
  // The spaces around the path must be gone when it is read back. The home directory serves as a
  // folder that is sure to exist.
  await update('workingDirectory', ` ${homedir()} `);
  // A 0 is accepted for this switch and comes back as `false`.
  await update('localMcpEnabled', 0);
  await update('permissionMode', 'safe');
  expect(await client.invoke('workspaceSettings:get', workspace.id)).toMatchObject({
    name: 'Test',
    workingDirectory: homedir(),
    localMcpEnabled: false,
    permissionMode: 'safe',
    enabledSourceSlugs: [],
  });

  // Taken after the valid changes, so the comparison below shows that none of the four refused
  // updates has written anything, not even in part.
  const before = loadWorkspaceConfig(workspace.rootPath);
  for (const [key, value, reason] of [
    ['color', 'red', 'Invalid workspace setting key: color. Valid keys: name, model'],
    ['defaultLlmConnection', 'none', 'LLM connection "none" not found'],
    ['workingDirectory', '/no/such/folder', 'Directory not found'],
    ['permissionMode', 'everything', 'Invalid value'],
  ] as const) {
    await expect(update(key, value)).rejects.toThrow(reason);
  }
  expect(loadWorkspaceConfig(workspace.rootPath)).toEqual(before);
  // Null takes the setting out of the configuration, so the answer lacks the key and does not
  // carry it with a null.
  await update('workingDirectory', null);
  expect(await client.invoke('workspaceSettings:get', workspace.id)).not.toHaveProperty('workingDirectory');
  expect(await client.invoke('workspaceSettings:get', 'nowhere')).toBeNull();
});

test('preferences are any JSON text', async () => {
  const { client } = host;
  const { path, exists } = await client.invoke('preferences:read');
  expect(exists).toBe(false);
  expect(await client.invoke('preferences:write', '{ "name": "Ann" }')).toEqual({ success: true });
  // Broken JSON is answered with a result and not with a rejection, and the text written before
  // stays in the file unchanged.
  expect(await client.invoke('preferences:write', '{ "name"')).toMatchObject({ success: false, error: /./ });
  expect(readFileSync(path, 'utf8')).toBe('{ "name": "Ann" }');
});

test('drafts and the model of a session', async () => {
  const { client, workspace } = host;
  const { id } = await client.invoke('sessions:create', workspace.id);
  await client.invoke('drafts:set', id, { text: 'later' });
  expect(await client.invoke('drafts:getAll')).toEqual({ [id]: { text: 'later' } });
  await client.invoke('drafts:set', id, { text: '' });
  expect(await client.invoke('drafts:get', id)).toBeNull();

  await client.invoke('session:setModel', id, workspace.id, 'claude-opus-4-8');
  expect(await client.invoke('session:getModel', id, workspace.id)).toBe('claude-opus-4-8');
  // Null takes back the choice made for this session, which then has no model of its own to
  // report.
  await client.invoke('session:setModel', id, workspace.id, null);
  expect(await client.invoke('session:getModel', id, workspace.id)).toBeNull();
});

test('a cancelled folder picker chooses nothing', async () => {
  // The server opens the picker on the client that asks, so this one has to announce that it can
  // show such a dialog.
  const client = host.connect({ clientCapabilities: [CLIENT_OPEN_FILE_DIALOG] });
  const answers = [
    { canceled: true, filePaths: [] },
    { canceled: false, filePaths: ['/chosen'] },
  ];
  // Each request takes the next answer from the list: the first call sees a cancelled dialog, the
  // second a chosen folder.
  client.handleCapability(CLIENT_OPEN_FILE_DIALOG, () => answers.shift());
  expect(await client.invoke('dialog:openFolder')).toBeNull();
  expect(await client.invoke('dialog:openFolder')).toBe('/chosen');
  client.destroy();
});
