import { existsSync } from 'node:fs';
import { addWorkspace, loadStoredConfig } from '@orvik/shared/config/storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { CLIENT_CONFIRM_DIALOG } from '@orvik/shared/protocol/capabilities';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
beforeAll(async () => {
  host = await startHeadlessServer();
});
afterAll(() => host.dispose());

test('clients create and see workspaces, without paths and keys of the server', async () => {
  const names = ['My Project!', 'My Project!', '???'];
  for (const name of names) await host.client.invoke('server:createWorkspace', name);
  await expect(host.client.invoke('server:createWorkspace', ' ')).rejects.toThrow('Workspace name is required');
  for (const folder of ['my-project', 'my-project-1', 'workspace']) {
    expect(existsSync(`${DEFAULT_WORKSPACES_DIR}/${folder}`)).toBe(true);
  }

  const remoteServer = { url: 'wss://other.example', remoteWorkspaceId: 'r', token: 'key-to-another-server' };
  await addWorkspace({ name: 'Far', rootPath: `${DEFAULT_WORKSPACES_DIR}/far`, remoteServer });
  const listed = await host.client.invoke('server:getWorkspaces');
  expect(listed.map(({ name }) => name)).toEqual(['Test', 'My Project!', 'My Project!', '???', 'Far']);
  expect(JSON.stringify(listed)).not.toMatch(/rootPath|key-to-another-server/);
});

test('reports how it is', async () => {
  expect(await host.client.invoke('server:getStatus')).toMatchObject({
    serverId: 'headless',
    version: '0.0.0-test',
    connectedClients: 1,
    workspaces: expect.arrayContaining([
      expect.objectContaining({ name: 'Test', activeSessions: 0, automationCount: 0, schedulerRunning: false }),
    ]),
  });
  expect(await host.client.invoke('server:getHealth')).toMatchObject({
    checks: [{ name: 'session_manager', status: 'pass' }, { name: 'memory' }],
  });
});

test('a workspace that was made from elsewhere is watched from the start', async () => {
  const { id: workspaceId } = await host.client.invoke('server:createWorkspace', 'Watched');
  const client = host.connect({ workspaceId });
  const changed = new Promise((resolve) => client.on('statuses:changed', resolve));
  await client.invoke('statuses:reorder', workspaceId, ['done', 'todo']);
  expect(await changed).toBe(workspaceId);
  client.destroy();
});

test('logging out is asked at the caller and leaves no credentials', async () => {
  const questions: unknown[] = [];
  const client = host.connect({ clientCapabilities: [CLIENT_CONFIRM_DIALOG] });
  client.handleCapability(CLIENT_CONFIRM_DIALOG, (question) => {
    questions.push(question);
    return { response: questions.length - 1 };
  });
  expect(await client.invoke('auth:showLogoutConfirmation')).toBe(false);
  expect(await client.invoke('auth:showDeleteSessionConfirmation', 'Old plans')).toBe(true);
  expect(questions).toMatchObject([{ cancelId: 0 }, { message: expect.stringContaining('Old plans') }]);
  client.destroy();

  await getCredentialManager().setLlmApiKey('some', 'key');
  await host.client.invoke('auth:logout');
  expect(await getCredentialManager().list()).toEqual([]);
  expect(loadStoredConfig()).toMatchObject({ workspaces: [] });
  expect(existsSync(`${DEFAULT_WORKSPACES_DIR}/my-project`)).toBe(true);
});
