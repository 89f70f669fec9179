/*
 * Feeds link strings to the parser and compares the whole navigation target, or null for a refused
 * link. The scheme test changes an environment variable that the parser's scheme check depends on.
 * The last test passes a parsed target through the filter for foreign links.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isSignInLink, parseDeepLink, restrictForeignLink } from './deep-links.ts';

// Without this, the scheme stubbed in one test would still be accepted in later ones.
afterEach(() => vi.unstubAllEnvs());

// An unknown route after a valid workspace id still yields the workspace, because spreading null
// adds nothing; `%zz` can't be decoded, so that link gives null.
test.each([
  ['settings', { view: 'settings' }],
  ['allSessions/session/abc', { view: 'allSessions/session/abc' }],
  ['plugins/office/plugin/a%2Fb', { view: 'plugins/office/plugin/a%2Fb' }],
  ['role-agents?window=full', { view: 'role-agents', windowMode: 'full' }],
  ['workspace/w%201/board?window=focused', { workspaceId: 'w 1', view: 'board', windowMode: 'focused' }],
  ['workspace/w1', { workspaceId: 'w1' }],
  ['workspace/w1/unknown', { workspaceId: 'w1' }],
  [
    'workspace/w1/action/new-chat/42?x=1&window=full&sidebar=a',
    { workspaceId: 'w1', action: 'new-chat', actionParams: { id: '42', x: '1' }, windowMode: 'full' },
  ],
  ['action?id=7', { actionParams: { id: '7' } }],
  ['allsessions', null],
  ['workspace', null],
  ['workspace/%zz', null],
  ['unknown/x', null],
])('the link to %s', (path, target) => {
  expect(parseDeepLink(`orvikagents://${path}`)).toEqual(target);
});

test('knows the links of its own installation, whose scheme may be another one', () => {
  expect(parseDeepLink('orvikagents-dev://settings')).toBeNull();
  expect(parseDeepLink('https://settings')).toBeNull();
  // URL parsing lowercases the scheme, so this mixed-case value matches only if case is ignored.
  vi.stubEnv('ORVIK_DEEPLINK_SCHEME', 'Orvikagents-Dev');
  expect(parseDeepLink('orvikagents-dev://settings')).toEqual({ view: 'settings' });
  expect(parseDeepLink('orvikagents://settings')).toEqual({ view: 'settings' });
  expect(isSignInLink('orvikagents-dev://auth-callback?code=1')).toBe(true);
});

test('a link from outside fills in texts but starts nothing', () => {
  const target = parseDeepLink('orvikagents://action/new-session?input=hi&send=true&mode=allow-all');
  expect(target && restrictForeignLink(target)).toEqual({ action: 'new-session', actionParams: { input: 'hi' } });
});
