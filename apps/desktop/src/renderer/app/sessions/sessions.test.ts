/*
 * Checks the plain functions behind the session list: filtering, titles, previews, grouping with
 * pages, and short times. Nothing is rendered; `meta` and `said` build the smallest session a case
 * needs, and tables pair it with the expected result. Titles and group labels are translated
 * texts, so the language is set before the first case runs.
 */
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import type { LabelNode } from '@orvik/shared/labels/types';
import { beforeAll, expect, test } from 'vitest';
import type { SessionFilter } from '../navigation/types.ts';
import { getSessionPreview, getSessionTitle, type TitledSession } from '../session/title.ts';
import type { SessionMeta } from '../session/types.ts';
import { formatCompactTime } from './compact-time.ts';
import { matchesSessionFilter, type SessionFilterOptions } from './filter.ts';
import { groupPage, paginateWithCollapsedGroups, sortSessions } from './grouping.ts';

// Expected texts such as 'New chat' and 'Unread (2)' are English, so the change of language has to
// be awaited.
beforeAll(async () => {
  await setupI18n().changeLanguage('en');
});

/**
 * `fields` is spread last and wins over the defaults. Status, labels and flags are left out on
 * purpose of the defaults: the "no status" and "no project" cases depend on their absence.
 */
function meta(fields: Partial<SessionMeta> = {}): SessionMeta {
  const places = { workspaceId: 'w', workspaceRootPath: '/w' };
  return { id: 's', createdAt: 0, lastUsedAt: 0, messageCount: 0, isProcessing: false, ...places, ...fields };
}

/**
 * Three levels, dev over web over css, let the cases check that a label matches from two levels up
 * but not from below. `due` carries a value, as in `due::2026-01-02`.
 */
const labelConfigs: LabelNode[] = [
  { id: 'dev', name: 'Development', children: [{ id: 'web', name: 'Web', children: [{ id: 'css', name: 'CSS' }] }] },
  { id: 'due', name: 'Due', valueType: 'date' },
];
const done: SessionFilter = { kind: 'state', stateId: 'done' };
const todo: SessionFilter = { kind: 'state', stateId: 'todo' };
const view: SessionFilter = { kind: 'view', viewId: 'v' };
/**
 * Unread sessions fall into the view `new` and others into none, so `v` does not match an unread
 * session while `__all__` does.
 */
const evaluateViews = ({ hasUnread }: SessionMeta) => (hasUnread ? [{ id: 'new' }] : []);

// Each row holds a name, the expected answer, the session's fields, the sidebar filter and the
// menu's options. Where the filter is null, the options alone decide.
test.each<[string, boolean, Partial<SessionMeta>, SessionFilter | null, SessionFilterOptions]>([
  ['no status counts as todo', true, {}, todo, {}],
  ['no status is in an included todo', true, {}, null, { statusFilter: new Map([['todo', 'include']]) }],
  ['another status', false, { sessionStatus: 'done' }, todo, {}],
  ['archived, in its status', false, { sessionStatus: 'done', isArchived: true }, done, {}],
  ['archived', true, { isArchived: true }, { kind: 'archived' }, {}],
  ['flagged and archived', false, { isFlagged: true, isArchived: true }, { kind: 'flagged' }, {}],
  ['a label two levels below', true, { labels: ['css'] }, { kind: 'label', labelId: 'dev' }, {}],
  ['the label above', false, { labels: ['dev'] }, { kind: 'label', labelId: 'css' }, {}],
  ['a label with a value', true, { labels: ['due::2026-01-02'] }, { kind: 'label', labelId: 'due' }, {}],
  ['any label', false, {}, { kind: 'label', labelId: '__all__' }, {}],
  [
    'an excluded status beats an included label',
    false,
    { labels: ['web'] },
    null,
    { statusFilter: new Map([['todo', 'exclude']]), labelFilterMap: new Map([['web', 'include']]) },
  ],
  [
    'an exclude does not stand in for an include',
    false,
    { labels: ['web'] },
    null,
    {
      labelFilterMap: new Map([
        ['due', 'include'],
        ['other', 'exclude'],
      ]),
    },
  ],
  [
    'an excluded label two levels up',
    false,
    { labels: ['css'] },
    null,
    { labelFilterMap: new Map([['dev', 'exclude']]) },
  ],
  ['no project, one excluded', true, {}, null, { projectFilter: new Map([['p', 'exclude']]) }],
  ['no project, one included', false, {}, null, { projectFilter: new Map([['p', 'include']]) }],
  ['a view nobody evaluates', true, {}, view, {}],
  ['another view', false, { hasUnread: true }, view, { evaluateViews }],
  ['any view', true, { hasUnread: true }, { kind: 'view', viewId: '__all__' }, { evaluateViews }],
])('filter: %s', (_name, expected, fields, filter, options) => {
  expect(matchesSessionFilter(meta(fields), filter, { labelConfigs, ...options })).toBe(expected);
});

/**
 * Text and preview differ, so a case shows which of the two the title came from.
 */
const said = (content: string): TitledSession => ({ messages: [{ role: 'user', content }], preview: 'Preview' });

// Fifty characters stay whole and the fifty-first brings the ellipsis. An emoji takes two UTF-16
// units: after 49 x, a cut at 50 would halve the first one, so it is dropped entirely. A message
// that is nothing but an edit request gives no title, and the preview steps in.
test.each<[TitledSession, string]>([
  [{ name: 'HTTPS://Example.com/A' }, 'https://Example.com/A'],
  [said('x'.repeat(50)), 'x'.repeat(50)],
  [said('x'.repeat(51)), `${'x'.repeat(50)}…`],
  [said(`${'x'.repeat(49)}😀😀`), `${'x'.repeat(49)}…`],
  [said('<edit_request>\nmake it blue\n</edit_request>'), 'Preview'],
  [said('Look at <b>this</b>\n  now'), 'Look at this now'],
  [{}, 'New chat'],
])('title of %j', (session, title) => {
  expect(getSessionTitle(session)).toBe(title);
});

// The preview leaves out what the title has said, ignoring case. 'Price li' ends inside a word, so
// the rest of 'lists' goes too, while Chinese text goes on at the very next character. In the long
// case, 90 characters come back as 87 and an ellipsis, without the space before it.
test.each<[TitledSession, string | null]>([
  [{ name: 'Price Lists', preview: 'price lists' }, null],
  [{ name: 'Price lists', preview: 'Price lists — from last year' }, 'from last year'],
  [{ name: 'Price li', preview: 'Price lists from last year' }, 'from last year'],
  [{ name: '检查价格', preview: '检查价格表和去年的差别' }, '表和去年的差别'],
  [{ name: 'A title', preview: 'Something else' }, 'Something else'],
  [{ name: 'A title', preview: `${'x'.repeat(87)} yz` }, `${'x'.repeat(87)}…`],
  [{ name: 'A title' }, null],
])('preview of %j', (session, preview) => {
  expect(getSessionPreview(session)).toBe(preview);
});

test('a folded group takes no place on the page; the only group stays open', () => {
  const sessions = ['a', 'b', 'c', 'd'].map((id, index) => meta({ id, lastMessageAt: index, hasUnread: id < 'c' }));
  // a and b are unread and d is the newest, so the order is b, a, d, c: unread first, then by
  // time.
  const sorted = sortSessions(sessions, 'unread');
  const show = (list: readonly SessionMeta[], folded: string[], limit: number) => {
    const page = paginateWithCollapsedGroups(list, limit, new Set(folded), 'unread');
    const groups = groupPage(list, page, 'unread').map(({ label, items }) => [label, ...items.map(({ id }) => id)]);
    return { groups, hasMore: page.hasMore };
  };
  // Three places go to b, a and d. The label still counts both read sessions, though c waits for
  // the next page.
  expect(show(sorted, [], 3)).toEqual({
    groups: [
      ['Unread (2)', 'b', 'a'],
      ['Read (2)', 'd'],
    ],
    hasMore: true,
  });
  // With b and a folded away, the two places go to d and c, and nothing is left to load.
  expect(show(sorted, ['unread'], 2)).toEqual({ groups: [['Unread (2)'], ['Read (2)', 'd', 'c']], hasMore: false });
  // Only the unread group exists here, so its fold has no effect.
  expect(show(sorted.slice(0, 2), ['unread'], 9)).toEqual({ groups: [['Unread (2)', 'b', 'a']], hasMore: false });
});

// Units are rounded down, 119 minutes to one hour and 6.9 days to six. Anything under a minute,
// even a time in the future, reads as '1m'.
test.each([
  [5_000, '1m'],
  [119 * 60_000, '1h'],
  [-5_000, '1m'],
  [6.9 * 86_400_000, '6d'],
  [400 * 86_400_000, '1y'],
])('%i ms ago is "%s"', (distance, text) => {
  expect(formatCompactTime(0, distance)).toBe(text);
});
