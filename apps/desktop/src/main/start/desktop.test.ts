import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { FakeShell, type FakeWindow } from '@orvik/desktop-shell/fake-shell';
import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { addWorkspace, clearAllConfig, getWorkspaces, saveConfig, setServerConfig } from '@orvik/shared/config/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BRIDGE_GLOBAL } from '../../shared/bridge-link.ts';
import type { BridgeSettings } from '../../shared/host-channels.ts';
import { runDesktop } from './desktop.ts';

const STATE_FILE = join(CONFIG_DIR, 'window-state.json');
const LOCK_FILE = join(CONFIG_DIR, '.server.lock');
const folder = join(CONFIG_DIR, '../shell');
const pages = { page: join(folder, 'index.html'), bridge: join(folder, 'bridge.js') };

/** Of nobody: made for this test. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgQHO8KvG75P5Dzkiy
yC+7cOVlKV8Ai/lE1QcBoD6vIiehRANCAATpeKTzK9yeEHnClRybNV0e1zdHokkz
z3d0KhObC301iyAomiGniYCLWdGUJAqALGoY5DDKIqZeJZnDpdK3wRH2
-----END PRIVATE KEY-----`;
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBgTCCASegAwIBAgIUD/tFRDZCVZM6UyhQWi3V/ldYdW0wCgYIKoZIzj0EAwIw
FTETMBEGA1UEAwwKb3J2aWstdGVzdDAgFw0yNjEyMzEwNzA2MjhaGA8yMTI2MTIw
NzA3MDYyOFowFTETMBEGA1UEAwwKb3J2aWstdGVzdDBZMBMGByqGSM49AgEGCCqG
SM49AwEHA0IABOl4pPMr3J4QecKVHJs1XR7XN0eiSTPPd3QqE5sLfTWLICiaIaeJ
gItZ0ZQkCoAsahjkMMoipl4lmcOl0rfBEfajUzBRMB0GA1UdDgQWBBSvNbn+cB8P
D0BNx6NkWb0kI6KqrjAfBgNVHSMEGDAWgBSvNbn+cB8PD0BNx6NkWb0kI6KqrjAP
BgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0gAMEUCIEXnGD68jTo+meUfe/kR
Qyd88ARoYOO5MGmSlrA29PN+AiEAlW8vWBPvqmBmzhawiHogtaPDYWS+1eougpUg
A2h3pJw=
-----END CERTIFICATE-----`;

let shell: FakeShell;
const clients: WsRpcClient[] = [];

beforeEach(async () => {
  await clearAllConfig();
  for (const path of [STATE_FILE, LOCK_FILE, DEFAULT_WORKSPACES_DIR]) rmSync(path, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  writeFileSync(pages.bridge, '');
  const [userData, sessionData, cache, logs, crashDumps, documents] = Array(6).fill(folder);
  shell = new FakeShell({ userData, sessionData, cache, logs, crashDumps, documents });
});
afterEach(async () => {
  shell.quit();
  await exitCode();
  for (const client of clients.splice(0)) client.destroy();
  vi.unstubAllEnvs();
});

const start = async () => runDesktop(shell, { appName: 'Quenlow', pages });
const exitCode = () =>
  vi.waitFor(() => {
    const exit = shell.calls.find(([name]) => name === 'exit');
    if (!exit) throw new Error('Still running');
    return exit[1];
  });

/** Connects as the page of a window does; as nobody in particular with another token. */
async function connectPage(window: FakeWindow | undefined, token?: string): Promise<WsRpcClient> {
  const [, json] = window?.pageScript.match(new RegExp(`${BRIDGE_GLOBAL}\\.start\\((.*)\\);`)) ?? [];
  const settings: BridgeSettings = JSON.parse(json ?? '');
  const client = new WsRpcClient(`ws://127.0.0.1:${settings.port}`, {
    token: token ?? settings.token,
    workspaceId: settings.workspaceId,
    webContentsId: settings.webContentsId,
    openSocket: openNodeSocket,
  });
  clients.push(client);
  window?.on('closed', () => client.destroy());
  client.connect();
  await client.invoke('window:getFocusState').catch(() => {});
  return client;
}

test('opens a first workspace, and the next time the windows of the last', async () => {
  await start();
  expect(getWorkspaces().map(({ name }) => name)).toEqual(['My Workspace']);
  const [first] = shell.windows;
  expect(first).toMatchObject({ title: 'Quenlow', options: { width: 1400, height: 900 } });
  const other = await addWorkspace({ name: 'Other', rootPath: join(folder, 'other') });

  const page = await connectPage(first);
  await page.invoke('window:openSessionInNewWindow', other.id, 's1');
  const [, second] = shell.windows;
  expect(shell.windows.map(({ title }) => title)).toEqual(['My Workspace', 'Other']);
  await second?.setBounds({ x: 10, y: 20, width: 810, height: 620 });
  await second?.focus();
  expect(existsSync(LOCK_FILE)).toBe(true);
  // The page is gone before the answer.
  await page.invoke('menu:quit').catch(() => {});
  expect(await exitCode()).toBe(0);
  expect([shell.windows, existsSync(LOCK_FILE)]).toEqual([[], false]);

  // Somebody has edited the file, and the first workspace is gone.
  const state = JSON.parse(readFileSync(STATE_FILE, 'utf8'));
  expect(state).toMatchObject({ windows: [{ type: 'main' }, { focused: true }], lastFocusedWorkspaceId: other.id });
  state.windows[0].workspaceId = 'gone';
  state.windows[1].url += '&route=settings';
  state.windows.push({ ...state.windows[1], bounds: { x: 'left' }, focused: undefined }, 'nonsense');
  writeFileSync(STATE_FILE, JSON.stringify(state));
  shell = new FakeShell(shell.folders);
  await start();
  expect(shell.windows.map(({ bounds, options, url }) => [bounds, options.position, url.split('?')[1]])).toEqual([
    [
      { x: 10, y: 20, width: 810, height: 620 },
      { x: 10, y: 20 },
      `workspaceId=${other.id}&focused=true&route=settings`,
    ],
    [expect.objectContaining({ width: 1400 }), undefined, expect.any(String)],
  ]);
});

test('remembers the place of the one window whose end ends the application', async () => {
  await start();
  const [window] = shell.windows;
  await window?.setBounds({ x: 1, y: 2, width: 900, height: 700 });
  window?.close();
  expect(await exitCode()).toBe(0);
  expect(JSON.parse(readFileSync(STATE_FILE, 'utf8')).windows).toMatchObject([{ bounds: { x: 1, width: 900 } }]);
});

test.each([
  [
    'a held lock',
    () => writeFileSync(LOCK_FILE, JSON.stringify({ pid: process.ppid, startedAt: Date.now(), execName: 'node' })),
    {},
  ],
  ['an impossible port', () => {}, { ORVIK_RPC_PORT: '99999' }],
])('tells why it cannot start: %s', async (_why, prepare, env) => {
  prepare();
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  await start();
  expect(shell.calls.find(([name]) => name === 'showErrorBox')).toBeDefined();
  expect(await exitCode()).toBe(1);
});

test('lets only its own windows act on windows', async () => {
  vi.stubEnv('ORVIK_SERVER_TOKEN', 'unused-here');
  await start();
  expect(process.env.ORVIK_SERVER_TOKEN).toBeUndefined();
  const [window] = shell.windows;
  const page = await connectPage(window);
  // Another installation, with the token of server mode: it says that it were the window.
  const { token } = await page.invoke('settings:getServerStatus');
  const stranger = await connectPage(window, token);
  await expect(stranger.invoke('server:homeDir')).resolves.toBeTypeOf('string');
  for (const channel of ['menu:quit', 'window:close', 'window:confirmClose', 'settings:getServerConfig'] as const) {
    await expect(stranger.invoke(channel)).rejects.toThrow('Only a window of this application');
  }
  expect(window?.isDestroyed).toBe(false);
});

test('serves its windows also when their work lies on another server', async () => {
  vi.stubEnv('ORVIK_SERVER_URL', 'wss://example.com');
  vi.stubEnv('ORVIK_SERVER_TOKEN', 'key-to-it');
  await start();
  expect([existsSync(LOCK_FILE), process.env.ORVIK_SERVER_TOKEN]).toEqual([false, undefined]);
  const [window] = shell.windows;
  expect(window?.pageScript).toContain('key-to-it');
  const page = await connectPage(window);
  await page.invoke('menu:zoomIn');
  expect(window?.getZoom()).toBeCloseTo(1.1);
  expect(page.isChannelAvailable('sessions:get')).toBe(false);
  await page.invoke('window:switchWorkspace', 'far');
  await page.invoke('window:confirmClose').catch(() => {});
  expect(window?.isDestroyed).toBe(true);
  expect(await exitCode()).toBe(0);

  // As after a relaunch. Nobody here knows that workspace.
  shell = new FakeShell(shell.folders);
  await start();
  expect(shell.windows[0]?.pageScript).toContain('key-to-it');
  expect([getWorkspaces(), shell.windows.map(({ pageScript }) => pageScript)]).toEqual([
    [],
    [expect.stringContaining('"workspaceId":"far"')],
  ]);
});

test.each([
  ['with its certificate', CERTIFICATE, { host: '0.0.0.0', tls: true, insecureWarning: false }],
  [
    'without one that it should have',
    '',
    { host: '127.0.0.1', tls: false, tlsError: expect.stringContaining('EISDIR') },
  ],
])('is open to other machines %s', async (_how, certificate, status) => {
  const tlsKeyPath = join(folder, 'key.pem');
  writeFileSync(tlsKeyPath, KEY);
  const tlsCertPath = certificate ? join(folder, 'certificate.pem') : folder;
  if (certificate) writeFileSync(tlsCertPath, certificate);
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  await setServerConfig({ enabled: true, port: 9100, tlsCertPath, tlsKeyPath, token: 'a-token-for-others' });
  vi.stubEnv('ORVIK_RPC_PORT', '0');
  await start();
  const page = await connectPage(shell.windows[0]);
  const running = await page.invoke('settings:getServerStatus');
  expect(running).toMatchObject({ ...status, token: 'a-token-for-others', needsRestart: true });
  expect(new URL(running.url).protocol).toBe(status.tls ? 'wss:' : 'ws:');

  const settings = await page.invoke('settings:getServerConfig');
  const change = (next: Partial<typeof settings>) => page.invoke('settings:setServerConfig', { ...settings, ...next });
  await expect(change({ port: 80 })).rejects.toThrow('Port must be between 1024 and 65535, got 80');
  await expect(change({ token: 'short' })).rejects.toThrow('Token too short');
  await expect(change({ tlsKeyPath: '/missing' })).rejects.toThrow('Private key file not found: /missing');
  expect(await page.invoke('settings:getServerConfig')).toEqual(settings);
});

test('follows the link that started it, and those of later launches, without letting them start an agent', async () => {
  const argv = process.argv;
  process.argv = [...argv, 'orvikagents://settings/ai'];
  try {
    const running = start();
    const window = await vi.waitFor(() => {
      if (!shell.windows[0]?.pageScript) throw new Error('No window yet');
      return shell.windows[0];
    });
    const page = await connectPage(window);
    const heard: unknown[] = [];
    page.on('deeplink:navigate', (navigation) => heard.push(navigation));
    await running;
    await vi.waitFor(() => expect(heard).toEqual([{ view: 'settings/ai' }]));

    shell.emit('secondLaunch', ['node', 'orvikagents://action/new-session?input=hi&send=true&mode=allow-all'], '/');
    await vi.waitFor(() => expect(heard.at(-1)).toEqual({ action: 'new-session', actionParams: { input: 'hi' } }));
    shell.emit('secondLaunch', ['node', 'orvikagents://sources?window=focused'], '/');
    await vi.waitFor(() => expect(shell.windows[1]?.options).toMatchObject({ width: 900 }));
    shell.emit('secondLaunch', ['node', 'orvikagents://workspace/unknown/sources'], '/');
    shell.emit('secondLaunch', ['node', 'orvikagents://workspace/my%20workspace/flagged'], '/');
    await vi.waitFor(() => expect(heard.at(-1)).toEqual({ view: 'flagged' }));
    await shell.windows[1]?.focus();
    shell.emit('secondLaunch', ['node'], '/');
    await vi.waitFor(() => expect(window.isFocused).toBe(true));
    expect(shell.windows).toHaveLength(2);
  } finally {
    process.argv = argv;
  }
});

test('a second wish to quit does not cut the first one short', async () => {
  await start();
  shell.quit();
  shell.quit();
  await exitCode();
  expect(existsSync(LOCK_FILE)).toBe(false);
  // Whoever starts the application now gets one.
  shell.emit('secondLaunch', ['node'], '/');
  expect(shell.calls.filter(([name]) => name === 'exit' || name === 'relaunch')).toEqual([['exit', 0], ['relaunch']]);
});
