/*
 * Checks that access tokens end up in the credential store and not in the configuration files, yet
 * come back through the asynchronous getters. The tests write config.json directly and then use
 * the storage functions on it. The hook removes just that file, so stored credentials can outlast
 * a test.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from './paths.ts';
import {
  getServerConfig,
  getWorkspaceRemoteServer,
  getWorkspaces,
  loadStoredConfig,
  setColorTheme,
  setServerConfig,
} from './storage.ts';

const write = (name: string, content: object) => writeFileSync(join(CONFIG_DIR, name), JSON.stringify(content));
/**
 * Searches the raw bytes of every file, subfolders included, so a token left as plain text is
 * found whatever the file's format.
 */
const filesWith = (text: string) =>
  readdirSync(CONFIG_DIR, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(text))
    .map((entry) => entry.name);

beforeEach(() => {
  mkdirSync(CONFIG_DIR, { recursive: true });
  rmSync(join(CONFIG_DIR, 'config.json'), { force: true });
});

test('tokens of older versions move from the files into the credential store', async () => {
  const config = {
    workspaces: [
      {
        id: 'w1',
        name: 'W',
        rootPath: join(CONFIG_DIR, 'workspaces/w'),
        createdAt: 1,
        remoteServer: { url: 'wss://far', remoteWorkspaceId: 'r', token: 'R-456' },
      },
    ],
    activeWorkspaceId: 'w1',
    activeSessionId: null,
    serverConfig: { enabled: false, port: 9100, token: 'T-123' },
  };
  write('config.json', config);
  // The backup holds the same tokens, so the move has to clean it as well.
  write('config.json.bak-2024-01-01', config);
  expect(await getServerConfig()).toEqual({ enabled: false, port: 9100, token: 'T-123' });
  expect([...filesWith('T-123'), ...filesWith('R-456')]).toEqual([]);
  expect(getWorkspaces()[0]?.remoteServer).toEqual({ url: 'wss://far', remoteWorkspaceId: 'r' });
  expect(await getWorkspaceRemoteServer('w1')).toEqual({ url: 'wss://far', remoteWorkspaceId: 'r', token: 'R-456' });
});

test('server mode always has a token, and a change made meanwhile stays', async () => {
  write('config.json', { workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const stored = setServerConfig({ enabled: true, port: 9200 });
  // Runs while the save above may still be pending; a save that wrote back a configuration read
  // earlier would lose the theme.
  setColorTheme('nord');
  await stored;
  expect(loadStoredConfig()).toMatchObject({ colorTheme: 'nord', serverConfig: { enabled: true, port: 9200 } });
  const first = (await getServerConfig()).token;
  expect(first).toMatch(/^[0-9a-f-]{36}$/);
  // Enabling again without a token makes a new one instead of reusing the first.
  await setServerConfig({ enabled: true, port: 9200 });
  expect((await getServerConfig()).token).not.toBe(first);
  await setServerConfig({ enabled: false, port: 9200 });
  expect(await getServerConfig()).toEqual({ enabled: false, port: 9200 });
});
