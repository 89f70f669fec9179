/*
 * Drives the desktop application on a virtual display through two runs in one process: windows
 * open, are saved on quitting, come back, zoom by keyboard and close. The single test is one long
 * story in which each step builds on the state left by the one before. Keys go through the display
 * to a window found by its title, while page state is read and set by evaluating scripts in the
 * window.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openShell } from '@orvik/desktop-shell/open-shell';
import type { ShellHost, ShellWindow } from '@orvik/desktop-shell/shell-host';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { addWorkspace } from '@orvik/shared/config/storage';
import { startDisplay, type VirtualDisplay } from '@orvik/testkit/display';
import { buildBridge } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { runDesktop } from './desktop.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvik-desktop-'));
const pages = { page: join(folder, 'page/index.html'), bridge: join(folder, 'bridge.js') };

/** Answers a request to close as the application's page does: what is open in it closes first. */
const PAGE = `<!doctype html><body><script>
  let dialogs = 0, answers = true;
  desktopAPI.onCloseRequested(({ source }) => {
    if (!answers) return;
    if (source === 'keyboard-shortcut' && dialogs > 0) dialogs--, desktopAPI.cancelCloseWindow();
    else desktopAPI.confirmCloseWindow();
  });
</script>`;

let display: VirtualDisplay;
const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);

beforeAll(async () => {
  display = await startDisplay();
  vi.stubEnv('DISPLAY', display.name);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'none:');
  mkdirSync(join(folder, 'page'));
  writeFileSync(pages.page, PAGE);
  writeFileSync(pages.bridge, await buildBridge());
});
// The display is undefined if it failed to start, and this hook runs even then.
afterAll(() => display?.end());

async function start(): Promise<ShellHost> {
  const shell = await openShell({ name: 'Quenlow', id: 'quenlow-test', command: ['true'] });
  if (!shell) throw new Error('Another instance runs');
  await runDesktop(shell, { appName: 'Quenlow', pages });
  return shell;
}

const titles = (shell: ShellHost) => Promise.all(shell.windows.map((window) => window.evaluate('document.title')));

/**
 * Focus arrives some time after the request, and keys pressed before that could miss the window.
 */
async function focus(window: ShellWindow | undefined): Promise<void> {
  await window?.focus();
  await vi.waitFor(() => expect(window?.isFocused).toBe(true));
}

test('windows come, close as their pages wish, and come back at the next start', async () => {
  let shell = await start();
  expect(await titles(shell)).toEqual(['Quenlow']);
  const [first] = shell.windows;
  const garden = await addWorkspace({ name: 'Garden', rootPath: join(folder, 'garden') });
  await first?.evaluate(`desktopAPI.openWorkspace('${garden.id}')`);
  // The first window was titled after the application while it was alone; with a second one open,
  // each shows its workspace.
  await vi.waitFor(async () => expect(await titles(shell)).toEqual(['My Workspace', 'Garden']));
  await first?.setBounds({ x: 40, y: 60, width: 1000, height: 700 });

  shell.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
  // The lock must be gone by now, since the second run starts in this same process and
  // configuration folder.
  expect(existsSync(join(CONFIG_DIR, '.server.lock'))).toBe(false);
  const { windows } = JSON.parse(readFileSync(join(CONFIG_DIR, 'window-state.json'), 'utf8'));
  expect(windows).toMatchObject([{ bounds: { x: 40, y: 60, width: 1000, height: 700 } }, { workspaceId: garden.id }]);

  // Forgets the exit of the first run, which would otherwise satisfy the wait at the end of the
  // test at once.
  exit.mockClear();
  shell = await start();
  expect(await titles(shell)).toEqual(['My Workspace', 'Garden']);
  const [one, two] = shell.windows;
  expect(await one?.getBounds()).toEqual({ x: 40, y: 60, width: 1000, height: 700 });

  await focus(two);
  // Each factor follows from the one before: 1 grows to 1.1, falls to 1 and then to 0.9, and
  // ctrl+0 returns it to 1.
  for (const [keys, factor] of [
    ['ctrl+plus', 1.1],
    ['ctrl+minus', 1],
    ['ctrl+minus', 0.9],
    ['ctrl+0', 1],
  ] as const) {
    await display.press('Garden', keys);
    await vi.waitFor(() => expect(two?.getZoom()).toBeCloseTo(factor));
  }
  // With a dialog open, ctrl+w closes only that: the page counts down from 1 to 0 and cancels the
  // closing of the window.
  await two?.evaluate('dialogs = 1');
  await display.press('Garden', 'ctrl+w');
  await vi.waitFor(async () => expect(await two?.evaluate('dialogs')).toBe(0));
  // The same open dialog does not hold back alt+F4, because the page cancels only for the keyboard
  // shortcut source. One window remains, and it takes the application's name again.
  await two?.evaluate('dialogs = 1');
  await display.press('Garden', 'alt+F4');
  await vi.waitFor(async () => expect(await titles(shell)).toEqual(['Quenlow']));

  await focus(one);
  // The page now neither confirms nor cancels, so the window has to close without its answer.
  await one?.evaluate('answers = false');
  const askedAt = Date.now();
  await display.press('Quenlow', 'ctrl+w');
  await vi.waitFor(() => expect(one?.isDestroyed).toBe(true));
  // The lower bound shows that the page was given time to answer, and that the window did not
  // simply close at once.
  expect(Date.now() - askedAt).toBeGreaterThan(2_500);
  // Closing the last window ends the application here, without a call to quit.
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
});
