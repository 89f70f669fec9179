/*
 * Types the traffic between a window and the desktop shell around it: requests go from the window,
 * pushes come back to it. Several features need both directions. A badge, for example, is pushed
 * as a drawing order, drawn by the window and returned through `badge:setIcon`, because the
 * drawing happens on the window's side. An update is read on request as a full `UpdateInfo`, while
 * its download progress also arrives as a bare number. Changing a channel here therefore often
 * means changing its counterpart in the other interface.
 */
import type { NetworkProxySettings, ServerConfig } from '../../config/stored-config.ts';
import type { WorkspaceInfo, WorkspaceSwitchResult } from './workspaces.ts';

/** Where a deep link leads inside a window. */
export interface DeepLinkNavigation {
  view?: string | undefined;
  action?: string | undefined;
  /**
   * Values are strings only, so a number or a boolean has to be written as text and parsed again
   * by the receiver.
   */
  actionParams?: Record<string, string> | undefined;
}

/**
 * The same record answers `update:check` and `update:getInfo` and is pushed with
 * `update:available`, so a client can replace its whole copy whichever way it arrives.
 * `update:downloadProgress` sends just the percentage, which has to be merged into that copy.
 */
export interface UpdateInfo {
  available: boolean;
  currentVersion: string;
  /**
   * May be null whatever `available` says, as the type doesn't tie the two; test it before display
   * or before passing it to `update:dismiss`, which takes a plain string.
   */
  latestVersion: string | null;
  downloadState: 'idle' | 'downloading' | 'ready' | 'installing' | 'error';
  /** Whole percent. */
  downloadProgress: number;
  /**
   * Not bound by the type to the `error` state, so handle that state without a text too.
   */
  error?: string | undefined;
}

/**
 * A flat record, not a union: checking `ok` doesn't narrow the optional fields, and each has to be
 * tested on its own.
 */
export interface RemoteConnectionTest {
  ok: boolean;
  error?: string | undefined;
  /** The server has no workspace yet. */
  needsWorkspace?: true | undefined;
  serverVersion?: string | undefined;
  /**
   * With two workspaces the list has two entries and `remoteWorkspaceId` is absent, so the user
   * has to choose; with one, the id is given directly; with none, `needsWorkspace` is set instead.
   */
  remoteWorkspaces?: WorkspaceInfo[] | undefined;
  /** Only when the server has exactly one workspace. */
  remoteWorkspaceId?: string | undefined;
  remoteWorkspaceName?: string | undefined;
}

export interface ServerStatus {
  /**
   * The literal `true` leaves no way to express a stopped server; adding that state means widening
   * this type and checking its readers.
   */
  running: true;
  host: string;
  port: number;
  tls: boolean;
  url: string;
  token: string;
  needsRestart: boolean;
  insecureWarning: boolean;
  /** Why the certificate of the settings is not in use; the server is then open to this machine alone. */
  tlsError?: string | undefined;
}

export interface GitBashCheck {
  found: boolean;
  /**
   * Null is allowed beside either value of `found`, so narrow this field itself before using the
   * path.
   */
  path: string | null;
  platform: string;
}

/** Channels that act on the user's own machine. */
export interface DesktopRequests {
  'remote:testConnection': (url: string, token: string) => RemoteConnectionTest;
  'window:getWorkspace': () => string | undefined;
  'window:getMode': () => 'main';
  'window:openWorkspace': (workspaceId: string) => void;
  'window:openSessionInNewWindow': (workspaceId: string, sessionId: string) => void;
  'window:switchWorkspace': (workspaceId: string) => WorkspaceSwitchResult;
  'window:close': () => void;
  'window:confirmClose': () => void;
  'window:cancelClose': () => void;
  'window:setTrafficLights': (visible: boolean) => void;
  'window:getFocusState': () => boolean;
  'system:versions': () => { node: string; chrome?: string | undefined; shell?: string | undefined };
  'system:homeDir': () => string;
  'system:isDebugMode': () => boolean;
  'debug:log': (...values: unknown[]) => void;
  'shell:openUrl': (url: string) => void;
  'shell:openFile': (path: string) => void;
  'shell:showInFolder': (path: string) => void;
  'releaseNotes:get': () => string;
  'releaseNotes:getLatestVersion': () => string | undefined;
  'git:getBranch': (folderPath: string) => string | null;
  'gitbash:check': () => GitBashCheck;
  'gitbash:browse': () => string | null;
  'gitbash:setPath': (path: string) => { success: boolean; error?: string | undefined };
  'update:check': () => UpdateInfo;
  'update:getInfo': () => UpdateInfo;
  'update:install': () => void;
  'update:dismiss': (version: string) => void;
  'update:getDismissed': () => string | null;
  'badge:refresh': () => void;
  'badge:setIcon': (dataUrl: string) => void;
  'notification:show': (title: string, body: string, workspaceId: string, sessionId: string, route?: string) => void;
  'notification:getEnabled': () => boolean;
  'notification:setEnabled': (enabled: boolean) => void;
  'menu:quit': () => void;
  'menu:newWindow': () => void;
  'menu:minimize': () => void;
  'menu:maximize': () => void;
  'menu:zoomIn': () => void;
  'menu:zoomOut': () => void;
  'menu:zoomReset': () => void;
  'menu:toggleDevTools': () => void;
  'menu:undo': () => void;
  'menu:redo': () => void;
  'menu:cut': () => void;
  'menu:copy': () => void;
  'menu:paste': () => void;
  'menu:selectAll': () => void;
  'auth:showLogoutConfirmation': () => boolean;
  'auth:showDeleteSessionConfirmation': (sessionName: string) => boolean;
  'auth:logout': () => void;
  'settings:getNetworkProxy': () => NetworkProxySettings | undefined;
  'settings:setNetworkProxy': (settings: NetworkProxySettings) => void;
  'settings:getServerConfig': () => ServerConfig;
  'settings:setServerConfig': (config: ServerConfig) => void;
  'settings:getServerStatus': () => ServerStatus;
}

/**
 * Each value is a tuple of the arguments that a listener receives, in order; the labels are
 * documentation and have no effect on types. An empty tuple is a bare signal. Adding a field to a
 * payload object leaves listeners' signatures alone, whereas adding a tuple element changes them.
 */
export interface DesktopPushes {
  'window:closeRequested': [request: { source: 'window-button' | 'keyboard-shortcut' }];
  'window:focusState': [focused: boolean];
  'deeplink:navigate': [navigation: DeepLinkNavigation];
  /** A notification was clicked: go to the route, else to the session. */
  'notification:navigate': [target: { workspaceId: string; sessionId: string; route?: string | undefined }];
  /** macOS: draw the count on the application's icon and answer with `badge:setIcon`. */
  'badge:draw': [badge: { count: number; iconDataUrl: string }];
  /** Windows: draw the count as a small round image and answer with `badge:setIcon`. */
  'badge:draw-windows': [badge: { count: number }];
  'update:available': [info: UpdateInfo];
  'update:downloadProgress': [percent: number];
  'menu:newChat': [];
  'menu:openSettings': [];
  'menu:keyboardShortcuts': [];
  'menu:toggleFocusMode': [];
  'menu:toggleSidebar': [];
  'server:shuttingDown': [notice: { reason: 'shutdown'; graceMs: number; timestamp: number }];
}
