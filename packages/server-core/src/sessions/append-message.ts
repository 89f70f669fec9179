import type { Message } from '@orvik/shared/protocol/messages';
import { generateMessageId } from '@orvik/shared/sessions/jsonl';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

type MessageFields = Omit<Message, 'id' | 'timestamp'>;

/** Adds a message at the end of the transcript; the caller saves the session. */
export function appendMessage(core: SessionCore, session: ManagedSession, fields: MessageFields): Message {
  const message = createMessage(core, fields);
  session.messages.push(message);
  // What a window shows of a session that it does not have open: the last turn has failed.
  if (message.role === 'error') session.lastMessageRole = 'error';
  return message;
}

/** Adds the text that streams, or has streamed until now. */
export function appendAnswer(core: SessionCore, session: ManagedSession, fields: MessageFields): Message {
  const message = createMessage(core, fields);
  session.messages = withAnswer(session, message);
  return message;
}

/** An answer stands where it began: what the user has sent since then is below it, as in the windows that saw it come. */
export function withAnswer({ messages, streaming }: ManagedSession, answer: Message): Message[] {
  const next = streaming
    ? messages.findIndex(({ role, timestamp }) => role === 'user' && timestamp > streaming.since)
    : -1;
  return next === -1 ? [...messages, answer] : messages.toSpliced(next, 0, answer);
}

function createMessage(core: SessionCore, fields: MessageFields): Message {
  return { id: generateMessageId(), timestamp: core.monotonic(), ...fields };
}

/** Tells the user something that also stands in the transcript for whoever opens the session later. */
export function showNotice(
  core: SessionCore,
  session: ManagedSession,
  content: string,
  infoLevel?: 'warning' | 'error',
): void {
  const { timestamp } = appendMessage(core, session, { role: 'info', content, infoLevel });
  const event = { type: 'info', sessionId: session.id, message: content, level: infoLevel, timestamp } as const;
  core.sendEvent(event, session.workspace.id);
}
