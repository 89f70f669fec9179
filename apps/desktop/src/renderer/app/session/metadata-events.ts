/*
 * Turns one event about a session's metadata, sign-in requests, plans or background work into the
 * session's next state. `applyMetadataEvent` never changes its input: it returns a copy with the
 * new fields, or the same object when the event isn't its concern or finds no message. Events that
 * concern a message look it up in the transcript and go through `append` or `patch`; the others
 * set fields on the session directly.
 */
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { append, patch } from './transcript.ts';
import type { WindowMessage, WindowSession } from './types.ts';

/**
 * Taken from the event union, so it follows the protocol's own definition.
 */
type MetadataChanges = Extract<SessionEvent, { type: 'session_metadata_changed' }>['changes'];
/**
 * `Pick` makes the compiler object when the protocol names a change that `WindowSession` has no
 * field for.
 */
type MetadataFields = Partial<Pick<WindowSession, keyof MetadataChanges>>;

/** Events about the session itself, about what the user is asked, and about work in the background. */
export function applyMetadataEvent(session: WindowSession, event: SessionEvent): WindowSession {
  switch (event.type) {
    case 'session_flagged':
      return { ...session, isFlagged: true };
    case 'session_unflagged':
      return { ...session, isFlagged: false };
    case 'session_archived':
      // The time is this window's clock, not a value from the event.
      return { ...session, isArchived: true, archivedAt: Date.now() };
    case 'session_unarchived':
      return { ...session, isArchived: false, archivedAt: undefined };
    case 'session_status_changed':
      // An empty status clears the field, since `||` turns it into undefined. The `??` used for
      // the project and the model does so for null, but would keep an empty string.
      return { ...session, sessionStatus: event.sessionStatus || undefined };
    case 'name_changed':
      return { ...session, name: event.name };
    case 'title_generated':
      return { ...session, name: event.title, isRegeneratingTitle: false };
    case 'title_regenerating':
      return { ...session, isRegeneratingTitle: event.isRegenerating };
    case 'async_operation':
      return { ...session, isAsyncOperationOngoing: event.isOngoing };
    case 'labels_changed':
      return { ...session, labels: event.labels };
    case 'project_id_changed':
      return { ...session, projectId: event.projectId ?? undefined };
    case 'session_metadata_changed':
      return { ...session, ...readChanges(event.changes) };
    case 'session_model_changed':
      return { ...session, model: event.model ?? undefined };
    case 'connection_changed':
      return { ...session, llmConnection: event.connectionSlug, supportsBranching: event.supportsBranching };
    case 'working_directory_changed':
      return { ...session, workingDirectory: event.workingDirectory };
    case 'session_shared':
      return { ...session, sharedUrl: event.sharedUrl };
    case 'session_unshared':
      return { ...session, sharedUrl: undefined, sharedId: undefined };
    case 'sources_changed':
      return { ...session, enabledSourceSlugs: event.enabledSourceSlugs };
    case 'permission_mode_changed': {
      const { permissionMode, previousPermissionMode } = event;
      return { ...session, permissionMode, previousPermissionMode };
    }

    case 'plan_submitted':
      // The role is set even when the plan is already in the transcript and `appendOnce` adds
      // nothing.
      return { ...appendOnce(session, event.message), lastMessageRole: 'plan' };
    case 'auth_request':
      return appendOnce(session, event.message);
    case 'auth_completed': {
      // Success is asked first, so `cancelled` counts only for a sign-in that didn't succeed. With
      // neither set it is `failed`.
      const authStatus = event.success ? 'completed' : event.cancelled ? 'cancelled' : 'failed';
      return patchWhere(session, ({ authRequestId }) => authRequestId === event.requestId, {
        authStatus,
        authError: event.error,
        authEmail: event.email,
        authWorkspace: event.workspace,
      });
    }
    case 'message_annotations_updated':
      // A message may carry a local `id` and have the server's in `serverId`, so the event's id is
      // compared with both.
      return patchWhere(session, ({ id, serverId }) => [id, serverId].includes(event.messageId), {
        annotations: event.annotations,
      });

    case 'task_backgrounded':
      return patchWhere(session, isCall(event.toolUseId), {
        toolStatus: 'backgrounded',
        isBackground: true,
        taskId: event.taskId,
      });
    case 'shell_backgrounded':
      return patchWhere(session, isCall(event.toolUseId), {
        toolStatus: 'backgrounded',
        isBackground: true,
        shellId: event.shellId,
      });
    case 'task_progress':
      return patchWhere(session, isCall(event.toolUseId), { elapsedSeconds: event.elapsedSeconds });
    case 'task_completed': {
      const isError = event.status === 'failed';
      // Tasks and shells end with the same event: its `taskId` may be the id that
      // `task_backgrounded` or `shell_backgrounded` stored on the call. Any status but `failed`
      // counts as completed and clears `isError`.
      const isTask = ({ taskId, shellId }: WindowMessage) => [taskId, shellId].includes(event.taskId);
      return patchWhere(session, isTask, { toolStatus: isError ? 'error' : 'completed', isBackground: false, isError });
    }
    default:
      return session;
  }
}

/** Null stands for a removed value. */
function readChanges({ kanbanColumn, taskNodeCount, taskDraft, taskSlug, projectId }: MetadataChanges): MetadataFields {
  // Undefined means unchanged: the condition is then false, and spreading false adds no key. Null
  // does add the key, with the value undefined, which overwrites the old one when the caller
  // spreads the result. So `{ kanbanColumn: 'done', taskSlug: null }` sets the column, clears the
  // slug and leaves `taskNodeCount` as it was.
  return {
    ...(kanbanColumn !== undefined && { kanbanColumn: kanbanColumn ?? undefined }),
    ...(taskNodeCount !== undefined && { taskNodeCount: taskNodeCount ?? undefined }),
    ...(taskDraft !== undefined && { taskDraft: taskDraft ?? undefined }),
    ...(taskSlug !== undefined && { taskSlug: taskSlug ?? undefined }),
    ...(projectId !== undefined && { projectId: projectId ?? undefined }),
  };
}

function appendOnce(session: WindowSession, message: WindowMessage): WindowSession {
  // An event that arrives twice adds its message once; the id decides, not the content.
  return session.messages.some(({ id }) => id === message.id) ? session : append(session, message);
}

/**
 * The role is checked too, so another message that carries the same `toolUseId` doesn't match.
 */
function isCall(toolUseId: string): (message: WindowMessage) => boolean {
  return (message) => message.role === 'tool' && message.toolUseId === toolUseId;
}

function patchWhere(
  session: WindowSession,
  matches: (message: WindowMessage) => boolean,
  change: Partial<WindowMessage>,
): WindowSession {
  // The newest match is the one that changes. Without a match the event has no effect, and the
  // same session object comes back.
  const message = session.messages.findLast(matches);
  return message ? patch(session, message, change) : session;
}
