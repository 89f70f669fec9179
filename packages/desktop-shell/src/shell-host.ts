import type { ConfirmDialogSpec, OpenFileDialogResult, OpenFileDialogSpec } from '@orvik/shared/protocol/capabilities';

/**
 * The desktop around the application: windows, dialogs, notifications and whatever else the system offers. What a
 * system lacks (see the single members) does nothing there.
 */
export interface ShellHost {
  readonly platform: NodeJS.Platform;
  readonly folders: ShellFolders;
  /** Returns the function that stops listening. */
  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): () => void;

  /** Asks the application to end: `quitRequested`, and when nobody holds it back, `exit(0)`. */
  quit(): void;
  /** Ends windows, services and this process, without asking anyone. */
  exit(code: number): Promise<void>;
  /** Makes the next `exit` start the application again. */
  relaunch(): void;
  /** Makes the application the system's program for links of the scheme. */
  registerScheme(scheme: string): Promise<void>;

  /** Says that windows will be opened soon: what they need gets ready meanwhile. */
  prepareWindows(): void;
  /** The window appears with the first paint of the page that it loads. */
  createWindow(options: WindowOptions): ShellWindow;
  /** All that are not destroyed, in the order of their creation. */
  readonly windows: readonly ShellWindow[];
  readonly focusedWindow: ShellWindow | null;

  /** Modal to the window; without one, a dialog of the system. */
  showMessageBox(parent: ShellWindow | null, spec: ConfirmDialogSpec): Promise<{ response: number }>;
  showOpenDialog(parent: ShellWindow | null, spec: OpenFileDialogSpec): Promise<OpenFileDialogResult>;
  /** Asks before it answers a path that exists. Null when cancelled. */
  showSaveDialog(parent: ShellWindow | null, spec: SaveFileDialogSpec): Promise<string | null>;
  /** Needs no window; answers once it was read. */
  showErrorBox(title: string, message: string): Promise<void>;

  readonly notificationsSupported: boolean;
  showNotification(notification: ShellNotification): Promise<void>;
  /** Linux: the number on the launcher; 0 removes it. */
  setBadgeCount(count: number): void;
  /** macOS: image file or data URL. */
  setDockIcon(image: string): void;
  /** macOS. */
  setDockText(text: string): void;
  /** macOS: the menu bar. Null removes it. */
  setApplicationMenu(menu: MenuItem[] | null): void;

  /** Keeps the display on until the result is stopped. */
  keepDisplayAwake(reason: string): DisplayAwake;

  readonly isDark: boolean;
  /** Opens a URL with the system's program for it; rejects when that fails. The caller has checked the URL. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with the system's program for it; rejects when that fails. */
  openPath(path: string): Promise<void>;
  showItemInFolder(path: string): Promise<void>;

  /** For the pages of all windows, also those to come. Null reaches everything directly. */
  setProxy(proxy: ShellProxy | null): Promise<void>;
  /** Answers the images that pages ask for under a scheme of the application's own. Call it before any window. */
  serveImages(scheme: string, handler: (url: string) => Promise<ImageResponse>): void;
  /** macOS and Windows: the system's preview of a file, as PNG; null when there is none. */
  systemThumbnail(path: string, size: number): Promise<Uint8Array | null>;
  /** A page that nobody sees, without network, files, cookies or any tie to other pages. */
  openHiddenPage(size: { width: number; height: number }): Promise<HiddenPage>;
}

export interface ShellFolders {
  userData: string;
  /** Cookies and storage of the pages. */
  sessionData: string;
  cache: string;
  logs: string;
  crashDumps: string;
  documents: string;
}

export interface ShellEvents {
  /** A listener that calls `hold` takes over: it ends the application with `exit` when it is ready. */
  quitRequested: [request: { hold(): void }];
  /** Just before the process ends. */
  willExit: [];
  lastWindowClosed: [];
  /** The application was started again; that launch has ended, and this is its command line. */
  secondLaunch: [argv: string[], workingDirectory: string];
  /** macOS: a link of a registered scheme was opened. */
  urlOpened: [url: string];
  /** macOS: the application was clicked in the dock. */
  activated: [];
  darkChanged: [isDark: boolean];
}

export interface WindowOptions {
  width: number;
  height: number;
  /** Chosen by the system when left out. */
  position?: { x: number; y: number } | undefined;
  minWidth?: number | undefined;
  minHeight?: number | undefined;
  title?: string | undefined;
  /** Colour until the page has painted. */
  backgroundColor: string;
  /** PNG file. */
  icon?: string | undefined;
  /** Stay hidden until `show`. */
  hidden?: boolean | undefined;
  /** Leave the browser's context menu and its keys (reload, inspector and so on) to the user. */
  debug?: boolean | undefined;
  /** Whether the page may go there. Everything else is refused and told in `navigationRefused`. */
  isOwnUrl(url: string): boolean;
  /** macOS: `hidden` leaves only the window buttons, at this place. */
  titleBar?: { style: 'hidden'; buttons: { x: number; y: number } } | undefined;
  /** macOS and Windows. */
  material?: 'under-window' | 'mica' | undefined;
}

/** Calls on a destroyed window do nothing. */
export interface ShellWindow {
  /** Never used again in this process. */
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly isFocused: boolean;
  readonly isLoading: boolean;
  /** Address of the page; empty before the first one. */
  readonly url: string;
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): () => void;

  /**
   * The script that runs before each page from now on, in the page's own world, and the name of the global function
   * by which it reaches `message`.
   */
  setPageScript(script: string, binding: string): void;
  /** Resolves once the page has loaded, or failed to (`loadFailed`). */
  load(url: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  /** Runs an expression in the page; the result must have a JSON form. */
  evaluate(expression: string): Promise<unknown>;
  /** Path of the File object that the page holds under this global name; empty when it has none. */
  getFilePath(globalName: string): Promise<string>;

  /** Shows a window that was created hidden. */
  show(): Promise<void>;
  /** Brings it to the front, also when it was minimised. */
  focus(): Promise<void>;
  getState(): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  /** Outer bounds. */
  getBounds(): Promise<WindowBounds>;
  setBounds(bounds: WindowBounds): Promise<void>;
  /** Titles that the page sets are ignored. */
  setTitle(title: string): void;
  /** As if the user had closed it: `closeRequested` comes first. */
  close(): void;
  /** Closes it unasked. */
  destroy(): void;

  /** 1 is the normal size. */
  getZoom(): number;
  setZoom(factor: number): Promise<void>;
  edit(command: EditCommand): Promise<void>;
  toggleInspector(): Promise<void>;

  /** macOS. */
  setButtonsVisible(visible: boolean): void;
  /** Windows: small image on the taskbar button, as data URL; null removes it. */
  setOverlayIcon(image: string | null, description: string): void;
}

export interface WindowEvents {
  /** The page has painted for the first time; the window is visible unless it was created hidden. */
  ready: [];
  /** The user or `close` wants it gone; `refuse` keeps it. */
  closeRequested: [request: { refuse(): void }];
  closed: [];
  focus: [];
  blur: [];
  loaded: [];
  loadFailed: [description: string];
  /** What the page gave to its binding. Frames inside the page are not heard. */
  message: [text: string];
  /** A key went down together with Control or Meta; the page gets it too. */
  shortcut: [key: KeyPress];
  navigationRefused: [url: string];
  /** The page wanted another browser window, by a link; `window.open` is the page script's matter. */
  newWindowRefused: [url: string];
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface KeyPress {
  /** As in the page's own key events. */
  key: string;
  control: boolean;
  meta: boolean;
  shift: boolean;
  alt: boolean;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

export interface SaveFileDialogSpec {
  title?: string | undefined;
  /** Folder and suggested name. */
  defaultPath: string;
  filters?: OpenFileDialogSpec['filters'];
}

export interface ShellNotification {
  title: string;
  body: string;
  /** PNG file. */
  icon?: string | undefined;
  onClick?: (() => void) | undefined;
}

export interface DisplayAwake {
  readonly isStarted: boolean;
  stop(): void;
}

export type MenuItem =
  | { type: 'separator' }
  | { type: 'role'; role: string; label?: string | undefined }
  | {
      type: 'action';
      label: string;
      /** Shown only; the key reaches the page. */
      accelerator?: string | undefined;
      click(): void;
    }
  | { type: 'submenu'; label: string; items: MenuItem[] };

/** Proxy addresses by the scheme of the pages' requests; one without an address goes direct. */
export interface ShellProxy {
  http?: string | undefined;
  https?: string | undefined;
  /** Hosts that are reached directly, in the browser's own notation. */
  bypass?: string[] | undefined;
}

export interface ImageResponse {
  status: number;
  headers?: Record<string, string> | undefined;
  body?: Uint8Array | undefined;
}

export interface HiddenPage {
  /** Puts an HTML document in the place of the page and waits until it has loaded. */
  setContent(html: string): Promise<void>;
  /** Runs an expression in the page and waits for its promise; the result must have a JSON form. */
  evaluate(expression: string): Promise<unknown>;
  /** A4, backgrounds printed, no margins, no header, no footer. */
  printPdf(options: { landscape: boolean }): Promise<Uint8Array>;
  /** The visible area as PNG. */
  capture(): Promise<Uint8Array>;
  dispose(): Promise<void>;
}

/** What the shell is told about the application. */
export interface ShellOptions {
  /** As people read it. */
  name: string;
  /** Names the desktop entry and the class of the windows; letters, digits and hyphens. */
  id: string;
  /** PNG file. */
  icon?: string | undefined;
  /** Starts the application: program and arguments. Links and `relaunch` use it. */
  command: [string, ...string[]];
  /** Folders that lie elsewhere than the system has them. */
  folders?: Partial<ShellFolders> | undefined;
}
