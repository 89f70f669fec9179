import type { PermissionMode } from '../agent/mode-types.ts';
import type { ContextUsageSnapshot } from '../agent/usage.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';

/**
 * The session fields that a session file keeps in its first line, in the order in which they stand there.
 * Readers and writers both go by this list.
 */
export const SESSION_PERSISTENT_FIELDS = [
  'id',
  'workspaceRootPath',
  'sdkSessionId',
  'sdkCwd',
  'createdAt',
  'lastUsedAt',
  'lastMessageAt',
  'name',
  'isFlagged',
  'sessionStatus',
  'labels',
  'hidden',
  'lastReadMessageId',
  'hasUnread',
  'enabledSourceSlugs',
  'permissionMode',
  'previousPermissionMode',
  'workingDirectory',
  'model',
  'llmConnection',
  'connectionLocked',
  'thinkingLevel',
  'sharedUrl',
  'sharedId',
  'pendingPlanExecution',
  'isArchived',
  'archivedAt',
  'branchFromMessageId',
  'branchFromSdkSessionId',
  'branchFromSessionPath',
  'branchFromSdkCwd',
  'branchFromSdkTurnId',
  'transferredSessionSummary',
  'transferredSessionSummaryApplied',
  'triggeredBy',
  'projectId',
  'parentSessionId',
  'kanbanColumn',
  'taskSlug',
  'taskRunId',
  'taskNodeId',
  'taskNodeCount',
  'taskDraft',
] as const satisfies readonly (keyof SessionFields)[];

export type SessionPersistentField = (typeof SESSION_PERSISTENT_FIELDS)[number];

/** What a session is, apart from its transcript. Times are milliseconds since 1970. */
export interface SessionFields {
  /** Also the name of the session's folder. */
  id: string;
  /** Absolute in memory, "~/..." in the file where it lies under the home folder. */
  workspaceRootPath: string;
  /** The agent backend's own id of the conversation, used to resume it. */
  sdkSessionId?: string | undefined;
  /** Working directory in which the backend's conversation was started. */
  sdkCwd?: string | undefined;
  createdAt: number;
  /** Set anew by every save. */
  lastUsedAt: number;
  lastMessageAt?: number | undefined;
  name?: string | undefined;
  isFlagged?: boolean | undefined;
  /** Id of one of the workspace's statuses. */
  sessionStatus?: string | undefined;
  /** Label ids, each alone or followed by "::" and a value. */
  labels?: string[] | undefined;
  /** A background session: in no list and no unread count. */
  hidden?: boolean | undefined;
  lastReadMessageId?: string | undefined;
  hasUnread?: boolean | undefined;
  enabledSourceSlugs?: string[] | undefined;
  permissionMode?: PermissionMode | undefined;
  /** The mode before the last automatic switch. */
  previousPermissionMode?: PermissionMode | undefined;
  workingDirectory?: string | undefined;
  model?: string | undefined;
  /** Slug of the connection. */
  llmConnection?: string | undefined;
  connectionLocked?: boolean | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  /** Address of the shared copy. */
  sharedUrl?: string | undefined;
  sharedId?: string | undefined;
  pendingPlanExecution?: PendingPlanExecution | undefined;
  isArchived?: boolean | undefined;
  archivedAt?: number | undefined;
  /** A branch: the message of the source session after which it begins. */
  branchFromMessageId?: string | undefined;
  branchFromSdkSessionId?: string | undefined;
  branchFromSessionPath?: string | undefined;
  branchFromSdkCwd?: string | undefined;
  branchFromSdkTurnId?: string | undefined;
  /** Brought along when the session came from another server. */
  transferredSessionSummary?: string | undefined;
  transferredSessionSummaryApplied?: boolean | undefined;
  /** The automation that created the session. */
  triggeredBy?: SessionTrigger | undefined;
  projectId?: string | undefined;
  parentSessionId?: string | undefined;
  kanbanColumn?: KanbanColumn | undefined;
  taskSlug?: string | undefined;
  taskRunId?: string | undefined;
  taskNodeId?: string | undefined;
  taskNodeCount?: number | undefined;
  taskDraft?: boolean | undefined;
}

export type KanbanColumn = 'todo' | 'in-progress' | 'done';

export interface SessionTrigger {
  automationName?: string | undefined;
  automationId?: string | undefined;
  event?: string | undefined;
  /** How many automations in a row led here. */
  depth?: number | undefined;
  timestamp?: number | undefined;
}

/** An approved plan that waits for the conversation to be compacted before it runs. */
export interface PendingPlanExecution {
  planPath: string;
  /** What stood in the input field when the plan was approved. */
  draftInputSnapshot?: string | undefined;
  awaitingCompaction: boolean;
  executionDispatched?: boolean | undefined;
}

export interface TokenUsage {
  /** Of the latest request. */
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  contextTokens: number;
  costUsd: number;
  cumulativeInputTokens?: number | undefined;
  cumulativeCacheReadTokens?: number | undefined;
  cumulativeCacheCreationTokens?: number | undefined;
  cacheReadTokens?: number | undefined;
  cacheCreationTokens?: number | undefined;
  contextWindow?: number | undefined;
  contextUsage?: ContextUsageSnapshot | undefined;
}

/** A whole session as it is saved and loaded. */
export interface StoredSession extends SessionFields {
  messages: StoredMessage[];
  tokenUsage: TokenUsage;
}

/** First line of a session file: all that a session list needs, so that it reads no transcript. */
export interface SessionHeader extends SessionFields {
  messageCount: number;
  lastMessageRole?: LastMessageRole | undefined;
  /** Beginning of the first user message, without its markup. */
  preview?: string | undefined;
  tokenUsage?: TokenUsage | undefined;
  /** Last answer that did not go on to call tools. */
  lastFinalMessageId?: string | undefined;
  /** Former name of `sessionStatus`, still found in old files. */
  todoState?: string | undefined;
}

export type LastMessageRole = 'user' | 'assistant' | 'plan' | 'tool' | 'error';

/** A session in a list: its header with paths of this machine and a status that the workspace has. */
export interface SessionMetadata extends Omit<SessionHeader, 'pendingPlanExecution'> {
  sessionStatus: string;
  /** Number of plan files; absent when there are none. */
  planCount?: number | undefined;
}

export type MessageRole = 'user' | 'assistant' | 'tool' | 'plan' | 'auth-request' | 'info' | 'error' | 'status';

/** An entry of the transcript in memory. Messages with the role "status" are never saved. */
export interface Message extends MessageFields {
  role: MessageRole;
  timestamp: number;
  isStreaming?: boolean | undefined;
  isPending?: boolean | undefined;
}

/** A line of a session file after the first: a message whose role is called `type`. */
export interface StoredMessage extends MessageFields {
  type: MessageRole;
  timestamp?: number | undefined;
}

interface MessageFields {
  id: string;
  content: string;
  /** Groups the messages that one model message brought. */
  turnId?: string | undefined;
  /** The tool call inside which the message came about: a sub-agent's work. */
  parentToolUseId?: string | undefined;
  /** Commentary between tool calls. */
  isIntermediate?: boolean | undefined;
  /** Recorded while a turn ran, and not yet given to the agent. */
  isQueued?: boolean | undefined;
  hidden?: boolean | undefined;
  attachments?: StoredAttachment[] | undefined;
  badges?: ContentBadge[] | undefined;
  annotations?: MessageAnnotation[] | undefined;

  toolName?: string | undefined;
  toolUseId?: string | undefined;
  toolInput?: Record<string, unknown> | undefined;
  toolResult?: string | undefined;
  toolStatus?: 'pending' | 'executing' | 'completed' | 'error' | 'backgrounded' | undefined;
  toolIntent?: string | undefined;
  toolDisplayName?: string | undefined;
  toolDisplayMeta?: ToolDisplayMeta | undefined;
  isError?: boolean | undefined;

  planPath?: string | undefined;

  statusType?: 'compacting' | 'compaction_complete' | undefined;
  infoLevel?: 'info' | 'warning' | 'error' | 'success' | undefined;

  errorCode?: string | undefined;
  errorTitle?: string | undefined;
  errorDetails?: string[] | undefined;
  errorOriginal?: string | undefined;
  errorCanRetry?: boolean | undefined;

  authRequestId?: string | undefined;
  authRequestType?: 'credential' | 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft' | undefined;
  authSourceSlug?: string | undefined;
  authSourceName?: string | undefined;
  authStatus?: 'pending' | 'completed' | 'cancelled' | 'failed' | undefined;
  authCredentialMode?: 'bearer' | 'basic' | 'header' | 'query' | 'multi-header' | undefined;
  authLabels?: Record<string, string> | undefined;
  authDescription?: string | undefined;
  authHint?: string | undefined;
  authHeaderName?: string | undefined;
  authHeaderNames?: string[] | undefined;
  authSourceUrl?: string | undefined;
  authPasswordRequired?: boolean | undefined;
  authError?: string | undefined;
  authEmail?: string | undefined;
  authWorkspace?: string | undefined;
}

/** An attachment that lies in the session's folder. */
export interface StoredAttachment {
  id: string;
  type: 'image' | 'text' | 'pdf' | 'office' | 'audio' | 'unknown';
  name: string;
  mimeType: string;
  size: number;
  /** Size before the image was made smaller. */
  originalSize?: number | undefined;
  storedPath: string;
  thumbnailPath?: string | undefined;
  thumbnailBase64?: string | undefined;
  /** Text version of an office file. */
  markdownPath?: string | undefined;
  wasResized?: boolean | undefined;
  resizedBase64?: string | undefined;
}

/** A mention inside a message that windows show as a badge. */
export interface ContentBadge {
  /** The mention as it was typed. */
  rawText: string;
  label: string;
  [key: string]: unknown;
}

/** How windows show a tool call. */
export interface ToolDisplayMeta {
  displayName: string;
  /** A data URL, or an emoji. */
  iconDataUrl?: string | undefined;
  description?: string | undefined;
  category?: 'native' | 'source' | 'skill' | undefined;
}

/** A user's highlight or comment on a piece of a message. Fields that are not listed are kept as they came. */
export interface MessageAnnotation {
  id: string;
  schemaVersion: number;
  target: {
    source: { sessionId: string; messageId: string; [key: string]: unknown };
    selectors: unknown[];
    [key: string]: unknown;
  };
  updatedAt?: number | undefined;
  [key: string]: unknown;
}

/**
 * Changes to a stored session. Fields of the first group are applied only when they have a value; naming one
 * of the second group without a value clears it.
 */
export interface SessionMetadataUpdates extends SettableSessionFields, ClearableSessionFields {}

type SettableSessionFields = Partial<
  Pick<
    SessionFields,
    | 'isFlagged'
    | 'name'
    | 'sessionStatus'
    | 'labels'
    | 'enabledSourceSlugs'
    | 'workingDirectory'
    | 'sdkCwd'
    | 'permissionMode'
    | 'model'
    | 'llmConnection'
    | 'isArchived'
  >
>;

type ClearableSessionFields = Partial<
  Pick<SessionFields, 'lastReadMessageId' | 'hasUnread' | 'sharedUrl' | 'sharedId' | 'archivedAt' | 'projectId'>
>;

/** Looks at a session's newest fields and says what to change; undefined leaves the session alone. */
export type SessionChange = (session: Readonly<SessionFields>) => SessionMetadataUpdates | undefined;

/**
 * How deleting a status, a label or a project reaches sessions that live in memory: a change made to their files
 * alone would be undone by their next save. The session manager installs it with `setLiveSessionEditor`.
 *
 * Returns undefined for a session that is not in memory. Otherwise applies the change in memory, tells the
 * windows, saves, and says whether there was anything to change.
 */
export type LiveSessionEditor = (
  workspaceRootPath: string,
  sessionId: string,
  change: SessionChange,
) => Promise<boolean> | undefined;
