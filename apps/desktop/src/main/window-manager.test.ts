/*
 * Runs the window manager against a fake shell and checks closing, titles, opening of links,
 * reloads and background colours. Before each test a new shell, manager and server are joined, and
 * what the manager pushes to pages is collected in `pushed`. Tests then play the shell by emitting
 * window events, and the server by reporting clients as connected or disconnected.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { FakeShell, type FakeWindow } from '@orvik/desktop-shell/fake-shell';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { addWorkspace, ensureConfigDir, saveConfig } from '@orvik/shared/config/storage';
import type { EventSink } from '@orvik/shared/protocol/rpc';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WindowManager } from './window-manager.ts';
import { ownWorkspaces } from './window-workspaces.ts';

const folder = join(CONFIG_DIR, '../app');
const files = { page: join(folder, 'renderer/index.html'), bridge: join(folder, 'bridge.js') };

let shell: FakeShell;
let windows: WindowManager;
let pushed: unknown[][];

beforeEach(() => {
  mkdirSync(folder, { recursive: true });
  // The manager reads this file whenever it prepares a window; if it were absent, opening would
  // reject.
  writeFileSync(files.bridge, '');
  const [userData, sessionData, cache, logs, crashDumps, documents] = Array(6).fill(folder);
  shell = new FakeShell({ userData, sessionData, cache, logs, crashDumps, documents });
  windows = new WindowManager({ shell, appName: 'Quenlow', files });
  pushed = [];
  const push: EventSink = (channel, target, ...args) => pushed.push([channel, target, ...args]);
  // Has to come before any `createWindow`, which throws without a server.
  windows.setServer({ port: 1, push, workspaces: ownWorkspaces, environment: {}, createHostHandlers: () => ({}) });
});
afterEach(() => vi.useRealTimers());

/** Opens a window whose page has loaded and connected. */
async function open(workspaceId = 'w'): Promise<FakeWindow> {
  const window = windows.createWindow({ workspaceId });
  await windows.whenOpened(window);
  const client = { clientId: `client-${window.id}`, webContentsId: window.id, workspaceId, capabilities: [] };
  // Clients are found by window id. Without this report a close request would go through unasked,
  // and pushes to the page would be lost.
  windows.clients.connected(client);
  return window as FakeWindow;
}

const pressClose = { key: 'w', control: true, meta: false, shift: false, alt: false };

test('a page decides whether its window closes', async () => {
  const window = await open();
  // From here `Date.now` and `setTimeout` share one clock that moves only when advanced. It starts
  // after `open`, which needs no timers moved by hand.
  vi.useFakeTimers();
  const target = { to: 'client', clientId: `client-${window.id}` };
  // Drops whatever opening pushed, so that the next check can compare the whole list.
  pushed = [];

  window.emit('shortcut', pressClose);
  window.close();
  expect(pushed).toEqual([['window:closeRequested', target, { source: 'keyboard-shortcut' }]]);
  windows.cancelPendingClose(window);
  // Well past the 3,000 ms after which an unanswered request closes the window, so the timer must
  // have been cleared.
  vi.advanceTimersByTime(10_000);
  expect(window.isDestroyed).toBe(false);

  window.emit('shortcut', pressClose);
  // 600 ms exceeds the 500 ms in which a close still counts as caused by the keys.
  vi.advanceTimersByTime(600);
  window.close();
  expect(pushed.at(-1)).toEqual(['window:closeRequested', target, { source: 'window-button' }]);
  // 2,900 ms after the request the page may still answer; 200 more make 3,100, past the limit of
  // 3,000.
  vi.advanceTimersByTime(2_900);
  expect(window.isDestroyed).toBe(false);
  vi.advanceTimersByTime(200);
  expect(window.isDestroyed).toBe(true);
});

test('a window closes at once when its page is gone, or the application ends', async () => {
  const lost = await open();
  windows.clients.disconnected(`client-${lost.id}`);
  lost.close();
  const [first, second] = [await open(), await open()];
  // `closeAll` waits up to a second for connected clients to go, so both are reported gone
  // beforehand.
  windows.clients.disconnected(`client-${first.id}`);
  windows.clients.disconnected(`client-${second.id}`);
  await windows.closeAll();
  expect([lost, first, second].map((window) => window.isDestroyed)).toEqual([true, true, true]);
});

test('several windows are named after their workspaces', async () => {
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const { id } = await addWorkspace({ name: 'Garden', rootPath: join(folder, 'garden') });
  const first = await open(id);
  expect(first.title).toBe('Quenlow');
  const second = await open('unknown');
  // The second window makes both take workspace names; an id that no workspace has falls back to
  // the application's name.
  expect([first.title, second.title]).toEqual(['Garden', 'Quenlow']);
  windows.updateWindowWorkspace(second.id, id);
  expect(second.title).toBe('Garden');
  // The new page script is installed after an asynchronous lookup that `updateWindowWorkspace`
  // doesn't wait for, hence the polling.
  await vi.waitFor(() => expect(second.pageScript).toContain(`"workspaceId":"${id}"`));
  windows.forceCloseWindow(second);
  expect(first.title).toBe('Quenlow');
});

test('what a page must not show itself opens elsewhere, or not at all', async () => {
  const window = await open();
  window.emit('navigationRefused', 'https://example.com/a');
  await windows.openUrl('mailto:a@example.com', window);
  expect(shell.calls).toEqual([
    ['openExternal', 'https://example.com/a'],
    ['openExternal', 'mailto:a@example.com'],
  ]);
  // A link of the application itself ends as a push to the page and leaves `shell.calls` alone.
  await windows.openUrl('orvikagents://settings', window);
  expect(pushed.at(-1)).toEqual(['deeplink:navigate', expect.anything(), { view: 'settings' }]);
  for (const url of ['javascript:alert(1)', 'file:///etc/passwd', 'orvikagents://nowhere']) {
    await expect(windows.openUrl(url, window)).rejects.toThrow();
  }
  expect(shell.calls).toHaveLength(2);
});

// Own pages are those under the folder of the entry page. `renderer-2` merely shares its
// beginning, and `..` is resolved before the comparison, which leads outside.
test.each([
  ['renderer/index.html?workspaceId=w', true],
  ['renderer/other.html', true],
  ['renderer-2/index.html', false],
  ['renderer/../bridge.js', false],
])('whether %s is a page of the application', (path, isOwn) => {
  expect(windows.isRendererAppUrl(`file://${folder}/${path}`)).toBe(isOwn);
  expect(windows.isRendererAppUrl(`https://example.com/${path}`)).toBe(false);
});

test('a page that keeps failing is not loaded forever', async () => {
  const window = await open();
  vi.useFakeTimers();
  // Each load fails at once and so schedules the next, a second later. The failure emitted below
  // starts the chain; the sixth failure exceeds the limit of five, so no sixth load follows.
  const load = vi.spyOn(window, 'load').mockImplementation(async () => window.emit('loadFailed', 'broken'));
  window.emit('loadFailed', 'broken');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(load).toHaveBeenCalledTimes(5);
});

test('a window has the colour of its page before that is there, or of another one', () => {
  // `URLSearchParams` encodes the `#`, which would otherwise begin the URL's fragment and hide the
  // colour.
  const url = (background: string) => `file://x/?${new URLSearchParams({ background })}`;
  // Runs without a pause, so no earlier window has loaded yet and lent its colour. `red` isn't six
  // hexadecimal digits after a `#`, so the theme's colour is taken, as with no address.
  const colors = [url('#2e3440'), url('red'), undefined].map((restoreUrl) => {
    windows.createWindow({ workspaceId: 'w', restoreUrl });
    return shell.windows.at(-1)?.options.backgroundColor;
  });
  expect(colors).toEqual(['#2e3440', '#f2f3f4', '#f2f3f4']);
  for (const window of shell.windows) window.url = url('#0d0e10');
  windows.createWindow({ workspaceId: 'w' });
  expect(shell.windows.at(-1)?.options.backgroundColor).toBe('#0d0e10');
});
