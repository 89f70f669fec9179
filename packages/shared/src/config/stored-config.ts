import type { PermissionMode } from '../agent/mode-types.ts';
import type { StoredDecisionLayer } from '../decisions/settings.ts';
import type { LlmConnection } from './llm-connections.ts';
import type { ThinkingLevel } from './thinking-levels.ts';

/** The content of `config.json`. Keys that are not listed here survive every load and save. */
export interface StoredConfig {
  workspaces: Workspace[];
  activeWorkspaceId: string | null;
  activeSessionId: string | null;
  llmConnections?: LlmConnection[];
  /** Slug of the default connection; the first one when absent. */
  defaultLlmConnection?: string;
  /** "think" is the old name of "medium". */
  defaultThinkingLevel?: ThinkingLevel | 'think';
  notificationsEnabled?: boolean;
  /** Id of a preset theme. */
  colorTheme?: string;
  autoCapitalisation?: boolean;
  sendMessageKey?: SendMessageKey;
  spellCheck?: boolean;
  keepAwakeWhileRunning?: boolean;
  /** Ask the model for an intent and a display name with every tool call. Absent means on. */
  richToolDescriptions?: boolean;
  extendedPromptCache?: boolean;
  browserToolEnabled?: boolean;
  /** Whether agents on a remote server may evaluate scripts in this client's browser panes. */
  allowRemoteEvaluate?: boolean;
  enable1MContext?: boolean;
  rtkEnabled?: boolean;
  rtkExcludeCommands?: string[];
  /** Only what was ever set; readers normalise it. */
  decisionLayer?: StoredDecisionLayer;
  /** Windows only. */
  gitBashPath?: string;
  dismissedUpdateVersion?: string;
  networkProxy?: NetworkProxySettings;
  /** The first-run setup was postponed. Removed rather than set to false. */
  setupDeferred?: boolean;
  /** Without its token, which lives in the credential store. */
  serverConfig?: ServerConfig;
  migrationsApplied?: string[];
}

/** Enter alone, or together with Cmd on macOS and Ctrl elsewhere. */
export type SendMessageKey = 'enter' | 'cmd-enter';

/** An entry of the workspace list. */
export interface Workspace {
  id: string;
  name: string;
  /** Last component of `rootPath`. */
  slug: string;
  /** Absolute in memory, "~/..." in the file where it lies under the home folder. */
  rootPath: string;
  /** Milliseconds since 1970, like every time here. */
  createdAt: number;
  lastAccessedAt?: number;
  /** The workspace on another server that this one stands for. */
  remoteServer?: WorkspaceRemoteServer;
  iconUrl?: string;
  sessionId?: string;
}

export interface WorkspaceRemoteServer {
  /** Address with the scheme ws or wss. */
  url: string;
  remoteWorkspaceId: string;
  /**
   * The server's access token. It lives in the credential store: lists and `config.json` lack it,
   * `getWorkspaceRemoteServer` adds it for a window that is about to connect.
   */
  token?: string;
}

export interface ServerConfig {
  /** Listen for other installations instead of only for this machine's windows. */
  enabled: boolean;
  port: number;
  tlsCertPath?: string;
  tlsKeyPath?: string;
  /** What clients must present. Never in `config.json`. */
  token?: string;
}

export interface NetworkProxySettings {
  enabled: boolean;
  httpProxy?: string;
  httpsProxy?: string;
  /** Hosts that bypass the proxy, separated by commas. */
  noProxy?: string;
}

/** The content of `config-defaults.json`: what applies to a setting that was never made. */
export interface ConfigDefaults {
  version: string;
  description: string;
  oauthClients: {
    gmailDesktopClientId: string;
    gmailDesktopClientSecret: string;
    microsoftDesktopClientId: string;
  };
  defaults: {
    notificationsEnabled: boolean;
    colorTheme: string;
    autoCapitalisation: boolean;
    sendMessageKey: SendMessageKey;
    spellCheck: boolean;
    keepAwakeWhileRunning: boolean;
    richToolDescriptions: boolean;
    extendedPromptCache: boolean;
    browserToolEnabled: boolean;
    allowRemoteEvaluate: boolean;
  };
  workspaceDefaults: {
    thinkingLevel: ThinkingLevel | 'think';
    permissionMode: PermissionMode;
    cyclablePermissionModes: PermissionMode[];
    localMcpServers: { enabled: boolean };
  };
}

/** `config.json` exists but cannot be used. It is never overwritten in that state. */
export class ConfigCorruptionError extends Error {
  override readonly name = 'ConfigCorruptionError';
  readonly code = 'CONFIG_CORRUPTED';
  readonly filePath: string;

  constructor(message: string, filePath: string, options?: ErrorOptions) {
    super(message, options);
    this.filePath = filePath;
  }
}
