import type { CustomEndpoint, LlmAuthType, LlmProviderType } from '../../config/llm-connections.ts';
import type { Workspace } from '../../config/stored-config.ts';
import type { ThinkingLevel } from '../../config/thinking-levels.ts';
import type { AutomationSystem } from '../../ports/automations.ts';
import type { Ports } from '../../ports/ports.ts';
import type {
  ApiSourceServer,
  LoadedSource,
  McpClientPool,
  McpServerMap,
  SourceServerConfig,
} from '../../ports/sources.ts';
import type { SourceAuthRequest } from '../../protocol/messages.ts';
import type { FileAttachment } from '../../utils/files.ts';
import type { SummarizeCallback } from '../../utils/large-response-types.ts';
import type { GuardedModeCheck, ToolPermissionRequest } from '../core/pre-tool-use-types.ts';
import type { PermissionMode } from '../mode-types.ts';
import type { UsageUpdate } from '../usage.ts';
import type { AgentEvent } from './events.ts';

/** Which backend class serves a session. */
export type AgentProvider = 'anthropic' | 'omni';

/** Why a turn was ended. An aborted turn's exception carries it as its cause. */
export type AbortReason =
  'user_stop' | 'plan_submitted' | 'auth_request' | 'redirect' | 'source_activated' | 'timeout' | 'internal_error';

/** Everything an agent is created from. The agent keeps the record and reads each field at the moment of use. */
export interface BackendConfig {
  // Set by the backend factory:
  provider?: AgentProvider | undefined;
  providerType?: LlmProviderType | undefined;
  /** Absent for connections that need no credential. */
  authType?: Exclude<LlmAuthType, 'none' | 'environment'> | undefined;
  connectionSlug?: string | undefined;
  /** Absent: the backend's default model. */
  model?: string | undefined;
  runtime?: BackendRuntime | undefined;

  // Set by whoever asks for the agent:
  workspace: Workspace;
  ports: Ports;
  /** Model of titles, summaries and secondary queries. */
  miniModel?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  session?: AgentSessionConfig | undefined;
  mcpPool?: McpClientPool | undefined;
  /** Environment of the backend's child processes; it holds the credentials, so it is never logged. */
  envOverrides?: Record<string, string> | undefined;
  debugMode?: { enabled: true; logFilePath?: string | undefined } | undefined;
  /** A short-lived agent without a turn: it watches no files. */
  isHeadless?: boolean | undefined;
  /** The server watches the workspace already. */
  skipConfigWatcher?: boolean | undefined;
  automationSystem?: AutomationSystem | undefined;
  /** "mini" selects the mini agent. */
  systemPromptPreset?: string | undefined;
  /** Whether a model with a window of 1,000,000 tokens may use it; absent counts as yes. */
  enable1MContext?: boolean | undefined;
  initialSources?: InitialSources | undefined;
  /** Makes a copy of an image that is at most `maxBytes` large; undefined when it can't. */
  onImageResize?: ((filePath: string, maxBytes: number) => Promise<string | undefined>) | undefined;
  /** The backend learned the id of its own conversation. */
  onSdkSessionIdUpdate?: ((sdkSessionId: string) => void) | undefined;
  onSdkSessionIdCleared?: (() => void) | undefined;
  /** The parent conversation of a branch can no longer be resumed. */
  onBranchForkInvalidated?: (() => void) | undefined;
  /** The last few messages, for a conversation that has to start again. */
  getRecoveryMessages?: (() => RecoveryMessage[]) | undefined;
  /** What the user has said since the last sign of the model; perhaps it never heard it. */
  getUnheardMessages?: (() => string[]) | undefined;
  /** All messages of a branch, for a summary in place of its lost parent conversation. */
  getBranchFallbackMessages?: (() => RecoveryMessage[]) | undefined;
  /** The parent's transcript, until `markBranchSeedApplied`. */
  getBranchSeedMessages?: (() => RecoveryMessage[]) | undefined;
  markBranchSeedApplied?: (() => void) | undefined;
  /** Summary of a session that came from elsewhere, until `markTransferredSessionSummaryApplied`. */
  getTransferredSessionSummary?: (() => string | undefined) | undefined;
  markTransferredSessionSummaryApplied?: (() => void) | undefined;
}

/** What a provider driver prepared; empty for the Claude backend. */
export interface BackendRuntime {
  paths?: {
    /** Entry script of the agent server. */
    omniServer?: string | undefined;
    /** Loaded into the agent server at its start. */
    interceptor?: string | undefined;
    /** Runs the agent server. */
    node?: string | undefined;
  };
  omniAuthProvider?: string | undefined;
  baseUrl?: string | undefined;
  customEndpoint?: CustomEndpoint | undefined;
  customModels?: (string | { id: string; contextWindow?: number; supportsImages?: boolean })[] | undefined;
}

/** The persistent fields of a session that its agent needs. */
export interface AgentSessionConfig {
  id: string;
  workspaceRootPath: string;
  /** The backend's own conversation, to resume. */
  sdkSessionId?: string | undefined;
  /** These four only where the branch continues the parent's own conversation. */
  branchFromSdkSessionId?: string | undefined;
  branchFromSessionPath?: string | undefined;
  branchFromSdkCwd?: string | undefined;
  branchFromSdkTurnId?: string | undefined;
  branchFromMessageId?: string | undefined;
  createdAt?: number | undefined;
  lastUsedAt?: number | undefined;
  workingDirectory?: string | undefined;
  /** The folder under which the backend keeps its transcript. */
  sdkCwd?: string | undefined;
  model?: string | undefined;
  llmConnection?: string | undefined;
  permissionMode?: PermissionMode | undefined;
  previousPermissionMode?: PermissionMode | undefined;
  projectId?: string | undefined;
}

interface InitialSources {
  enabledSources: LoadedSource[];
  mcpServers: McpServerMap;
  apiServers: Record<string, ApiSourceServer>;
  enabledSlugs: string[];
}

export interface RecoveryMessage {
  type: 'user' | 'assistant';
  content: string;
}

export interface ChatOptions {
  /** For this turn only. */
  thinkingOverride?: ThinkingLevel | undefined;
  /** What the host adds after the user's text: reminders and hints. */
  turnContext?: string | undefined;
  /**
   * A backend repeats its own turn after a recovery: the message is already prepared, and the user's text and the
   * one-time context of the first run stay as they are.
   */
  isRetry?: boolean | undefined;
}

export interface PostInitResult {
  authInjected: boolean;
  /** Shown to the user. */
  authWarning?: string | undefined;
  authWarningLevel?: 'error' | 'warning' | 'info' | undefined;
}

export interface MiniAgentConfig {
  enabled: boolean;
  tools: readonly string[];
  mcpServerKeys: readonly string[];
  minimizeThinking: boolean;
}

/** One question to a model, without tools. */
export interface LLMQueryRequest {
  prompt: string;
  systemPrompt?: string | undefined;
  model?: string | undefined;
  maxTokens?: number | undefined;
  temperature?: number | undefined;
  /** JSON schema of a structured answer. */
  outputSchema?: Record<string, unknown> | undefined;
}

export interface LLMQueryResult {
  text: string;
  /** Why the answer may be partial. */
  warning?: string | undefined;
}

export interface SpawnSessionRequest {
  prompt: string;
  name?: string | undefined;
  llmConnection?: string | undefined;
  model?: string | undefined;
  enabledSourceSlugs?: string[] | undefined;
  permissionMode?: PermissionMode | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  labels?: string[] | undefined;
  workingDirectory?: string | undefined;
  projectId?: string | undefined;
  attachments?: { path: string; name?: string | undefined }[] | undefined;
}

export interface SpawnSessionResult {
  sessionId: string;
  name: string;
  status: 'started';
  connection?: string | undefined;
  model?: string | undefined;
}

/** What an agent may choose from when it starts a session. */
export interface SpawnSessionHelp {
  connections: {
    slug: string;
    name: string;
    isDefault: boolean;
    providerType: string;
    models: string[];
    defaultModel?: string | undefined;
  }[];
  sources: { slug: string; name: string; type: string; enabled: boolean }[];
  defaults: { defaultConnection: string | null; permissionMode: PermissionMode };
}

/** A source that became active during a turn, and the message to send again with its tools. */
export interface PendingSourceActivationRestart {
  sourceSlug: string;
  userMessage: string;
}

export interface PendingSteer {
  message: string;
  messageId?: string | undefined;
}

export interface TitleOptions {
  /** Preferred language of the title. */
  language?: string | undefined;
}

export interface RuntimeConfigUpdate {
  model?: string | undefined;
  providerType?: LlmProviderType | undefined;
  authType?: BackendConfig['authType'];
  runtime?: BackendRuntime | undefined;
}

/** Set by the session manager once the agent exists, and read by the agent each time it fires one. */
export interface AgentCallbacks {
  /** The answer comes back through `respondToPermission`. */
  onPermissionRequest: ((request: ToolPermissionRequest) => void) | undefined;
  /** May turn an allowed call into a question, never the reverse. */
  guardedModeCheck: GuardedModeCheck | undefined;
  onPlanSubmitted: ((planPath: string) => void) | undefined;
  onAuthRequest: ((request: SourceAuthRequest) => void) | undefined;
  /** Null: the source is gone. */
  onSourceChange: ((slug: string, source: LoadedSource | null) => void) | undefined;
  onSourcesListChange: ((sources: LoadedSource[]) => void) | undefined;
  onConfigValidationError: ((file: string, errors: string[]) => void) | undefined;
  onPermissionModeChange: ((mode: PermissionMode) => void) | undefined;
  onDebug: ((message: string) => void) | undefined;
  /** Resolves to true when the source is active now. */
  onSourceActivationRequest: ((sourceSlug: string) => Promise<boolean>) | undefined;
  onUsageUpdate: ((usage: UsageUpdate) => void) | undefined;
  /** The backend's credentials are unusable. */
  onBackendAuthRequired: ((reason: string) => void) | undefined;
  onSpawnSession: ((request: SpawnSessionRequest) => Promise<SpawnSessionResult>) | undefined;
}

/** What the session manager knows of an agent: one per session, whatever model serves it. */
export interface AgentBackend extends AgentCallbacks {
  readonly supportsBranching: boolean;

  /** Awaited once, before the first turn. */
  postInit(): Promise<PostInitResult>;
  /** Prepares a branched conversation before its first message; rejects when that can't be done. */
  ensureBranchReady(): Promise<void>;
  dispose(): void;
  destroy(): void;

  /** One turn. It ends at `complete`; an abort ends the sequence without one or fails it. */
  chat(message: string, attachments?: FileAttachment[], options?: ChatOptions): AsyncIterable<AgentEvent>;
  isProcessing(): boolean;
  /** The user's text of the running turn, without what the host added. */
  getCurrentTurnUserMessage(): string | undefined;
  /** Keeps the first one of a turn. */
  setPendingSourceActivationRestart(restart: PendingSourceActivationRestart): void;

  /** True: the text will reach the running turn. False: it can't, and the turn may have been aborted for it. */
  redirect(message: string, metadata?: { messageId?: string | undefined }): boolean;
  /** Whether `redirect` would steer the running turn instead of aborting it. */
  canSteerNow(): boolean;
  /** A manual compaction owns the turn: messages must wait. */
  isCompactionInFlight(): boolean;
  abort(reason?: string): Promise<void>;
  forceAbort(reason?: AbortReason): void;
  /** Control passes to the user: a plan or a sign-in card waits for an answer. */
  interruptForHandoff(reason: AbortReason): void;
  respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean): void;

  /** The backend's own conversation id once it has one. */
  getSessionId(): string | null;
  setSessionId(id: string | null): void;
  clearHistory(): void;
  getModel(): string;
  setModel(model: string): void;
  getThinkingLevel(): ThinkingLevel;
  setThinkingLevel(level: ThinkingLevel): void;
  getPermissionMode(): PermissionMode;
  setPermissionMode(mode: PermissionMode): void;
  cyclePermissionMode(modes?: readonly PermissionMode[]): PermissionMode;
  getWorkspace(): Workspace;
  setWorkspace(workspace: Workspace): void;
  updateWorkingDirectory(path: string): void;
  /** Only before the backend has stored anything. */
  updateSdkCwd(path: string): void;

  getAllSources(): LoadedSource[];
  setAllSources(sources: LoadedSource[]): void;
  /** Connects the session's sources; one that fails is missing, not an error. */
  setSourceServers(
    mcpServers: Record<string, SourceServerConfig>,
    apiServers: Record<string, ApiSourceServer>,
    intendedSlugs?: string[],
  ): Promise<void>;
  getActiveSourceSlugs(): string[];
  isSourceServerActive(serverName: string): boolean;
  /** The source is introduced to the model again. */
  markSourceUnseen(slug: string): void;

  /** One answer of the small model, without tools. */
  runMiniCompletion(prompt: string): Promise<string | null>;
  queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult>;
  getSummarizeCallback(): SummarizeCallback;
  /** Null when there is no usable title; never rejects. */
  generateTitle(message: string, options?: TitleOptions): Promise<string | null>;
  regenerateTitle(userMessages: string[], assistantMessage: string, options?: TitleOptions): Promise<string | null>;

  // What only some backends offer:

  /** Ends the turn at once and keeps the backend's process; false when there is no such turn. */
  stopTurn?(): boolean;
  /** Hands back accepted messages that have not reached the model, and accepts no more in this turn. */
  takePendingSteers?(): PendingSteer[];
  /** Receives what happens between turns. */
  setBackgroundEventSink?(sink: ((event: AgentEvent) => void) | undefined): void;
  /** False when no process is left that could run it; rejects for a task that is unknown or has ended. */
  stopBackgroundTask?(taskId: string): Promise<boolean>;
  /** Applies a changed connection or model to the live agent; false when only a new agent can. */
  updateRuntimeConfig?(update: RuntimeConfigUpdate): Promise<boolean>;
  /** Used instead of `dispose` where it exists. */
  disposeForRestart?(): Promise<void>;
  /** Last output of the backend's child process on standard error. */
  getRecentStderr?(): string;
}
