import type { PermissionMode } from '../agent/mode-types.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';
import type { KanbanColumn, LastMessageRole, SessionFields } from '../sessions/types.ts';
import type { Annotation, ContentBadge, Message, TokenUsage } from './messages.ts';

/** A session as clients receive it. */
export interface Session extends SessionFields {
  /** Id in the workspace list. */
  workspaceId: string;
  workspaceName: string;
  preview?: string | undefined;
  messageCount?: number | undefined;
  lastMessageRole?: LastMessageRole | undefined;
  lastFinalMessageId?: string | undefined;
  tokenUsage?: TokenUsage | undefined;
  /** Empty in lists. */
  messages: Message[];
  isProcessing: boolean;
  sessionFolderPath: string;
  supportsBranching: boolean;
}

export interface CreateSessionOptions {
  name?: string | undefined;
  /** Any spelling that the mode parser accepts. */
  permissionMode?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  /** A model id, or "fast" or "default". */
  model?: string | undefined;
  llmConnection?: string | undefined;
  /** A path, "none", or "user_default" (the same as absent). */
  workingDirectory?: string | undefined;
  enabledSourceSlugs?: string[] | undefined;
  projectId?: string | undefined;
  parentSessionId?: string | undefined;
  /** With `branchFromMessageId`: where the new session branches off. */
  branchFromSessionId?: string | undefined;
  branchFromMessageId?: string | undefined;
  hidden?: boolean | undefined;
  /** Nobody watches the session; never stored. */
  unattended?: boolean | undefined;
  /** Preset of the system prompt, such as "mini"; never stored. */
  systemPromptPreset?: string | undefined;
  sessionStatus?: string | undefined;
  labels?: string[] | undefined;
  isFlagged?: boolean | undefined;
  taskSlug?: string | undefined;
  taskRunId?: string | undefined;
  taskNodeId?: string | undefined;
  taskDraft?: boolean | undefined;
  applyTaskLabel?: boolean | undefined;
}

export interface SendMessageOptions {
  /** The model reads the message, the transcript doesn't show it. */
  hidden?: boolean | undefined;
  badges?: ContentBadge[] | undefined;
  /** The window's id of its own bubble, repeated in every event about the message. */
  optimisticMessageId?: string | undefined;
  skillSlugs?: string[] | undefined;
  /** For this turn alone. */
  thinkingLevel?: ThinkingLevel | undefined;
}

export interface UnreadSummary {
  totalUnreadSessions: number;
  byWorkspace: Record<string, number>;
  hasUnreadByWorkspace: Record<string, boolean>;
}

/** A file of a session's folder, or a folder that holds some. */
export interface SessionFile {
  name: string;
  path: string;
  type: 'file' | 'directory';
  /** Bytes; files only. */
  size?: number | undefined;
  children?: SessionFile[] | undefined;
}

export interface SessionSearchResult {
  sessionId: string;
  matchCount: number;
  matches: SessionSearchMatch[];
}

export interface SessionSearchMatch {
  sessionId: string;
  lineNumber: number;
  snippet: string;
  matchText: string;
}

/** A session's settings and a summary of its conversation, for another server. */
export interface RemoteSessionTransferPayload {
  sourceSessionId: string;
  name?: string | undefined;
  sessionStatus?: string | undefined;
  labels?: string[] | undefined;
  permissionMode?: PermissionMode | undefined;
  summary: string;
}

export interface ImportSessionResult {
  sessionId: string;
  warnings?: string[] | undefined;
}

/** A change of one session, sent on `sessions:command`. */
export type SessionCommand =
  | {
      type:
        | 'flag'
        | 'unflag'
        | 'archive'
        | 'unarchive'
        | 'markRead'
        | 'markUnread'
        | 'showInFinder'
        | 'copyPath'
        | 'shareToViewer'
        | 'updateShare'
        | 'revokeShare'
        | 'refreshTitle'
        | 'markCompactionComplete'
        | 'markPendingPlanExecutionDispatched'
        | 'clearPendingPlanExecution';
    }
  | { type: 'rename'; name: string }
  | { type: 'setSessionStatus'; state: string }
  | { type: 'setActiveViewing'; workspaceId: string }
  | { type: 'setPermissionMode'; mode: PermissionMode }
  | { type: 'setThinkingLevel'; level: ThinkingLevel }
  | { type: 'updateWorkingDirectory'; dir: string }
  | { type: 'setSources'; sourceSlugs: string[] }
  | { type: 'setLabels'; labels: string[] }
  | { type: 'setProjectId'; projectId: string | null }
  | { type: 'setKanbanColumn'; column: KanbanColumn | null }
  | { type: 'setConnection'; connectionSlug: string }
  | { type: 'setPendingPlanExecution'; planPath: string; draftInputSnapshot?: string | undefined }
  | { type: 'addAnnotation'; messageId: string; annotation: Annotation }
  | { type: 'removeAnnotation'; messageId: string; annotationId: string }
  | { type: 'updateAnnotation'; messageId: string; annotationId: string; patch: Partial<Annotation> };
