import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import type { Message } from '@orvik/shared/protocol/messages';
import type { Session } from '@orvik/shared/protocol/session-records';

/** A session as the window holds it: the server's record with what only a window knows. */
export interface WindowSession extends Omit<Session, 'messages'> {
  messages: WindowMessage[];
  /** What the agent is busy with besides answering, such as compacting. */
  currentStatus?: { message: string; statusType?: string | undefined } | undefined;
  isAsyncOperationOngoing?: boolean | undefined;
  isRegeneratingTitle?: boolean | undefined;
}

export interface WindowMessage extends Message {
  /** Id in the server's transcript, where the message had one of the window's own before. */
  serverId?: string | undefined;
  /** Of a command in the background. */
  shellId?: string | undefined;
  elapsedSeconds?: number | undefined;
}

type HeavyField =
  | 'messages'
  | 'sessionFolderPath'
  | 'supportsBranching'
  | 'workspaceName'
  | 'thinkingLevel'
  | 'currentStatus'
  | 'messageCount';

/** A session without its transcript: what lists, filters and menus work with. */
export interface SessionMeta extends Omit<WindowSession, HeavyField> {
  /** Never below the number of messages that the window holds. */
  messageCount: number;
}

/** What the composer sets for a session. */
export interface SessionOptions {
  permissionMode: PermissionMode;
  thinkingLevel?: ThinkingLevel | undefined;
}
