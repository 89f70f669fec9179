import type { WorkspaceRemoteServer } from '@orvik/shared/config/stored-config';
import type {
  BrowserInvokeRequest,
  ConfirmDialogSpec,
  OpenFileDialogResult,
  OpenFileDialogSpec,
} from '@orvik/shared/protocol/capabilities';
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import type { ImportSessionResult } from '@orvik/shared/protocol/session-records';

/** What a window's bridge knows when it starts. It stays out of the page's reach. */
export interface BridgeSettings {
  /** The page that gets the API: its address without query and fragment. */
  entryUrl: string;
  /** Number of the window. */
  webContentsId: number;
  /** Workspace that the window shows; empty when there is none. */
  workspaceId: string;
  /** Port and token of the server in this window's own process. The token proves which window connects. */
  port: number;
  token: string;
  /** The server that holds the workspace; null for a local one. */
  remoteServer: WorkspaceRemoteServer | null;
  /** Those of {@link BRIDGE_VARIABLES} that are set. */
  environment: { [Name in (typeof BRIDGE_VARIABLES)[number]]?: string | undefined };
  /** Native material behind the window. */
  vibrancy?: string | undefined;
}

/** Environment variables of the host that its windows go by. */
export const BRIDGE_VARIABLES = [
  'ORVIK_SERVER_URL',
  'ORVIK_SERVER_TOKEN',
  'ORVIK_VCREDIST_MISSING',
  'ORVIK_VCREDIST_URL',
] as const;

/** What a window asks of the process behind it, outside the RPC protocol. */
export interface HostRequests {
  '__dialog:showMessageBox': (spec: ConfirmDialogSpec) => { response: number };
  '__dialog:showOpenDialog': (spec: OpenFileDialogSpec) => OpenFileDialogResult;
  '__browser:invoke': (request: BrowserInvokeRequest) => unknown;
  '__pages:exportPdf': (page: PagePdfExport) => PagePdfResult;
  'app:relaunch': () => void;
  'workspace:remove': (workspaceId: string) => boolean;
  'server:invokeOnServer': (url: string, token: string, channel: string, ...args: unknown[]) => unknown;
  'session:transferToWorkspace': (
    sessionId: string,
    targetWorkspaceId: string,
    sessionIndex?: number,
    sessionCount?: number,
  ) => ImportSessionResult;
  'i18n:changeLanguage': (language: string) => void;
  /** Opens a URL with the system's handler; answers once the system took it. */
  '__shell:openExternal': (url: string) => void;
  /** Opens a path with its application; answers why that failed, or an empty text. */
  '__shell:openPath': (path: string) => string;
  '__shell:showItemInFolder': (path: string) => void;
  /** Path of the File object that the page holds under this global name; empty when it has none. */
  '__file:getPath': (globalName: string) => string;
  /** Listens for the one redirect that ends a sign-in in the browser. */
  '__callback:listen': (options: CallbackOptions) => { id: string; url: string };
  /** Answers the redirect's query, or null when the listener was closed before one came. */
  '__callback:wait': (id: string) => { query: Record<string, string> } | null;
  '__callback:close': (id: string) => void;
}

/** What a window tells the process behind it. */
export interface HostNotices {
  '__transport:status': [status: TransportStatus];
  /** The page wanted another browser window. */
  '__window:open': [url: string];
}

/** What the process tells a window. */
export interface HostEvents {
  'transfer:progress': [progress: TransferProgress];
}

export interface CallbackOptions {
  /** This port alone; otherwise the first free one. */
  port?: number | undefined;
  callbackPaths?: string[] | undefined;
}

export interface PagePdfExport {
  name: string;
  slug: string;
  /** HTML. */
  content: string;
  kind: 'static' | 'interactive' | 'live';
  snapshot: object | null;
}

export type PagePdfResult = { canceled: true } | { canceled: false; filePath: string; bytes: number };

export interface TransferProgress {
  sessionIndex: number;
  sessionCount: number;
  chunkSent: number;
  chunkTotal: number;
}

export interface TransportStatus {
  level: 'info' | 'warn' | 'error';
  message: string;
  status: TransportConnectionState['status'];
  attempt: number;
  nextRetryInMs?: number | undefined;
  error?: TransportConnectionState['lastError'];
  close?: TransportConnectionState['lastClose'];
  url: string;
}
