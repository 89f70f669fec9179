/*
 * Runs the connection store against real files. Before each test the configuration is rewritten
 * without connections; a test then fills it through the store's own functions, or calls store
 * again to lay down an exact starting state. Results are read back through the getters, so what is
 * checked is what reached the disk. The last test also needs a workspace directory and the
 * credential manager, because a deletion reaches into both.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import { createWorkspaceAtPath, loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/storage.ts';
import { CONFIG_FILE } from './config-write.ts';
import type { LlmConnection } from './llm-connections.ts';
import {
  addLlmConnection,
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  setDefaultLlmConnection,
  touchLlmConnection,
  updateLlmConnection,
} from './llm-storage.ts';

const connection: LlmConnection = {
  slug: 'a',
  name: 'A',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
  baseUrl: 'https://a.example',
  defaultModel: 'm',
};

/**
 * Replaces the whole file, so nothing survives from an earlier call. The spread comes last, which
 * lets a test put its own workspaces in place of the empty list.
 */
function store(config: object): void {
  mkdirSync(dirname(CONFIG_FILE), { recursive: true });
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], ...config }));
}

beforeEach(() => store({}));

test('without a configuration nothing is stored', () => {
  rmSync(CONFIG_FILE);
  expect(addLlmConnection(connection)).toBe(false);
  expect(getLlmConnections()).toEqual([]);
  expect(getDefaultLlmConnection()).toBeNull();
});

test('adds, chooses and marks connections', () => {
  // Without createdAt the store stamps the current time; the fixture's own value of 1 would fail
  // the check below.
  const { createdAt: _, ...fresh } = connection;
  expect(addLlmConnection(fresh)).toBe(true);
  expect(addLlmConnection(connection)).toBe(false);
  expect(getLlmConnection('a')?.createdAt).toBeGreaterThan(1);
  expect(getDefaultLlmConnection()).toBe('a');
  expect(setDefaultLlmConnection('unknown')).toBe(false);
  touchLlmConnection('a');
  expect(getLlmConnection('a')?.lastUsedAt).toBeGreaterThan(1);
  store({ llmConnections: [connection], defaultLlmConnection: '' });
  expect(getDefaultLlmConnection()).toBe('a');
});

test('an update keeps what it leaves out, removes what it sets to null and drops unknown fields', () => {
  // The update rebuilds the connection from a fixed list of fields. codexPath is not on it and
  // disappears, while the undefined defaultModel keeps its stored 'm'.
  store({ llmConnections: [{ ...connection, codexPath: '/x' }] });
  expect(updateLlmConnection('a', { name: 'B', defaultModel: undefined })).toBe(true);
  expect(getLlmConnection('a')).toEqual({ ...connection, name: 'B' });
  // The same null acts differently: baseUrl is optional and goes, name is required and stays 'B'.
  updateLlmConnection('a', { baseUrl: null, name: null });
  const { baseUrl: _, ...official } = connection;
  expect(getLlmConnection('a')).toEqual({ ...official, name: 'B' });
  expect(updateLlmConnection('unknown', { name: 'B' })).toBe(false);
});

test('deleting a connection clears every reference and its secrets', async () => {
  const rootPath = join(mkdtempSync(join(tmpdir(), 'workspace-')), 'w');
  const workspace = createWorkspaceAtPath(rootPath, 'W');
  saveWorkspaceConfig(rootPath, { ...workspace, defaults: { ...workspace.defaults, defaultLlmConnection: 'a' } });
  store({
    workspaces: [{ id: 'w', name: 'W', slug: 'w', rootPath, createdAt: 1 }],
    llmConnections: [connection, { ...connection, slug: 'b' }],
    defaultLlmConnection: 'a',
  });
  const credentials = getCredentialManager();
  await credentials.setLlmApiKey('a', 'key');

  expect(deleteLlmConnection('a')).toBe(true);
  expect(getDefaultLlmConnection()).toBe('b');
  expect(loadWorkspaceConfig(rootPath)?.defaults?.defaultLlmConnection).toBeUndefined();
  // The deletion returns without waiting for the credentials to be removed, so the check has to
  // poll.
  await vi.waitFor(async () => expect(await credentials.getLlmApiKey('a')).toBeUndefined());

  expect(deleteLlmConnection('b')).toBe(true);
  expect(getDefaultLlmConnection()).toBeNull();
  expect(deleteLlmConnection('b')).toBe(false);
});
