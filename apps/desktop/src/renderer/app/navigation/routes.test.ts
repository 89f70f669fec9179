/*
 * Checks that route texts, flat routes and navigation states convert into each other without loss,
 * and that odd input falls back to all sessions. One shared list of texts feeds both the round
 * trip and the check that each known head is covered.
 */
import { parseDeepLink } from '@orvik/shared/protocol/deep-links';
import { ROUTE_HEADS } from '@orvik/shared/protocol/routes';
import { expect, test } from 'vitest';
import {
  buildRoute,
  describeNavigationState,
  navigationStateToRoute,
  parseRoute,
  routeToNavigationState,
} from './routes.ts';
import type { NavigationRoute } from './types.ts';

const session = { type: 'session', id: 's1' };

// Apart from the label, these routes carry details that the text must drop: without a plugin
// category, on the board, without a session filter, and for mail.
test.each<[string, NavigationRoute]>([
  [
    'label/a%2Fb/session/s1',
    { navigator: 'sessions', sessionFilter: { kind: 'label', labelId: 'a/b' }, details: session },
  ],
  ['plugins/office', { navigator: 'plugins', details: { type: 'plugin', id: 'p' } }],
  ['board', { navigator: 'sessions', sessionFilter: { kind: 'flagged' }, viewMode: 'board', details: session }],
  ['allSessions', { navigator: 'sessions', details: session }],
  ['mail', { navigator: 'mail', details: { type: 'mail', id: 'm' } }],
])('builds %s', (text, route) => {
  expect(buildRoute(route)).toBe(text);
});

/**
 * Holds the awkward cases: 'state/session/session/s1' has a state named like the keyword,
 * 'skills/skill/pack/tidy' an id with a slash. A new head needs a text here, or the test of the
 * heads fails.
 */
const ROUTES = [
  ...['allSessions', 'allSessions/session/s1', 'flagged', 'archived/session/s1', 'board'],
  ...['state/needs-review/session/s1', 'state/session/session/s1', 'label/__all__', 'label/a%2Fb/session/s1'],
  ...['view/view%20new', 'settings', 'settings/labels', 'mail', 'function-center', 'whats-new'],
  ...['sources', 'sources/mcp', 'sources/source/github', 'sources/mcp/source/github'],
  ...['automations/scheduled/automation/a1', 'skills', 'skills/skill/pack/tidy', 'projects/project/p', 'pages/page/p'],
  ...['plugins/foreign-trade/plugin/a%2Fb', 'role-agents', 'role-agents/source/a%2F1'],
];

test.each(ROUTES)('%s stays what it is when read and written, and opens as a link', (text) => {
  const route = navigationStateToRoute(parseRoute(text));
  expect(buildRoute(route)).toBe(text);
  // toEqual ignores keys that are undefined, which matters because one side writes `viewMode:
  // undefined` and the other leaves the key out.
  expect(routeToNavigationState(route)).toEqual(parseRoute(text));
  expect(parseDeepLink(`orvikagents://${text}?window=focused`)).toEqual({ view: text, windowMode: 'focused' });
});

test('every head of a route has a route', () => {
  expect(new Set(ROUTES.map((text) => text.split('/')[0]))).toEqual(new Set(ROUTE_HEADS));
});

// A missing or empty id makes the filter invalid, and an unknown head discards the session behind
// it too.
test.each(['', 'state', 'label/', 'nothing/session/s1'])('"%s" leads to all sessions', (text) => {
  expect(parseRoute(text)).toEqual({ navigator: 'sessions', filter: { kind: 'allSessions' }, details: null });
});

test.each<[string, object]>([
  ['settings/app', { name: 'settings', params: {} }],
  ['plugins/office/plugin/x', { name: 'plugin-info', id: 'x', params: { category: 'office' } }],
  ['state/todo/session/s1', { name: 'session', id: 's1', params: { filter: 'state', stateId: 'todo' } }],
  ['label/a', { name: 'label', id: 'a', params: {} }],
])('describes %s', (text, view) => {
  expect(describeNavigationState(navigationStateToRoute(parseRoute(text)))).toEqual({ type: 'view', ...view });
});
