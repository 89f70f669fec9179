import { findLastFinalMessageId } from './transcript.ts';
import type { SessionMeta, WindowSession } from './types.ts';

/** Far more than a row has room for, in any markup. */
const PREVIEW_LENGTH = 1000;

export function toSessionMeta(session: WindowSession): SessionMeta {
  const { messages, sessionFolderPath, supportsBranching, workspaceName, thinkingLevel, currentStatus, ...meta } =
    session;
  return {
    ...meta,
    // The server sends none when a session gets its first message.
    preview: session.preview ?? messages.find(({ role }) => role === 'user')?.content.slice(0, PREVIEW_LENGTH),
    lastFinalMessageId: session.lastFinalMessageId ?? findLastFinalMessageId(messages),
    messageCount: Math.max(session.messageCount ?? 0, messages.length),
    isAsyncOperationOngoing: session.isAsyncOperationOngoing ?? session.isRegeneratingTitle,
  };
}

export function isSameMeta(a: SessionMeta, b: SessionMeta): boolean {
  const fields = new Map(Object.entries(a));
  const others = Object.entries(b);
  return others.length === fields.size && others.every(([name, value]) => fields.get(name) === value);
}
