import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type BrowserProcess, startBrowser } from './browser-process.ts';
import type { DevToolsPipe, DevToolsSession } from './devtools.ts';
import type { ShellFolders, ShellProxy } from './shell-host.ts';

/** What the browser tells a window about itself. */
export interface WindowListener {
  tellFocus(isFocused: boolean): void;
  /** The focus has moved; the page knows whether it has it. */
  checkFocus(): void;
  tellSize(width: number, height: number): void;
  /** The window is gone, for whatever reason. */
  tellClosed(): void;
}

/** The page of a window, for as long as that exists. */
export interface WindowPage {
  browser: WindowBrowser;
  session: DevToolsSession;
  /** Also the id of the page's main frame. */
  targetId: string;
  windowId: number;
  tabId: number;
}

export interface WindowPlace {
  width: number;
  height: number;
  /** In the middle of the screen when left out. */
  left?: number | undefined;
  top?: number | undefined;
  /** Address of what the window shows until its page is there. */
  emptyPage: string;
}

interface OpenWindow {
  listener: WindowListener;
  tabId: number;
  attached: PromiseWithResolvers<{ session: DevToolsSession; targetId: string }>;
}

/** Function by which the helper reaches the host. */
const HELPER_BINDING = 'tellHost';

/** Without a question to the user. */
const PERMISSIONS = [
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'localNetworkAccess',
  'localNetwork',
  'loopbackNetwork',
] as const;

/**
 * The browser that holds all windows. An extension opens them: nothing else makes one without the browser's own bars that
 * has its place from the start. It also sets zoom and proxy, for which there is no DevTools command.
 */
export class WindowBrowser {
  readonly exited: Promise<unknown>;
  readonly root: DevToolsSession;
  readonly #process: BrowserProcess;
  readonly #helper: DevToolsSession;
  readonly #windows = new Map<number, OpenWindow>();
  readonly #inspectors = new Map<string, string>();
  #focusTimer: NodeJS.Timeout | undefined;
  /** Settles when every window that is being opened is in `#windows`. */
  #opening: Promise<unknown> = Promise.resolve();

  static async start(folders: ShellFolders, windowClass: string): Promise<WindowBrowser> {
    writeFirstPreferences(folders.sessionData);
    const process = await startWhenFree(folders, [
      '--no-startup-window',
      '--hide-crash-restore-bubble',
      '--enable-unsafe-extension-debugging',
      // Module scripts of a page from files are blocked otherwise.
      '--allow-file-access-from-files',
      `--class=${windowClass}`,
      `--disk-cache-dir=${folders.cache}`,
      // Scroll bars that take no room, as on other systems.
      '--enable-features=OverlayScrollbar',
      // Wayland lets no program place its windows.
      ...(globalThis.process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    ]);
    try {
      const browser = new WindowBrowser(process, await attachHelper(process.pipe));
      await browser.#listen();
      return browser;
    } catch (error) {
      await process.close();
      throw error;
    }
  }

  private constructor(process: BrowserProcess, helper: DevToolsSession) {
    this.#process = process;
    this.#helper = helper;
    this.root = process.pipe.browser;
    this.exited = process.exited;
  }

  /** Opens a window on an empty page that waits until its session resumes it. */
  async openWindow(listener: WindowListener, place: WindowPlace, isHidden: boolean): Promise<WindowPage> {
    const created = this.#create(listener, place, isHidden);
    this.#opening = Promise.allSettled([this.#opening, created]);
    const windowId = await created;
    const window = this.#windows.get(windowId);
    if (!window) throw new Error('The window closed while it was opened');
    return { browser: this, windowId, tabId: window.tabId, ...(await window.attached.promise) };
  }

  /** Shows a window that was opened hidden. */
  async showWindow(windowId: number, place: WindowPlace): Promise<void> {
    await this.#helper.evaluate(`shell.show(${windowId}, ${JSON.stringify(place)})`);
  }

  async setZoom(tabId: number, factor: number): Promise<void> {
    await this.#helper.evaluate(`shell.setZoom(${tabId}, ${factor})`);
  }

  async setProxy(proxy: ShellProxy | null): Promise<void> {
    const value = proxy
      ? {
          mode: 'fixed_servers',
          rules: {
            ...(proxy.http && { proxyForHttp: proxyServer(proxy.http) }),
            ...(proxy.https && { proxyForHttps: proxyServer(proxy.https) }),
            bypassList: proxy.bypass ?? [],
          },
        }
      : { mode: 'direct' };
    await this.#helper.evaluate(`chrome.proxy.settings.set({ value: ${JSON.stringify(value)} })`);
  }

  async toggleInspector(targetId: string): Promise<void> {
    const open = this.#inspectors.get(targetId);
    this.#inspectors.delete(targetId);
    const { targetInfos } = await this.root.send('Target.getTargets');
    if (open && targetInfos.some((target) => target.targetId === open)) {
      await this.root.send('Target.closeTarget', { targetId: open });
    } else {
      this.#inspectors.set(targetId, (await this.root.send('Target.openDevTools', { targetId })).targetId);
    }
  }

  async close(): Promise<void> {
    await this.#process.close();
    clearTimeout(this.#focusTimer);
  }

  async #create(listener: WindowListener, place: WindowPlace, isHidden: boolean): Promise<number> {
    const result = await this.#helper.evaluate(`shell.open(${JSON.stringify(place)}, ${isHidden})`);
    const [windowId, tabId] = result as [number, number];
    this.#windows.set(windowId, { listener, tabId, attached: Promise.withResolvers() });
    return windowId;
  }

  async #listen(): Promise<void> {
    const sessions = new Map<string, number>();
    this.root.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = this.#process.pipe.session(sessionId);
      this.#adopt(session, targetInfo).then(
        (windowId) => windowId !== null && sessions.set(sessionId, windowId),
        // The target went away meanwhile.
        () => {},
      );
    });
    this.root.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.#process.pipe.endSession(sessionId);
      const windowId = sessions.get(sessionId);
      if (windowId !== undefined) this.#tellClosed(windowId);
    });
    void this.exited.then(() => {
      for (const windowId of [...this.#windows.keys()]) this.#tellClosed(windowId);
    });
    this.#helper.on('Runtime.bindingCalled', ({ payload }) => {
      const notice: ['focus'] | ['size', id: number, width: number, height: number] = JSON.parse(payload);
      if (notice[0] === 'focus') return this.checkFocus();
      const [, id, width, height] = notice;
      this.#windows.get(id)?.listener.tellSize(width, height);
    });
    await this.#helper.send('Runtime.enable');
    await this.#helper.send('Runtime.addBinding', { name: HELPER_BINDING });
    await this.#helper.evaluate(`shell.watch(${HELPER_BINDING})`);
    await this.#grantPermissions();
    await this.root.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  /** A browser refuses a list with one name that it lacks, and denies what the last list did not name. */
  async #grantPermissions(): Promise<void> {
    const grant = (...permissions: (typeof PERMISSIONS)[number][]) =>
      this.root.send('Browser.grantPermissions', { permissions }).then(
        () => true,
        () => false,
      );
    const isKnown = await Promise.all(PERMISSIONS.map((permission) => grant(permission)));
    await grant(...PERMISSIONS.filter((_, index) => isKnown[index]));
  }

  /** Gives a new page to the window that was opened for it; any other page is not the application's and is closed. */
  async #adopt(
    session: DevToolsSession,
    { targetId, url, openerId }: { targetId: string; url: string; openerId?: string },
  ): Promise<number | null> {
    if (url.startsWith('devtools:')) {
      await session.send('Runtime.runIfWaitingForDebugger');
      return null;
    }
    const { windowId } = await this.root.send('Browser.getWindowForTarget', { targetId });
    await this.#opening;
    const window = this.#windows.get(windowId);
    if (window && !openerId) {
      window.attached.resolve({ session, targetId });
      return windowId;
    }
    // It shares its process with the page that opened it: both wait until it goes on, which it then does to nowhere.
    await Promise.all([
      session.send('Fetch.enable'),
      session.send('Runtime.runIfWaitingForDebugger'),
      this.root.send('Target.closeTarget', { targetId }),
    ]);
    return null;
  }

  /**
   * Asks every page after each notice, of a page or of the browser: notices of different windows overtake each other, and
   * a page's last answer is the truth.
   */
  checkFocus(): void {
    clearTimeout(this.#focusTimer);
    // A dialog of the browser's own comes and goes.
    this.#focusTimer = setTimeout(() => {
      for (const { listener } of this.#windows.values()) listener.checkFocus();
    }, 50);
  }

  /** The one that loses the focus hears it first. */
  tellFocused(focusedId: number): void {
    for (const [id, { listener }] of this.#windows) if (id !== focusedId) listener.tellFocus(false);
    this.#windows.get(focusedId)?.listener.tellFocus(true);
  }

  #tellClosed(windowId: number): void {
    const window = this.#windows.get(windowId);
    this.#windows.delete(windowId);
    window?.attached.reject(new Error('The window closed while it was opened'));
    window?.listener.tellClosed();
  }
}

/** A browser that lost its host a moment ago still holds the profile; a new one then hands over to it and ends. */
async function startWhenFree({ sessionData, crashDumps }: ShellFolders, flags: string[]): Promise<BrowserProcess> {
  for (let attempt = 1; ; attempt++) {
    const process = await startBrowser(sessionData, flags, crashDumps);
    try {
      await process.pipe.browser.send('Browser.getVersion');
      return process;
    } catch (error) {
      await process.close();
      const code = await process.exited;
      if (code !== 0) throw new Error(`The browser does not start (${code}). Is there a display?`, { cause: error });
      if (attempt === 10) throw new Error(`Another browser holds the profile ${sessionData}`, { cause: error });
      await delay(500);
    }
  }
}

async function attachHelper(pipe: DevToolsPipe): Promise<DevToolsSession> {
  const { id } = await pipe.browser.send('Extensions.loadUnpacked', { path: join(import.meta.dirname, 'helper') });
  for (let attempt = 1; ; attempt++) {
    const { targetInfos } = await pipe.browser.send('Target.getTargets');
    const worker = targetInfos.find(({ type, url }) => type === 'service_worker' && url.includes(`//${id}/`));
    if (worker) {
      const { targetId } = worker;
      const { sessionId } = await pipe.browser.send('Target.attachToTarget', { targetId, flatten: true });
      const session = pipe.session(sessionId);
      // It can be found before it has run.
      while ((await session.evaluate('typeof shell')) !== 'object') await delay(10);
      return session;
    }
    if (attempt === 500) throw new Error("The browser does not run the shell's helper extension");
    await delay(20);
  }
}

/** Settings that have no flag; the browser owns the file from its first start on. */
function writeFirstPreferences(profile: string): void {
  const file = join(profile, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 });
  writeFileSync(
    file,
    JSON.stringify({
      // The desktop draws the frames of the windows.
      browser: { custom_chrome_frame: false },
      credentials_enable_service: false,
      translate: { enabled: false },
      download: { prompt_for_download: true },
    }),
  );
}

function proxyServer(address: string): { scheme: string; host: string; port?: number } {
  const { protocol, hostname, port } = new URL(address);
  return { scheme: protocol.slice(0, -1), host: hostname, ...(port && { port: Number(port) }) };
}
