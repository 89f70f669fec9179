/*
 * Asks the decision model about a turn and keeps the answers on the session. Before a turn,
 * startPreTurnDecisions puts up to two questions side by side through decideTurn, which stores the
 * answers only while that turn is still the current one. While the turn runs,
 * session.suggestionTrace collects what was used of the suggestion, until finishSuggestionTrace
 * reports it. For messages that arrive in the middle of a turn, markQueuedContinuation links
 * neighbours in the queue and steerQueuedIfDecided may move one into the running turn. The
 * questions go through answerOf, so a failure counts as no answer.
 */
import { DEFAULT_THINKING_LEVEL, type ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import type { DecisionLayerFeature } from '@orvik/shared/decisions/settings';
import type { DecisionResponse } from '@orvik/shared/ports/decisions';
import type { Message } from '@orvik/shared/protocol/messages';
import type { SendMessageOptions } from '@orvik/shared/protocol/session-records';
import type { FileAttachment } from '@orvik/shared/utils/files';
import { formatSuggestionHint, wantsSuggestion } from '../decisions/suggestions.ts';
import type { SessionCore } from './core.ts';
import type { ManagedSession, QueuedMessage } from './managed-session.ts';
import { findLastAnswer } from './managed-session.ts';
import { announceUserMessage, canSteerTextPayload, noteSteered } from './send-busy.ts';
import { isInQueuedContinuation, type MidTurnDelivery } from './turn-rules.ts';

/** What the decision model says about a turn before it starts. */
export interface TurnDecisions {
  /** Level of this turn alone. */
  thinkingOverride?: ThinkingLevel | undefined;
  /** For the agent: a skill or source that the request may need. */
  suggestionHint?: string | undefined;
}

export function decisionFeatureActive(core: SessionCore, feature: DecisionLayerFeature): boolean {
  return core.ports.decisions.isDecisionFeatureActive(feature);
}

/**
 * Asks about a turn that has just begun, while its agent is prepared. Null when there is nothing to wait for; never
 * rejects. A turn that is repeated keeps what was decided for it.
 */
export function startPreTurnDecisions(
  core: SessionCore,
  session: ManagedSession,
  message: string,
  options: SendMessageOptions = {},
  flags: {
    activationResend?: boolean | undefined;
    authRetry?: boolean | undefined;
    attachments?: readonly FileAttachment[] | undefined;
  } = {},
): Promise<TurnDecisions> | null {
  // Both flags mean that the same request runs again. Returning here skips the resets below, so
  // the stored level and the open traces survive and the model isn't asked a second time.
  if (flags.activationResend || flags.authRetry) {
    // The suggested source may be the one that was just activated.
    if (flags.activationResend) session.turnSuggestionHint = undefined;
    const { turnThinkingOverride: thinkingOverride, turnSuggestionHint: suggestionHint } = session;
    return thinkingOverride || suggestionHint ? Promise.resolve({ thinkingOverride, suggestionHint }) : null;
  }

  // Cleared before anything is asked, so that a turn whose questions fail or come too late doesn't
  // run with the level or hint of the turn before.
  session.turnThinkingOverride = undefined;
  session.turnSuggestionHint = undefined;
  // Has to come before the new question: pickSuggestionHint overwrites session.suggestionTrace,
  // and a trace still open from the last turn would be lost without a report.
  finishSuggestionTrace(core, session);
  // Taken off the session and handed to pickThinkingLevel, which reports it together with this
  // turn's result. When this turn isn't rated, the old trace is simply dropped.
  const previousThinking = session.thinkingTrace;
  session.thinkingTrace = undefined;

  const explicitLevel = options.thinkingLevel;
  const isInteractive = !session.hidden && session.systemPromptPreset !== 'mini';
  // A level that the sender chose wins over the model. Hidden messages and those that begin with a
  // slash, also after leading blanks, aren't rated either.
  const ratesThinking =
    isInteractive &&
    !explicitLevel &&
    !options.hidden &&
    !message.trim().startsWith('/') &&
    decisionFeatureActive(core, 'adaptiveThinking');
  // Independent of the thinking question: a message with an explicit level can still get a
  // suggestion. Sessions that belong to a task get none.
  const suggests =
    isInteractive &&
    !session.taskRunId &&
    !session.taskSlug &&
    decisionFeatureActive(core, 'suggestions') &&
    wantsSuggestion(message, options);
  if (!ratesThinking && !suggests) {
    // Nothing to ask, so an explicit level is stored at once; without one the caller gets null and
    // needn't wait.
    session.turnThinkingOverride = explicitLevel;
    return explicitLevel ? Promise.resolve({ thinkingOverride: explicitLevel }) : null;
  }
  // The generation is fixed now, before the first await, so that late answers can be told from
  // those of the current turn.
  const turn: AskedTurn = { session, message, generation: session.processingGeneration };
  // A question that isn't asked is replaced by a function with a fixed result. With an explicit
  // level and suggestions active, for example, the first yields that level and only the second
  // reaches the model.
  return decideTurn(core, turn, {
    thinking: ratesThinking
      ? () => pickThinkingLevel(core, turn, flags.attachments ?? [], previousThinking)
      : async () => explicitLevel,
    hint: suggests ? () => pickSuggestionHint(core, turn) : async () => undefined,
  });
}

/** A tool call or a source activation may follow the turn's suggestion. */
export function noteSuggestionUse(
  core: SessionCore,
  session: ManagedSession,
  call: { toolName: string; input?: Record<string, unknown> | undefined } | { activatedSource: string },
): void {
  if (!session.suggestionTrace) return;
  const { trace, used } = session.suggestionTrace;
  // The set is the one held by session.suggestionTrace, so finishSuggestionTrace sees what is
  // added here; a candidate used twice counts once.
  for (const key of core.ports.decisions.candidatesUsedBy(trace.candidates, call)) used.add(key);
}

/** Records whether the turn's suggestion was followed. */
export function finishSuggestionTrace(core: SessionCore, session: ManagedSession): void {
  if (!session.suggestionTrace) return;
  const { trace, used } = session.suggestionTrace;
  // Cleared before the report, so a second call for the same turn returns early and each trace is
  // reported at most once.
  session.suggestionTrace = undefined;
  core.ports.decisions.suggestionFollowUp(trace, used);
}

/** Whether a message belongs into the running turn or after it; undefined when the model doesn't say. */
async function decideMidTurnDelivery(
  core: SessionCore,
  session: ManagedSession,
  message: string,
  configured: MidTurnDelivery,
): Promise<MidTurnDelivery | undefined> {
  // Entries still marked as queued are passed over, because a waiting message isn't what the agent
  // is working on. Without a match the model is asked with an undefined runningRequest.
  const running = session.messages.findLast(({ role, isQueued, hidden }) => role === 'user' && !isQueued && !hidden);
  const delivery = await answerOf(core, `[mid-turn] Delivery check failed for session ${session.id}:`, () =>
    core.ports.decisions.decideMidTurnDelivery(
      { runningRequest: running?.content, newMessage: message, configured },
      core.decisionOptions(session),
    ),
  );
  if (delivery) core.log.info(`[mid-turn] Session ${session.id}: ${delivery} (decision model)`);
  return delivery;
}

/** Joins a queued message with the one before it when both are one request. Never rejects. */
export async function markQueuedContinuation(
  core: SessionCore,
  session: ManagedSession,
  entry: QueuedMessage,
): Promise<void> {
  const previous = entryBefore(session, entry);
  if (!previous || !isPlainText(previous) || !isPlainText(entry)) return;
  const continues = await answerOf(core, `[mid-turn] Continuation check failed for session ${session.id}:`, () =>
    core.ports.decisions.isContinuation(previous.message, entry.message, core.decisionOptions(session)),
  );
  // The queue may have changed while the model answered: the neighbour may have been sent or
  // withdrawn. The link is set only if both still stand side by side. With a and b queued and
  // b.mergeWith set to a, the replay sends one text, a and b joined by a blank line.
  if (continues && entryBefore(session, entry) === previous) entry.mergeWith = previous;
}

/** Hands a queued message to the running turn after all when the model says that it belongs there. Never rejects. */
export async function steerQueuedIfDecided(
  core: SessionCore,
  session: ManagedSession,
  entry: QueuedMessage,
  userMessage: Message,
  configured: MidTurnDelivery,
): Promise<void> {
  const generation = session.processingGeneration;
  // Both waits run side by side, and both must be over before the queue is tested for a
  // continuation below.
  const [decided] = await Promise.all([
    decideMidTurnDelivery(core, session, entry.message, configured),
    entry.continuationCheck,
  ]);
  // Without an answer the configured delivery holds, so a failed question still steers when the
  // setting is 'steer'.
  if ((decided ?? configured) !== 'steer') return;
  if (isInQueuedContinuation(session.messageQueue, entry)) {
    core.log.info('[mid-turn] Not steering part of a continued message; it replays with the rest');
    return;
  }
  const { agent } = session;
  // During the wait the turn may have ended, been stopped or been replaced, and the entry may have
  // left the queue. Steering then would put the message into the wrong turn or deliver it twice.
  const isSameTurn = core.isCurrent(session, generation) && session.isProcessing && !session.stopRequested;
  if (!agent || !isSameTurn || !session.messageQueue.includes(entry)) return;
  try {
    // A refusal or an error leaves the entry in the queue, where it waits for a later turn.
    if (!agent.canSteerNow() || !agent.redirect(entry.message, { messageId: entry.messageId })) return;
  } catch (error) {
    core.log.warn(`[mid-turn] Steering a queued message failed for session ${session.id}:`, error);
    return;
  }
  // Removed only once the agent has accepted it. No await lies between the includes test and this
  // line; for an entry that is gone, indexOf would give -1 and splice would cut off the last entry
  // instead.
  session.messageQueue.splice(session.messageQueue.indexOf(entry), 1);
  noteSteered(session, agent, entry);
  userMessage.isQueued = false;
  core.log.info('mid-stream send steered after decision', { sessionId: session.id, messageId: entry.messageId });
  announceUserMessage(core, session, userMessage, 'accepted', entry.optimisticMessageId);
  core.persistSession(session);
}

interface AskedTurn {
  session: ManagedSession;
  message: string;
  generation: number;
}

/**
 * Runs both questions at once and lets each fail alone: a failed hint doesn't cost the turn its
 * level. An overtaken turn still gets its answers returned, but they aren't written to the
 * session, whose fields belong to the newer turn by then.
 */
async function decideTurn(
  core: SessionCore,
  { session, generation }: AskedTurn,
  ask: { thinking: () => Promise<ThinkingLevel | undefined>; hint: () => Promise<string | undefined> },
): Promise<TurnDecisions> {
  const [thinkingOverride, suggestionHint] = await Promise.all([
    answerOf(core, `[adaptive-thinking] Check failed for session ${session.id}:`, ask.thinking),
    answerOf(core, `[suggestions] Check failed for session ${session.id}:`, ask.hint),
  ]);
  if (core.isCurrent(session, generation)) {
    session.turnThinkingOverride = thinkingOverride;
    session.turnSuggestionHint = suggestionHint;
  }
  return { thinkingOverride, suggestionHint };
}

async function pickThinkingLevel(
  core: SessionCore,
  { session, message, generation }: AskedTurn,
  attachments: readonly FileAttachment[],
  previous: DecisionResponse | undefined,
): Promise<ThinkingLevel | undefined> {
  const reply = findLastAnswer(session.messages);
  const { level, result } = await core.ports.decisions.pickTurnThinkingLevel(
    { message, previousReply: reply?.content, attachments: attachments.map(describeAttachment) },
    session.thinkingLevel ?? DEFAULT_THINKING_LEVEL,
    core.decisionOptions(session),
  );
  // The earlier result gets its follow-up even if this turn has been overtaken meanwhile; only
  // storing the new trace depends on the generation.
  if (result && previous) core.ports.decisions.recordThinkingFollowUp(previous, result);
  if (result && core.isCurrent(session, generation)) session.thinkingTrace = result;
  if (level) core.log.info(`[adaptive-thinking] Session ${session.id}: thinking ${level} for this turn`);
  return level;
}

async function pickSuggestionHint(
  core: SessionCore,
  { session, message, generation }: AskedTurn,
): Promise<string | undefined> {
  const { decisions, skills, sources } = core.ports;
  const { rootPath } = session.workspace;
  const candidates = decisions.collectSuggestionCandidates({
    skills: skills.loadAllSkills(rootPath, session.workingDirectory),
    sources: sources.loadAllSources(rootPath),
    activeSourceSlugs: session.enabledSourceSlugs ?? [],
  });
  const { hint, trace } = await decisions.pickSuggestion(message, candidates, core.decisionOptions(session));
  // Stored before the hint is looked at, so a trace without a hint is followed up too. The
  // generation test keeps a late answer from replacing the trace of a newer turn.
  if (trace && core.isCurrent(session, generation)) session.suggestionTrace = { trace, used: new Set() };
  if (!hint) return undefined;
  core.log.info(`[suggestions] Session ${session.id}: suggesting ${hint.kind} "${hint.slug}"`);
  return formatSuggestionHint(hint);
}

/** No answer is as good as a failed question: the turn goes on as without the model. */
async function answerOf<Answer>(
  core: SessionCore,
  failure: string,
  ask: () => Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  try {
    // The await is needed: a promise returned without it would reject outside this try, and the
    // callers count on getting undefined.
    return await ask();
  } catch (error) {
    core.log.warn(failure, error);
    return undefined;
  }
}

function describeAttachment({ name, type, size }: FileAttachment): string {
  // Rounded to whole KB, at least 1: 300 bytes give 1 KB rather than 0, and 2560 bytes, which are
  // 2.5 KB, give 3 KB.
  return `${name} (${type}, ${Math.max(1, Math.round(size / 1024))} KB)`;
}

function entryBefore(session: ManagedSession, entry: QueuedMessage): QueuedMessage | undefined {
  // For the head of the queue the index is -1, and for an entry no longer queued it is -2; both
  // read as undefined, so neither has a predecessor.
  return session.messageQueue[session.messageQueue.indexOf(entry) - 1];
}

function isPlainText({ attachments, storedAttachments, options }: QueuedMessage): boolean {
  return canSteerTextPayload(attachments, storedAttachments, options);
}
