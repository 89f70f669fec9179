import { findLastFinalMessageId } from './transcript.ts';
import type { SessionMeta, WindowSession } from './types.ts';

export function toSessionMeta(session: WindowSession): SessionMeta {
  const { messages, sessionFolderPath, supportsBranching, workspaceName, thinkingLevel, currentStatus, ...meta } =
    session;
  return {
    ...meta,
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
