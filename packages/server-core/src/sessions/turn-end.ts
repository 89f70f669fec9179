import { setTimeout as delay } from 'node:timers/promises';
import type { AbortReason, PendingSteer } from '@orvik/shared/agent/backend/types';
import { createAgentError } from '@orvik/shared/agent/errors';
import type { Message } from '@orvik/shared/protocol/messages';
import { RESPONSE_INTERRUPTED } from '@orvik/shared/protocol/outcomes';
import { messageOf } from '@orvik/shared/utils/errors';
import { appendMessage, showNotice } from './append-message.ts';
import { applyTurnOutcome } from './auto-metadata.ts';
import { countRunningBackgroundWork, markOrphanedBackgroundTasks } from './background-tasks.ts';
import { getBrowserPaneManagerForSession } from './browser-control.ts';
import type { SessionCore, TurnEndReason } from './core.ts';
import { findLastAnswer, type ManagedSession, type SentMessage } from './managed-session.ts';
import { setSessionStatus } from './metadata.ts';
import { keepStreamedText, settleOpenWork } from './open-work.ts';
import { settleReadState } from './read-state.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { type SendMessageExtra, sendMessage } from './send.ts';
import { announceUserMessage } from './send-busy.ts';
import { emitSessionComplete } from './session-listeners.ts';
import { refreshTitleIfDrifted } from './titles.ts';
import { finishSuggestionTrace } from './turn-decisions.ts';
import { applyExternalSessionMetadata } from './workspace-watch.ts';

/** How long a stopped turn may take to end by itself. */
const STOP_TIMEOUT_MS = 5000;

/** How often an ended turn looks whether its repetition with a new source's tools has begun. */
const ACTIVATION_POLL_MS = 50;

/**
 * Ends the running turn, whatever the reason. Processing is off when this returns; the rest takes a while, and a turn
 * that begins meanwhile takes over the queue and the news of the session's completion. Not awaited, never rejects.
 */
export async function onProcessingStopped(core: SessionCore, sessionId: string, reason: TurnEndReason): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  core.log.info(`Processing stopped for session ${sessionId}: ${reason}`);
  closeTurn(core, session, reason);
  await attempt(core, `The end of a turn in session ${sessionId} failed:`, () => settleTurn(core, session, reason));
}

async function settleTurn(core: SessionCore, session: ManagedSession, reason: TurnEndReason): Promise<void> {
  const { id: sessionId, processingGeneration: generation } = session;
  const isOvertaken = () => !core.isCurrent(session, generation);
  if (isOvertaken()) return;

  // A failed turn has handed nothing back by itself.
  recoverPendingSteers(core, session);
  if (!awaitsActivationResend(session)) closeDecisionTraces(core, session);
  markOrphanedBackgroundTasks(core, sessionId);
  const answer = takeNewAnswer(session);
  core.persistSession(session);

  const panes = getBrowserPaneManagerForSession(core, sessionId);
  await attempt(core, `Browser-pane visual clear failed for ${sessionId} (continuing):`, () =>
    panes?.clearVisualsForSession(sessionId),
  );
  // News for the user also when the next turn has begun.
  if (reason === 'complete' && answer) {
    await attempt(core, `Read state of session ${sessionId} could not be saved:`, () => settleReadState(core, session));
  }
  if (awaitsActivationResend(session)) {
    while (awaitsActivationResend(session) && !isOvertaken()) await delay(ACTIVATION_POLL_MS);
    if (!isOvertaken()) closeDecisionTraces(core, session);
  }
  if (isOvertaken()) return;

  if (reason === 'complete' && session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
    core.log.info(`Auto-completing mini agent session ${sessionId}`);
    await attempt(core, `Status of session ${sessionId} could not be saved:`, () =>
      setSessionStatus(core, sessionId, 'done'),
    );
    if (isOvertaken()) return;
  }
  const { pendingExternalMetadata } = session;
  session.pendingExternalMetadata = undefined;
  if (pendingExternalMetadata) applyExternalSessionMetadata(core, session, pendingExternalMetadata);

  if (session.messageQueue.length > 0) {
    processNextQueuedMessage(core, sessionId);
    return;
  }
  panes?.unbindAllForSession(sessionId);
  sendComplete(core, session, { hasUnread: session.hasUnread });
  reportCompletion(core, session, reason, answer);
  const isOwnWork = !session.hidden && session.systemPromptPreset !== 'mini' && !session.taskRunId && !session.taskSlug;
  if (reason !== 'complete' || !answer || !isOwnWork) return;
  void applyTurnOutcome(core, session, answer.id);
  if (!session.triggeredBy) void refreshTitleIfDrifted(core, session);
}

/** Starts the next turn of an idle session with the message at the head of its queue, and those that continue it. */
export function processNextQueuedMessage(core: SessionCore, sessionId: string): void {
  const session = core.sessions.get(sessionId);
  if (!session || !core.isLive(session) || session.isProcessing || core.shuttingDown) return;
  const first = session.messageQueue.shift();
  if (!first) return;
  const entries = [first];
  for (let next = session.messageQueue[0]; next && next.mergeWith === entries.at(-1); next = session.messageQueue[0]) {
    entries.push(next);
    session.messageQueue.shift();
  }
  const messageIds = entries.flatMap(({ messageId }) => messageId ?? []);
  if (entries.length > 1 && first.messageId) {
    session.replayMergedIds ??= new Map();
    session.replayMergedIds.set(first.messageId, messageIds);
  }
  core.log.info('replay queued', { sessionId, messageIds, queueLength: session.messageQueue.length });

  for (const { messageId, optimisticMessageId } of entries) {
    const message = session.messages.find(({ id }) => id === messageId);
    if (!message) continue;
    message.isQueued = false;
    message.timestamp = core.monotonic();
    // It follows the turn that it waited for, in the file too.
    session.messages = [...session.messages.filter((other) => other !== message), message];
    announceUserMessage(core, session, message, 'processing', optimisticMessageId);
  }
  core.persistSession(session);

  const { attachments, storedAttachments, options, messageId: existingMessageId } = first;
  const text = entries.map(({ message }) => message).join('\n\n');
  const extra = { attachments, storedAttachments, options, existingMessageId };
  void sendAgain(core, session, text, extra, (error) => reportFailedReplay(core, session, error));
}

/**
 * The user's stop. What waited in the queue goes back to the user. A turn that doesn't end by itself is ended after a
 * while.
 */
export async function cancelProcessing(core: SessionCore, sessionId: string, silent = false): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session || !(session.isProcessing || awaitsActivationResend(session))) return;
  core.log.info(`Cancelling processing for session: ${sessionId}${silent ? ' (silent)' : ''}`);
  recoverPendingSteers(core, session);
  const queuedMessages = withdrawQueue(session);

  const isFirstStop = !session.stopRequested;
  session.stopRequested = true;
  session.wasInterrupted = true;
  if (isFirstStop) session.stopEpoch = (session.stopEpoch ?? 0) + 1;
  // Before its first word there is nothing to stop; the turn sees by itself that it must not begin.
  const { agent } = session;
  if (agent && session.isChatting && !agent.stopTurn?.()) agent.forceAbort('user_stop');

  keepStreamedText(core, session);
  // Windows take texts back only with a message, so that a silent stop that returns some is none.
  const isNoted = queuedMessages.length > 0 || (isFirstStop && !silent);
  const message = isNoted ? appendMessage(core, session, { role: 'info', content: RESPONSE_INTERRUPTED }) : undefined;
  core.sendEvent(
    {
      type: 'interrupted',
      sessionId,
      ...(message && { message }),
      ...(queuedMessages.length > 0 && { queuedMessages }),
    },
    session.workspace.id,
  );
  core.persistSession(session);
  if (isFirstStop) forceEndLater(core, session);
}

/**
 * Ends the turn because the next word is the user's: a plan or a sign-in card waits for an answer. The agent's stream
 * may go on for a moment, but nobody waits for it. Messages in the queue wait for the end of the next turn.
 */
export function handOffTurn(
  core: SessionCore,
  session: ManagedSession,
  reason: Extract<AbortReason, 'plan_submitted' | 'auth_request'>,
): void {
  const { agent, id: sessionId, processingGeneration: generation } = session;
  if (!session.isProcessing || !agent) return;
  core.log.info(`Interrupting session ${sessionId} for the user: ${reason}`);
  agent.interruptForHandoff(reason);
  recoverPendingSteers(core, session);
  closeTurn(core, session, 'complete');
  const answer = takeNewAnswer(session);

  const panes = getBrowserPaneManagerForSession(core, sessionId);
  void attempt(core, `Browser-pane teardown failed for ${sessionId}:`, async () => {
    await panes?.clearVisualsForSession(sessionId);
    if (core.isCurrent(session, generation)) panes?.unbindAllForSession(sessionId);
  });
  sendComplete(core, session);
  // Windows take a finished turn to have sent all messages.
  for (const { messageId, optimisticMessageId } of session.messageQueue) {
    const message = session.messages.find(({ id }) => id === messageId);
    if (message) announceUserMessage(core, session, message, 'queued', optimisticMessageId);
  }
  reportCompletion(core, session, 'interrupted', answer);
}

/**
 * Repeats the turn with a new agent because its sign-in had run out. False when that was tried before: the caller then
 * shows the error.
 */
export function attemptAuthRetry(core: SessionCore, session: ManagedSession, errorCode?: string): boolean {
  const { id: sessionId, authRetryAttempted, stopRequested, lastSent } = session;
  if (authRetryAttempted || stopRequested || !lastSent) return false;
  core.log.info(`Authentication failed in session ${sessionId}, trying once more with a new agent`);
  session.authRetryAttempted = true;
  session.authRetryInProgress = true;
  showNotice(core, session, 'Token expired, refreshing session…');
  // The agent is still handing over the event that brought us here.
  setImmediate(() => void repeatTurn(core, session, lastSent, errorCode));
  return true;
}

/** Queues a message again that the agent had accepted for its turn and could not give to the model. */
export function recoverUndeliveredSteer(core: SessionCore, session: ManagedSession, steer: PendingSteer): void {
  const { messageId } = steer;
  const entry = messageId ? session.acceptedSteers?.get(messageId) : { message: steer.message };
  if (!entry) return;
  if (messageId) session.acceptedSteers?.delete(messageId);
  const told = session.turnSteers?.lastIndexOf(entry.message) ?? -1;
  if (told >= 0) session.turnSteers?.splice(told, 1);

  const positionOf = (id: string | undefined) => session.messages.findIndex((message) => message.id === id);
  const position = messageId ? positionOf(messageId) : -1;
  const message = session.messages[position];
  if (message) {
    message.isQueued = true;
    announceUserMessage(core, session, message, 'queued', entry.optimisticMessageId);
  }
  const later = message ? session.messageQueue.findIndex((queued) => positionOf(queued.messageId) > position) : -1;
  session.messageQueue.splice(later < 0 ? session.messageQueue.length : later, 0, entry);
  core.persistSession(session);
}

/** Takes back what the agent has accepted and not delivered. Called before an agent pauses or goes. */
export function recoverPendingSteers(core: SessionCore, session: ManagedSession): void {
  for (const steer of session.agent?.takePendingSteers?.() ?? []) recoverUndeliveredSteer(core, session, steer);
  session.acceptedSteers?.clear();
}

/** What ends at once with every turn. */
function closeTurn(core: SessionCore, session: ManagedSession, reason: TurnEndReason): void {
  core.setProcessing(session, false);
  session.stopRequested = false;
  session.authRetryInProgress = false;
  settleOpenWork(core, session, reason);
}

/** Keeps what a turn has brought that ends together with the server. */
export function saveCutTurn(core: SessionCore, session: ManagedSession): void {
  settleOpenWork(core, session, 'interrupted');
  appendMessage(core, session, { role: 'info', content: RESPONSE_INTERRUPTED });
  core.persistSession(session);
}

/** The final answer that the turn has brought, if any. */
function takeNewAnswer(session: ManagedSession): Message | undefined {
  const answer = findLastAnswer(session.messages);
  const isNew = answer?.id !== session.turnStartFinalMessageId;
  session.turnStartFinalMessageId = undefined;
  return isNew ? answer : undefined;
}

/** The turn was ended for a new source and is about to be repeated with its tools. */
function awaitsActivationResend({ autoRetryTimer, pendingActivationResend }: ManagedSession): boolean {
  return autoRetryTimer !== undefined || pendingActivationResend !== undefined;
}

function closeDecisionTraces(core: SessionCore, session: ManagedSession): void {
  finishSuggestionTrace(core, session);
  core.ports.decisions.finishLargeResultExcerpts(session.id);
}

/** Tells windows that no turn runs. */
export function sendComplete(
  core: SessionCore,
  session: ManagedSession,
  news: { hasUnread?: boolean | undefined } = {},
): void {
  const { id: sessionId, tokenUsage, workspace } = session;
  const { keepBackgroundTasksAlive: backgroundTasksAlive } = core;
  core.sendEvent({ type: 'complete', sessionId, tokenUsage, backgroundTasksAlive, ...news }, workspace.id);
}

function reportCompletion(
  core: SessionCore,
  session: ManagedSession,
  reason: TurnEndReason,
  answer: Message | undefined,
): void {
  emitSessionComplete(core, {
    sessionId: session.id,
    workspaceId: session.workspace.id,
    reason,
    ...(answer && { finalMessageId: answer.id, finalText: answer.content }),
    backgroundWorkRunning: countRunningBackgroundWork(core, session),
    fromUser: session.turnFromUser !== false,
    tokenUsage: session.tokenUsage,
  });
}

/** Empties the queue and returns the texts that the user wrote; notices of the application are dropped. */
function withdrawQueue(session: ManagedSession): string[] {
  const entries = session.messageQueue.splice(0);
  const ids = new Set(entries.map(({ messageId }) => messageId));
  session.messages = session.messages.filter(({ id }) => !ids.has(id));
  return entries.filter(({ options }) => !options?.hidden).map(({ message }) => message);
}

function forceEndLater(core: SessionCore, session: ManagedSession): void {
  const { processingGeneration: generation, stopEpoch } = session;
  const end = () => {
    const isSameStop = core.isCurrent(session, generation) && session.stopEpoch === stopEpoch && session.stopRequested;
    if (!isSameStop || !session.isProcessing) return;
    core.log.warn('Generator did not complete after stop request, forcing cleanup');
    // What the old turn may still say is not heard any more.
    session.processingGeneration++;
    void onProcessingStopped(core, session.id, 'timeout');
  };
  setTimeout(end, STOP_TIMEOUT_MS).unref();
}

/** The session stays busy all the while, so that no other message takes the turn's place. */
async function repeatTurn(
  core: SessionCore,
  session: ManagedSession,
  { message, messageIds, ...sent }: SentMessage,
  errorCode: string | undefined,
): Promise<void> {
  const { id: sessionId, processingGeneration: generation } = session;
  await disposeManagedAgentRuntime(core, session, 'authentication retry');
  if (!core.isCurrent(session, generation) || !session.isProcessing) return;
  if (session.stopRequested || core.shuttingDown) {
    void onProcessingStopped(core, sessionId, 'interrupted');
    return;
  }
  const existingMessageId = session.messages.find(({ id }) => messageIds.includes(id))?.id;
  if (existingMessageId) {
    session.replayMergedIds ??= new Map();
    session.replayMergedIds.set(existingMessageId, messageIds);
  }
  const extra = { ...sent, existingMessageId, isAuthRetry: true };
  await sendAgain(core, session, message, extra, (error) => {
    core.log.error(`Auth retry of session ${sessionId} failed:`, error);
    core.captureException(error, { errorSource: 'auth-retry', sessionId });
    const content = 'Authentication failed. Please check your credentials.';
    const { timestamp } = appendMessage(core, session, { role: 'error', content, errorCode });
    core.sendEvent({ type: 'error', sessionId, error: content, timestamp }, session.workspace.id);
  });
}

function reportFailedReplay(core: SessionCore, session: ManagedSession, error: unknown): void {
  const { id: sessionId, workspace } = session;
  core.log.error(`replay failed for session ${sessionId}:`, error);
  core.captureException(error, { errorSource: 'chat-queue', sessionId });
  const report = createAgentError('queued_message_replay_failed', messageOf(error));
  core.sendEvent({ type: 'typed_error', sessionId, error: report }, workspace.id);
}

/** Starts a turn at once; one that can't be started is reported and ended, unless another turn has come after it. */
async function sendAgain(
  core: SessionCore,
  session: ManagedSession,
  text: string,
  extra: SendMessageExtra,
  report: (error: unknown) => void,
): Promise<void> {
  const turn = sendMessage(core, session.id, text, extra);
  const generation = session.processingGeneration;
  try {
    await turn;
  } catch (error) {
    if (!core.isCurrent(session, generation)) return;
    report(error);
    void onProcessingStopped(core, session.id, 'error');
  }
}

async function attempt(core: SessionCore, failure: string, work: () => Promise<void> | undefined): Promise<void> {
  try {
    await work();
  } catch (error) {
    core.log.warn(failure, error);
  }
}
