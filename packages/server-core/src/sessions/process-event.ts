/*
 * Takes the events of an agent one at a time and routes them by type: to the helpers here for
 * text, notices and errors, or to the modules for tools, usage, background work and the end of a
 * turn. The helpers change the session first and then tell the windows, so an event can carry the
 * id or timestamp of the stored message. Streamed text collects in `session.streaming` until an
 * answer completes it, a discard withdraws it or an error cuts it short. Events must not overlap,
 * because a later one builds on the state that an earlier one has left.
 */
import type { AgentEvent, TextCompleteEvent, TextDeltaEvent } from '@orvik/shared/agent/backend/events';
import type { AgentError } from '@orvik/shared/agent/errors';
import { toErrorMessage } from '@orvik/shared/protocol/outcomes';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { clearPendingPlanExecution, markCompactionComplete } from '@orvik/shared/sessions/storage';
import { appendAnswer, appendMessage, showNotice } from './append-message.ts';
import { processBackgroundEvent } from './background-events.ts';
import { OMNI_SDK_MESSAGE_ID_CACHE_LIMIT } from './constants.ts';
import type { SessionCore } from './core.ts';
import { discardDelta, flushDelta, queueDelta } from './delta-batcher.ts';
import type { ManagedSession } from './managed-session.ts';
import { settleOpenWork } from './open-work.ts';
import { notifySessionActivity } from './session-listeners.ts';
import { addTurnUsage, updateContextUsage, updateInputTokens } from './token-usage.ts';
import { processToolResult, processToolStart } from './tool-events.ts';
import { saveClaudeTurnAnchor, saveOmniTurnAnchor } from './turn-anchors.ts';
import { attemptAuthRetry, recoverUndeliveredSteer } from './turn-end.ts';
import { isClaudeMessageUuid } from './turn-rules.ts';

/**
 * Turns what an agent reports into the session's transcript and into events for windows. Settles when the event has taken
 * effect; the events of a turn are handed over one by one.
 */
export async function processEvent(core: SessionCore, session: ManagedSession, event: AgentEvent): Promise<void> {
  // Activity is reported before the check below, so listeners hear of it even if the event is then
  // dropped.
  notifySessionActivity(core, session.id);
  if (!core.isLive(session)) return;
  const { id: sessionId, workspace } = session;
  switch (event.type) {
    case 'text_delta':
      return streamText(core, session, event);
    case 'text_discard':
      discardDelta(core, sessionId, event.turnId);
      // Text that belongs to another turn is left in place.
      if (session.streaming?.turnId === event.turnId) session.streaming = undefined;
      return core.sendEvent({ ...event, sessionId }, workspace.id);
    case 'retry':
      return core.sendEvent({ ...event, sessionId }, workspace.id);
    case 'text_complete':
      return completeText(core, session, event);
    case 'omni_turn_anchor':
      return anchorOmniMessage(core, session, event.sdkMessageId, event.sdkTurnAnchor);
    case 'tool_start':
      return processToolStart(core, session, event);
    case 'tool_result':
      return processToolResult(core, session, event);
    case 'status':
      return showStatus(core, session, event.message);
    case 'info':
      return showInfo(core, session, event.message, event.compactionTrigger);
    case 'error':
      return showError(core, session, event.message);
    case 'typed_error':
      return showTypedError(core, session, event.error);
    case 'context_usage':
      return updateContextUsage(core, session, event.contextUsage);
    case 'usage_update':
      return updateInputTokens(core, session, event.usage);
    case 'complete':
      // Only the usage is counted at this point; this case does not itself end the turn or push an
      // event.
      if (event.usage) addTurnUsage(session, event.usage);
      return;
    case 'compaction_failed':
      // The plan was waiting for this compaction, so it is dropped in memory and on disk. Left in
      // storage, it could be found there again.
      session.pendingPlanExecution = undefined;
      await clearPendingPlanExecution(workspace.rootPath, sessionId);
      return core.log.info(`Compaction failed in ${sessionId}, the pending plan is dropped`);
    case 'steer_undelivered':
      return recoverUndeliveredSteer(core, session, event);
    case 'shell_killed':
      return;
    default:
      return processBackgroundEvent(core, session, event);
  }
}

/**
 * Adds the piece to what has streamed so far and queues it for the windows. `since` keeps the time
 * of the first piece: a new time is taken only when nothing is streaming. `Half` followed by ` of
 * it` is held as `Half of it`, which is what remains if an error interrupts the answer.
 */
function streamText(core: SessionCore, session: ManagedSession, { text, turnId }: TextDeltaEvent): void {
  const { text: earlier = '', since = core.monotonic() } = session.streaming ?? {};
  session.streaming = { text: earlier + text, turnId, since };
  queueDelta(core, session.id, session.workspace.id, text, turnId);
}

function completeText(core: SessionCore, session: ManagedSession, event: TextCompleteEvent): void {
  const { text, isIntermediate, turnId, parentToolUseId, sdkMessageId } = event;
  // Deltas still in the queue go out first; otherwise windows would get pieces of the text after
  // the complete answer.
  flushDelta(core, session.id, session.workspace.id);
  const fields = { isIntermediate, turnId, parentToolUseId };
  // That of a sub-agent comes whole, while the session's own may go on.
  const append = parentToolUseId ? appendMessage : appendAnswer;
  const message = append(core, session, { role: 'assistant', content: text, ...fields });
  // Text of a sub-agent must not reset the session's own answer, which may be half streamed.
  if (!parentToolUseId) session.streaming = undefined;
  if (!isIntermediate) {
    session.lastMessageRole = 'assistant';
    session.lastFinalMessageId = message.id;
    // For Claude the turn id is itself the place in the conversation, so the anchor can be saved
    // right away. For Omni the anchor comes in a later event, so the pair of ids is remembered
    // until then.
    if (turnId && isClaudeMessageUuid(turnId)) anchorClaudeMessage(core, session, message.id, turnId);
    if (sdkMessageId) rememberOmniMessage(session, sdkMessageId, message.id);
  }
  const { id: messageId, timestamp } = message;
  core.sendEvent(
    { type: 'text_complete', sessionId: session.id, text, ...fields, timestamp, messageId },
    session.workspace.id,
  );
  core.persistSession(session);
}

/**
 * Without a conversation id there is nothing to anchor to, so the answer goes without. A failed
 * write is logged and goes no further, since the answer itself must still reach the windows.
 */
function anchorClaudeMessage(core: SessionCore, session: ManagedSession, messageId: string, turnId: string): void {
  if (!session.sdkSessionId) return;
  const anchor = { sdkSessionId: session.sdkSessionId, sdkMessageUuid: turnId };
  try {
    saveClaudeTurnAnchor(getSessionPath(session.workspace.rootPath, session.id), messageId, anchor);
  } catch (error) {
    core.log.warn(`Failed to persist Claude turn anchor for session ${session.id}:`, error);
  }
}

function anchorOmniMessage(core: SessionCore, session: ManagedSession, sdkMessageId: string, anchor: string): void {
  // The id may never have been recorded or may have been pushed out of the bounded map. The anchor
  // is then ignored.
  const messageId = session.omniSdkMessageToOrvikMessage?.get(sdkMessageId);
  if (!messageId) {
    core.log.debug(`omni_turn_anchor for unknown sdkMessageId=${sdkMessageId}; ignoring`);
    return;
  }
  try {
    saveOmniTurnAnchor(getSessionPath(session.workspace.rootPath, session.id), messageId, anchor);
  } catch (error) {
    core.log.warn(`Failed to persist Omni turn anchor for session ${session.id}:`, error);
  }
}

function rememberOmniMessage(session: ManagedSession, sdkMessageId: string, messageId: string): void {
  session.omniSdkMessageToOrvikMessage ??= new Map();
  const messages = session.omniSdkMessageToOrvikMessage.set(sdkMessageId, messageId);
  // A Map yields its keys in the order of insertion, so the first one is the oldest. One entry is
  // added at a time, so removing one is enough to return to the limit.
  const [oldest] = messages.keys();
  if (messages.size > OMNI_SDK_MESSAGE_ID_CACHE_LIMIT && oldest !== undefined) messages.delete(oldest);
}

function showStatus(core: SessionCore, session: ManagedSession, message: string): void {
  if (session.stopRequested) return;
  // `Compacting conversation...` is recognised by its wording; other messages go out without a
  // status type.
  const statusType = message.includes('Compacting') ? 'compacting' : undefined;
  core.sendEvent({ type: 'status', sessionId: session.id, message, statusType }, session.workspace.id);
}

async function showInfo(
  core: SessionCore,
  session: ManagedSession,
  message: string,
  compactionTrigger: 'manual' | 'auto' | undefined,
): Promise<void> {
  // The wording decides here as well: a message that does not begin with `Compacted` is an
  // ordinary notice.
  if (!message.startsWith('Compacted')) return showNotice(core, session, message);
  const { id: sessionId, workspace, pendingPlanExecution } = session;
  const statusType = 'compaction_complete';
  const { timestamp } = appendMessage(core, session, { role: 'info', content: message, statusType });
  // Only a manual compaction releases a waiting plan; an automatic one is announced and changes
  // nothing about it.
  if (compactionTrigger === 'manual') {
    if (pendingPlanExecution) session.pendingPlanExecution = { ...pendingPlanExecution, awaitingCompaction: false };
    // Awaited before the event is sent, so a window that reacts to the event by claiming the plan
    // finds it ready in storage.
    await markCompactionComplete(workspace.rootPath, sessionId);
    core.log.info(`Compaction complete in ${sessionId}, a pending plan is ready to run`);
  }
  core.sendEvent({ type: 'info', sessionId, message, statusType, timestamp }, workspace.id);
}

function showError(core: SessionCore, session: ManagedSession, text: string): void {
  const { id: sessionId, workspace } = session;
  if (isExpectedError(core, session, text)) return;
  // When the retry takes over, the error is neither stored nor shown.
  if (isAuthenticationFailure(text) && attemptAuthRetry(core, session)) return;
  // Has to come before the error is appended, so that a half answer is stored above the error that
  // cut it short.
  settleOpenWork(core, session, 'error');
  const { timestamp } = appendMessage(core, session, { role: 'error', content: text });
  core.sendEvent({ type: 'error', sessionId, error: text, timestamp }, workspace.id);
}

function showTypedError(core: SessionCore, session: ManagedSession, failure: AgentError): void {
  const { id: sessionId, workspace } = session;
  const { code, title, message, actions, canRetry, details, originalError } = failure;
  // The title is tested when the message is empty, so an abort reported in the title alone is
  // still recognised.
  if (isExpectedError(core, session, message || title)) return;
  core.log.info(`Agent error in ${sessionId}:`, failure);
  const isAuthentication = code === 'invalid_api_key' || code === 'expired_oauth_token';
  // Here the error code decides and not the wording, and it is passed on to the retry.
  if (isAuthentication && attemptAuthRetry(core, session, code)) return;

  settleOpenWork(core, session, 'error');
  const { timestamp } = appendMessage(core, session, toErrorMessage(failure));
  // Built field by field, so windows get these fields and nothing else that the failure may carry.
  const error = { code, title, message, actions, canRetry, details, originalError };
  core.sendEvent({ type: 'typed_error', sessionId, error, timestamp }, workspace.id);
}

/** What a turn reports because it was stopped or handed over is no news to anybody. */
function isExpectedError(core: SessionCore, session: ManagedSession, text: string): boolean {
  if (!session.isProcessing) {
    core.log.info('Skipping error event after handoff/stop:', text);
    return true;
  }
  // An abort that this process did not ask for is a failure like any other, such as a provider's time-out.
  const { stopRequested, wasInterrupted, authRetryInProgress, autoRetryTimer } = session;
  // The flags are tested for truth, but the timer by its presence: a retry that is scheduled
  // counts as an abort asked for here.
  const isRequested = stopRequested || wasInterrupted || authRetryInProgress || autoRetryTimer !== undefined;
  // Both conditions must hold. `Request was aborted.` after a stop is skipped, but `Overloaded`
  // after a stop is shown, and so is an abort without one.
  if (!isRequested || !/aborted|AbortError/.test(text)) return false;
  core.log.info('Skipping abort error event (expected during interrupt)');
  return true;
}

/**
 * Works on the wording, as a plain error has no code. `401 Unauthorized` matches because it
 * contains both `401` and `auth`; `401` by itself does not.
 */
function isAuthenticationFailure(text: string): boolean {
  const lower = text.toLowerCase();
  return (
    lower.includes('token is expired') ||
    lower.includes('please try signing in again') ||
    (lower.includes('401') && lower.includes('auth'))
  );
}
