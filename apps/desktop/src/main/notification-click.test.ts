/*
 * Follows a notification click through the real chain: a page asks over the bridge, the window
 * server's handler passes the request to Notifications, and the shell sends it to a notification
 * service on a private session bus. The service then signals a click, and the test watches the
 * focus and the navigation event reach the right window. The setup order matters: bridge, display,
 * bus and service must exist before the shell opens, and the teardown goes the other way.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FakeService } from '@orvik/desktop-shell/fake-service';
import { openShell } from '@orvik/desktop-shell/open-shell';
import type { ShellHost } from '@orvik/desktop-shell/shell-host';
import { startDisplay, type VirtualDisplay } from '@orvik/testkit/display';
import { type PrivateBus, startBus } from '@orvik/testkit/session-bus';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Notifications } from './notifications.ts';
import { createDesktopPlatform } from './platform.ts';
import { ApplicationEnd } from './quit.ts';
import { startWindowServer } from './start/servers.ts';
import { WindowManager } from './window-manager.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvik-click-'));
const page = join(folder, 'page/index.html');
let display: VirtualDisplay;
let bus: PrivateBus;
let service: FakeService;
let shell: ShellHost;
let end: ApplicationEnd;

beforeAll(async () => {
  mkdirSync(join(folder, 'page'));
  // Assigning to an undeclared name in a classic script creates a global, which lets the test read
  // it later by evaluating 'target'.
  writeFileSync(page, '<!doctype html><script>desktopAPI.onNotificationNavigate((to) => { target = to; })</script>');
  await build({
    configFile: join(import.meta.dirname, '../bridge/vite.config.ts'),
    logLevel: 'error',
    build: { outDir: join(folder, 'bridge') },
  });
  [display, bus] = await Promise.all([startDisplay(), startBus()]);
  // The shell is to find the virtual display and private bus through these variables, so they are
  // set before openShell.
  vi.stubEnv('DISPLAY', display.name);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address);
  vi.stubEnv('XDG_RUNTIME_DIR', folder);
  const name = 'org.freedesktop.Notifications';
  const object = { destination: name, path: '/org/freedesktop/Notifications', interface: name };
  // Notify answers with the notification id 7, which the signal below has to repeat for the click
  // to find its notification.
  service = await FakeService.start(bus.address, object, { GetCapabilities: ['as', []], Notify: ['u', 7] });
  const opened = await openShell({ name: 'Click', id: 'orvik-click', command: ['true'] });
  if (!opened) throw new Error('Another instance runs');
  shell = opened;
  end = new ApplicationEnd(shell);
});
afterAll(async () => {
  // Keeps a process.exit during the quit from ending the test run before the display, the bus and
  // the folder are cleaned up.
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  // The optional calls here and below let the teardown run through when the setup failed halfway.
  await end?.quit();
  exit.mockRestore();
  service?.stop();
  await Promise.all([display?.end(), bus?.end()]);
  rmSync(folder, { recursive: true, force: true });
});

test('a click on a notification opens its session in the window of its workspace', async () => {
  const windows = new WindowManager({
    shell,
    appName: 'Click',
    files: { page, bridge: join(folder, 'bridge/bridge.js') },
  });
  const server = await startWindowServer({
    platform: createDesktopPlatform(shell),
    windows,
    end,
    registerDesktopHandlers(rpcServer) {
      const notifications = new Notifications({ shell, windows, push: rpcServer.push });
      rpcServer.handle('notification:show', (_context, title, body, workspaceId, sessionId) =>
        notifications.show({ title, body, workspaceId, sessionId }),
      );
    },
  });
  windows.setServer({ ...server, environment: {}, createHostHandlers: () => ({}) });
  const first = windows.createWindow({ workspaceId: 'first' });
  const second = windows.createWindow({ workspaceId: 'second' });
  await Promise.all([first, second].map((window) => windows.whenConnected(window)));
  // Focus starts on the other window, so that its later move to the first one can only come from
  // the click.
  await second.focus();
  await vi.waitFor(() => expect(shell.focusedWindow).toBe(second));

  await second.evaluate(`desktopAPI.showNotification('Done', 'All tests pass', 'first', 'session-1')`);
  // Summary and body are the fourth and fifth arguments of Notify; they sit at 4 and 5 because the
  // recorded call has one element before the arguments.
  await vi.waitFor(() => expect(service.calls.at(-1)?.slice(4, 6)).toEqual(['Done', 'All tests pass']));
  // In the desktop notification protocol, 'default' is the action of a click on the notification
  // itself.
  service.signal('ActionInvoked', 'us', [7, 'default']);
  await vi.waitFor(() => expect(shell.focusedWindow).toBe(first));
  // Until the navigation event arrives, 'target' is not defined and evaluating it fails, so the
  // whole evaluation is retried.
  await vi.waitFor(async () =>
    expect(await first.evaluate('target')).toEqual({ workspaceId: 'first', sessionId: 'session-1' }),
  );
});
