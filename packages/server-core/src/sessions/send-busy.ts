import { resolveSessionConnection } from '@orvik/shared/agent/backend/factory';
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import { resolveMidStreamBehavior } from '@orvik/shared/config/llm-connections';
import type { Message, StoredAttachment } from '@orvik/shared/protocol/messages';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import type { SendMessageOptions } from '@orvik/shared/protocol/session-records';
import { generateMessageId } from '@orvik/shared/sessions/jsonl';
import type { FileAttachment } from '@orvik/shared/utils/files';
import type { SessionCore } from './core.ts';
import { flushDelta } from './delta-batcher.ts';
import type { ManagedSession, QueuedMessage } from './managed-session.ts';
import type { SendMessageExtra } from './send.ts';
import { decisionFeatureActive, markQueuedContinuation, steerQueuedIfDecided } from './turn-decisions.ts';
import type { MidTurnDelivery } from './turn-rules.ts';

/**
 * Takes a message for a session whose turn runs: the turn gets it, or it waits for the turn's end. Settles once the
 * message is on disk.
 */
export async function sendWhileBusy(
  core: SessionCore,
  session: ManagedSession,
  message: string,
  extra: SendMessageExtra,
): Promise<void> {
  const { attachments, storedAttachments, options } = extra;
  const isPlainText = canSteerTextPayload(attachments, storedAttachments, options);
  const configured = configuredDelivery(session);
  const asksModel = decisionFeatureActive(core, 'midTurnMessages');
  const behavior = asksModel && isPlainText ? 'queue' : configured;

  // The answer so far stands above the message.
  flushDelta(core, session.id, session.workspace.id);
  const userMessage = createUserMessage(core, message, extra);
  session.messages.push(userMessage);
  const entry: QueuedMessage = {
    message,
    messageId: userMessage.id,
    attachments,
    storedAttachments,
    options,
    optimisticMessageId: options?.optimisticMessageId,
  };

  // An agent that isn't at work can't be steered, and would give up its background work if it were asked.
  const agent = session.isChatting && !session.stopRequested ? session.agent : null;
  const triesSteer = behavior === 'steer' && isPlainText && agent !== null && !agent.isCompactionInFlight();
  const isSteered = triesSteer && agent.redirect(message, { messageId: userMessage.id });
  if (isSteered) noteSteered(session, agent, entry);
  core.log.info('mid-stream send', {
    sessionId: session.id,
    behavior,
    steered: isSteered,
    isPlainText,
    compactionInFlight: agent?.isCompactionInFlight() ?? false,
    queueLength: session.messageQueue.length,
  });

  userMessage.isQueued = !isSteered;
  announceUserMessage(core, session, userMessage, isSteered ? 'accepted' : 'queued', entry.optimisticMessageId);
  if (!isSteered) {
    if (triesSteer) session.wasInterrupted = true;
    session.messageQueue.push(entry);
    if (asksModel) entry.continuationCheck = markQueuedContinuation(core, session, entry);
    if (asksModel && isPlainText) void steerQueuedIfDecided(core, session, entry, userMessage, configured);
  }

  await saveMessages(core, session);
  extra.onAck?.(userMessage.id);
}

/** Settles when the transcript is on disk. A message of a session that was deleted meanwhile is not accepted. */
export async function saveMessages(core: SessionCore, session: ManagedSession): Promise<void> {
  await core.saveNow(session);
  if (!core.isLive(session)) throw new Error(`Session ${session.id} not found`);
}

/** Whether a message is text alone. Only such a message can join another one's turn. */
export function canSteerTextPayload(
  attachments: readonly FileAttachment[] | undefined,
  storedAttachments: readonly StoredAttachment[] | undefined,
  options: SendMessageOptions | undefined,
): boolean {
  if (attachments?.length || storedAttachments?.length) return false;
  const { optimisticMessageId: _bubble, hidden, skillSlugs, badges, ...others } = options ?? {};
  const hasOthers = Object.values(others).some((value) => value !== undefined);
  return !hidden && !skillSlugs?.length && !badges?.length && !hasOthers;
}

/** A new entry of the transcript, not yet in it. */
export function createUserMessage(
  core: SessionCore,
  content: string,
  { storedAttachments, options }: Pick<SendMessageExtra, 'storedAttachments' | 'options'>,
): Message {
  return {
    id: generateMessageId(),
    role: 'user',
    content,
    timestamp: core.monotonic(),
    attachments: storedAttachments,
    badges: options?.badges,
    ...(options?.hidden && { hidden: true }),
  };
}

export function announceUserMessage(
  core: SessionCore,
  session: ManagedSession,
  message: Message,
  status: Extract<SessionEvent, { type: 'user_message' }>['status'],
  optimisticMessageId: string | undefined,
): void {
  const event = { type: 'user_message', sessionId: session.id, message: { ...message }, status } as const;
  core.sendEvent({ ...event, optimisticMessageId }, session.workspace.id);
}

/** Keeps what the turn was told, and what it takes to queue the message if the agent hands it back. */
export function noteSteered(session: ManagedSession, agent: AgentBackend, entry: QueuedMessage): void {
  if (agent.takePendingSteers && entry.messageId) {
    session.acceptedSteers ??= new Map();
    session.acceptedSteers.set(entry.messageId, entry);
  }
  session.turnSteers = [...(session.turnSteers ?? []), entry.message];
}

function configuredDelivery(session: ManagedSession): MidTurnDelivery {
  const connection = resolveSessionConnection(session.llmConnection);
  return connection ? resolveMidStreamBehavior(connection) : 'steer';
}
