import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace } from '@orvik/shared/config/storage';
import { CLIENT_OPEN_EXTERNAL, CLIENT_OPEN_PATH, CLIENT_SHOW_IN_FOLDER } from '@orvik/shared/protocol/capabilities';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

let host: HeadlessServer;
let client: HeadlessServer['client'];
/** What the calling client was asked to open, and where its window was led. */
const done: unknown[][] = [];
beforeAll(async () => {
  host = await startHeadlessServer();
  const capabilities = [CLIENT_OPEN_EXTERNAL, CLIENT_OPEN_PATH, CLIENT_SHOW_IN_FOLDER];
  client = host.connect({ clientCapabilities: capabilities });
  for (const capability of capabilities) {
    client.handleCapability(capability, (target) => {
      done.push([capability, target]);
    });
  }
  client.on('deeplink:navigate', (navigation) => done.push(['navigate', navigation]));
});
beforeEach(() => {
  done.length = 0;
});
afterAll(() => host.dispose());

test.each([
  ['https://example.com/a?b=1', [CLIENT_OPEN_EXTERNAL, 'https://example.com/a?b=1']],
  ['orvikagents://settings/appearance', ['navigate', { view: 'settings/appearance' }]],
  // An answer or a page must not start agents.
  [
    'orvikagents://action/new-session/x?title=Hi&sidebar=1&send=true&mode=allow-all',
    ['navigate', { action: 'new-session', actionParams: { id: 'x', title: 'Hi' } }],
  ],
  ['orvikagents://mail?window=full', [CLIENT_OPEN_EXTERNAL, 'orvikagents://mail?window=full']],
  ['orvikagents://workspace/w2/unknown', [CLIENT_OPEN_EXTERNAL, 'orvikagents://workspace/w2/unknown']],
  ['orvikagents://auth-callback?code=1', undefined],
])('opens %s', async (url, expected) => {
  await client.invoke('shell:openUrl', url);
  await client.invoke('system:homeDir');
  expect(done).toEqual(expected ? [expected] : []);
});

test('a link to another workspace leads the windows of that one', async () => {
  const other = await addWorkspace({ name: 'Other', rootPath: mkdtempSync(join(tmpdir(), 'orvik-other-')) });
  const window = host.connect({ workspaceId: other.id });
  const led = new Promise((resolve) => window.on('deeplink:navigate', resolve));
  await window.invoke('system:homeDir');
  await client.invoke('shell:openUrl', `orvikagents://workspace/${other.id}/allSessions/session/abc`);
  expect(await led).toEqual({ view: 'allSessions/session/abc' });
  expect(done).toEqual([]);
  window.destroy();
});

test('refuses what could do harm', async () => {
  for (const [url, reason] of [
    ['', 'Failed to open URL: URL blocked. URL is empty or whitespace-only.'],
    ['file:///etc/passwd', 'Failed to open URL: URL blocked (file:)'],
  ] as const) {
    await expect(client.invoke('shell:openUrl', url)).rejects.toThrow(reason);
  }
  await expect(host.client.invoke('shell:openUrl', 'https://example.com')).rejects.toThrow('Cannot open URL on client');
  await expect(client.invoke('shell:openFile', '/etc/hostname')).rejects.toThrow('Failed to open file: Access denied');
  expect(done).toEqual([]);
});

test("files are opened and shown on the caller's machine, if they are there", async () => {
  writeFileSync(join(homedir(), 'note.txt'), '');
  await client.invoke('shell:openFile', '~/note.txt');
  await client.invoke('shell:showInFolder', '~/note.txt');
  expect(done).toEqual([
    [CLIENT_OPEN_PATH, join(homedir(), 'note.txt')],
    [CLIENT_SHOW_IN_FOLDER, join(homedir(), 'note.txt')],
  ]);

  const remoteServer = { url: 'wss://far.example', remoteWorkspaceId: 'r' };
  const far = await addWorkspace({ name: 'Far', rootPath: mkdtempSync(join(tmpdir(), 'orvik-far-')), remoteServer });
  await client.invoke('window:switchWorkspace', far.id);
  await expect(client.invoke('shell:openFile', '~/note.txt')).rejects.toThrow(
    /^Open file is not available for remote workspaces$/,
  );
});

test('names the branch of a folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-git-'));
  expect(await client.invoke('git:getBranch', folder)).toBeNull();
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder });
  git('init', '-q', '-b', 'work');
  git('commit', '-q', '--allow-empty', '-m', 'First');
  expect(await client.invoke('git:getBranch', folder)).toBe('work');
});
