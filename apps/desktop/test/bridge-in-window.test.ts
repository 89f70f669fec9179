/*
 * Tries the whole path between a page and its host in a real browser window on a virtual display.
 * The bridge is bundled, composed into a page script and set before the page loads; calls on
 * `desktopAPI` then arrive as window messages, which the link answers by evaluating expressions in
 * the page. Events from the host take that second way too.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openShell } from '@orvik/desktop-shell/open-shell';
import { startDisplay } from '@orvik/testkit/display';
import { build } from 'vite';
import { afterEach, expect, it, vi } from 'vitest';
import { BridgeLink, composeBridgeScript, HOST_BINDING } from '../src/shared/bridge-link.ts';

const cleanup = new AsyncDisposableStack();
// Deferred steps run in reverse order: the shell ends before its display, and the folder goes
// last. A disposed stack takes no further steps, so another test would need its own.
afterEach(() => cleanup.disposeAsync());

it("carries the calls of a window's page to the host", async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvik-window-')));
  cleanup.defer(() => rmSync(folder, { recursive: true }));
  const entryUrl = pathToFileURL(join(folder, 'index.html')).href;
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Window</title>');
  // The bundle stays in memory, and its first output becomes part of the page script.
  const built = await build({
    configFile: join(import.meta.dirname, '../src/bridge/vite.config.ts'),
    logLevel: 'error',
    build: { write: false },
  });
  const [result] = Array.isArray(built) ? built : [];

  const display = await startDisplay();
  cleanup.defer(() => display.end());
  vi.stubEnv('DISPLAY', display.name);
  const shell = await openShell({ name: 'Trial', id: 'orvik-bridge-trial', command: ['true'] });
  if (!shell) throw new Error('Another instance runs');
  cleanup.defer(async () => {
    // `process.exit` is stubbed meanwhile, so that ending the shell does not end the test's own
    // process.
    const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
    await shell.exit(0);
    exit.mockRestore();
  });

  const window = shell.createWindow({
    width: 800,
    height: 600,
    backgroundColor: '#F5F2EA',
    // A prefix is compared because the page is loaded with a query behind `entryUrl`.
    isOwnUrl: (url) => url.startsWith(entryUrl),
  });
  const removed: string[] = [];
  const link = new BridgeLink((expression) => window.evaluate(expression), {
    'workspace:remove': (id) => {
      if (id === 'locked') throw new Error('It is in use');
      return removed.push(id) > 0;
    },
  });
  window.on('message', (text) => void link.receive(text));
  const settings = { webContentsId: window.id, workspaceId: 'one', port: 1, token: 'secret', remoteServer: null };
  const script = composeBridgeScript(result?.output[0].code ?? '', { entryUrl, environment: {}, ...settings });
  window.setPageScript(script, HOST_BINDING);
  await window.load(`${entryUrl}?workspaceId=one`);

  expect(await window.evaluate('desktopAPI.removeWorkspace("two")')).toBe(true);
  expect(removed).toEqual(['two']);
  await expect(window.evaluate('desktopAPI.removeWorkspace("locked")')).rejects.toThrow('It is in use');

  // Subscribes before the event is sent. `void` makes the expression yield nothing; otherwise the
  // evaluation could wait for a promise that only the later `send` resolves.
  await window.evaluate(
    `void (globalThis.progress = new Promise((resolve) => desktopAPI.onTransferProgress(resolve)))`,
  );
  await link.send('transfer:progress', { sessionIndex: 0, sessionCount: 1, chunkSent: 2, chunkTotal: 3 });
  expect(await window.evaluate('progress')).toMatchObject({ chunkSent: 2 });
});
