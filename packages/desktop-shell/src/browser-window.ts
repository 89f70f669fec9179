import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { BrowserGoneError, DevToolsError, type DevToolsSession } from './devtools.ts';
import { Emitter } from './emitter.ts';
import { composeDialogCall, composeWatchScript, type PageEvent, SHELL_BINDING, SHELL_WORLD } from './page-scripts.ts';
import type {
  EditCommand,
  ImageResponse,
  ShellWindow,
  WindowBounds,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './shell-host.ts';
import type { WindowBrowser, WindowListener, WindowPage, WindowPlace } from './window-browser.ts';

/** A file like the pages that follow it: the browser keeps one picture until it has the next, without white between. */
const EMPTY_PAGE = new URL('page/empty.html', import.meta.url).href;

/** What a window uses of its shell. */
export interface WindowContext {
  /** Starts the browser when it does not run. */
  browser(): Promise<WindowBrowser>;
  readonly imageHandlers: ReadonlyMap<string, (url: string) => Promise<ImageResponse>>;
  onClosed(window: BrowserWindow): void;
  /** Whether the desktop asks the pages for dark colours. */
  onDark(isDark: boolean): void;
  /** A page could not do what it was told, and nobody waits for it. */
  onError(error: unknown): void;
}

/** A window of the installed browser that shows nothing but its page. */
export class BrowserWindow implements ShellWindow, WindowListener {
  static #nextId = 1;

  readonly id = BrowserWindow.#nextId++;
  readonly #options: WindowOptions;
  readonly #context: WindowContext;
  readonly #events = new Emitter<WindowEvents>();
  #isDestroyed = false;
  #isFocused = false;
  #isLoading = false;
  #url = '';
  #title: string;
  #zoom = 1;
  /** Set by the first `load`. */
  #page: Promise<WindowPage> | undefined;
  #pageScript: { source: string; binding: string } | undefined;
  /** Settles when the page script is in its place; a page that loads before that runs the last one as well. */
  #scripted: Promise<unknown> = Promise.resolve();
  /** The scripts that run before each page, as the browser names them. */
  readonly #installed = new Map<'watch' | 'page', string>();
  /** The worlds of the main frame: the page's own, and the one of the shell's scripts. */
  #pageWorld: number | undefined;
  #shellWorld: number | undefined;
  /** The page is about to be replaced, so its farewell is no wish to close the window. */
  #isLeaving = false;
  /** Settles a moment after a refused close; the browser never shows a page that is asked for before that. */
  #refused: Promise<unknown> = Promise.resolve();
  /** An address was loaded, not only the empty page of a new window. */
  #hasDocument = false;
  #hasPainted = false;
  #isHidden: boolean;
  /** As far as it was asked for. */
  #lastBounds: WindowBounds;
  #loaded = Promise.withResolvers<void>();
  #sizeTimer: NodeJS.Timeout | undefined;

  constructor(options: WindowOptions, context: WindowContext) {
    this.#options = options;
    this.#context = context;
    this.#title = options.title ?? '';
    this.#isHidden = options.hidden ?? false;
    this.#lastBounds = { x: 0, y: 0, ...options.position, width: options.width, height: options.height };
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get isFocused(): boolean {
    return this.#isFocused;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  get url(): string {
    return this.#url;
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): () => void {
    return this.#events.on(event, listener);
  }

  setPageScript(source: string, binding: string): void {
    this.#pageScript = { source, binding };
    const installed = this.#withPage(({ session }) => this.#installPageScript(session));
    this.#scripted = installed.catch((error: unknown) => this.#context.onError(error));
  }

  async load(url: string): Promise<void> {
    if (this.#isDestroyed) return;
    this.#page ??= this.#open();
    this.#url = url;
    const loaded = this.#expectLoad();
    await this.#withPage(async ({ session }) => {
      await Promise.all([this.#refused, this.#scripted]);
      const { errorText } = await session.send('Page.navigate', { url });
      if (errorText) this.#isLeaving = false;
      // Aborted means that a newer call has taken over.
      if (errorText && errorText !== 'net::ERR_ABORTED') this.#fail(errorText);
    });
    await loaded;
  }

  async reload({ ignoreCache = false } = {}): Promise<void> {
    if (!this.#page) return;
    const loaded = this.#expectLoad();
    await this.#withPage(async ({ session }) => {
      await Promise.all([this.#refused, this.#scripted]);
      await session.send('Page.reload', { ignoreCache });
    });
    await loaded;
  }

  async evaluate(expression: string): Promise<unknown> {
    return this.#withPage(({ session }) => session.evaluate(expression));
  }

  async getFilePath(globalName: string): Promise<string> {
    const path = await this.#withPage(async ({ session }) => {
      const expression = `globalThis[${JSON.stringify(globalName)}]`;
      const { result } = await session.send('Runtime.evaluate', { expression });
      if (!result.objectId || result.className !== 'File') return '';
      return (await session.send('DOM.getFileInfo', { objectId: result.objectId })).path;
    });
    return path ?? '';
  }

  /** Draws a dialog over the page. Undefined when the page went away before the answer. */
  async showDialog(name: 'showMessageBox' | 'showFolder', argument: unknown): Promise<unknown> {
    return this.#withPage(async ({ session }) => {
      const world = this.#shellWorld;
      if (world === undefined) return undefined;
      try {
        return await session.evaluate(composeDialogCall(name, argument), world);
      } catch (error) {
        if (error instanceof DevToolsError) return undefined;
        throw error;
      }
    });
  }

  async show(): Promise<void> {
    if (!this.#isHidden) return this.focus();
    this.#isHidden = false;
    await this.#withPage(({ browser, windowId }) => browser.showWindow(windowId, this.#firstPlace));
  }

  async focus(): Promise<void> {
    await this.#withPage(async (page) => {
      if ((await readBounds(page)).windowState === 'minimized') await this.setState('normal');
      await page.browser.root.send('Target.activateTarget', { targetId: page.targetId });
    });
  }

  async getState(): Promise<WindowState> {
    return (await this.#withPage(readBounds))?.windowState ?? 'normal';
  }

  async setState(state: WindowState): Promise<void> {
    await this.#withPage(async (page) => {
      const current = (await readBounds(page)).windowState ?? 'normal';
      if (current === state) return;
      // The browser changes between the other states only by way of the normal one.
      if (current !== 'normal') await changeState(page, 'normal');
      if (state !== 'normal') await changeState(page, state);
    });
  }

  async getBounds(): Promise<WindowBounds> {
    const bounds = await this.#withPage(readBounds);
    if (bounds) {
      const { left: x = 0, top: y = 0, width = 0, height = 0 } = bounds;
      this.#lastBounds = { x, y, width, height };
    }
    return this.#lastBounds;
  }

  async setBounds({ x, y, width, height }: WindowBounds): Promise<void> {
    await this.setState('normal');
    await this.#withPage((page) => writeBounds(page, { left: x, top: y, ...this.#atLeastMinimum(width, height) }));
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#start(async ({ session }) => {
      await this.#installWatchScript(session);
      if (this.#shellWorld === undefined) return;
      await session.evaluate(`globalThis.orvikShellSetTitle?.(${JSON.stringify(title)})`, this.#shellWorld);
    });
  }

  close(): void {
    if (this.#page) this.#start(({ session }) => session.send('Page.close'));
    else this.tellClosed();
  }

  destroy(): void {
    if (this.#page) this.#start(({ browser, targetId }) => browser.root.send('Target.closeTarget', { targetId }));
    else this.tellClosed();
  }

  getZoom(): number {
    return this.#zoom;
  }

  async setZoom(factor: number): Promise<void> {
    this.#zoom = factor;
    await this.#withPage(({ browser, tabId }) => browser.setZoom(tabId, factor));
  }

  async edit(command: EditCommand): Promise<void> {
    await this.#withPage(async ({ session }) => {
      // Without a key the event is nothing but the command.
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp' });
    });
  }

  async toggleInspector(): Promise<void> {
    await this.#withPage(({ browser, targetId }) => browser.toggleInspector(targetId));
  }

  setButtonsVisible(): void {}

  setOverlayIcon(): void {}

  tellFocus(isFocused: boolean): void {
    if (this.#isFocused === isFocused || this.#isDestroyed) return;
    this.#isFocused = isFocused;
    this.#events.emit(isFocused ? 'focus' : 'blur');
  }

  checkFocus(): void {
    this.#start(async ({ browser, session, windowId }) => {
      try {
        if (await session.evaluate('document.hasFocus()')) browser.tellFocused(windowId);
        else this.tellFocus(false);
      } catch (error) {
        // The next page tells of its focus itself.
        if (!(error instanceof DevToolsError)) throw error;
      }
    });
  }

  /** The browser knows no smallest size for a single window: a smaller one is pushed back once the mouse rests. */
  tellSize(width: number, height: number): void {
    clearTimeout(this.#sizeTimer);
    const size = this.#atLeastMinimum(width, height);
    if (size.width === width && size.height === height) return;
    this.#sizeTimer = setTimeout(() => this.#start((page) => writeBounds(page, size)), 300);
  }

  tellClosed(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#isLoading = false;
    this.#isFocused = false;
    clearTimeout(this.#sizeTimer);
    this.#loaded.resolve();
    this.#context.onClosed(this);
    this.#events.emit('closed');
  }

  async #open(): Promise<WindowPage> {
    const browser = await this.#context.browser();
    const { hidden = false, backgroundColor } = this.#options;
    const page = await browser.openWindow(this, this.#firstPlace, hidden);
    const { session } = page;
    this.#listen(page);
    const imagePatterns = [...this.#context.imageHandlers.keys()].map((scheme) => ({ urlPattern: `${scheme}:*` }));
    await Promise.all([
      session.send('Page.enable'),
      session.send('DOM.enable'),
      session.send('Inspector.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(backgroundColor) }),
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }, ...imagePatterns] }),
      session.send('Runtime.addBinding', { name: SHELL_BINDING, executionContextName: SHELL_WORLD }),
      this.#installWatchScript(session),
      this.#installPageScript(session),
      session.send('Runtime.enable'),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    return page;
  }

  #listen({ browser, session, targetId, tabId }: WindowPage): void {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.frameId !== targetId) return;
      if (context.auxData.isDefault) this.#pageWorld = context.id;
      else if (context.name === SHELL_WORLD) this.#shellWorld = context.id;
    });
    session.on('Runtime.executionContextsCleared', () => {
      this.#pageWorld = undefined;
      this.#shellWorld = undefined;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === SHELL_BINDING && executionContextId === this.#shellWorld) this.#onPageEvent(JSON.parse(payload));
      // Frames inside the page have the function as well.
      else if (name === this.#pageScript?.binding && executionContextId === this.#pageWorld) {
        this.#events.emit('message', payload);
      }
    });

    // The browser forgets it with each page, now and then only after it told of the new one.
    const restoreZoom = () => {
      if (this.#zoom !== 1) this.#start(() => browser.setZoom(tabId, this.#zoom));
    };
    session.on('Page.frameRequestedNavigation', ({ frameId }) => {
      if (frameId === targetId) this.#isLeaving = true;
    });
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId && !/^(sameDocument|historySameDocument)$/.test(navigationType)) this.#isLeaving = true;
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      this.#isLeaving = false;
      if (frame.url.startsWith(EMPTY_PAGE)) return;
      this.#hasDocument = true;
      restoreZoom();
      if (!frame.unreachableUrl) this.#url = frame.url + (frame.urlFragment ?? '');
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    session.on('Page.lifecycleEvent', ({ name, frameId }) => {
      if (frameId === targetId && name === 'firstPaint') this.#onPainted();
    });
    session.on('Page.loadEventFired', () => {
      if (!this.#hasDocument) return;
      restoreZoom();
      this.#start(async () => {
        // The browser lets a page ask before it closes only after the user has touched it.
        await session.send('Runtime.evaluate', { expression: '0', userGesture: true });
        this.#onLoaded();
      });
    });
    // The browser closes it right away.
    session.on('Page.windowOpen', ({ url }) => this.#events.emit('newWindowRefused', url));
    session.on('Inspector.targetCrashed', () => this.#fail('The page crashed'));

    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#isLeaving || this.#mayClose();
      this.#start(() => session.send('Page.handleJavaScriptDialog', { accept }));
      if (!accept) this.#refused = delay(150);
    });
    session.on('Fetch.requestPaused', (paused) => {
      this.#start(() => this.#answerRequest(session, paused, targetId));
    });
  }

  #onPageEvent(event: PageEvent): void {
    if (event[0] === 'shortcut') this.#events.emit('shortcut', event[1]);
    else if (event[0] === 'focus' || event[0] === 'blur') this.#start(async ({ browser }) => browser.checkFocus());
    else if (event[0] === 'dark') this.#context.onDark(event[1]);
    else if (event[0] === 'window') this.#events.emit('newWindowRefused', event[1]);
    else if (event[0] === 'inspect') this.#start(() => this.toggleInspector());
    else if (event[2] === 'reload') this.#start(() => this.reload());
    else if (this.#options.isOwnUrl(event[1])) this.#start(() => this.load(event[1]));
    else this.#events.emit('navigationRefused', event[1]);
  }

  #onLoaded(): void {
    // A hidden page does not paint.
    if (this.#isHidden) this.#onPainted();
    if (!this.#isLoading) return;
    this.#isLoading = false;
    this.#loaded.resolve();
    this.#events.emit('loaded');
  }

  #onPainted(): void {
    if (this.#hasPainted || !this.#hasDocument) return;
    this.#hasPainted = true;
    this.#events.emit('ready');
  }

  #mayClose(): boolean {
    let isRefused = false;
    this.#events.emit('closeRequested', {
      refuse() {
        isRefused = true;
      },
    });
    return !isRefused;
  }

  async #answerRequest(
    session: DevToolsSession,
    { requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent,
    mainFrameId: string,
  ): Promise<void> {
    const handler = this.#context.imageHandlers.get(new URL(request.url).protocol.slice(0, -1));
    if (handler) {
      const {
        status,
        headers = {},
        body,
      } = await handler(request.url).catch((error: unknown): ImageResponse => {
        this.#context.onError(error);
        return { status: 500 };
      });
      await session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        ...(body && { body: Buffer.from(body).toString('base64') }),
      });
    } else if (resourceType !== 'Document' || frameId !== mainFrameId || this.#options.isOwnUrl(request.url)) {
      await session.send('Fetch.continueRequest', { requestId });
    } else {
      // Most pages are held back before they are asked for; this is the way of whatever else replaces the page.
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      this.#isLeaving = false;
      this.#events.emit('navigationRefused', request.url);
    }
  }

  async #installWatchScript(session: DevToolsSession): Promise<void> {
    const { icon, debug = false } = this.#options;
    const source = composeWatchScript({ title: this.#title, debug, icon: icon && pathToFileURL(icon).href });
    await this.#install(session, 'watch', { source, worldName: SHELL_WORLD });
  }

  async #installPageScript(session: DevToolsSession): Promise<void> {
    if (!this.#pageScript) return;
    const { source, binding } = this.#pageScript;
    await session.send('Runtime.addBinding', { name: binding });
    await this.#install(session, 'page', { source });
  }

  /** Puts a script in the place of the last one of its kind. */
  async #install(
    session: DevToolsSession,
    kind: 'watch' | 'page',
    script: Protocol.Page.AddScriptToEvaluateOnNewDocumentRequest,
  ): Promise<void> {
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', script);
    const previous = this.#installed.get(kind);
    this.#installed.set(kind, identifier);
    if (previous) await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: previous });
  }

  #expectLoad(): Promise<void> {
    // Whoever waits for an earlier page waits no longer.
    this.#loaded.resolve();
    this.#loaded = Promise.withResolvers();
    this.#isLoading = true;
    return this.#loaded.promise;
  }

  #fail(description: string): void {
    this.#isLoading = false;
    this.#loaded.resolve();
    this.#events.emit('loadFailed', description);
  }

  get #firstPlace(): WindowPlace {
    const { width, height, position, backgroundColor } = this.#options;
    // Its title is seen too, before the window has its own.
    const emptyPage = `${EMPTY_PAGE}?${new URLSearchParams({ title: this.#title, color: backgroundColor })}`;
    return { width, height, left: position?.x, top: position?.y, emptyPage };
  }

  #atLeastMinimum(width: number, height: number): { width: number; height: number } {
    const { minWidth = 0, minHeight = 0 } = this.#options;
    return { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
  }

  /** Does something with the page for which nobody waits. */
  #start(action: (page: WindowPage) => Promise<unknown>): void {
    this.#withPage(action).catch((error: unknown) => this.#context.onError(error));
  }

  /** Does something with the page. Undefined when there is none yet, or when the window closes meanwhile. */
  async #withPage<T>(action: (page: WindowPage) => Promise<T>): Promise<T | undefined> {
    if (!this.#page || this.#isDestroyed) return undefined;
    const page = await this.#page;
    try {
      return await action(page);
    } catch (error) {
      if (error instanceof BrowserGoneError || this.#isDestroyed || !(await isOpen(page))) return undefined;
      throw error;
    }
  }
}

/** A command can fail before the browser tells that its window is gone. */
async function isOpen({ browser, targetId }: WindowPage): Promise<boolean> {
  const { targetInfos } = await browser.root.send('Target.getTargets').catch(() => ({ targetInfos: [] }));
  return targetInfos.some((target) => target.targetId === targetId);
}

async function readBounds({ browser, windowId }: WindowPage): Promise<Protocol.Browser.Bounds> {
  return (await browser.root.send('Browser.getWindowBounds', { windowId })).bounds;
}

async function writeBounds({ browser, windowId }: WindowPage, bounds: Protocol.Browser.Bounds): Promise<void> {
  await browser.root.send('Browser.setWindowBounds', { windowId, bounds });
}

/** Asks the window manager, and waits until it has done so; there may be none. */
async function changeState(page: WindowPage, windowState: WindowState): Promise<void> {
  await writeBounds(page, { windowState });
  for (let attempt = 0; attempt < 50; attempt++) {
    if ((await readBounds(page)).windowState === windowState) return;
    await delay(20);
  }
}

function parseColor(color: string): Protocol.DOM.RGBA {
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16));
  return { r, g, b, a: 1 };
}
