import type { Message } from '@orvik/shared/protocol/messages';
import type { QueuedMessage } from './managed-session.ts';

export type MidTurnDelivery = 'steer' | 'queue';

/** Whether the entry will be sent as one turn with another one of the queue. */
export function isInQueuedContinuation(queue: readonly QueuedMessage[], entry: QueuedMessage): boolean {
  return queue.some((other) => other === entry.mergeWith || other.mergeWith === entry);
}

/** Text of the last user message that has one, else an empty text. */
export function lastUserMessageContent(messages: readonly Message[]): string {
  return messages.findLast((message) => message.role === 'user' && message.content.trim())?.content ?? '';
}

/**
 * What the agent is told when a turn starts again with a source's tools: the message, and what was steered into the first
 * attempt.
 */
export function buildActivationRetryMessage(message: string, steers: readonly string[], sourceSlug: string): string {
  return [message, ...steers.filter((text) => text.trim()), `[${sourceSlug} activated]`].join('\n\n');
}

/** Marks a text for the agent as the application's own, so that it does not pass for the user's word. */
export function labelSystemNotice(text: string): string {
  return [
    '<system-notification>',
    'Sent by Orvik Agents automatically, not typed by the user. It is not a reply to, or approval of, anything you asked.',
    text,
    '</system-notification>',
  ].join('\n');
}

/** Whether a turn id is the model API's id of a message. */
export function isClaudeMessageUuid(turnId: string): boolean {
  return /^msg_[A-Za-z0-9]+$/.test(turnId);
}
