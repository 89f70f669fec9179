import { setTimeout } from 'node:timers/promises';
import type { Message } from '@orvik/shared/protocol/messages';
import type { Session } from '@orvik/shared/protocol/session-records';
import { withAnswer } from './append-message.ts';
import type { SessionCore } from './core.ts';
import { flushDelta } from './delta-batcher.ts';
import { ensureMessagesLoaded } from './load.ts';
import { type ManagedSession, managedToSession } from './managed-session.ts';

/** The session with its transcript, for a window that may come in the middle of a turn. */
export async function openSession(core: SessionCore, sessionId: string): Promise<Session | null> {
  const cold = core.sessions.get(sessionId);
  if (cold && !cold.messagesLoaded) {
    ensureMessagesLoaded(core, cold);
    // A long transcript takes a while to read, and again to send: others get their turn in between. An immediate would
    // come before what has arrived meanwhile.
    await setTimeout();
  }
  const session = core.sessions.get(sessionId);
  if (!session) return null;
  ensureMessagesLoaded(core, session);
  return managedToSession(session, { messages: withRunningTasks(session, withStreamedText(core, session)) });
}

/** The transcript with what has streamed so far of a running answer. */
function withStreamedText(core: SessionCore, session: ManagedSession): Message[] {
  const { id, streaming } = session;
  if (!streaming) return session.messages;
  // What follows must begin where this text ends.
  flushDelta(core, id, session.workspace.id);
  const state = { isStreaming: true, isPending: true };
  const { text: content, since: timestamp, turnId } = streaming;
  return withAnswer(session, { id: `streaming-${timestamp}`, role: 'assistant', content, timestamp, turnId, ...state });
}

/** The window has not heard which calls go on in the background. */
function withRunningTasks({ backgroundTaskRegistry }: ManagedSession, messages: Message[]): Message[] {
  // A command's call has ended when it is in the background.
  const running = [...backgroundTaskRegistry.values()].filter(
    ({ status, kind }) => status === 'running' && kind !== 'shell',
  );
  if (running.length === 0) return messages;
  return messages.map((message) => {
    const task = message.toolUseId && running.find(({ toolUseId }) => toolUseId === message.toolUseId);
    return task ? { ...message, toolStatus: 'backgrounded', isBackground: true, taskId: task.taskId } : message;
  });
}
