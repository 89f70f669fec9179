import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk';
import type { LLMQueryRequest, LLMQueryResult } from '../agent/backend/types.ts';
import type { SourceAuthRequest } from '../protocol/messages.ts';
import type { BrowserPaneFns } from './browser-panes.ts';
import type { DecideCallbacks } from './decisions.ts';
import type { PagesToolCallbacks } from './pages.ts';
import type { McpSourceCallbacks } from './sources.ts';

/** The tools that every agent session has, and the functions of the host that they call. */
export interface SessionToolsPort {
  /** The session's tool server; undefined when there are no session tools. */
  getSessionScopedTools(sessionId: string, workspaceRootPath: string): McpSdkServerConfigWithInstance | undefined;
  cleanupSessionScopedTools(sessionId: string): void;
  /** Forgets which plan file the session submitted last. */
  clearPlanFileState(sessionId: string): void;
  /** Replaces the session's record. */
  registerSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void;
  /** Lays the given members over the session's record; the tools see them at their next call. */
  mergeSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void;
  unregisterSessionScopedToolCallbacks(sessionId: string): void;
  getSessionScopedToolCallbacks(sessionId: string): SessionScopedToolCallbacks | undefined;
  /** Names of the session tools that may run in Explore mode. */
  getSessionSafeAllowedToolNames(options: {
    prefix?: string;
    includeDeveloperFeedback?: boolean;
    includeDecide?: boolean;
  }): ReadonlySet<string>;
  /** Reads the attachments and resolves the model of a `call_llm` call; rejects with a text for the model. */
  buildCallLlmRequest(
    input: Record<string, unknown>,
    options: {
      backendName: string;
      sessionPath?: string | undefined;
      validateModel?: ((modelId: string) => string | undefined) | undefined;
    },
  ): Promise<LLMQueryRequest>;
}

/** What the backend and the session manager put at the tools' disposal. A failure's message is shown to the model. */
export interface SessionScopedToolCallbacks {
  onPlanSubmitted?: (planPath: string) => void;
  onAuthRequest?: (request: SourceAuthRequest) => void;
  queryFn?: (request: LLMQueryRequest) => Promise<LLMQueryResult>;
  spawnSessionFn?: (input: Record<string, unknown>) => Promise<unknown>;
  browserPaneFns?: BrowserPaneFns;
  /** Without a session id the caller's own session is meant; so in all members below. */
  setSessionLabelsFn?: (sessionId: string | undefined, labels: string[]) => Promise<void>;
  setSessionStatusFn?: (sessionId: string | undefined, status: string) => Promise<void>;
  archiveSessionFn?: (sessionId: string, archived: boolean) => Promise<void>;
  listSessionsFn?: (options?: ListSessionsOptions) => SessionListPage;
  listBackgroundTasksFn?: (sessionId?: string) => BackgroundTaskSummary[];
  resolveLabelsFn?: (labels: string[]) => LabelResolution;
  resolveStatusFn?: (status: string) => StatusResolution;
  sendAgentMessageFn?: (
    sessionId: string,
    message: string,
    attachments?: { path: string; name?: string | undefined }[],
  ) => Promise<{ delivery: 'delivered' | 'queued'; targetBusy: boolean }>;
  activateSourceInSessionFn?: (sourceSlug: string) => Promise<unknown>;
  createTaskFn?: (input: CreateTaskInput) => Promise<CreateTaskResult>;
  appendProjectMemoryFn?: (input: {
    note: string;
    heading?: string | undefined;
  }) => Promise<{ path: string; heading: string; bytesAppended: number }>;
  pages?: PagesToolCallbacks;
  mcpSources?: McpSourceCallbacks;
  decide?: DecideCallbacks;
  getSessionInfoFn?: (sessionId?: string) => SessionInfo | null;
}

export interface ListSessionsOptions {
  status?: string | undefined;
  label?: string | undefined;
  search?: string | undefined;
  sortBy?: string | undefined;
  limit?: number | undefined;
  offset?: number | undefined;
}

export interface SessionListPage {
  total: number;
  returned: number;
  sessions: {
    id: string;
    name: string;
    labels: string[];
    status: string;
    createdAt: number;
    projectId?: string | undefined;
  }[];
}

export interface SessionInfo {
  id: string;
  name: string;
  labels: string[];
  status: string;
  permissionMode: string;
  createdAt: number;
  workingDirectory?: string | undefined;
  projectId?: string | undefined;
  llmConnection?: string | undefined;
  model?: string | undefined;
  isActive: boolean;
}

export interface BackgroundTaskSummary {
  taskId: string;
  intent?: string | undefined;
  kind?: string | undefined;
  status: 'running' | 'orphaned' | 'completed' | 'failed' | 'stopped';
  startTime?: number | undefined;
  elapsedSeconds?: number | undefined;
  completedAt?: number | undefined;
  untracked?: true | undefined;
}

export interface LabelResolution {
  resolved: string[];
  unknown: string[];
  available: string[];
  reasons?: Record<string, string> | undefined;
}

export interface StatusResolution {
  resolved: string | null;
  available: string[];
  category?: string | undefined;
}

export interface CreateTaskInput {
  title: string;
  description: string;
  acceptanceCriteria?: string | undefined;
  sources?: string[] | undefined;
  skills?: string[] | undefined;
  llmConnection?: string | undefined;
  model?: string | undefined;
  workingDirectory?: string | undefined;
  projectId?: string | undefined;
}

export interface CreateTaskResult {
  slug: string;
  orchestratorSessionId: string;
  taskLabelId?: string | undefined;
  warnings: string[];
}

/** No tools; the callbacks are kept all the same, for whoever asks for them. */
export function createNoSessionTools(): SessionToolsPort {
  const callbacksBySession = new Map<string, SessionScopedToolCallbacks>();
  return {
    getSessionScopedTools: () => undefined,
    cleanupSessionScopedTools: () => {},
    clearPlanFileState: () => {},
    registerSessionScopedToolCallbacks: (sessionId, callbacks) => {
      callbacksBySession.set(sessionId, callbacks);
    },
    mergeSessionScopedToolCallbacks: (sessionId, callbacks) => {
      callbacksBySession.set(sessionId, { ...callbacksBySession.get(sessionId), ...callbacks });
    },
    unregisterSessionScopedToolCallbacks: (sessionId) => {
      callbacksBySession.delete(sessionId);
    },
    getSessionScopedToolCallbacks: (sessionId) => callbacksBySession.get(sessionId),
    getSessionSafeAllowedToolNames: () => new Set(),
    buildCallLlmRequest: async () => {
      throw new Error('call_llm is not available.');
    },
  };
}
