/*
 * Checks the text form of follow-ups and the choice of suggestions for a new session. The
 * follow-up cases compare whole strings, since blank lines, rules and numbers are all part of the
 * form. The suggestion cases build small sources and compare only slugs or kinds, in order.
 */
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { expect, it } from 'vitest';
import { addFollowUps, normalizeFollowUps } from './follow-ups.ts';
import { getSuggestions } from './suggestions.ts';

it.each<[string, string, string]>([
  ['no follow-ups', 'See **this** --- [#1] a → b', 'See **this** --- [#1] a → b'],
  [
    'other numbers',
    '**Follow-ups**\n\n> [#3] first\n  quote\n→ one\n\n---\n\n[#7] second → two\nlines',
    '**Follow-ups**\n\n> [#1] first quote\n→ one\n\n---\n\n> [#2] second\n→ two lines',
  ],
  [
    'a text before',
    'Go on.\r\n\r\nFollow-up annotations:\n[#2] a → b',
    'Go on.\n\n---\n\n**Follow-ups**\n\n> [#1] a\n→ b',
  ],
  ['nothing said', '**Follow-ups**\n\n[#1] a →  ', '**Follow-ups**\n\n[#1] a →  '],
])('gives follow-ups their usual form: %s', (_name, text, expected) => {
  expect(normalizeFollowUps(text)).toBe(expected);
  // Normalizing a second time must change nothing, because text may pass through here more than
  // once.
  expect(normalizeFollowUps(expected)).toBe(expected);
});

it('puts a rule between a message and its follow-ups', () => {
  const item = { messageId: 'm', annotationId: 'a', quote: 'so', note: 'why?', meta: {} };
  expect(addFollowUps('Go on.', [item])).toBe('Go on.\n\n---\n\n**Follow-ups**\n\n> [#1] so\n→ why?');
  // The same words without a numbered item after them are not taken for a heading, so they stay in
  // the message.
  expect(addFollowUps('On **Follow-ups** now.', [item])).toMatch(/^On \*\*Follow-ups\*\* now\.\n\n---/);
  // The second call adds a block that again starts at 1; normalizing joins both under one heading
  // and renumbers its item to 2.
  const twice = addFollowUps(addFollowUps('Go on.', [item]), [{ ...item, note: 'how?' }]);
  expect(twice).toBe('Go on.\n\n---\n\n**Follow-ups**\n\n> [#1] so\n→ why?\n\n---\n\n> [#2] so\n→ how?');
  expect(addFollowUps('', [item])).toBe('**Follow-ups**\n\n> [#1] so\n→ why?');
});

it('suggests what the sources are good for', () => {
  const source = (slug: string, provider: string, baseUrl?: string): LoadedSource => ({
    config: {
      id: slug,
      slug,
      name: slug,
      provider,
      enabled: true,
      type: 'api',
      api: baseUrl ? api(baseUrl) : undefined,
    },
    guide: null,
    folderPath: '',
    workspaceRootPath: '',
    workspaceId: '',
  });
  const api = (baseUrl: string) => ({ baseUrl, authType: 'oauth' as const });
  const kinds = (sources: LoadedSource[]) => getSuggestions(sources).map(({ kind, sourceSlug }) => sourceSlug ?? kind);
  expect(kinds([])).toEqual(['connectEmail', 'files', 'news']);
  expect(getSuggestions([], { canConnect: false })).toEqual([{ kind: 'files' }, { kind: 'news' }]);
  const sources = [
    source('tracker', 'acme'),
    source('mail', 'google', 'https://gmail.googleapis.com/gmail/v1'),
    source('second-mail', 'microsoft', 'https://graph.microsoft.com/v1.0/me/messages'),
    source('code', 'github'),
  ];
  // Both mail sources count as email, so only the first is offered. With email covered
  // connectEmail drops out, and the limit of four cuts off news.
  expect(kinds(sources)).toEqual(['mail', 'code', 'tracker', 'files']);
});
