/*
 * Types the life of a session over the wire, from creation through turns to export. Sending a
 * message is split in two: the request answers with a `messageId` as soon as the message is
 * stored, and the turn's progress then arrives as `session:event` pushes. Permission and
 * credential questions are answered by separate requests that name both the session and the
 * `requestId`. Clients therefore need to listen for events as well as await results.
 */
import type { SessionBundle } from '../../sessions/bundle.ts';
import type { PendingPlanExecution } from '../../sessions/types.ts';
import type { FileAttachment } from '../../utils/files.ts';
import type { BackgroundTaskOutput } from '../background-tasks.ts';
import type { CredentialInputResponse, PermissionModeState, StoredAttachment } from '../messages.ts';
import type { SessionEvent } from '../session-events.ts';
import type {
  CreateSessionOptions,
  ImportSessionResult,
  RemoteSessionTransferPayload,
  SendMessageOptions,
  Session,
  SessionCommand,
  SessionFile,
  SessionSearchResult,
  UnreadSummary,
} from '../session-records.ts';

/**
 * Local to this module. The connections module declares the same shape, and structural typing
 * makes the two interchangeable until one of them changes.
 */
type Outcome = { success: boolean; error?: string | undefined };

/**
 * `sessions:import` takes its bundle as `unknown`, although the export returns a `SessionBundle`,
 * so the handler has to check the shape before it reads a field. `sessions:command` likewise
 * returns `unknown`, and its caller must narrow the result. `sessions:unwatchFiles` has no session
 * argument, so a caller can't say which watch to end.
 */
export interface SessionRequests {
  'sessions:get': () => Session[];
  'sessions:getUnreadSummary': () => UnreadSummary;
  'sessions:markAllRead': (workspaceId: string) => void;
  'sessions:create': (workspaceId: string, options?: CreateSessionOptions) => Session;
  'sessions:delete': (sessionId: string) => void;
  'sessions:getMessages': (sessionId: string) => Session | null;
  /** Answers once the message is stored; the turn goes on and reports through `session:event`. */
  'sessions:sendMessage': (
    sessionId: string,
    message: string,
    attachments?: FileAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: SendMessageOptions,
  ) => { accepted: true; messageId: string };
  'sessions:cancel': (sessionId: string, silent?: boolean) => void;
  'sessions:killShell': (sessionId: string, shellId: string) => Outcome;
  'sessions:stopBackgroundTask': (sessionId: string, taskId: string) => Outcome;
  'sessions:getBackgroundTaskOutput': (sessionId: string, taskId: string, kind: string) => BackgroundTaskOutput | null;
  'sessions:respondToPermission': (
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: { rememberForMinutes?: number | undefined },
  ) => boolean;
  'sessions:respondToCredential': (sessionId: string, requestId: string, response: CredentialInputResponse) => boolean;
  'sessions:command': (sessionId: string, command: SessionCommand) => unknown;
  'sessions:getPendingPlanExecution': (sessionId: string) => PendingPlanExecution | null;
  'sessions:getPermissionModeState': (sessionId: string) => PermissionModeState | null;
  'sessions:getFiles': (sessionId: string) => SessionFile[];
  'sessions:getNotes': (sessionId: string) => string;
  'sessions:setNotes': (sessionId: string, text: string) => void;
  'sessions:watchFiles': (sessionId: string) => void;
  'sessions:unwatchFiles': () => void;
  'sessions:searchContent': (workspaceId: string, query: string, searchId?: string) => SessionSearchResult[];
  'sessions:export': (sessionId: string) => SessionBundle;
  'sessions:import': (targetWorkspaceId: string, bundle: unknown, mode: 'move' | 'fork') => ImportSessionResult;
  'sessions:exportRemoteTransfer': (sessionId: string) => RemoteSessionTransferPayload;
  'sessions:importRemoteTransfer': (targetWorkspaceId: string, payload: RemoteSessionTransferPayload) => Session;
  'session:getModel': (sessionId: string, workspaceId: string) => string | null;
  'session:setModel': (sessionId: string, workspaceId: string, model: string | null, connection?: string) => void;
}

/**
 * The unread push brings a full `UnreadSummary`, the type that `sessions:getUnreadSummary`
 * returns, and can replace the held one. The files push names just the session, so a listener
 * calls `sessions:getFiles` for the new list.
 */
export interface SessionPushes {
  'session:event': [event: SessionEvent];
  'sessions:unreadSummaryChanged': [summary: UnreadSummary];
  'sessions:filesChanged': [sessionId: string];
}
