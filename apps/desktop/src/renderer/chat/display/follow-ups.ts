import type { Annotation } from '@orvik/shared/protocol/messages';
import type { WindowMessage } from '../../app/session/types.ts';
import { bridge } from '../../ui/bridge.ts';
import { toRecord } from '../turns/values.ts';

/** A note on part of an answer that goes with the next message. */
export interface PendingFollowUp {
  messageId: string;
  annotationId: string;
  quote: string;
  note: string;
  meta: Record<string, unknown>;
}

/** Those that have a note which the agent has not read yet. */
export function findPendingFollowUps(messages: readonly WindowMessage[]): PendingFollowUp[] {
  return messages.flatMap(({ id, serverId, annotations = [] }) =>
    annotations.flatMap((annotation): PendingFollowUp[] => {
      const meta = toRecord(annotation.meta) ?? {};
      const { text, lastSentText } = toRecord(meta.followUp) ?? {};
      if (typeof text !== 'string' || !text.trim() || text === lastSentText) return [];
      return [
        { messageId: serverId ?? id, annotationId: annotation.id, quote: findQuote(annotation), note: text, meta },
      ];
    }),
  );
}

function findQuote({ target }: Annotation): string {
  const quote = target.selectors.map(toRecord).find((selector) => typeof selector?.exact === 'string')?.exact;
  return typeof quote === 'string' ? quote : '';
}

/** The message with its follow-ups below it. */
export function addFollowUps(text: string, items: readonly PendingFollowUp[]): string {
  if (items.length === 0) return normalizeFollowUps(text);
  const block = formatItems(items);
  return normalizeFollowUps(text.trim() ? `${text}\n\n---\n\n${block}` : block);
}

interface FollowUpText {
  quote: string;
  note: string;
}

function formatItems(items: readonly FollowUpText[]): string {
  const lines = items.map(({ quote, note }, index) => `> [#${index + 1}] ${oneLine(quote)}\n→ ${oneLine(note)}`);
  return `**Follow-ups**\n\n${lines.join('\n\n---\n\n')}`;
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

const HEADING_TEXT = String.raw`(?:\*\*Follow-ups\*\*|Follow-up annotations:)`;
const NUMBER = String.raw`(?:>[ \t]*)?\[#\d+\]`;
/** Elsewhere the same words belong to the message. */
const HEADING = new RegExp(String.raw`${HEADING_TEXT}(?=\s*(?:---\s*)?${NUMBER})`, 'i');
const RULE_AT_END = /(?:^|\n)[ \t]*---$/;
/** A message that came back from the queue may have had some before. */
const ITEM = new RegExp(
  String.raw`${NUMBER}([\s\S]*?)→([\s\S]*?)(?=\n\s*---\s*\n\s*(?:${HEADING_TEXT}\s*)?${NUMBER}|$)`,
  'gi',
);

/** Numbers the follow-ups of a message from 1 and gives them their usual form. Other text stays as it is. */
export function normalizeFollowUps(text: string): string {
  const source = text.replaceAll('\r\n', '\n');
  const heading = HEADING.exec(source);
  if (!heading) return text;
  const rest = source.slice(heading.index + heading[0].length).replace(/^\s*---\s*\n/, '');
  const items = [...rest.matchAll(ITEM)]
    .map(([, quote = '', note = '']) => ({ quote: oneLine(quote), note: oneLine(note) }))
    .filter(({ quote, note }) => quote && note);
  if (items.length === 0) return text;
  const prefix = source.slice(0, heading.index).trimEnd();
  if (!prefix) return formatItems(items);
  return `${prefix}\n\n${RULE_AT_END.test(prefix) ? '' : '---\n\n'}${formatItems(items)}`;
}

/** So that they go with one message only. */
export async function markFollowUpsSent(sessionId: string, items: readonly PendingFollowUp[]): Promise<void> {
  const lastSentAt = Date.now();
  try {
    await Promise.all(
      items.map(({ messageId, annotationId, note, meta }) => {
        const followUp = { ...toRecord(meta.followUp), text: note, lastSentAt, lastSentText: note };
        const patch = { meta: { ...meta, followUp } };
        return bridge().sessionCommand(sessionId, { type: 'updateAnnotation', messageId, annotationId, patch });
      }),
    );
  } catch (error) {
    console.error('[ChatDisplay] Failed to mark follow-up annotations as sent:', error);
  }
}
