import { type ChildProcess, spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { environmentWithoutSecrets } from '@orvik/shared/utils/child-env';
import { type BusObject, type SessionBus, unwrap, type Variant } from './session-bus.ts';
import type { DisplayAwake, ShellNotification } from './shell-host.ts';

const NOTIFICATIONS: BusObject = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
const SCREEN_SAVER: BusObject = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
};
const FILE_MANAGER: BusObject = {
  destination: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};
const PORTAL_SETTINGS: BusObject = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
};

/** Milliseconds after which a program that still runs counts as started. */
const OPENER_TIME = 3000;

/** Shows notifications of the desktop and hears of clicks on them. */
export class Notifier {
  readonly #bus: SessionBus;
  readonly #application: { name: string; id: string };
  readonly #readsMarkup: boolean;
  readonly #clicks = new Map<unknown, () => void>();

  /** Null where the desktop has none. */
  static async create(bus: SessionBus, application: { name: string; id: string }): Promise<Notifier | null> {
    if (!(await bus.hasService(NOTIFICATIONS.destination))) return null;
    const [capabilities] = await bus.call(NOTIFICATIONS, 'GetCapabilities');
    const readsMarkup = Array.isArray(capabilities) && capabilities.includes('body-markup');
    const notifier = new Notifier(bus, application, readsMarkup);
    await bus.onSignal(NOTIFICATIONS, 'ActionInvoked', (id) => notifier.#clicks.get(id)?.());
    await bus.onSignal(NOTIFICATIONS, 'NotificationClosed', (id) => notifier.#clicks.delete(id));
    return notifier;
  }

  private constructor(bus: SessionBus, application: { name: string; id: string }, readsMarkup: boolean) {
    this.#bus = bus;
    this.#application = application;
    this.#readsMarkup = readsMarkup;
  }

  async show({ title, body, icon = '', onClick }: ShellNotification): Promise<void> {
    const hints: [string, Variant][] = [
      ['desktop-entry', ['s', this.#application.id]],
      ['sound-name', ['s', 'message-new-instant']],
    ];
    const text = this.#readsMarkup ? escapeMarkup(body) : body;
    // The action named "default" is a click on the notification itself.
    const actions = onClick ? ['default', ''] : [];
    const [id] = await this.#bus.call(NOTIFICATIONS, 'Notify', 'susssasa{sv}i', [
      this.#application.name,
      0,
      icon,
      title,
      text,
      actions,
      hints,
      -1,
    ]);
    if (onClick) this.#clicks.set(id, onClick);
  }
}

/** Shows a number on the application's launcher. */
export function setLauncherCount(bus: SessionBus, applicationId: string, count: number): void {
  const properties: [string, Variant][] = [
    ['count', ['x', count]],
    ['count-visible', ['b', count > 0]],
  ];
  bus.sendSignal('/com/canonical/unity/launcherentry/1', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
    `application://${applicationId}.desktop`,
    properties,
  ]);
}

/** Asks the screen saver to wait; where there is none, the system's log-in manager. */
export function keepDisplayAwake(bus: SessionBus | null, application: string, reason: string): DisplayAwake {
  let isStarted = true;
  let helper: ChildProcess | undefined;
  const inhibited = inhibitScreenSaver();

  async function inhibitScreenSaver(): Promise<unknown> {
    try {
      if (!bus) throw new Error('There is no session bus');
      return (await bus.call(SCREEN_SAVER, 'Inhibit', 'ss', [application, reason]))[0];
    } catch {
      if (!isStarted) return undefined;
      // It holds as long as its program runs, and that ends with the pipe from this process.
      helper = spawn('systemd-inhibit', ['--what=idle', `--who=${application}`, `--why=${reason}`, 'cat'], {
        stdio: ['pipe', 'ignore', 'ignore'],
      });
      for (const event of ['error', 'exit']) {
        helper.on(event, () => {
          isStarted = false;
        });
      }
      return undefined;
    }
  }

  return {
    get isStarted() {
      return isStarted;
    },
    stop() {
      if (!isStarted) return;
      isStarted = false;
      helper?.stdin?.end();
      void inhibited.then((cookie) => {
        if (cookie !== undefined) bus?.call(SCREEN_SAVER, 'UnInhibit', 'u', [cookie]).catch(() => {});
      });
    },
  };
}

/** Tells whether the desktop is dark, at once and after each change; says nothing where the desktop does not tell. */
export async function watchDarkness(bus: SessionBus, onDark: (isDark: boolean) => void): Promise<void> {
  if (!(await bus.hasService(PORTAL_SETTINGS.destination))) return;
  const [namespace, key] = ['org.freedesktop.appearance', 'color-scheme'];
  await bus.onSignal(PORTAL_SETTINGS, 'SettingChanged', (changed, name, value) => {
    if (changed === namespace && name === key) onDark(unwrap(value) === 1);
  });
  const [value] = await bus.call(PORTAL_SETTINGS, 'Read', 'ss', [namespace, key]);
  // This old call wraps its answer twice.
  onDark(unwrap(unwrap(value)) === 1);
}

export async function showItemInFolder(bus: SessionBus | null, path: string): Promise<void> {
  try {
    if (!bus) throw new Error('There is no session bus');
    await bus.call(FILE_MANAGER, 'ShowItems', 'ass', [[pathToFileURL(path).href], '']);
  } catch {
    await openWithDesktop(dirname(path));
  }
}

/** The openers of some desktops run a desktop entry, and those of Wine a Windows program, instead of showing it. */
const PROGRAM = /\.(?:desktop|exe|msi|lnk)$/i;

/** Opens a file or folder with the user's program for it. One that is a program itself is only shown where it lies. */
export async function openPath(bus: SessionBus | null, path: string): Promise<void> {
  if (PROGRAM.test(path)) await showItemInFolder(bus, path);
  else await openWithDesktop(path);
}

/** Opens an address or an absolute path with the user's program for it. */
export async function openWithDesktop(target: string): Promise<void> {
  const child = spawn('xdg-open', [target], { stdio: 'ignore', detached: true, env: environmentWithoutSecrets() });
  child.unref();
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  child.on('error', reject);
  child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`xdg-open failed (${code}): ${target}`))));
  // Some desktops keep the opener alive as long as the program runs.
  const timer = setTimeout(resolve, OPENER_TIME);
  await promise.finally(() => clearTimeout(timer));
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
