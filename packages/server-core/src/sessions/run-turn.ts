/*
 * Carries a session through one agent turn, from taking the session to giving it up. `beginTurn`
 * marks the session busy and notes its generation and stop epoch; `runTurn` readies credentials,
 * agent and sources and passes the agent's events on to `processEvent`. During a wait the session
 * may be stopped, deleted or taken by a newer turn, so the steps compare those two numbers with
 * the session before they go on. A turn ends through `endTurn`, or through `reportFailure` when
 * the user must see an error. If preparation fails, `runTurn` rejects with the turn still open,
 * and its caller has to close it.
 */
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { AbortReason, AgentBackend, ChatOptions } from '@orvik/shared/agent/backend/types';
import type { AgentError } from '@orvik/shared/agent/errors';
import { type LlmConnection, modelSupportsImages } from '@orvik/shared/config/llm-connections';
import type { Message } from '@orvik/shared/protocol/messages';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import type { FileAttachment } from '@orvik/shared/utils/files';
import { type PerfSpan, perf } from '@orvik/shared/utils/perf';
import { getOrCreateAgent } from './agent-creation.ts';
import { appendMessage, showNotice } from './append-message.ts';
import type { SessionCore, TurnEndReason } from './core.ts';
import { findLastAnswer, type ManagedSession, type SentMessage } from './managed-session.ts';
import { settleOpenWork } from './open-work.ts';
import { processEvent } from './process-event.ts';
import { resolveSessionRuntime } from './runtime-config.ts';
import type { SendMessageExtra } from './send.ts';
import { startPreTurnDecisions, type TurnDecisions } from './turn-decisions.ts';
import { onProcessingStopped } from './turn-end.ts';
import { applySourceServers, enableSkillSources, refreshCredentials } from './turn-sources.ts';

/**
 * Sent as context beside the user's message, once, with the first ordinary message after an
 * interruption.
 */
const INTERRUPTION_REMINDER =
  '<system-reminder>The previous assistant response was interrupted by the user and may be incomplete. Do not repeat or continue the interrupted response unless asked. Focus on the new message above.</system-reminder>';

/** Reasons for which this process ends a turn. Any other abort, such as a provider's, is a failure. */
const OWN_ABORTS: ReadonlySet<unknown> = new Set<AbortReason>([
  'user_stop',
  'plan_submitted',
  'auth_request',
  'redirect',
  'source_activated',
]);

/** A turn as it stood when it took the session. Whether it still has it must be asked after every wait. */
export interface Turn {
  readonly session: ManagedSession;
  /**
   * The session raises its number with each new turn; a different one there means that this turn
   * has lost it.
   */
  readonly generation: number;
  /**
   * The session's count of stops when the turn began; a different number later means that a stop
   * came in since.
   */
  readonly stopEpoch: number;
  readonly message: string;
  readonly extra: SendMessageExtra;
  readonly isActivationResend: boolean;
}

/** Takes the session for a new turn, at once: whoever comes later finds it busy. */
export function beginTurn(
  core: SessionCore,
  session: ManagedSession,
  userMessage: Message,
  { message, extra, isActivationResend }: Pick<Turn, 'message' | 'extra' | 'isActivationResend'>,
): Turn {
  // There is no wait from here to the return, so no second message can slip in between the busy
  // mark and the noted numbers.
  core.setProcessing(session, true);
  // Makes an earlier turn that is still winding down see that it is no longer current, so it
  // leaves the session alone.
  session.processingGeneration++;
  session.lastMessageAt = Date.now();
  if (!userMessage.hidden) session.lastMessageRole = 'user';
  session.isChatting = false;
  session.stopRequested = false;
  session.streaming = undefined;
  // Taken before the agent says anything, so that an answer with another id can be recognised as
  // new.
  session.turnStartFinalMessageId = findLastAnswer(session.messages)?.id;
  session.turnSteers = [];
  session.authRetryInProgress = false;
  // The repeat after a sign-in keeps the mark, or it would look like a turn that has not tried one
  // yet.
  if (!extra.isAuthRetry) session.authRetryAttempted = false;
  // A repeated turn keeps the origin of the one it repeats; its own message says nothing about who
  // asked first.
  if (!extra.isAuthRetry && !isActivationResend) session.turnFromUser = !userMessage.hidden;

  const { attachments, storedAttachments, options } = extra;
  // One message may stand for several that were merged. Then the ids of all of them are kept, so
  // that they can be queued again together.
  const messageIds = session.replayMergedIds?.get(userMessage.id) ?? [userMessage.id];
  // Outlives the turn's start: it is what gets queued on shutdown, kept as unheard after a stop,
  // and repeated after a new sign-in.
  session.lastSent = { message, attachments, storedAttachments, options, messageIds };
  session.replayMergedIds?.delete(userMessage.id);

  // Read after the increment above; the old number would make the turn count as superseded from
  // the start.
  const { processingGeneration: generation, stopEpoch = 0 } = session;
  return { session, generation, stopEpoch, message, extra, isActivationResend };
}

/** Prepares the agent and lets it answer. Fails only when the agent could not be asked; the turn then still runs. */
export async function runTurn(core: SessionCore, turn: Turn): Promise<void> {
  const span = perf.span('session.sendMessage', { sessionId: turn.session.id });
  try {
    const ready = await prepareTurn(core, turn, span);
    if (ready) await chat(core, turn, ready, span);
    else span.mark('chat.not_started');
  } finally {
    span.end();
  }
}

/** Ends the turn unless something else has: a newer turn, a hand-off to the user, a forced end or a new sign-in. */
export function endTurn(core: SessionCore, { session, generation }: Turn, reason: TurnEndReason): void {
  if (!core.isCurrent(session, generation) || !session.isProcessing || session.authRetryInProgress) return;
  // Not awaited, since the callers are not async; they can't rely on the end being settled when
  // this returns.
  void onProcessingStopped(core, session.id, reason);
}

/** Tells the windows why the turn failed, and ends it. */
export function reportFailure(core: SessionCore, turn: Turn, error: unknown): void {
  const { session, generation } = turn;
  // A turn that has lost the session or has already ended must not put its error into what came
  // after it.
  if (!core.isCurrent(session, generation) || !session.isProcessing) return;
  core.log.error(`Turn of session ${session.id} failed:`, error);
  core.captureException(error, { errorSource: 'chat', sessionId: session.id });
  // Open work is closed before the error is added, so the error stands after it in the transcript.
  settleOpenWork(core, session, 'error');
  const text = error instanceof Error ? error.message : 'Unknown error';
  // The stored message and the event share one timestamp, so windows and transcript agree on it.
  const { timestamp } = appendMessage(core, session, { role: 'error', content: text });
  core.sendEvent({ type: 'error', sessionId: session.id, error: text, timestamp }, session.workspace.id);
  endTurn(core, turn, 'error');
}

/**
 * `/compact`, `/Compact now` and one with leading spaces match; `/compacted` does not.
 */
export function isCompactionCommand(message: string): boolean {
  return /^\/compact(\s|$)/i.test(message.trim());
}

interface ReadyTurn {
  agent: AgentBackend;
  decisions: TurnDecisions;
}

/**
 * Gives the agent and the decisions, or undefined when the turn may not go on, in which case
 * `mayStart` has already done what is due. It throws only while the turn still has its session.
 */
async function prepareTurn(core: SessionCore, turn: Turn, span: PerfSpan): Promise<ReadyTurn | undefined> {
  const { session, message, extra, isActivationResend } = turn;
  try {
    // Comes first, so that sources that the skills need are enabled before servers are applied.
    enableSkillSources(core, session, extra.options?.skillSlugs ?? []);
    // Started but not awaited: the decisions are made while credentials and agent are being
    // readied, and collected at the end.
    const decisions = startPreTurnDecisions(core, session, message, extra.options, {
      activationResend: isActivationResend,
      authRetry: extra.isAuthRetry,
      attachments: extra.attachments,
    });
    if ((await refreshCredentials(core, session)) > 0) span.mark('oauth.refreshed');
    // No agent for a turn that is over: nobody would end it.
    if (!mayStart(core, turn)) return undefined;

    const agent = await getOrCreateAgent(core, session);
    span.mark('agent.ready');
    // Loaded for each turn, since an agent that is used again may know an older list.
    agent.setAllSources(core.ports.sources.loadAllSources(session.workspace.rootPath));
    span.mark('sources.loaded');
    await applySourceServers(core, session, agent);
    span.mark('servers.applied');
    const answers = (await decisions) ?? {};
    // Asked once more because the steps above may have waited long enough for a stop to come in.
    return mayStart(core, turn) ? { agent, decisions: answers } : undefined;
  } catch (error) {
    // An error from a turn that is already over concerns nobody: `mayStart` has settled it.
    if (!mayStart(core, turn)) return undefined;
    throw error;
  }
}

/** Whether the turn still has its session. One that was stopped ends here. */
function mayStart(core: SessionCore, turn: Turn): boolean {
  // More than a question: on an obstacle it also saves the message and ends the turn, so the
  // caller must give up at the first `false` and not ask again.
  const { session } = turn;
  const obstacle = findObstacle(core, turn);
  if (!obstacle) return true;
  core.log.info(`Turn for session ${session.id} not started: ${obstacle} before it began`);
  if (obstacle === 'shut down') queueForNextStart(core, session);
  // The agent has not heard this message. It is kept aside, and `withUnheard` puts it in front of
  // the next one.
  if (obstacle === 'stopped' && session.lastSent) session.unheard = [...(session.unheard ?? []), session.lastSent];
  // A deleted or superseded turn is not ended here: its session is gone or belongs to a newer
  // turn.
  if (obstacle === 'stopped' || obstacle === 'shut down') endTurn(core, turn, 'interrupted');
  return false;
}

/**
 * The order matters. A turn that was stopped and then replaced counts as superseded, since ending
 * it as stopped would touch the newer turn's session.
 */
function findObstacle(core: SessionCore, turn: Turn): 'deleted' | 'superseded' | 'stopped' | 'shut down' | undefined {
  const { session, generation } = turn;
  if (!core.isLive(session)) return 'deleted';
  if (session.processingGeneration !== generation || !session.isProcessing) return 'superseded';
  if (wasStopped(turn)) return 'stopped';
  return core.shuttingDown ? 'shut down' : undefined;
}

/**
 * Compares counts because the flag `stopRequested` is reset by the next turn, while a count that
 * has moved on stays different. An absent count is 0, as in `beginTurn`.
 */
function wasStopped({ session, stopEpoch }: Turn): boolean {
  return (session.stopEpoch ?? 0) !== stopEpoch;
}

/** The agent never saw these messages: the next start of the server sends them. */
function queueForNextStart(core: SessionCore, session: ManagedSession): void {
  // Marks all messages that the last one sent stands for, merged ones included.
  for (const message of session.messages) {
    if (session.lastSent?.messageIds.includes(message.id)) message.isQueued = true;
  }
  core.persistSession(session);
}

async function chat(core: SessionCore, turn: Turn, { agent, decisions }: ReadyTurn, span: PerfSpan): Promise<void> {
  const { session, generation } = turn;
  session.isChatting = true;
  try {
    core.ports.interceptor.toolMetadataStore.setSessionDir(getSessionPath(session.workspace.rootPath, session.id));
    // Taken only now that the agent is ready: had the preparation failed, the unheard messages
    // would still wait for the next turn.
    const { message, attachments } = withUnheard(turn);
    const options = buildChatOptions(turn, decisions);
    span.mark('chat.starting');
    const events = agent.chat(message, selectAttachments(core, session, attachments), options);
    const hasCompleted = await listen(core, turn, agent, events);
    finishChat(core, turn, span, hasCompleted);
  } catch (error) {
    failChat(core, turn, span, error);
  } finally {
    // A newer turn sets this flag for itself, and an old one that finishes late must not clear it.
    if (session.processingGeneration === generation) session.isChatting = false;
  }
}

/** Follows the agent until it has completed the turn, which it says, or until the turn is no longer its own. */
async function listen(
  core: SessionCore,
  turn: Turn,
  agent: AgentBackend,
  events: ReturnType<AgentBackend['chat']>,
): Promise<boolean> {
  const { session, generation } = turn;
  // Leaving the loop early also closes the agent's event stream, as `for await` does on return.
  for await (const event of events) {
    // Asked before and again after `processEvent`, because both the stream and the processing
    // wait.
    if (!core.isCurrent(session, generation)) return false;
    logEvent(core, session, event);
    // Windows have closed the answer, and what a stop cut short stands in the transcript as it was.
    if (!session.isProcessing && event.type === 'text_delta') continue;
    // After a stop only text is dropped. Tool results and `complete` are still handled, so the
    // stream drains and the loop ends in the usual way.
    if (wasStopped(turn) && TEXT_EVENTS.has(event.type)) continue;
    await processEvent(core, session, event);
    // With a new sign-in under way the turn will be repeated, so the rest of this stream is of no
    // use.
    if (!core.isCurrent(session, generation) || session.authRetryInProgress) return false;
    captureConversationId(core, session, agent);
    // Doesn't wait for the stream to close by itself; anything after `complete` is not read.
    if (event.type === 'complete') return true;
  }
  return false;
}

/**
 * Text arrives in many small pieces and is left out. Tool events are logged by name, id and error
 * flag, without input or result.
 */
function logEvent(core: SessionCore, session: ManagedSession, event: AgentEvent): void {
  if (event.type === 'text_delta') return;
  const isTool = event.type === 'tool_start' || event.type === 'tool_result';
  const { toolName, toolUseId } = isTool ? event : {};
  const isError = event.type === 'tool_result' ? event.isError : undefined;
  core.log.info(`Agent event ${event.type} in ${session.id}`, ...(isTool ? [{ toolName, toolUseId, isError }] : []));
}

const TEXT_EVENTS: ReadonlySet<AgentEvent['type']> = new Set(['text_delta', 'text_complete', 'text_discard']);

/**
 * The order of the cases matters. The generation comes first, because after a newer turn the other
 * flags are that turn's. A pending sign-in leaves the turn open. A stop is asked about before
 * completion, so a stopped turn that drained to `complete` still ends as interrupted.
 */
function finishChat(core: SessionCore, turn: Turn, span: PerfSpan, hasCompleted: boolean): void {
  const { session, generation } = turn;
  if (!core.isCurrent(session, generation)) {
    span.mark('chat.superseded');
  } else if (session.authRetryInProgress) {
    span.mark('chat.complete.auth_retry_pending');
  } else if (!session.isProcessing) {
    span.mark(hasCompleted ? 'chat.complete.already_stopped' : 'chat.exit.already_stopped');
    // What came after the hand-off, such as the turn's usage, is in no save yet.
    core.persistSession(session);
  } else if (wasStopped(turn)) {
    span.mark('chat.complete');
    core.log.info('Chat loop completed after stop request - events drained successfully');
    endTurn(core, turn, 'interrupted');
  } else if (hasCompleted) {
    span.mark('chat.complete');
    // Done before the turn ends, so the error belongs to this turn's transcript.
    reportMissingAnswer(core, session);
    endTurn(core, turn, 'complete');
  } else {
    // Also how a turn ends that is sent again with the tools of a new source.
    span.mark('chat.unexpected_exit');
    core.log.info(`Chat loop of session ${session.id} ended without completing`);
    endTurn(core, turn, 'interrupted');
  }
}

function failChat(core: SessionCore, turn: Turn, span: PerfSpan, error: unknown): void {
  // An abort carries its reason as the error's `cause`: `redirect` there is an interruption, while
  // another cause or none is a failure unless the turn was stopped or the server is shutting down.
  const reason = error instanceof Error ? error.cause : undefined;
  if (wasStopped(turn) || core.shuttingDown || OWN_ABORTS.has(reason)) {
    span.mark('chat.aborted');
    span.setMetadata('abort_reason', reason ?? 'unknown');
    core.log.info(`Turn of session ${turn.session.id} aborted: ${reason ?? 'unknown'}`);
    endTurn(core, turn, 'interrupted');
    return;
  }
  span.mark('chat.error');
  span.setMetadata('error', String(error));
  // With a new sign-in pending the turn is about to be repeated, so its error is not shown.
  if (!turn.session.authRetryInProgress) reportFailure(core, turn, error);
}

function buildChatOptions({ session, message }: Turn, decisions: TurnDecisions): ChatOptions | undefined {
  const { thinkingOverride, suggestionHint } = decisions;
  // Leaves before the interruption mark is cleared, so after a compaction the reminder still goes
  // with the next ordinary message.
  if (isCompactionCommand(message)) return thinkingOverride && { thinkingOverride };
  const reminder = session.wasInterrupted ? INTERRUPTION_REMINDER : undefined;
  // Cleared as soon as it is read, so the reminder is given once.
  session.wasInterrupted = false;
  // Reminder and hint are parted by a blank line; with neither, the context is undefined instead
  // of an empty text.
  const turnContext = [reminder, suggestionHint].filter(Boolean).join('\n\n') || undefined;
  return thinkingOverride || turnContext ? { thinkingOverride, turnContext } : undefined;
}

/** What the agent is asked. A command stands alone. */
function withUnheard({ session, message, extra }: Turn): Pick<SentMessage, 'message' | 'attachments'> {
  const { unheard, lastSent } = session;
  // Before a command the unheard messages stay where they are and wait for the next ordinary
  // message.
  if (!unheard || !lastSent || isCompactionCommand(message)) return { message, attachments: extra.attachments };
  session.unheard = undefined;
  // If "A" was stopped before the agent saw it and "B" follows, the agent is asked "A", a blank
  // line, then "B". The result is written into `lastSent` itself, while the turn's own `message`
  // stays "B".
  const sent = [...unheard, lastSent];
  // A new sign-in repeats the turn with all of it.
  return Object.assign(lastSent, {
    message: sent.map((part) => part.message).join('\n\n'),
    attachments: sent.flatMap(({ attachments = [] }) => attachments),
    messageIds: sent.flatMap(({ messageIds }) => messageIds),
  });
}

function selectAttachments(
  core: SessionCore,
  session: ManagedSession,
  all: FileAttachment[] | undefined,
): FileAttachment[] | undefined {
  if (!all?.length) return all;
  const { connection, resolvedModel } = resolveSessionRuntime(session);
  const { attachments, omittedImages } = filterAttachmentsForModelInput(all, connection, resolvedModel);
  // The user is told, since the turn goes on without the images.
  if (omittedImages.length > 0) {
    const message = `Image attachment${omittedImages.length > 1 ? 's' : ''} not sent because image input is disabled for ${resolvedModel}.`;
    core.log.info(message);
    showNotice(core, session, message, 'warning');
  }
  return attachments;
}

/** Takes out the images that a custom model can't read. */
export function filterAttachmentsForModelInput(
  attachments: FileAttachment[],
  connection: LlmConnection | null,
  modelId: string,
): { attachments: FileAttachment[] | undefined; omittedImages: FileAttachment[] } {
  // Without a connection nothing is known about the model, so everything is kept.
  if (!connection || modelSupportsImages(connection, modelId)) return { attachments, omittedImages: [] };
  // Either sign is enough, so an image that was attached as some other type is found by its MIME
  // type.
  const isImage = ({ type, mimeType }: FileAttachment) => type === 'image' || mimeType.startsWith('image/');
  const others = attachments.filter((attachment) => !isImage(attachment));
  // An image and a PDF leave the PDF; a lone image leaves undefined and not an empty list.
  return { attachments: others.length > 0 ? others : undefined, omittedImages: attachments.filter(isImage) };
}

/** Some backends report their conversation's id only when asked. */
function captureConversationId(core: SessionCore, session: ManagedSession, agent: AgentBackend): void {
  // Runs after each event, as the id may become known only during the turn. Once the session has
  // one, it is not replaced here.
  if (session.sdkSessionId) return;
  const id = agent.getSessionId();
  if (!id) return;
  session.sdkSessionId = id;
  core.log.info(`Captured SDK session ID via fallback: ${id}`);
  // Not awaited, so a slow save doesn't hold up the agent's events.
  core.saveNow(session).catch((error: unknown) => {
    core.log.warn(`Could not save the conversation id of session ${session.id}:`, error);
  });
}

/** A turn without an answer may be a request that the provider refused: the user must learn why. */
function reportMissingAnswer(core: SessionCore, session: ManagedSession): void {
  const { id: sessionId, messages, workspace } = session;
  // Queued messages belong to a later turn, so the search skips them. Only answers after the
  // message that was really asked count; earlier ones belong to earlier turns.
  const asked = messages.findLastIndex(({ role, isQueued }) => role === 'user' && !isQueued);
  if (findLastAnswer(messages.slice(asked + 1))) return;
  core.log.warn(`Session ${sessionId} completed without assistant response - possible context overflow or API issue`);
  const failure = core.ports.interceptor.getLastApiError(getSessionPath(workspace.rootPath, sessionId));
  // 400 is HTTP's status for a request that the server won't accept. Other failures leave just the
  // warning in the log.
  if (failure?.status !== 400) return;

  const isImage = failure.message.includes('image exceeds');
  const code = isImage ? 'image_too_large' : 'invalid_request';
  const title = isImage ? 'Image Too Large' : 'Invalid Request';
  const details = isImage
    ? [
        'An image in the conversation exceeds the 5 MB API limit.',
        'This session cannot recover — the image is embedded in the history.',
        'Please start a new session to continue.',
      ]
    : [failure.message];
  // Stored in the transcript so that it is there when the session is opened again; the event below
  // brings the same error to windows that are open now.
  const { timestamp } = appendMessage(core, session, {
    role: 'error',
    content: `${isImage ? title : 'Request Error'}: ${failure.message}`,
    errorCode: code,
    errorTitle: title,
    errorDetails: details,
    errorCanRetry: false,
  });
  const error: AgentError = { code, title, message: failure.message, actions: [], canRetry: false, details };
  core.sendEvent({ type: 'typed_error', sessionId, error, timestamp }, workspace.id);
}
