/*
 * Exercises the desktop services over a private session bus, with fake services answering in place
 * of the desktop's own. One connection serves all the tests, while each fake belongs to the test
 * that starts it through `serve` and is stopped when that test ends. Calls are checked in what the
 * fake recorded, and signals go the other way, from the fake to the listeners. Much of this
 * arrives with nobody awaiting it, hence the polling with `vi.waitFor`.
 */
import { type PrivateBus, startBus } from '@orvik/testkit/session-bus';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import {
  keepDisplayAwake,
  Notifier,
  openPath,
  setLauncherCount,
  showItemInFolder,
  watchDarkness,
} from './desktop-services.ts';
import { FakeService } from './fake-service.ts';
import { showOpenDialog, showSaveDialog } from './file-dialogs.ts';
import { type BusObject, SessionBus } from './session-bus.ts';

let privateBus: PrivateBus;
let bus: SessionBus;
const services: FakeService[] = [];

beforeAll(async () => {
  privateBus = await startBus();
  const connected = await SessionBus.connect({ DBUS_SESSION_BUS_ADDRESS: privateBus.address });
  if (!connected) throw new Error('No bus');
  bus = connected;
});
afterEach(() => {
  // `splice(0)` empties the list while handing over its services, so a later test does not stop
  // them again.
  for (const service of services.splice(0)) service.stop();
});
afterAll(async () => {
  bus.close();
  await privateBus.end();
});

/**
 * `answers` gives each member the signature and value of its reply. `name` differs from
 * `destination` only for the portal, which offers several interfaces under one destination.
 */
async function serve(
  destination: string,
  path: string,
  answers: Record<string, [string, unknown]>,
  name = destination,
): Promise<FakeService> {
  const object: BusObject = { destination, path, interface: name };
  const service = await FakeService.start(privateBus.address, object, answers);
  services.push(service);
  return service;
}

it('shows a notification and hears the click on it alone', async () => {
  const application = { name: 'Quenlow', id: 'quenlow' };
  // This has to come before `serve`: `create` gives null only while nobody owns the name.
  expect(await Notifier.create(bus, application)).toBeNull();
  const service = await serve('org.freedesktop.Notifications', '/org/freedesktop/Notifications', {
    GetCapabilities: ['as', ['body-markup']],
    Notify: ['u', 7],
  });
  const notifier = await Notifier.create(bus, application);
  const onClick = vi.fn();
  await notifier?.show({ title: 'Done', body: 'a < b', icon: '/icon.png', onClick });
  // Call 0 was `GetCapabilities`. The slice keeps the member and its first six arguments, leaving
  // out the hints and the timeout. The body is escaped because the fake claims `body-markup`.
  expect(service.calls[1]?.slice(0, 7)).toEqual([
    'Notify',
    'Quenlow',
    0,
    '/icon.png',
    'Done',
    'a &lt; b',
    ['default', ''],
  ]);

  // No handler is kept under 8; 7 is the id that `Notify` answered.
  service.signal('ActionInvoked', 'us', [8, 'default']);
  service.signal('ActionInvoked', 'us', [7, 'default']);
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledOnce());
});

it('keeps the display awake until it is stopped', async () => {
  const service = await serve('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver', {
    Inhibit: ['u', 42],
    UnInhibit: ['', null],
  });
  const awake = keepDisplayAwake(bus, 'Quenlow', 'An agent is working');
  expect(awake.isStarted).toBe(true);
  // `Inhibit` may still be unanswered here, so `stop` sends `UnInhibit` once the cookie 42 is
  // there. The second `stop` returns early, which leaves two calls in all.
  awake.stop();
  awake.stop();
  expect(awake.isStarted).toBe(false);
  await vi.waitFor(() => expect(service.calls).toHaveLength(2));
  expect(service.calls).toEqual([
    ['Inhibit', 'Quenlow', 'An agent is working'],
    ['UnInhibit', 42],
  ]);
});

it('sends the launcher its number', async () => {
  const listener = vi.fn();
  const launcher = { path: '/com/canonical/unity/launcherentry/1', interface: 'com.canonical.Unity.LauncherEntry' };
  // The connection listens to its own name, so it hears the signal it sends itself.
  await bus.onSignal({ destination: bus.name, ...launcher }, 'Update', listener);
  setLauncherCount(bus, 'quenlow', 3);
  await vi.waitFor(() => expect(listener).toHaveBeenCalledOnce());
  const [uri, properties] = listener.mock.calls[0] ?? [];
  expect(uri).toBe('application://quenlow.desktop');
  expect(JSON.stringify(properties)).toMatch(/"count",.*\[3\].*"count-visible",.*\[true\]/);
});

it('follows the colours of the desktop', async () => {
  const settings = 'org.freedesktop.portal.Settings';
  const path = '/org/freedesktop/portal/desktop';
  // The reply is a variant within a variant, as `Read` gives it; unwrapped twice it yields 1,
  // which means dark. The signal below wraps its 2 only once.
  const answers: Record<string, [string, unknown]> = { Read: ['v', ['v', ['u', 1]]] };
  const service = await serve('org.freedesktop.portal.Desktop', path, answers, settings);
  const onDark = vi.fn();
  await watchDarkness(bus, onDark);
  expect(onDark).toHaveBeenLastCalledWith(true);
  service.signal('SettingChanged', 'ssv', ['org.freedesktop.appearance', 'color-scheme', ['u', 2]]);
  await vi.waitFor(() => expect(onDark).toHaveBeenLastCalledWith(false));
});

it('reveals a file in the file manager, and does the same with a program that is to be opened', async () => {
  const service = await serve('org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', {
    ShowItems: ['', null],
  });
  await showItemInFolder(bus, '/tmp/a b.txt');
  // An answer may call it a report.
  await openPath(bus, '/tmp/report.desktop');
  // The second path ends in `.desktop`, so `openPath` shows it in its folder and starts no opener.
  expect(service.calls).toEqual([
    ['ShowItems', ['file:///tmp/a%20b.txt'], ''],
    ['ShowItems', ['file:///tmp/report.desktop'], ''],
  ]);
});

it("asks for files with the desktop's own dialog", async () => {
  const path = '/org/freedesktop/portal/desktop';
  const answers: Record<string, [string, unknown]> = { OpenFile: ['o', '/x'], SaveFile: ['o', '/x'] };
  const service = await serve('org.freedesktop.portal.Desktop', path, answers, 'org.freedesktop.portal.FileChooser');
  // Plays the user's answer. The token exists only once the call has arrived, so it waits for
  // that, then builds the request's path from token and bus name: `:1.5` becomes `1_5`.
  const respond = async (member: string, code: number, uris: string[]) => {
    await vi.waitFor(() => expect(service.calls.at(-1)?.[0]).toBe(member));
    const token = JSON.stringify(service.calls.at(-1)).match(/orvik_\w+/)?.[0];
    const request = `${path}/request/${bus.name.slice(1).replaceAll('.', '_')}/${token}`;
    const object = { destination: '', path: request, interface: 'org.freedesktop.portal.Request' };
    service.signal('Response', 'ua{sv}', [code, [['uris', ['as', uris]]]], object);
  };

  // Not awaited yet, since the dialog settles only after `respond` has sent its signal.
  const opened = showOpenDialog(bus, null, { filters: [{ name: 'Images', extensions: ['png'] }] });
  await respond('OpenFile', 0, ['file:///tmp/a%20b.png', 'file:///tmp/c.png']);
  expect(await opened).toEqual({ canceled: false, filePaths: ['/tmp/a b.png', '/tmp/c.png'] });

  const saved = showSaveDialog(bus, null, { defaultPath: '/tmp/page.pdf' });
  // Code 1 stands for a cancelled dialog, which saving reports as null.
  await respond('SaveFile', 1, []);
  expect(await saved).toBeNull();
});
