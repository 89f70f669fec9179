import type { SessionMeta, WindowMessage, WindowSession } from './types.ts';

export function toSessionMeta(session: WindowSession): SessionMeta {
  const { messages, sessionFolderPath, supportsBranching, workspaceName, thinkingLevel, currentStatus, ...meta } =
    session;
  const lastFinalMessageId = session.lastFinalMessageId ?? findLastFinalMessageId(messages);
  return {
    ...meta,
    ...(lastFinalMessageId !== undefined && { lastFinalMessageId }),
    messageCount: Math.max(session.messageCount ?? 0, messages.length),
    isAsyncOperationOngoing: session.isAsyncOperationOngoing ?? session.isRegeneratingTitle,
  };
}

/** Of the last answer; what the agent says between tool calls is none. */
export function findLastFinalMessageId(messages: readonly WindowMessage[]): string | undefined {
  return messages.findLast((message) => message.role === 'assistant' && !message.isIntermediate && !message.isStreaming)
    ?.id;
}
