import { readFileSync } from 'node:fs';
import { release } from 'node:os';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { ShellHost, ShellWindow, WindowBounds } from '@orvik/desktop-shell/shell-host';
import type { WindowDirectory } from '@orvik/server-core/handlers/deps';
import { isEqualOrDescendant } from '@orvik/shared/config/paths';
import { getWorkspaceByNameOrId, getWorkspaceRemoteServer } from '@orvik/shared/config/storage';
import { getBackgroundColor } from '@orvik/shared/config/theme';
import type { DeepLinkNavigation, DesktopPushes } from '@orvik/shared/protocol/areas/desktop';
import type { PushArgs } from '@orvik/shared/protocol/channel-types';
import type { EventSink, RpcRequestContext } from '@orvik/shared/protocol/rpc';
import { redactUrlForLog } from '@orvik/shared/utils/redaction';
import { classifyExternalUrl, formatBlockedUrlError } from '@orvik/shared/utils/url-safety';
import { BridgeLink, composeBridgeScript, HOST_BINDING, type HostHandlers } from '../shared/bridge-link.ts';
import type { BridgeSettings, HostEvents } from '../shared/host-channels.ts';
import { handleDeepLink } from './deep-link.ts';
import { createAppLogger, isDebugMode } from './logger.ts';
import { WindowClients } from './window-clients.ts';
import type { SavedWindow } from './window-state.ts';
import type { WindowWorkspaces } from './window-workspaces.ts';
import { getZoomChange, zoom } from './zoom.ts';

const NORMAL_SIZE = { width: 1400, height: 900 };
const FOCUSED_SIZE = { width: 900, height: 700 };
const MINIMUM_SIZE = { minWidth: 800, minHeight: 600 };
/** How long after the close keys a request to close counts as theirs. */
const CLOSE_KEYS_MS = 500;
/** A page that doesn't answer a request to close within this time is closed without it. */
const CLOSE_ANSWER_MS = 3_000;
const CLIENT_WAIT_MS = 30_000;
const GOING_MS = 1_000;
const MAX_RELOADS = 5;
const RELOAD_DELAY_MS = 1_000;
const FIRST_WINDOWS_BUILD_WITH_MICA = 22_621;

const log = createAppLogger('window');

export interface WindowManagerOptions {
  shell: ShellHost;
  /** As people read it; the title of a window that is alone. */
  appName: string;
  /** Files of the built page, whose folder holds everything it loads, and of the built bridge. */
  files: { page: string; bridge: string };
}

/** The server in this process that the windows connect to. */
export interface WindowServer {
  port: number;
  push: EventSink;
  workspaces: WindowWorkspaces;
  /** What the bridges of the windows go by. */
  environment: BridgeSettings['environment'];
  createHostHandlers(window: ShellWindow): HostHandlers;
}

export interface CreateWindowOptions {
  workspaceId: string;
  /** The small window that shows one session. */
  focused?: boolean | undefined;
  /** Where the page goes as soon as it is there. */
  navigation?: DeepLinkNavigation | undefined;
  /** Address of an earlier window, whose page finds its query again. */
  restoreUrl?: string | undefined;
  bounds?: WindowBounds | undefined;
}

interface ManagedWindow {
  readonly window: ShellWindow;
  readonly link: BridgeLink;
  readonly isFocusedMode: boolean;
  workspaceId: string;
  /** Of the last request to close; a closed window has none any more. */
  closingBounds?: Promise<WindowBounds> | undefined;
  closeTimer?: NodeJS.Timeout | undefined;
  closeKeysAt: number;
}

/** Owns the windows of the application: what each shows, who its page is, and when it may close. */
export class WindowManager implements WindowDirectory {
  readonly clients = new WindowClients();
  readonly #options: WindowManagerOptions;
  readonly #entryUrl: string;
  readonly #managed = new Map<number, ManagedWindow>();
  readonly #opening = new WeakMap<ShellWindow, Promise<void>>();
  #server: WindowServer | undefined;
  #isQuitting = false;
  #lastClosed: ManagedWindow | undefined;

  constructor(options: WindowManagerOptions) {
    this.#options = options;
    this.#entryUrl = pathToFileURL(options.files.page).href;
    options.shell.on('darkChanged', (isDark) => {
      for (const window of this.getAllWindows()) this.pushToWindow(window, 'theme:systemChanged', isDark);
    });
  }

  /** Must be called before the first window is created. */
  setServer(server: WindowServer): void {
    this.#server = server;
  }

  get workspaces(): WindowWorkspaces {
    return this.#requireServer().workspaces;
  }

  /** Closes every window without asking its page, and waits until the server has lost them. */
  async closeAll(): Promise<void> {
    this.#isQuitting = true;
    for (const window of this.#options.shell.windows) window.destroy();
    await this.clients.allGone(GOING_MS);
  }

  /** Lost as long as there is no server. */
  readonly push: EventSink = (channel, target, ...args) => this.#server?.push(channel, target, ...args);

  /** The window appears with the first paint of its page; see {@link whenOpened}. */
  createWindow({ workspaceId, focused = false, navigation, restoreUrl, bounds }: CreateWindowOptions): ShellWindow {
    const { shell, appName } = this.#options;
    const { width, height } = bounds ?? (focused ? FOCUSED_SIZE : NORMAL_SIZE);
    const window = shell.createWindow({
      width,
      height,
      position: bounds && { x: bounds.x, y: bounds.y },
      ...MINIMUM_SIZE,
      title: appName,
      backgroundColor: this.#findBackground(restoreUrl) ?? getBackgroundColor(shell.isDark),
      debug: isDebugMode,
      isOwnUrl: (url) => this.isRendererAppUrl(url),
      material: this.#material,
      ...(shell.platform === 'darwin' && { titleBar: { style: 'hidden', buttons: { x: 18, y: 16 } } }),
    });
    const link = new BridgeLink(
      (expression) => window.evaluate(expression),
      this.#requireServer().createHostHandlers(window),
    );
    const managed: ManagedWindow = { window, link, isFocusedMode: focused, workspaceId, closeKeysAt: 0 };
    this.#managed.set(window.id, managed);
    this.#listen(managed);
    this.refreshWindowTitles();

    const opening = this.#open(managed, restoredQuery(restoreUrl) ?? firstQuery(workspaceId, focused));
    this.#opening.set(window, opening);
    opening.then(
      () => navigation && this.navigate(window, navigation),
      (error) => log.error(`Cannot open window ${window.id}:`, error),
    );
    log.info(`Created window for workspace ${workspaceId} (focused: ${focused})`);
    return window;
  }

  /** That of the window's page when it last ran, or of another window. */
  #findBackground(restoreUrl: string | undefined): string | undefined {
    const urls = [restoreUrl, ...[...this.#managed.values()].map(({ window }) => window.url)];
    const backgrounds = urls.map((url) => (url && URL.parse(url)?.searchParams.get('background')) || '');
    return backgrounds.find((background) => /^#[0-9a-f]{6}$/.test(background));
  }

  /** Resolves once the window's page has loaded; fails when the window cannot be shown at all. */
  async whenOpened(window: ShellWindow): Promise<void> {
    await this.#opening.get(window);
  }

  /** Sends the window's page somewhere, as soon as it can hear it. */
  async navigate(window: ShellWindow, navigation: DeepLinkNavigation): Promise<void> {
    await this.whenConnected(window);
    this.pushToWindow(window, 'deeplink:navigate', navigation);
  }

  /** Resolves when the window's page listens to events, or won't any more. */
  async whenConnected(window: ShellWindow): Promise<void> {
    const wasThere = !window.isLoading && this.clients.get(window.id) !== undefined;
    if (wasThere) return;
    await this.whenOpened(window);
    if (window.isDestroyed) return;
    await this.clients.waitFor(window.id, CLIENT_WAIT_MS);
    // The page connects before its first view is up.
    await delay(100);
  }

  /** An event for one window's page; lost when that is not connected. */
  pushToWindow<C extends keyof DesktopPushes | 'theme:systemChanged' | 'notification:navigate'>(
    window: ShellWindow,
    channel: C,
    ...args: PushArgs<C>
  ): void {
    const clientId = this.clients.get(window.id);
    if (clientId) this.#requireServer().push(channel, { to: 'client', clientId }, ...args);
  }

  /** An event that goes past the server; lost when the page is gone. */
  async sendToPage<C extends keyof HostEvents>(window: ShellWindow, channel: C, ...args: HostEvents[C]): Promise<void> {
    if (!window.isDestroyed) await this.#managed.get(window.id)?.link.send(channel, ...args);
  }

  /** The window of this process that makes a request; nobody else may make those that act on windows. */
  getCaller({ webContentsId }: Pick<RpcRequestContext, 'webContentsId'>): ShellWindow {
    const window = webContentsId === null ? null : this.getWindow(webContentsId);
    if (!window) throw new Error('Only a window of this application can ask for this');
    return window;
  }

  getWindow(windowId: number): ShellWindow | null {
    return this.#managed.get(windowId)?.window ?? null;
  }

  /** In the order in which they were opened. */
  getAllWindows(): ShellWindow[] {
    return [...this.#managed.values()].map(({ window }) => window);
  }

  getAllWindowsForWorkspace(workspaceId: string): ShellWindow[] {
    const all = [...this.#managed.values()];
    const found = all.filter((managed) => managed.workspaceId === workspaceId);
    if (found.length === 0 && all.length > 0) {
      const shown = all.map((managed) => managed.workspaceId).join(', ');
      log.warn(`No windows for workspace '${workspaceId}', have: [${shown}]`);
    }
    return found.map(({ window }) => window);
  }

  getWorkspaceForWindow(windowId: number): string | null {
    return this.#managed.get(windowId)?.workspaceId ?? null;
  }

  /** The one that is in use, else the one that was opened first. */
  getLastActiveWindow(): ShellWindow | null {
    const { focusedWindow } = this.#options.shell;
    return focusedWindow ?? this.getAllWindows()[0] ?? null;
  }

  /** The workspace's first window, brought to the front, or a new one. */
  async focusOrCreateWindow(workspaceId: string): Promise<ShellWindow> {
    const shown = [...this.#managed.values()].find((managed) => managed.workspaceId === workspaceId)?.window;
    if (!shown) return this.createWindow({ workspaceId });
    await shown.focus();
    return shown;
  }

  updateWindowWorkspace(windowId: number, workspaceId: string): void {
    const managed = this.#managed.get(windowId);
    if (!managed) {
      const known = [...this.#managed.keys()].join(', ');
      log.warn(`Cannot update workspace for unknown window ${windowId}, registered: [${known}]`);
      return;
    }
    log.info(`Updated window ${windowId} from workspace ${managed.workspaceId} to ${workspaceId}`);
    managed.workspaceId = workspaceId;
    this.refreshWindowTitles();
    // A reloaded page has to start with the new workspace.
    this.#installBridge(managed).catch((error) => log.error(`Cannot prepare window ${windowId}:`, error));
  }

  /** A window that is alone bears the application's name, several bear those of their workspaces. */
  refreshWindowTitles(): void {
    const { appName } = this.#options;
    for (const { window, workspaceId } of this.#managed.values()) {
      window.setTitle(this.#managed.size > 1 ? (findWorkspaceName(workspaceId) ?? appName) : appName);
    }
  }

  /** The windows as the next start opens them again. The one that ended the application by closing is among them. */
  async getWindowStates(): Promise<SavedWindow[]> {
    const open = [...this.#managed.values()];
    const last = open.length === 0 && this.#lastClosed ? [this.#lastClosed] : open;
    return Promise.all(
      last.map(async ({ window, workspaceId, isFocusedMode, closingBounds }) => ({
        type: 'main' as const,
        workspaceId,
        bounds: await (window.isDestroyed ? closingBounds : window.getBounds()),
        ...(isFocusedMode && { focused: true as const }),
        ...(window.url && { url: window.url }),
      })),
    );
  }

  /** The page agrees that its window closes. */
  forceCloseWindow(window: ShellWindow): void {
    const managed = this.#managed.get(window.id);
    if (managed) managed.closingBounds = window.getBounds();
    window.destroy();
  }

  /** The page has closed something else instead. */
  cancelPendingClose(window: ShellWindow): void {
    clearTimeout(this.#managed.get(window.id)?.closeTimer);
  }

  setTrafficLightsVisible(window: ShellWindow, isVisible: boolean): void {
    if (this.#options.shell.platform === 'darwin') window.setButtonsVisible(isVisible);
  }

  /** Whether an address is one of the application's own pages. */
  isRendererAppUrl(url: string): boolean {
    const parsed = URL.parse(url);
    if (parsed?.protocol !== 'file:') return false;
    try {
      return isEqualOrDescendant(dirname(this.#options.files.page), fileURLToPath(parsed));
    } catch {
      // Such a URL names no file.
      return false;
    }
  }

  /** Opens what a page must not show itself: web pages in the user's browser, links of the application here. */
  async openUrl(url: string, source: ShellWindow): Promise<void> {
    const classification = classifyExternalUrl(url);
    if (classification.kind === 'dangerous') throw new Error(formatBlockedUrlError(classification));
    if (classification.kind === 'safe-external') return this.#options.shell.openExternal(url);
    const { success, error } = await handleDeepLink(url, this, source);
    if (!success) throw new Error(error);
  }

  /** The same for a page that doesn't wait for the outcome. */
  async openExternalFromRenderer(url: string, context: string, source: ShellWindow): Promise<void> {
    try {
      await this.openUrl(url, source);
    } catch (error) {
      log.warn(`[url-safety] Did not open the URL of a page (${context}): ${redactUrlForLog(url)}`, error);
    }
  }

  #listen(managed: ManagedWindow): void {
    const { window, link } = managed;
    const { platform } = this.#options.shell;
    window.on('message', (text) => {
      link.receive(text).catch((error: unknown) => log.warn(`Message of window ${window.id}:`, error));
    });
    window.on('newWindowRefused', (url) => void this.openExternalFromRenderer(url, 'window-open', window));
    window.on('navigationRefused', (url) => void this.openExternalFromRenderer(url, 'will-navigate', window));
    window.on('focus', () => this.pushToWindow(window, 'window:focusState', true));
    window.on('blur', () => this.pushToWindow(window, 'window:focusState', false));
    window.on('shortcut', (press) => {
      const isCommand = platform === 'darwin' ? press.meta : press.control;
      if (press.key.toLowerCase() === 'w' && isCommand) managed.closeKeysAt = Date.now();
      // On macOS the menu bar has these keys.
      const change = platform === 'darwin' ? undefined : getZoomChange(press);
      if (change) zoom(window, change).catch((error: unknown) => log.warn(`Zoom of window ${window.id}:`, error));
    });
    window.on('closeRequested', (request) => {
      managed.closingBounds = window.getBounds();
      // Without a connected page nobody could answer.
      if (this.#isQuitting || !this.clients.get(window.id)) return;
      request.refuse();
      const isByKeys = Date.now() - managed.closeKeysAt < CLOSE_KEYS_MS;
      managed.closeKeysAt = 0;
      const source = isByKeys ? 'keyboard-shortcut' : 'window-button';
      this.pushToWindow(window, 'window:closeRequested', { source });
      clearTimeout(managed.closeTimer);
      managed.closeTimer = setTimeout(() => this.forceCloseWindow(window), CLOSE_ANSWER_MS);
    });
    window.on('closed', () => {
      clearTimeout(managed.closeTimer);
      this.#managed.delete(window.id);
      this.clients.forget(window.id);
      this.#lastClosed = managed;
      this.refreshWindowTitles();
      log.info(`Window closed for workspace ${managed.workspaceId}`);
    });
    let reloads = 0;
    window.on('loadFailed', (description) => {
      log.warn('Failed to load renderer:', description);
      if (++reloads > MAX_RELOADS) return;
      setTimeout(() => {
        // What the page kept in its query may be what it fails on.
        const url = `${this.#entryUrl}?${firstQuery(managed.workspaceId, false)}`;
        window.load(url).catch((error: unknown) => log.error(`Cannot load window ${window.id} again:`, error));
      }, RELOAD_DELAY_MS);
    });
  }

  async #open(managed: ManagedWindow, query: string): Promise<void> {
    await this.#installBridge(managed);
    await managed.window.load(`${this.#entryUrl}?${query}`);
  }

  async #installBridge(managed: ManagedWindow): Promise<void> {
    const { window, workspaceId } = managed;
    const { port, environment } = this.#requireServer();
    const remoteServer = await getWorkspaceRemoteServer(workspaceId);
    // The window may have gone on to a further workspace.
    if (managed.workspaceId !== workspaceId) return;
    const script = composeBridgeScript(readFileSync(this.#options.files.bridge, 'utf8'), {
      entryUrl: this.#entryUrl,
      webContentsId: window.id,
      workspaceId,
      port,
      token: this.clients.issueToken(window.id),
      remoteServer,
      environment,
      vibrancy: this.#material,
    });
    window.setPageScript(script, HOST_BINDING);
  }

  get #material(): 'under-window' | 'mica' | undefined {
    const { platform } = this.#options.shell;
    if (platform === 'darwin') return 'under-window';
    const build = Number.parseInt(release().split('.')[2] ?? '', 10);
    return platform === 'win32' && build >= FIRST_WINDOWS_BUILD_WITH_MICA ? 'mica' : undefined;
  }

  #requireServer(): WindowServer {
    if (!this.#server) throw new Error('There is no server for the windows yet');
    return this.#server;
  }
}

function firstQuery(workspaceId: string, focused: boolean): string {
  return new URLSearchParams({ workspaceId, ...(focused && { focused: 'true' }) }).toString();
}

function restoredQuery(url: string | undefined): string | undefined {
  return (url && URL.parse(url)?.searchParams.toString()) || undefined;
}

function findWorkspaceName(workspaceId: string): string | undefined {
  try {
    return getWorkspaceByNameOrId(workspaceId)?.name;
  } catch (error) {
    log.warn('refreshWindowTitles: workspace lookup failed', workspaceId, error);
    return undefined;
  }
}
