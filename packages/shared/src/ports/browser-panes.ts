import type { RpcServer } from '../protocol/rpc.ts';

/** Browser windows that agents drive. Where both members are absent, agents get no browser functions. */
export interface BrowserPanesPort {
  /** The windows of the desktop host in this process; it serves every session. */
  readonly local?: BrowserPaneManager | undefined;
  /** The windows of a connected desktop client, for one session of a server without windows. */
  readonly createRemote?: ((options: RemoteBrowserPaneOptions) => BrowserPaneManager) | undefined;
}

export interface RemoteBrowserPaneOptions {
  sessionId: string;
  workspaceId: string;
  rpcServer: RpcServer;
  /** Asked at every call. */
  getHostClientId: () => string | undefined;
}

/**
 * Both kinds of windows, local and remote. What gives no promise is not waited for; a window id that is unknown is
 * ignored there.
 */
export interface BrowserPaneManager {
  /** The session's window: its own, else an unbound one of the workspace, else a new one, hidden unless `show`. */
  createForSession(
    sessionId: string,
    options?: { show?: boolean; workspaceId?: string; allowReuseManual?: boolean },
  ): Promise<string>;
  getOrCreateForSession(sessionId: string, options?: { workspaceId?: string }): Promise<string>;
  /** Creates the session's window when needed, shows it and gives it the focus. */
  focusBoundForSession(sessionId: string, options?: { workspaceId?: string }): Promise<string>;
  getInstance(instanceId: string): Promise<BrowserInstance | undefined>;
  listInstances(): Promise<BrowserPaneInfo[]>;
  /** Locks a window to a session. */
  bindSession(instanceId: string, sessionId: string, options?: { workspaceId?: string }): void;
  /** The windows stay open and can be used again. */
  unbindAllForSession(sessionId: string): void;
  destroyForSession(sessionId: string): void;
  destroyInstance(instanceId: string): void;
  focus(instanceId: string): void;
  hide(instanceId: string): void;
  /** Shows on the session's window that the agent has it in hand. */
  setAgentControl(
    sessionId: string,
    control: { displayName?: string | undefined; intent?: string | undefined },
    options?: { workspaceId?: string },
  ): void;
  clearAgentControl(sessionId: string): void;
  clearAgentControlForInstance(instanceId: string, sessionId: string): { released: boolean; reason?: string };
  clearVisualsForSession(sessionId: string): Promise<void>;
  setSessionPathResolver(resolve: (sessionId: string) => string | undefined): void;

  // Operations on the page of one window. Their results go to the browser tool unchanged.
  navigate(instanceId: string, url: string): Promise<unknown>;
  getAccessibilitySnapshot(instanceId: string): Promise<unknown>;
  clickElement(instanceId: string, ref: string, options?: PageOptions): Promise<unknown>;
  clickAtCoordinates(instanceId: string, x: number, y: number): Promise<unknown>;
  drag(instanceId: string, x1: number, y1: number, x2: number, y2: number): Promise<unknown>;
  fillElement(instanceId: string, ref: string, value: string): Promise<unknown>;
  typeText(instanceId: string, text: string): Promise<unknown>;
  selectOption(instanceId: string, ref: string, value: string): Promise<unknown>;
  setClipboard(instanceId: string, text: string): Promise<unknown>;
  getClipboard(instanceId: string): Promise<unknown>;
  screenshot(instanceId: string, options?: PageOptions): Promise<unknown>;
  screenshotRegion(instanceId: string, options: PageOptions): Promise<unknown>;
  getConsoleLogs(instanceId: string, options?: PageOptions): Promise<unknown>;
  windowResize(instanceId: string, width: number, height: number): Promise<unknown>;
  getNetworkLogs(instanceId: string, options?: PageOptions): Promise<unknown>;
  waitFor(instanceId: string, options: PageOptions): Promise<unknown>;
  sendKey(instanceId: string, options: PageOptions): Promise<unknown>;
  getDownloads(instanceId: string, options?: PageOptions): Promise<unknown>;
  uploadFile(instanceId: string, ref: string, filePaths: string[]): Promise<unknown>;
  scroll(instanceId: string, direction: string, amount?: number): Promise<unknown>;
  goBack(instanceId: string): Promise<unknown>;
  goForward(instanceId: string): Promise<unknown>;
  evaluate(instanceId: string, expression: string): Promise<unknown>;
  detectSecurityChallenge(instanceId: string): Promise<unknown>;
}

/** What the browser tool's command says; the window checks it. */
export type PageOptions = Record<string, unknown>;

export interface BrowserInstance {
  title: string;
  currentUrl: string;
  ownerType: 'session' | 'manual';
  ownerSessionId?: string | undefined;
  isVisible: boolean;
}

export interface BrowserPaneInfo {
  id: string;
  url: string;
  title: string;
  /** The session to which the window is locked. */
  boundSessionId?: string | undefined;
  ownerType: 'session' | 'manual';
  ownerSessionId?: string | undefined;
  isVisible: boolean;
  agentControlActive: boolean;
  workspaceId?: string | undefined;
}

/** The browser tool's functions in one session; each finds the session's window itself. */
export interface BrowserPaneFns {
  openPanel(options?: { background?: boolean }): Promise<{ instanceId: string }>;
  navigate(url: string): Promise<unknown>;
  snapshot(): Promise<unknown>;
  click(ref: string, options?: PageOptions): Promise<unknown>;
  clickAt(x: number, y: number): Promise<unknown>;
  drag(x1: number, y1: number, x2: number, y2: number): Promise<unknown>;
  fill(ref: string, value: string): Promise<unknown>;
  type(text: string): Promise<unknown>;
  select(ref: string, value: string): Promise<unknown>;
  setClipboard(text: string): Promise<unknown>;
  getClipboard(): Promise<unknown>;
  screenshot(options?: PageOptions): Promise<unknown>;
  screenshotRegion(options: PageOptions): Promise<unknown>;
  getConsoleLogs(options?: PageOptions): Promise<unknown>;
  windowResize(options: { width: number; height: number }): Promise<unknown>;
  getNetworkLogs(options?: PageOptions): Promise<unknown>;
  waitFor(options: PageOptions): Promise<unknown>;
  sendKey(options: PageOptions): Promise<unknown>;
  getDownloads(options?: PageOptions): Promise<unknown>;
  upload(ref: string, filePaths: string[]): Promise<void>;
  scroll(direction: string, amount?: number): Promise<unknown>;
  goBack(): Promise<unknown>;
  goForward(): Promise<unknown>;
  evaluate(expression: string): Promise<unknown>;
  focusWindow(instanceId?: string): Promise<{ instanceId: string; title: string; url: string }>;
  /** "all" releases every window. */
  releaseControl(instanceId?: string): Promise<WindowLifecycleResult>;
  closeWindow(instanceId?: string): Promise<WindowLifecycleResult>;
  hideWindow(instanceId?: string): Promise<WindowLifecycleResult>;
  /** Every window, not only the session's. */
  listWindows(): Promise<BrowserPaneInfo[]>;
  detectChallenge(): Promise<unknown>;
}

export interface WindowLifecycleResult {
  action: 'released' | 'noop' | 'closed' | 'hidden';
  /** As the agent gave it. */
  requestedInstanceId?: string | undefined;
  resolvedInstanceId?: string | undefined;
  affectedIds: string[];
  reason?: string | undefined;
}

export const noBrowserPanes: BrowserPanesPort = {};
