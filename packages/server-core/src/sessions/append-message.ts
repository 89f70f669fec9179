import type { Message } from '@orvik/shared/protocol/messages';
import { generateMessageId } from '@orvik/shared/sessions/jsonl';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** Adds a message at the end of the transcript; the caller saves the session. */
export function appendMessage(
  core: SessionCore,
  session: ManagedSession,
  fields: Omit<Message, 'id' | 'timestamp'>,
): Message {
  const message = { id: generateMessageId(), timestamp: core.monotonic(), ...fields };
  session.messages.push(message);
  // What a window shows of a session that it does not have open: the last turn has failed.
  if (message.role === 'error') session.lastMessageRole = 'error';
  return message;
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
