import { sanitizePromptBody } from '../prompts/sanitize.ts';
import type { SummarizeCallback } from '../utils/large-response-types.ts';
import { cutText } from '../utils/text.ts';
import type { TitleOptions } from './backend/types.ts';

/** A message for a summary; every type but "user" speaks for the assistant. */
interface SummaryMessage {
  type: string;
  content: string;
}

const LOW_SIGNAL_MAX_CHARS = 12;
const LOW_SIGNAL_MAX_WORDS = 2;
const MAX_TITLE_WORDS = 10;
const TITLE_CHARS_LIMIT = 100;
const QUOTED_MESSAGE_CHARS = 500;
const MAX_MESSAGE_CHARS = 500;
const MAX_TRANSCRIPT_CHARS = 12_000;
const MAX_LANGUAGE_CHARS = 40;

/** Asks for the title of a session that has just begun. */
export function buildTitlePrompt(message: string, options: TitleOptions = {}): string {
  return [
    'What topic or area is the user exploring? Reply with ONLY a short descriptive title of 2 to 5 words.',
    'Use a short descriptive label in plain text, without markdown.',
    languageInstruction(options.language),
    'Examples: "Invoice Export Bug", "Holiday Plan for Norway", "Weekly Sales Report", "Login Page Redesign", "Postgres Backups"',
    '',
    `User: ${sliceAtWord(message, QUOTED_MESSAGE_CHARS)}`,
    '',
    'Topic:',
  ].join('\n');
}

/** Asks for the title of a conversation under way; the messages come from `selectSpreadMessages`. */
export function buildRegenerateTitlePrompt(
  userMessages: readonly string[],
  assistantMessage: string,
  options: TitleOptions = {},
): string {
  const labels = ['', 'User message:', 'User messages (first, last):'];
  return [
    'Based on the messages below, what is this conversation about?',
    'Reply with ONLY a short descriptive title of 2 to 5 words.',
    'Write plain text, without markdown.',
    'Ignore short acknowledgements that carry no topic, such as "ok", "thanks" or "do it".',
    languageInstruction(options.language),
    'Examples: "Invoice Export Bug", "Holiday Plan for Norway", "Weekly Sales Report", "Postgres Backups"',
    '',
    labels[userMessages.length] || 'Selected user messages:',
    userMessages.map((message) => sliceAtWord(message, QUOTED_MESSAGE_CHARS)).join('\n\n'),
    '',
    'Latest assistant response:',
    sliceAtWord(assistantMessage, QUOTED_MESSAGE_CHARS),
    '',
    'Topic:',
  ].join('\n');
}

/**
 * At most three of a session's user messages that together tell what it is about: the first, one from the second half
 * and the last that says something.
 */
export function selectSpreadMessages(messages: readonly string[]): string[] {
  const lastTelling = messages.findLastIndex((message) => !isLowSignal(message));
  const candidates = lastTelling === -1 ? messages : messages.slice(0, lastTelling + 1);
  if (candidates.length <= 3) return [...candidates];
  return [0, Math.floor((2 * candidates.length) / 3), candidates.length - 1].flatMap(
    (index) => candidates[index] ?? [],
  );
}

/** The title in a model's answer; undefined when it holds none that is fit to show. */
export function validateTitle(answer: string | null | undefined): string | undefined {
  let title = stripPreambles((answer ?? '').trim());
  if (/^".*"$|^'.*'$/s.test(title)) title = title.slice(1, -1);
  if (/^\*\*.*\*\*$/s.test(title)) title = title.slice(2, -2);
  title = title.replace(/^[#\-*]+\s+/, '').trim();
  const isUsable = title !== '' && title.length < TITLE_CHARS_LIMIT && title.split(/\s+/).length <= MAX_TITLE_WORDS;
  return isUsable ? title : undefined;
}

/** Undefined without messages. */
function buildConversationSummaryPrompt(messages: readonly SummaryMessage[]): string | undefined {
  if (messages.length === 0) return undefined;
  const transcript = messages
    .map(({ type, content }) => `${type === 'user' ? 'User' : 'Assistant'}: ${cutText(content, MAX_MESSAGE_CHARS)}`)
    .join('\n\n');
  return [
    "Summarize this conversation concisely. Preserve key decisions, ongoing tasks, technical context and the user's current goal. Be specific, not generic.",
    '',
    cutText(transcript, MAX_TRANSCRIPT_CHARS),
  ].join('\n');
}

/** What a conversation leaves to one that continues it elsewhere. Fails with the completion. */
export async function generateConversationSummary(
  messages: readonly SummaryMessage[],
  complete: SummarizeCallback,
): Promise<string | undefined> {
  const prompt = buildConversationSummaryPrompt(messages);
  return (prompt && (await complete(prompt))) || undefined;
}

/** Tells the model of a conversation that was summarised elsewhere; goes before the user's next message. */
export function buildTransferredSessionContext(summary: string): string {
  return [
    '<session_transfer_summary>',
    'This session was transferred from another workspace; its conversation was summarized before the transfer.',
    'Use the summary below as prior context for the next turn.',
    '',
    sanitizePromptBody(summary, ['session_transfer_summary']),
    '</session_transfer_summary>',
  ].join('\n');
}

function languageInstruction(language = ''): string {
  const name = language.trim().replace(/\s+/g, ' ');
  const isName = name.length <= MAX_LANGUAGE_CHARS && /^[\p{L}\p{M}\s-]+$/u.test(name);
  return isName ? `Reply in ${name}.` : "Reply in the same language as the user's messages.";
}

/** "ok", "do it": an answer that names no topic. */
function isLowSignal(message: string): boolean {
  const text = message.trim();
  return text.length <= LOW_SIGNAL_MAX_CHARS && text.split(/\s+/).length <= LOW_SIGNAL_MAX_WORDS && !text.includes('?');
}

/** Removes "Sure, here is the title:" and the like. */
function stripPreambles(text: string): string {
  const colon = text.indexOf(':');
  const start = text.slice(0, colon).trim().toLowerCase();
  const isPreamble =
    colon > 0 &&
    colon < 40 &&
    /^(?:(?:title|topic)$|(?:sure|okay|ok|here's|here is)\b|the\s+(?:title|topic)\b)/.test(start);
  return isPreamble ? stripPreambles(text.slice(colon + 1).trim()) : text;
}

function sliceAtWord(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const blank = text.lastIndexOf(' ', limit);
  return blank > 0 ? text.slice(0, blank) : cutText(text, limit);
}
