/*
 * Keeps the whole state of an imagined desktop in memory, so that a test can read what was asked
 * and decide what comes back. Calls that would reach outside are appended to the shell's `calls`,
 * dialogs take their replies from queues, and events run through an `Emitter`, whose listeners
 * finish before `emit` returns. Windows hold on to their shell: they write into the same `calls`,
 * take the focus from whichever window has it, and leave the shell's list when they are destroyed.
 * Closing and quitting both ask their listeners first and go ahead unless one of them objects.
 */
import type { ConfirmDialogSpec, OpenFileDialogResult, OpenFileDialogSpec } from '@orvik/shared/protocol/capabilities';
import { Emitter } from './emitter.ts';
import type {
  DisplayAwake,
  EditCommand,
  HiddenPage,
  ImageResponse,
  MenuItem,
  SaveFileDialogSpec,
  ShellEvents,
  ShellFolders,
  ShellHost,
  ShellNotification,
  ShellProxy,
  ShellWindow,
  WindowBounds,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './shell-host.ts';

/** A shell without a desktop, for tests: it notes what it is asked to do, and `emit` plays the user. */
export class FakeShell implements ShellHost {
  readonly platform: NodeJS.Platform;
  readonly folders: ShellFolders;
  /** Name and arguments of each call that changes something outside the application, in order. */
  readonly calls: unknown[][] = [];
  /**
   * In order of creation. `destroy` puts a new array here instead of changing the old one, so a
   * reference taken earlier still holds the destroyed window.
   */
  windows: FakeWindow[] = [];
  notificationsSupported = true;
  isDark = false;
  /** Answers of the next dialogs; without one, a dialog is cancelled. */
  readonly answers: { messageBox: number[]; open: string[][]; save: string[] } = { messageBox: [], open: [], save: [] };
  readonly imageHandlers = new Map<string, (url: string) => Promise<ImageResponse>>();
  readonly thumbnails = new Map<string, Uint8Array>();
  readonly #events = new Emitter<ShellEvents>();

  constructor(folders: ShellFolders, platform: NodeJS.Platform = 'linux') {
    this.folders = folders;
    this.platform = platform;
  }

  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): () => void {
    return this.#events.on(event, listener);
  }

  emit<E extends keyof ShellEvents>(event: E, ...args: ShellEvents[E]): void {
    this.#events.emit(event, ...args);
  }

  get focusedWindow(): FakeWindow | null {
    // `focus` blurs the previous holder before it marks its own window, so there is one match at
    // most while nobody sets `isFocused` by hand.
    return this.windows.find((window) => window.isFocused) ?? null;
  }

  quit(): void {
    let held = false;
    // Listeners must call `hold` before they return. After an `await` of their own it comes too
    // late, because `held` is read as soon as `emit` is done.
    this.emit('quitRequested', {
      hold() {
        held = true;
      },
    });
    if (!held) void this.exit(0);
  }

  /**
   * Listeners of `willExit` run before the entry is written, so whatever they record stands ahead
   * of `exit` in `calls`. The process goes on and the windows stay open.
   */
  async exit(code: number): Promise<void> {
    this.emit('willExit');
    this.calls.push(['exit', code]);
  }

  relaunch(): void {
    this.calls.push(['relaunch']);
  }

  async registerScheme(scheme: string): Promise<void> {
    this.calls.push(['registerScheme', scheme]);
  }

  prepareWindows(): void {}

  createWindow(options: WindowOptions): FakeWindow {
    const window = new FakeWindow(options, this);
    this.windows.push(window);
    return window;
  }

  async showMessageBox(_parent: ShellWindow | null, spec: ConfirmDialogSpec): Promise<{ response: number }> {
    this.calls.push(['showMessageBox', spec]);
    // `??` lets a queued 0 count as an answer. With [0] queued and a `cancelId` of 1, the first
    // dialog answers 0 and the second 1; without a `cancelId` the second would answer 0 as well.
    return { response: this.answers.messageBox.shift() ?? spec.cancelId ?? 0 };
  }

  async showOpenDialog(_parent: ShellWindow | null, spec: OpenFileDialogSpec): Promise<OpenFileDialogResult> {
    this.calls.push(['showOpenDialog', spec]);
    // A queued empty list reads as cancelled, just like an empty queue.
    const filePaths = this.answers.open.shift() ?? [];
    return { canceled: filePaths.length === 0, filePaths };
  }

  async showSaveDialog(_parent: ShellWindow | null, spec: SaveFileDialogSpec): Promise<string | null> {
    this.calls.push(['showSaveDialog', spec]);
    return this.answers.save.shift() ?? null;
  }

  async showErrorBox(title: string, message: string): Promise<void> {
    this.calls.push(['showErrorBox', title, message]);
  }

  async showNotification(notification: ShellNotification): Promise<void> {
    this.calls.push(['showNotification', notification]);
  }

  setBadgeCount(count: number): void {
    this.calls.push(['setBadgeCount', count]);
  }

  setDockIcon(image: string): void {
    this.calls.push(['setDockIcon', image]);
  }

  setDockText(text: string): void {
    this.calls.push(['setDockText', text]);
  }

  setApplicationMenu(menu: MenuItem[] | null): void {
    this.calls.push(['setApplicationMenu', menu]);
  }

  keepDisplayAwake(reason: string): DisplayAwake {
    // Taken out here because `this` inside `stop` is the returned object, not the shell.
    const { calls } = this;
    calls.push(['keepDisplayAwake', reason]);
    let isStarted = true;
    return {
      // A getter, so that a holder of the object sees the change after `stop`; a plain property
      // would keep the value true.
      get isStarted() {
        return isStarted;
      },
      stop() {
        isStarted = false;
        calls.push(['stopKeepingDisplayAwake']);
      },
    };
  }

  async openExternal(url: string): Promise<void> {
    this.calls.push(['openExternal', url]);
  }

  async openPath(path: string): Promise<void> {
    this.calls.push(['openPath', path]);
  }

  async showItemInFolder(path: string): Promise<void> {
    this.calls.push(['showItemInFolder', path]);
  }

  async setProxy(proxy: ShellProxy | null): Promise<void> {
    this.calls.push(['setProxy', proxy]);
  }

  serveImages(scheme: string, handler: (url: string) => Promise<ImageResponse>): void {
    this.imageHandlers.set(scheme, handler);
  }

  async systemThumbnail(path: string): Promise<Uint8Array | null> {
    return this.thumbnails.get(path) ?? null;
  }

  async openHiddenPage(): Promise<HiddenPage> {
    throw new Error('The fake shell renders no pages');
  }
}

/** A window of the fake shell: any address loads, and nothing runs in it. */
export class FakeWindow implements ShellWindow {
  /**
   * Counts on across all shells of the process, so tests should compare with `window.id` and not
   * with a fixed number.
   */
  static #nextId = 1;

  readonly id = FakeWindow.#nextId++;
  readonly options: WindowOptions;
  isDestroyed = false;
  isFocused = false;
  isLoading = false;
  url = '';
  title: string;
  state: WindowState = 'normal';
  bounds: WindowBounds;
  pageScript = '';
  /** Results of `evaluate` by expression, and the expressions that it got. */
  readonly results = new Map<string, unknown>();
  readonly evaluated: string[] = [];
  readonly #shell: FakeShell;
  readonly #events = new Emitter<WindowEvents>();
  #zoom = 1;

  constructor(options: WindowOptions, shell: FakeShell) {
    this.options = options;
    this.#shell = shell;
    this.title = options.title ?? '';
    // The order of the spread matters: a position replaces the zeros, and without one the window
    // sits at 0, 0.
    this.bounds = { x: 0, y: 0, ...options.position, width: options.width, height: options.height };
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): () => void {
    return this.#events.on(event, listener);
  }

  emit<E extends keyof WindowEvents>(event: E, ...args: WindowEvents[E]): void {
    this.#events.emit(event, ...args);
  }

  setPageScript(script: string): void {
    this.pageScript = script;
  }

  async load(url: string): Promise<void> {
    // Must be read before `url` is set, as the empty address is the only sign that nothing was
    // loaded yet.
    const isFirst = this.url === '';
    this.url = url;
    this.isLoading = true;
    // Gives the caller a turn in which `isLoading` is true and the window can still be destroyed;
    // in that case no event follows.
    await Promise.resolve();
    if (this.isDestroyed) return;
    this.isLoading = false;
    // `ready` comes once, ahead of the first `loaded`. A hidden window gets both but no focus
    // until `show`.
    if (isFirst) this.emit('ready');
    this.emit('loaded');
    if (isFirst && !this.options.hidden) await this.focus();
  }

  async reload(options?: { ignoreCache?: boolean }): Promise<void> {
    // The id follows the name, so that entries of several windows can be told apart in the shared
    // list.
    this.#shell.calls.push(['reload', this.id, options]);
  }

  async evaluate(expression: string): Promise<unknown> {
    this.evaluated.push(expression);
    // An expression without a prepared result gives undefined and does not fail.
    return this.results.get(expression);
  }

  async getFilePath(): Promise<string> {
    return '';
  }

  async show(): Promise<void> {
    await this.focus();
  }

  async focus(): Promise<void> {
    if (this.isDestroyed || this.isFocused) return;
    // The old window's `blur` is told before the new window's `focus`; in between, `focusedWindow`
    // is null.
    this.#shell.focusedWindow?.blur();
    if (this.state === 'minimized') this.state = 'normal';
    this.isFocused = true;
    this.emit('focus');
  }

  /** The user went to another application. */
  blur(): void {
    this.isFocused = false;
    this.emit('blur');
  }

  async getState(): Promise<WindowState> {
    return this.state;
  }

  async setState(state: WindowState): Promise<void> {
    this.state = state;
  }

  async getBounds(): Promise<WindowBounds> {
    return this.bounds;
  }

  async setBounds(bounds: WindowBounds): Promise<void> {
    // Keeps the very object it was given and tells no listener.
    this.bounds = bounds;
  }

  setTitle(title: string): void {
    this.title = title;
  }

  close(): void {
    let refused = false;
    // As with `quit`, a refusal counts only while the listeners run. `destroy` skips this
    // question.
    this.emit('closeRequested', {
      refuse() {
        refused = true;
      },
    });
    if (!refused) this.destroy();
  }

  destroy(): void {
    // Keeps a second call from telling `closed` and `lastWindowClosed` again.
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.isFocused = false;
    // Leaves the list before `closed` is told, so listeners already see the shell without this
    // window. The length is checked after them: a window that they open in reply prevents
    // `lastWindowClosed`.
    this.#shell.windows = this.#shell.windows.filter((window) => window !== this);
    this.emit('closed');
    if (this.#shell.windows.length === 0) this.#shell.emit('lastWindowClosed');
  }

  getZoom(): number {
    return this.#zoom;
  }

  async setZoom(factor: number): Promise<void> {
    this.#zoom = factor;
  }

  async edit(command: EditCommand): Promise<void> {
    this.#shell.calls.push(['edit', this.id, command]);
  }

  async toggleInspector(): Promise<void> {
    this.#shell.calls.push(['toggleInspector', this.id]);
  }

  setButtonsVisible(visible: boolean): void {
    this.#shell.calls.push(['setButtonsVisible', this.id, visible]);
  }

  setOverlayIcon(image: string | null, description: string): void {
    this.#shell.calls.push(['setOverlayIcon', this.id, image, description]);
  }
}
