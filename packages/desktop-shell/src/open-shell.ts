/*
 * Builds the host through which the application reaches its windows, dialogs, notifications and
 * folders. Opening it connects to the session bus, creates the shell and then claims the single
 * instance, and an instance that runs already ends the attempt. Windows share one browser, which
 * starts on first demand and is forgotten when it exits, so that a later window starts another.
 * Where the bus or a window is absent, calls fall back to small programs or do without. Exit runs
 * once, in a fixed order that ends the process.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { t } from '@orvik/shared/i18n/t';
import type { ConfirmDialogSpec, OpenFileDialogResult, OpenFileDialogSpec } from '@orvik/shared/protocol/capabilities';
import { createLogger } from '@orvik/shared/utils/debug';
import { messageOf } from '@orvik/shared/utils/errors';
import { BrowserWindow } from './browser-window.ts';
import {
  keepDisplayAwake,
  Notifier,
  openPath,
  openWithDesktop,
  setLauncherCount,
  showItemInFolder,
  watchDarkness,
} from './desktop-services.ts';
import { Emitter } from './emitter.ts';
import { showOpenDialog, showSaveDialog } from './file-dialogs.ts';
import { openHiddenPage } from './hidden-page.ts';
import { registerScheme } from './scheme.ts';
import { SessionBus } from './session-bus.ts';
import type {
  DisplayAwake,
  HiddenPage,
  ImageResponse,
  SaveFileDialogSpec,
  ShellEvents,
  ShellFolders,
  ShellHost,
  ShellNotification,
  ShellOptions,
  ShellProxy,
  ShellWindow,
  WindowOptions,
} from './shell-host.ts';
import { becomeSingleInstance } from './single-instance.ts';
import { WindowBrowser } from './window-browser.ts';
import { runZenity } from './zenity.ts';

const log = createLogger('shell');

/**
 * Opens the desktop for the application. Null when it runs already: that instance has got this launch, and this process
 * has nothing left to do.
 */
export async function openShell(options: ShellOptions): Promise<ShellHost | null> {
  const folders = resolveFolders(options);
  mkdirSync(folders.userData, { recursive: true, mode: 0o700 });
  // Made apart from the shell, because the single-instance callback below emits on the same object
  // the shell's listeners are registered with.
  const events = new Emitter<ShellEvents>();
  const bus = await SessionBus.connect();
  // Null both without a bus and when the service fails; the shell then reports notifications as
  // unsupported.
  const notifier = bus && (await tryService(Notifier.create(bus, options)));
  const shell = new DesktopShell(options, folders, events, bus, notifier);
  if (bus) await tryService(watchDarkness(bus, (isDark) => shell.setDark(isDark)));
  // Last, so that no launch is told before somebody can listen.
  const instance = await becomeSingleInstance(
    folders.userData,
    { argv: process.argv, workingDirectory: process.cwd() },
    ({ argv, workingDirectory }) => events.emit('secondLaunch', argv, workingDirectory),
  );
  if (instance) {
    // The claim is given up among the exit steps, before a relaunched process is started.
    shell.onExit(() => instance.release());
    return shell;
  }
  bus?.close();
  return null;
}

/** The desktop as the installed browser, the session bus and small programs offer it. */
class DesktopShell implements ShellHost {
  readonly platform = process.platform;
  readonly folders: ShellFolders;
  readonly notificationsSupported: boolean;
  isDark = false;
  readonly #options: ShellOptions;
  readonly #events: Emitter<ShellEvents>;
  readonly #bus: SessionBus | null;
  readonly #notifier: Notifier | null;
  readonly #windows: BrowserWindow[] = [];
  /**
   * Handed to the windows as the map itself, so a handler registered later reaches windows that
   * exist already.
   */
  readonly #imageHandlers = new Map<string, (url: string) => Promise<ImageResponse>>();
  readonly #exitSteps: (() => void)[] = [];
  #browser: Promise<WindowBrowser> | undefined;
  /**
   * Undefined means that no proxy was ever set, and a new browser is then left alone. Null is a
   * setting of its own and is passed on.
   */
  #proxy: ShellProxy | null | undefined;
  #restarts = false;
  #exit: Promise<void> | undefined;

  constructor(
    options: ShellOptions,
    folders: ShellFolders,
    events: Emitter<ShellEvents>,
    bus: SessionBus | null,
    notifier: Notifier | null,
  ) {
    this.#options = options;
    this.folders = folders;
    this.#events = events;
    this.#bus = bus;
    this.#notifier = notifier;
    this.notificationsSupported = notifier !== null;
  }

  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): () => void {
    return this.#events.on(event, listener);
  }

  get windows(): readonly ShellWindow[] {
    // A copy, so that callers can close windows while they loop over it.
    return [...this.#windows];
  }

  get focusedWindow(): ShellWindow | null {
    return this.#windows.find((window) => window.isFocused) ?? null;
  }

  /**
   * A listener must call hold() before emit returns: the flag is read right after it, and a later
   * call changes nothing. Without a hold the shell exits with code 0.
   */
  quit(): void {
    let isHeld = false;
    this.#events.emit('quitRequested', {
      hold() {
        isHeld = true;
      },
    });
    if (!isHeld) void this.exit(0);
  }

  exit(code: number): Promise<void> {
    // Repeated calls share the first exit, and the code of a later call is ignored.
    this.#exit ??= this.#end(code);
    return this.#exit;
  }

  relaunch(): void {
    // Just a note for the exit, which starts the command again as its last act.
    this.#restarts = true;
  }

  onExit(step: () => void): void {
    this.#exitSteps.push(step);
  }

  async registerScheme(scheme: string): Promise<void> {
    await registerScheme(this.#options, scheme);
  }

  prepareWindows(): void {
    // Whoever wants a window then is told of a failure.
    this.#startBrowser().catch(() => {});
  }

  createWindow(options: WindowOptions): ShellWindow {
    // The application's name and icon are defaults that the window's own options override.
    const window = new BrowserWindow(
      { title: this.#options.name, icon: this.#options.icon, ...options },
      {
        // A function instead of a browser, so that the window asks for whichever browser runs at
        // that moment.
        browser: () => this.#startBrowser(),
        imageHandlers: this.#imageHandlers,
        onClosed: (closed) => {
          this.#windows.splice(this.#windows.indexOf(closed), 1);
          // After the window's own listeners.
          if (this.#windows.length === 0) queueMicrotask(() => this.#events.emit('lastWindowClosed'));
        },
        onError: (error) => log.error(`Window ${window.id}: ${messageOf(error)}`),
        onDark: (isDark) => this.setDark(isDark),
      },
    );
    this.#windows.push(window);
    return window;
  }

  async showMessageBox(parent: ShellWindow | null, spec: ConfirmDialogSpec): Promise<{ response: number }> {
    const { cancelId = 0 } = spec;
    // A dialog without buttons could not be answered by a click, so it gets an "OK".
    const buttons = spec.buttons.length > 0 ? spec.buttons : [t('common.ok')];
    // A parent that is null or has been closed is not found, and the question then goes to the
    // separate program.
    const window = this.#find(parent);
    const answer = window
      ? await window.showDialog('showMessageBox', { ...spec, buttons, cancelId })
      : await askZenity({ ...spec, buttons });
    // Anything but an index, such as undefined after a dismissal or an interrupted dialog, counts
    // as the cancel button, which is 0 unless the caller names another.
    return { response: typeof answer === 'number' ? answer : cancelId };
  }

  showOpenDialog(parent: ShellWindow | null, spec: OpenFileDialogSpec): Promise<OpenFileDialogResult> {
    return showOpenDialog(this.#bus, this.#find(parent), spec);
  }

  showSaveDialog(parent: ShellWindow | null, spec: SaveFileDialogSpec): Promise<string | null> {
    return showSaveDialog(this.#bus, this.#find(parent), spec);
  }

  async showErrorBox(title: string, message: string): Promise<void> {
    // Written first, so the message is on record even if no dialog can be shown.
    process.stderr.write(`${title}\n${message}\n`);
    await askZenity({ type: 'error', buttons: [t('common.ok')], title, message });
  }

  async showNotification(notification: ShellNotification): Promise<void> {
    await this.#notifier?.show({ icon: this.#options.icon, ...notification });
  }

  setBadgeCount(count: number): void {
    if (this.#bus) setLauncherCount(this.#bus, this.#options.id, count);
  }

  setDockIcon(): void {}

  setDockText(): void {}

  setApplicationMenu(): void {}

  keepDisplayAwake(reason: string): DisplayAwake {
    return keepDisplayAwake(this.#bus, this.#options.name, reason);
  }

  setDark(isDark: boolean): void {
    // Both the session bus and the windows report darkness, so the same value can arrive twice;
    // listeners hear of a change once.
    if (this.isDark === isDark) return;
    this.isDark = isDark;
    this.#events.emit('darkChanged', isDark);
  }

  async openExternal(url: string): Promise<void> {
    // Parsing rejects text that is not an absolute URL before anything is handed to the desktop.
    await openWithDesktop(new URL(url).href);
  }

  async openPath(path: string): Promise<void> {
    // Relative paths are taken from this process's working directory.
    await openPath(this.#bus, resolve(path));
  }

  async showItemInFolder(path: string): Promise<void> {
    await showItemInFolder(this.#bus, resolve(path));
  }

  async setProxy(proxy: ShellProxy | null): Promise<void> {
    // Stored before the browser is awaited, so that one started later gets it in #launch. A
    // browser that runs already is told directly, and none is started for this.
    this.#proxy = proxy;
    await (await this.#browser)?.setProxy(proxy);
  }

  serveImages(scheme: string, handler: (url: string) => Promise<ImageResponse>): void {
    this.#imageHandlers.set(scheme, handler);
  }

  async systemThumbnail(): Promise<null> {
    return null;
  }

  openHiddenPage(size: { width: number; height: number }): Promise<HiddenPage> {
    return openHiddenPage(size);
  }

  #find(window: ShellWindow | null): BrowserWindow | null {
    // Compares by identity and so turns the public interface back into the shell's own class,
    // whose showDialog the interface need not offer.
    return this.#windows.find((own) => own === window) ?? null;
  }

  #startBrowser(): Promise<WindowBrowser> {
    // Concurrent callers share one launch. A failed one is cleared before the error is passed on,
    // so the next window tries afresh.
    this.#browser ??= this.#launch().catch((error: unknown) => {
      this.#browser = undefined;
      throw error;
    });
    return this.#browser;
  }

  async #launch(): Promise<WindowBrowser> {
    const browser = await WindowBrowser.start(this.folders, this.#options.id);
    // After an exit the field is emptied, and the next window starts a new browser instead of
    // getting the dead one.
    void browser.exited.then(() => {
      this.#browser = undefined;
    });
    if (this.#proxy !== undefined) await browser.setProxy(this.#proxy);
    return browser;
  }

  /**
   * Listeners are told first, while browser and bus are still there. Then the browser closes, the
   * bus follows, and the exit steps run in the order they were added. A restart comes after them,
   * since the new process would otherwise find this one's claim and hand its launch over.
   */
  async #end(code: number): Promise<void> {
    this.#events.emit('willExit');
    // A browser that does not start has already told whoever wanted a window.
    const browser = await this.#browser?.catch(() => undefined);
    await browser?.close();
    this.#bus?.close();
    for (const step of this.#exitSteps) step();
    if (this.#restarts) {
      const [program, ...args] = this.#options.command;
      // Detached, without shared streams and unreferenced, so that the child outlives this
      // process.
      spawn(program, args, { stdio: 'ignore', detached: true }).unref();
    }
    process.exit(code);
  }
}

/** Undefined when there is no such program, or the dialog was dismissed. */
async function askZenity({
  type,
  buttons,
  title = '',
  message,
  detail,
}: ConfirmDialogSpec): Promise<number | undefined> {
  // A single button becomes the label of the program's own OK button. Several are passed as extra
  // buttons, with --switch hiding the standard ones, and the program then prints the label that
  // was pressed.
  const [only, ...others] = buttons;
  const output = await runZenity([
    type === 'error' && others.length === 0 ? '--error' : '--question',
    '--no-markup',
    `--title=${title}`,
    `--text=${[message, detail].filter(Boolean).join('\n\n')}`,
    ...(others.length === 0
      ? [`--ok-label=${only}`]
      : ['--switch', ...buttons.map((label) => `--extra-button=${label}`)]),
  ]);
  // With the buttons "Keep" and "Delete", the output "Delete" and a line break gives 1. Equal
  // labels cannot be told apart, so the first one's index is returned.
  const chosen = buttons.indexOf(output?.trim() ?? '');
  return chosen === -1 ? undefined : chosen;
}

/** A service that the desktop lacks or that fails is done without. */
async function tryService<T>(service: Promise<T>): Promise<T | null> {
  // Awaited inside the try, so that a rejection ends here as a warning and null and does not stop
  // the shell from opening.
  try {
    return await service;
  } catch (error) {
    log.warn(`A service of the desktop is missing: ${messageOf(error)}`);
    return null;
  }
}

/**
 * A folder named in the options wins, then the XDG variable, then the usual place in the home
 * directory. An empty variable counts as unset. With the id "orvik-trial" and nothing else given,
 * userData is .config/orvik-trial in the home directory and sessionData is "browser" below it. A
 * changed userData moves the session, logs and crash dumps along, but not the cache.
 */
function resolveFolders({ id, folders }: ShellOptions): ShellFolders {
  const home = homedir();
  const { XDG_CONFIG_HOME, XDG_CACHE_HOME } = process.env;
  const userData = folders?.userData ?? join(XDG_CONFIG_HOME || join(home, '.config'), id);
  return {
    userData,
    sessionData: folders?.sessionData ?? join(userData, 'browser'),
    cache: folders?.cache ?? join(XDG_CACHE_HOME || join(home, '.cache'), id),
    logs: folders?.logs ?? join(userData, 'logs'),
    crashDumps: folders?.crashDumps ?? join(userData, 'crash-dumps'),
    documents: folders?.documents ?? findDocuments(XDG_CONFIG_HOME || join(home, '.config')),
  };
}

/** Desktops name this folder in the user's language. */
function findDocuments(configFolder: string): string {
  const file = join(configFolder, 'user-dirs.dirs');
  const lines = existsSync(file) ? readFileSync(file, 'utf8') : '';
  // A line XDG_DOCUMENTS_DIR="$HOME/Texte" gives the folder Texte in the home directory. Without
  // the file or the line it is Documents there. An absolute path has no $HOME in it and stays as
  // it is.
  const path = lines.match(/^XDG_DOCUMENTS_DIR="(.+)"$/m)?.[1] ?? '$HOME/Documents';
  return path.replace('$HOME', homedir());
}
