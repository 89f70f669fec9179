import type { AgentEvent } from '../agent/backend/events.ts';
import type { AgentError } from '../agent/errors.ts';
import type { ContextUsageSnapshot } from '../agent/usage.ts';
import type { KanbanColumn } from '../sessions/types.ts';
import type {
  Annotation,
  Message,
  PermissionModeState,
  PermissionRequest,
  SourceAuthRequest,
  TokenUsage,
  ToolDisplayMeta,
} from './messages.ts';

/** Everything that windows learn about one session, on the channel `session:event`. Times are epoch milliseconds. */
export type SessionEvent = { sessionId: string } & (
  | TurnEvent
  | PassedThroughEvent
  | UserRequestEvent
  | SessionMetadataEvent
);

/** An event of the agent that reaches windows with every field it had. */
type PassedThroughEvent = Extract<
  AgentEvent,
  {
    type:
      | 'text_discard'
      | 'retry'
      | 'task_backgrounded'
      | 'workflow_agent_completed'
      | 'task_activity'
      | 'task_progress'
      | 'task_completed'
      | 'shell_backgrounded'
      | 'source_activated';
  }
>;

type TurnEvent =
  | {
      type: 'user_message';
      message: Message;
      /** `processing`: a queued message whose turn starts now. */
      status: 'accepted' | 'queued' | 'processing';
      /** The sending window's id of its own bubble. */
      optimisticMessageId?: string | undefined;
    }
  | { type: 'text_delta'; delta: string; turnId?: string | undefined }
  | {
      type: 'text_complete';
      text: string;
      isIntermediate: boolean;
      turnId?: string | undefined;
      parentToolUseId?: string | undefined;
      timestamp: number;
      messageId: string;
    }
  | {
      type: 'tool_start';
      toolName: string;
      toolUseId: string;
      /** With paths made relative; empty when there is no input. */
      toolInput: Record<string, unknown>;
      toolIntent?: string | undefined;
      toolDisplayName?: string | undefined;
      toolDisplayMeta?: ToolDisplayMeta | undefined;
      turnId?: string | undefined;
      parentToolUseId?: string | undefined;
      timestamp: number;
    }
  | {
      type: 'tool_result';
      toolUseId: string;
      toolName: string;
      result: string;
      turnId?: string | undefined;
      parentToolUseId?: string | undefined;
      /** Absent, like `timestamp`, when a finished parent call closes its open child. */
      isError?: boolean | undefined;
      timestamp?: number | undefined;
      /** Only when the stored input was redacted. */
      toolInput?: Record<string, unknown> | undefined;
    }
  | { type: 'status'; message: string; statusType?: 'compacting' | undefined }
  | {
      type: 'info';
      message: string;
      statusType?: 'compaction_complete' | undefined;
      level?: 'warning' | 'error' | undefined;
      timestamp?: number | undefined;
    }
  | { type: 'error'; error: string; timestamp?: number | undefined }
  | { type: 'typed_error'; error: AgentError; timestamp?: number | undefined }
  | {
      type: 'usage_update';
      tokenUsage: {
        inputTokens: number;
        contextWindow?: number | undefined;
        contextUsage?: ContextUsageSnapshot | undefined;
      };
    }
  | {
      type: 'complete';
      /** Absent, like `backgroundTasksAlive`, after a failure that only the sending window hears of. */
      tokenUsage?: TokenUsage | undefined;
      hasUnread?: boolean | undefined;
      backgroundTasksAlive?: boolean | undefined;
    }
  | {
      type: 'interrupted';
      message?: Message | undefined;
      /** Texts taken back out of the queue, for the input field. */
      queuedMessages?: string[] | undefined;
    };

type UserRequestEvent =
  | { type: 'permission_request'; request: PermissionRequest }
  | ({ type: 'permission_mode_changed' } & PermissionModeState)
  | { type: 'plan_submitted'; message: Message }
  | { type: 'auth_request'; message: Message; request: SourceAuthRequest }
  | {
      type: 'auth_completed';
      requestId: string;
      success: boolean;
      cancelled?: boolean | undefined;
      error?: string | undefined;
      /** Who has signed in, and where. */
      email?: string | undefined;
      workspace?: string | undefined;
    }
  | { type: 'sources_changed'; enabledSourceSlugs: string[] };

/** Carries the new value, never the old one. */
type SessionMetadataEvent =
  | {
      type:
        | 'session_created'
        | 'session_deleted'
        | 'session_flagged'
        | 'session_unflagged'
        | 'session_archived'
        | 'session_unarchived'
        | 'session_unshared';
    }
  /** Empty when an outside edit removed the status. */
  | { type: 'session_status_changed'; sessionStatus: string }
  /** Absent when an outside edit removed the name. */
  | { type: 'name_changed'; name?: string | undefined }
  | { type: 'title_generated'; title: string }
  | { type: 'title_regenerating'; isRegenerating: boolean }
  | { type: 'async_operation'; isOngoing: boolean }
  | { type: 'labels_changed'; labels: string[] }
  | { type: 'project_id_changed'; projectId: string | null }
  | { type: 'session_metadata_changed'; changes: SessionMetadataChanges }
  | { type: 'session_model_changed'; model: string | null }
  | { type: 'connection_changed'; connectionSlug: string; supportsBranching: boolean }
  | { type: 'working_directory_changed'; workingDirectory: string }
  | { type: 'working_directory_error'; error: string }
  | { type: 'session_shared'; sharedUrl: string }
  | { type: 'message_annotations_updated'; messageId: string; annotations: Annotation[] };

/** Only the fields that changed; null stands for a removed value. */
interface SessionMetadataChanges {
  kanbanColumn?: KanbanColumn | null | undefined;
  taskNodeCount?: number | null | undefined;
  taskDraft?: boolean | null | undefined;
  taskSlug?: string | null | undefined;
  projectId?: string | null | undefined;
}
