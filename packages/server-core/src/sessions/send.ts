import { evaluateAutoLabels } from '@orvik/shared/labels/auto';
import { listLabels } from '@orvik/shared/labels/storage';
import type { Message, StoredAttachment } from '@orvik/shared/protocol/messages';
import type { SendMessageOptions } from '@orvik/shared/protocol/session-records';
import type { FileAttachment } from '@orvik/shared/utils/files';
import { applyAutoLabelMatches, applySemanticAutoLabels } from './auto-metadata.ts';
import { setLastMessageClientId } from './browser-control.ts';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import { beginTurn, endTurn, isCompactionCommand, reportFailure, runTurn, type Turn } from './run-turn.ts';
import { announceUserMessage, createUserMessage, saveMessages, sendWhileBusy } from './send-busy.ts';
import { titleNewMessage } from './titles.ts';
import { sendComplete } from './turn-end.ts';

export interface SendMessageExtra {
  /** As the model gets them. */
  attachments?: FileAttachment[] | undefined;
  /** The same files as the transcript keeps them. */
  storedAttachments?: StoredAttachment[] | undefined;
  options?: SendMessageOptions | undefined;
  /** The turn of a user message that stands in the transcript already. */
  existingMessageId?: string | undefined;
  /** The session's turn failed to sign in and starts again. */
  isAuthRetry?: boolean | undefined;
  /** Called once the message is on disk. What goes wrong later reaches the windows as events, and not the caller. */
  onAck?: ((messageId: string) => void) | undefined;
  /** The window that sent the message; it hosts the session's browser from now on. */
  callerClientId?: string | undefined;
}

/**
 * The way of every text to a session's agent. An idle session runs a turn, which the call waits for; a busy one takes
 * the message into its turn or its queue.
 */
export async function sendMessage(
  core: SessionCore,
  sessionId: string,
  message: string,
  extra: SendMessageExtra = {},
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session || !core.isLive(session)) throw notFound(sessionId);
  if (core.shuttingDown) throw new Error('The server is shutting down');
  const { options, existingMessageId, isAuthRetry = false } = extra;
  if (extra.callerClientId) setLastMessageClientId(core, sessionId, extra.callerClientId);

  const repeatsTurn = isAuthRetry || existingMessageId !== undefined;
  const isActivationResend = !repeatsTurn && takeActivationResend(session, message);
  if (!repeatsTurn && !isActivationResend && claimAutoRetryPending(session, message) === 'drop') {
    core.log.info(`sendMessage: dropped duplicate source-activation retry for ${sessionId}`);
    return;
  }

  ensureMessagesLoaded(core, session);
  // Up to the start of the turn nothing may wait: another message could take the session in between.
  if (session.transcriptUnreadable) throw new Error(`The file of session ${sessionId} can't be read`);
  if (!isCompactionCommand(message)) session.pendingPlanExecution = undefined;
  if (session.isProcessing && !isAuthRetry) return sendWhileBusy(core, session, message, extra);

  const known = existingMessageId && session.messages.find((entry) => entry.id === existingMessageId);
  if (existingMessageId && !known) throw new Error(`Existing message ${existingMessageId} not found`);
  const userMessage = known || createUserMessage(core, message, extra);
  if (!known) session.messages.push(userMessage);
  const turn = beginTurn(core, session, userMessage, { message, extra, isActivationResend });

  try {
    if (!known) {
      await saveNewMessage(core, turn, userMessage);
      extra.onAck?.(userMessage.id);
      announceUserMessage(core, session, userMessage, 'accepted', options?.optimisticMessageId);
      // A stop may have ended the turn during a slow save: windows would wait for its answer for ever.
      if (!session.isProcessing) sendComplete(core, session);
    } else if (!isAuthRetry) {
      // As sent: after a crash the next server must not send it once more.
      await core.saveNow(session);
    }
    await answerMessage(core, turn, { userMessage, isNew: !known });
  } finally {
    // A deleted session's turn ends without a word, but the host counts the sessions at work.
    if (!core.isLive(session)) core.setProcessing(session, false);
  }
}

/**
 * A window may send a message again because a source was activated for it, and so does the server: the first one counts.
 */
export function claimAutoRetryPending(session: ManagedSession, message: string, now = Date.now()): 'send' | 'drop' {
  const pending = session.autoRetryPending;
  if (!pending) return 'send';
  if (now >= pending.deadlineMs) {
    session.autoRetryPending = undefined;
    return 'send';
  }
  if (message !== pending.content) return 'send';
  if (pending.committed) return 'drop';
  pending.committed = true;
  return 'send';
}

async function saveNewMessage(core: SessionCore, turn: Turn, userMessage: Message): Promise<void> {
  const { session } = turn;
  try {
    await saveMessages(core, session);
  } catch (error) {
    // Its writer still has it, and sends it again.
    session.messages = session.messages.filter((message) => message !== userMessage);
    endTurn(core, turn, 'error');
    throw error;
  }
}

async function answerMessage(
  core: SessionCore,
  turn: Turn,
  { userMessage, isNew }: { userMessage: Message; isNew: boolean },
): Promise<void> {
  const { session, message, extra } = turn;
  try {
    if (isNew) await titleNewMessage(core, session, userMessage);
    if (!userMessage.hidden && !extra.isAuthRetry) applyAutoLabels(core, session, message);
    await runTurn(core, turn);
  } catch (error) {
    // Whoever repeats a message has words of its own for the failure, and ends the turn after them.
    if (!isNew || extra.isAuthRetry) throw error;
    reportFailure(core, turn, error);
    if (!extra.onAck) throw error;
  }
}

function notFound(sessionId: string): Error {
  return new Error(`Session ${sessionId} not found`);
}

/** Whether this is the server's own repetition of a message for which a source was activated. */
function takeActivationResend(session: ManagedSession, message: string): boolean {
  if (session.pendingActivationResend !== message) return false;
  session.pendingActivationResend = undefined;
  if (session.autoRetryPending) session.autoRetryPending.committed = true;
  return true;
}

function applyAutoLabels(core: SessionCore, session: ManagedSession, message: string): void {
  try {
    const tree = listLabels(session.workspace.rootPath);
    applyAutoLabelMatches(core, session, evaluateAutoLabels(message, tree, session.labels), tree);
    void applySemanticAutoLabels(core, session, message, tree);
  } catch (error) {
    core.log.warn(`Auto-label evaluation failed for session ${session.id}:`, error);
  }
}
