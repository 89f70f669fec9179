import type { AgentBackend, BackendConfig } from '@orvik/shared/agent/backend/types';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { normalizeThinkingLevel, type ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import type { DecisionResponse, SuggestionTrace } from '@orvik/shared/ports/decisions';
import type { McpClientPool, TokenRefresher } from '@orvik/shared/ports/sources';
import type { Message, SourceAuthRequest, StoredAttachment } from '@orvik/shared/protocol/messages';
import type { SendMessageOptions, Session } from '@orvik/shared/protocol/session-records';
import { pickSessionFields, toPreview } from '@orvik/shared/sessions/jsonl';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { SESSION_PERSISTENT_FIELDS, type SessionFields, type SessionHeader } from '@orvik/shared/sessions/types';
import type { FileAttachment } from '@orvik/shared/utils/files';
import type { SessionCore } from './core.ts';

/** Persistent fields and header figures, as `session.jsonl` keeps them. */
type PersistentState = SessionFields &
  Partial<Pick<SessionHeader, 'preview' | 'messageCount' | 'lastMessageRole' | 'lastFinalMessageId' | 'tokenUsage'>>;

/**
 * A chat session in the server's memory: what its file keeps, and what only a running server knows. Clients never
 * see it; they get a `Session` made from it.
 */
export interface ManagedSession extends PersistentState {
  workspace: Workspace;

  // Agent
  agent: AgentBackend | null;
  /** Settles when the agent under construction is ready or has failed. */
  agentReady?: Promise<void> | undefined;
  mcpPool?: McpClientPool | undefined;
  /** Environment of the agent's processes; it holds credentials, so it is never logged or stored. */
  envOverrides?: Record<string, string> | undefined;
  backendRuntimeSignature?: string | undefined;
  backendRestartSignature?: string | undefined;
  tokenRefreshManager: TokenRefresher;

  // Transcript
  messages: Message[];
  messagesLoaded: boolean;
  /**
   * The file is there but can't be read: nothing is saved over it, and no message may be sent. Every load tries again.
   */
  transcriptUnreadable?: boolean | undefined;
  /** The answer that streams now: what has come of it, and when it began. */
  streaming?: { text: string; turnId: string | undefined; since: number } | undefined;
  omniSdkMessageToOrvikMessage?: Map<string, string> | undefined;

  // Turn
  /** Changed only through `core.setProcessing`. */
  isProcessing: boolean;
  /** Raised by every turn start; a wait that finds another number has been overtaken. */
  processingGeneration: number;
  /** The turn has reached its agent: only from then on can it be steered or has the agent anything to stop. */
  isChatting?: boolean | undefined;
  messageQueue: QueuedMessage[];
  stopRequested?: boolean | undefined;
  /** Raised by every stop. */
  stopEpoch?: number | undefined;
  /** The last answer was cut short; the next turn tells the model. */
  wasInterrupted?: boolean | undefined;
  /** Messages whose turn was stopped before the agent was asked: the next one takes them along. */
  unheard?: SentMessage[] | undefined;
  /** The running turn was started by a message that people see. */
  turnFromUser?: boolean | undefined;
  turnStartFinalMessageId?: string | undefined;
  /** Texts steered into the running turn. */
  turnSteers?: string[] | undefined;
  /** By message id: steers that the backend can still hand back. */
  acceptedSteers?: Map<string, QueuedMessage> | undefined;
  /** Several queued messages replayed as one turn: the first one's id to all their ids. */
  replayMergedIds?: Map<string, string[]> | undefined;
  /** What the turn was started with. */
  lastSent?: SentMessage | undefined;
  authRetryAttempted?: boolean | undefined;
  authRetryInProgress?: boolean | undefined;
  autoRetryTimer?: NodeJS.Timeout | undefined;
  autoRetryPending?: { content: string; deadlineMs: number; committed: boolean } | undefined;
  pendingActivationResend?: string | undefined;

  // Decisions around the turn
  turnThinkingOverride?: ThinkingLevel | undefined;
  turnSuggestionHint?: string | undefined;
  thinkingTrace?: DecisionResponse | undefined;
  suggestionTrace?: { trace: SuggestionTrace; used: Set<string> } | undefined;

  // Waiting for the user
  pendingAuthRequest?: SourceAuthRequest | undefined;

  // Metadata
  /** What the header last said on disk: a later edit is told from an old state by it. */
  fileMetadata?: ExternalMetadata | undefined;
  /** Outside edits of the header, held back until the session's turn ends: only the fields that they changed. */
  pendingExternalMetadata?: ExternalMetadata | undefined;
  /** Until then outside edits of the header are held back. */
  _metadataWriteGuardUntil?: number | undefined;
  /** The last title that was set automatically. */
  autoTitle?: string | undefined;
  titleDeferred?: boolean | undefined;
  titleCheckedAtUserCount?: number | undefined;
  isAsyncOperationOngoing?: boolean | undefined;
  /** Being deleted: no new turn, no new agent, no save. */
  deleting?: boolean | undefined;

  // Background work
  backgroundTaskRegistry: Map<string, BackgroundTaskInfo>;
  backgroundTaskOutputs: Map<string, BackgroundTaskOutputInfo>;

  // Creation
  systemPromptPreset?: BackendConfig['systemPromptPreset'];
  unattended?: boolean | undefined;
  /** How a branch gets its parent's conversation. */
  branchContextStrategy?: 'sdk-fork' | 'seeded-fresh-session' | undefined;
  branchSeedApplied?: boolean | undefined;
}

/** Fields of a session's file that others may change too. A field that is there without a value was removed. */
export type ExternalMetadata = Partial<
  Pick<SessionFields, 'labels' | 'isFlagged' | 'sessionStatus' | 'name' | 'projectId' | 'kanbanColumn'>
>;

export interface SentMessage extends Pick<QueuedMessage, 'message' | 'attachments' | 'storedAttachments' | 'options'> {
  /** Of all user messages that are in it. */
  messageIds: string[];
}

/** A message that waits for the running turn to end, with all that `sendMessage` needs to send it later. */
export interface QueuedMessage {
  message: string;
  /** Its user message in the transcript; absent only for a steer handed back without one. */
  messageId?: string | undefined;
  attachments?: FileAttachment[] | undefined;
  storedAttachments?: StoredAttachment[] | undefined;
  options?: SendMessageOptions | undefined;
  optimisticMessageId?: string | undefined;
  continuationCheck?: Promise<void> | undefined;
  /** The entry directly before it, which it continues; both are sent as one turn. */
  mergeWith?: QueuedMessage | undefined;
}

export interface BackgroundTaskInfo {
  taskId: string;
  toolUseId?: string | undefined;
  intent?: string | undefined;
  startTime: number;
  status: 'running' | 'completed' | 'failed' | 'stopped' | 'orphaned';
  turnId?: string | undefined;
  kind?: 'agent' | 'task' | 'workflow' | 'shell' | undefined;
  workflowId?: string | undefined;
  agentsCompleted?: number | undefined;
  elapsedSeconds?: number | undefined;
  lastProgressAt?: number | undefined;
  completedAt?: number | undefined;
  /** Known only from its end, and not started by the session's own agent. */
  untracked?: boolean | undefined;
  /** The session's own, but its start was never seen. */
  startUnknown?: boolean | undefined;
  stopRequestedAt?: number | undefined;
}

export interface BackgroundTaskOutputInfo {
  /** Empty when the backend named none. */
  outputFile: string;
  summary: string;
  status: string;
  completedAt: number;
}

/** A header that holds "agentReady" or "deleting" must not speak for the running server. */
const HEADER_FIELDS: ReadonlySet<string> = new Set([
  ...SESSION_PERSISTENT_FIELDS,
  ...['preview', 'messageCount', 'lastMessageRole', 'lastFinalMessageId', 'tokenUsage'],
]);

export type ManagedSessionSource = Partial<Omit<SessionHeader, 'thinkingLevel'>> & {
  id: string;
  thinkingLevel?: unknown;
};

/** Builds the record of a stored or new session. It belongs to nobody until the caller puts it into the map. */
export function createManagedSession(
  core: SessionCore,
  workspace: Workspace,
  source: ManagedSessionSource,
  overrides: Partial<ManagedSession> = {},
): ManagedSession {
  const { thinkingLevel, ...fields } = source;
  const present = Object.fromEntries(
    Object.entries(fields).filter(([name, value]) => HEADER_FIELDS.has(name) && value !== undefined),
  );
  const session: ManagedSession = {
    ...present,
    id: source.id,
    workspaceRootPath: workspace.rootPath,
    createdAt: source.createdAt ?? Date.now(),
    lastUsedAt: source.lastUsedAt ?? Date.now(),
    thinkingLevel: normalizeThinkingLevel(thinkingLevel),
    workspace,
    agent: null,
    messages: [],
    messagesLoaded: false,
    isProcessing: false,
    lastMessageAt: source.lastMessageAt ?? source.lastUsedAt ?? Date.now(),
    processingGeneration: 0,
    isFlagged: source.isFlagged ?? false,
    messageQueue: [],
    backgroundTaskOutputs: new Map(),
    backgroundTaskRegistry: new Map(),
    tokenRefreshManager: core.ports.sources.createTokenRefresher({ log: (line) => core.log.debug(line) }),
    ...overrides,
  };
  if (session.branchFromMessageId && !session.branchContextStrategy) {
    session.branchContextStrategy = session.branchFromSdkSessionId ? 'sdk-fork' : 'seeded-fresh-session';
  }
  if (session.branchContextStrategy === 'seeded-fresh-session') {
    // A branch that has a conversation of its own was given its seed before.
    session.branchSeedApplied ??= Boolean(session.sdkSessionId);
  }
  return session;
}

/** What clients get: no transcript unless the caller lays one over it. */
export function managedToSession(session: ManagedSession, overrides: Partial<Session> = {}): Session {
  return {
    ...pickSessionFields(session),
    id: session.id,
    workspaceRootPath: session.workspaceRootPath,
    createdAt: session.createdAt,
    lastUsedAt: session.lastUsedAt,
    // The header tells of a session that was loaded, its messages of one that has just begun.
    preview: session.preview ?? toPreview(session.messages.find(({ role }) => role === 'user')?.content),
    lastMessageRole: session.lastMessageRole,
    tokenUsage: session.tokenUsage,
    messageCount: session.messageCount,
    lastFinalMessageId: session.lastFinalMessageId,
    workspaceId: session.workspace.id,
    workspaceName: session.workspace.name,
    messages: [],
    isProcessing: session.isProcessing,
    sessionFolderPath: getSessionPath(session.workspace.rootPath, session.id),
    supportsBranching: resolveSupportsBranching(session),
    ...overrides,
  };
}

/** Whether a person is taken to be watching. Nobody else can answer a permission request. */
export function isAttendedSession(session: ManagedSession): boolean {
  return !(
    session.triggeredBy ||
    session.taskRunId ||
    session.taskSlug ||
    session.hidden ||
    session.unattended ||
    session.systemPromptPreset === 'mini'
  );
}

export function resolveSupportsBranching(session: ManagedSession): boolean {
  return session.agent?.supportsBranching ?? true;
}

/** The last answer that did not go on to call tools. */
export function findLastAnswer(messages: readonly Message[]): Message | undefined {
  return messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
}
