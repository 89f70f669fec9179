import type { Message, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import type { WindowMessage, WindowSession } from './types.ts';

/** How far apart the clocks of a window and its server may be for one message to be the same. */
const CLOCK_TOLERANCE_MS = 5000;

/** For messages that a window makes; the server gives its own ids. */
export function createMessageId(): string {
  return `msg-${Date.now()}-${crypto.randomUUID().slice(0, 8)}`;
}

/** Id and time are made for a message that brings none. */
export type NewMessage = Omit<WindowMessage, 'id' | 'timestamp'> & {
  id?: string | undefined;
  timestamp?: number | undefined;
};

export function append(
  session: WindowSession,
  { id = createMessageId(), timestamp = Date.now(), ...message }: NewMessage,
): WindowSession {
  return { ...session, messages: [...session.messages, { id, timestamp, ...message }] };
}

export function patch(session: WindowSession, message: WindowMessage, change: Partial<WindowMessage>): WindowSession {
  const messages = session.messages.map((each) => (each === message ? { ...each, ...change } : each));
  return { ...session, messages };
}

/** Whether the agent got a file in the place of a call's long output, which is reported like a failure. */
export function isTooLargeResult(result: string): boolean {
  return /Output has been saved to|Full output saved to/.test(result);
}

/** Of the last answer; what the agent says between tool calls is none. */
export function findLastFinalMessageId(messages: readonly WindowMessage[]): string | undefined {
  return messages.findLast(({ role, isIntermediate, isStreaming }) => {
    return role === 'assistant' && !isIntermediate && !isStreaming;
  })?.id;
}

/**
 * The server's transcript, followed by what only the window has yet: messages on their way, and, while the turn runs,
 * text that streams in.
 */
export function mergeTranscript(
  server: readonly Message[],
  local: readonly WindowMessage[],
  isProcessing: boolean,
): WindowMessage[] {
  const localIds = new Set(local.flatMap(({ id, serverId }) => [id, serverId]));
  const unseen = server.filter(({ id }) => !localIds.has(id));
  const serverIds = new Set(server.map(({ id }) => id));
  const isOnlyHere = (message: WindowMessage) => {
    if (serverIds.has(message.id)) return false;
    if (message.role === 'user' && message.isPending) return !takeCopy(unseen, message);
    return isProcessing && message.isStreaming === true && !server.some((other) => isLaterFormOf(other, message));
  };
  return [...server, ...local.filter(isOnlyHere)];
}

/** Whether the message arrived and the window missed the news. Each copy stands for one message. */
function takeCopy(unseen: Message[], { content, timestamp }: WindowMessage): boolean {
  const index = unseen.findIndex(
    (other) => other.role === 'user' && other.content === content && other.timestamp > timestamp - CLOCK_TOLERANCE_MS,
  );
  if (index >= 0) unseen.splice(index, 1);
  return index >= 0;
}

function isLaterFormOf(other: Message, { turnId, content }: WindowMessage): boolean {
  if (other.role !== 'assistant' || other.turnId !== turnId) return false;
  return other.isStreaming === true || other.content.startsWith(content);
}

/** The sign-in cards that still wait, as the agent asked for them. */
export function toSignInRequests({ id: sessionId, messages }: WindowSession): SourceAuthRequest[] {
  return messages.flatMap((message) => {
    const { authRequestId: requestId, authRequestType: type, authSourceSlug: sourceSlug } = message;
    if (message.role !== 'auth-request' || message.authStatus !== 'pending') return [];
    if (!requestId || !type || !sourceSlug) return [];
    return {
      type,
      requestId,
      sessionId,
      sourceSlug,
      sourceName: message.authSourceName ?? sourceSlug,
      mode: message.authCredentialMode,
      labels: message.authLabels,
      description: message.authDescription,
      hint: message.authHint,
      headerName: message.authHeaderName,
      headerNames: message.authHeaderNames,
      sourceUrl: message.authSourceUrl,
      passwordRequired: message.authPasswordRequired,
    };
  });
}
