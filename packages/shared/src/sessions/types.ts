import type { PermissionMode } from '../agent/mode-types.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';
import type { Message, MessageRole, TokenUsage } from '../protocol/messages.ts';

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

/** A line of a session file after the first: a transcript message whose role is called `type`. */
export type StoredMessage = Omit<Message, 'role' | 'timestamp' | 'isStreaming' | 'isPending'> & {
  type: MessageRole;
  timestamp?: number | undefined;
};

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
