import { t } from '../../ui/i18n.ts';
import type { SessionMeta, WindowMessage } from './types.ts';

/** A session of a list, or a whole one. */
export type TitledSession = Pick<SessionMeta, 'name' | 'preview'> & {
  messages?: readonly Pick<WindowMessage, 'role' | 'content'>[] | undefined;
};

const TITLE_LENGTH = 50;
const PREVIEW_LENGTH = 88;

/** One line without markup, and without the requests that the application adds to a message. */
export function sanitizeSessionText(text: string): string {
  return text
    .replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '')
    .replace(/<[^>]*>/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Its name, else the beginning of the first message. */
export function getSessionTitle(session: TitledSession): string {
  if (session.name) return lowerScheme(session.name);
  const first = sanitizeSessionText(firstUserText(session) ?? '') || sanitizeSessionText(session.preview ?? '');
  if (!first) return t('session.defaultTitle');
  return lowerScheme(shorten(first, TITLE_LENGTH));
}

/** The line below the title: what the first message says that the title doesn't. */
export function getSessionPreview(session: TitledSession, maxLength = PREVIEW_LENGTH): string | null {
  const source = sanitizeSessionText(session.preview || firstUserText(session) || '');
  if (!source) return null;
  const title = sanitizeSessionText(getSessionTitle(session).replace(/…$/, ''));
  const text = title && source.toLowerCase().startsWith(title.toLowerCase()) ? restAfter(title, source) : source;
  if (!text) return null;
  return shorten(text, maxLength);
}

function shorten(text: string, length: number): string {
  if (text.length <= length) return text;
  // Not through the middle of an emoji.
  return `${text
    .slice(0, length)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()}…`;
}

function firstUserText({ messages }: TitledSession): string | undefined {
  return messages?.find(({ role }) => role === 'user')?.content;
}

/** The title may end inside a word, whose rest then goes too. Chinese and Japanese have no blanks between words. */
function restAfter(title: string, source: string): string {
  const rest = source.slice(title.length);
  return rest
    .replace(/^(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])\S)+/u, '')
    .replace(/^[\s\-–—:|·•]+/, '')
    .trim();
}

/** An address that someone typed or pasted in capitals. */
function lowerScheme(text: string): string {
  return text.replace(/^(?:https?|mailto|file|ftp):/i, (scheme) => scheme.toLowerCase());
}
