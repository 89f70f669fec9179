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
