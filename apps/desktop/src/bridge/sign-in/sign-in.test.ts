/*
 * Tests the sign-in flows without a network or a browser, against a fake server and a fake host.
 * setUp builds both from a table of answers by channel and logs their calls in one shared list. A
 * test starts a sign-in, then lets redirect play the returning browser or moves the fake clock on,
 * and compares the result and the logged calls. formatOAuthCallbackError is tested on its own,
 * since it needs neither side.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SourceSignInRequest } from '../../shared/desktop-api.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { startChatGptOAuth, startClaudeOAuth } from './account-sign-in.ts';
import type { RedirectQuery } from './redirect.ts';
import { createSignInRunner, formatOAuthCallbackError, runSourceOAuth } from './source-sign-in.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const started = { authUrl: 'https://provider.example/auth', state: 's1', flowId: 'f1' };

/** A server that answers by channel, and a host whose browser is redirected by the test. */
function setUp(answers: Record<string, unknown> = {}) {
  const calls: unknown[][] = [];
  const answer = (channel: string, args: unknown[], values: Record<string, unknown>) => {
    calls.push([channel, ...args]);
    const value = values[channel];
    if (value instanceof Error) throw value;
    // The JSON round trip hands out a copy, so the code under test can't alter the table.
    // JSON.parse can't read undefined, so a channel without an answer is handled apart.
    return value === undefined ? undefined : JSON.parse(JSON.stringify(value));
  };
  const known = {
    'oauth:start': started,
    'oauth:complete': { success: true, email: 'a@b.example', secret: 1 },
    'chatgpt:startOAuth': started,
    'chatgpt:completeOAuth': { success: true },
  };
  const client = {
    // The tables are merged anew at each call, so a test may change its answers while a sign-in
    // runs.
    invoke: async (channel: string, ...args: unknown[]) => answer(channel, args, { ...known, ...answers }),
  };
  const redirects: ((query: RedirectQuery) => void)[] = [];
  const request = async (channel: string, ...args: unknown[]) => {
    // Waiting for the redirect isn't logged, and it stays pending until the test calls redirect.
    // That is how a sign-in can run into its time limit.
    if (channel !== '__callback:wait') {
      return answer(channel, args, { '__callback:listen': { id: 'l1', url: 'http://localhost:6477' }, ...answers });
    }
    const { promise, resolve } = Promise.withResolvers<unknown>();
    redirects.push((query) => resolve({ query }));
    return JSON.parse(JSON.stringify(await promise));
  };
  const host: BridgeHost = {
    settings: {
      entryUrl: '',
      webContentsId: 1,
      workspaceId: '',
      port: 1,
      token: '',
      remoteServer: null,
      environment: {},
    },
    request,
    notify: () => {},
    on: () => () => {},
  };
  const performOAuth = createSignInRunner((source, signal) => runSourceOAuth(client, host, source, signal));
  const signIn = (more: Partial<SourceSignInRequest> = {}) => performOAuth({ sourceSlug: 'linear', ...more });
  const settle = () => vi.advanceTimersByTimeAsync(0);
  const called = (channel: string) => calls.filter(([name]) => name === channel).map(([, ...args]) => args);
  const redirect = async (query: RedirectQuery) => {
    // The sign-in must first reach its wait, or there would be no redirect to resolve. The latest
    // wait is the one answered.
    await settle();
    redirects.at(-1)?.(query);
  };
  return { client, host, signIn, redirect, settle, calls, called };
}

describe('signing in to a source', () => {
  it('hands the code of the redirect to the server, once for equal requests', async () => {
    const { signIn, redirect, calls } = setUp();
    // Both calls are made before either can finish, and the log below shows a single flow for the
    // two.
    const results = Promise.all([signIn({ sessionId: 's' }), signIn({ sessionId: 's' })]);
    await redirect({ code: 'c', state: 's1' });
    // The server's answer also holds a field named secret; toEqual would fail if that appeared in
    // the result.
    const result = { success: true, error: undefined, email: 'a@b.example' };
    expect(await results).toEqual([result, result]);
    const start = {
      sourceSlug: 'linear',
      callbackUrl: 'http://localhost:6477/callback',
      sessionId: 's',
      joinLive: true,
    };
    expect(calls).toEqual([
      ['__callback:listen', {}],
      ['oauth:start', start],
      ['__shell:openExternal', started.authUrl],
      ['oauth:complete', { flowId: 'f1', state: 's1', code: 'c' }],
      ['__callback:close', 'l1'],
    ]);
  });

  // The last query has neither code nor state, yet the provider's own error is what gets reported.
  // A missing state counts as foreign, just like a wrong one.
  it.each<[string, RedirectQuery]>([
    ['No authorization code received', { state: 's1' }],
    ['The answer from the browser belongs to another sign-in. Try again.', { code: 'foreign', state: 'other' }],
    ['The answer from the browser belongs to another sign-in. Try again.', { code: 'foreign' }],
    ['access_denied | User cancelled', { error: 'access_denied', error_description: 'User cancelled' }],
  ])('fails with "%s" and tells the server: %j', async (error, query) => {
    const { signIn, redirect, called } = setUp();
    const result = signIn();
    await redirect(query);
    expect(await result).toEqual({ success: false, error });
    expect(called('oauth:cancel')).toEqual([[{ flowId: 'f1', state: 's1', error }]]);
    expect(called('oauth:complete')).toEqual([]);
  });

  it('ends when its time is up, when a restart replaces it, or when it can’t begin', async () => {
    const { signIn, redirect, settle, called } = setUp({ 'oauth:start': { ...started, expiresInMs: 60_000 } });
    const first = signIn();
    await settle();
    // The restart ends the first sign-in, though the two requests differ, and the server hears of
    // one cancelled flow.
    const second = signIn({ sessionId: 'other', restart: true });
    expect(await first).toEqual({ success: false, error: 'A new sign-in replaced this one.' });
    expect(called('oauth:cancel')).toHaveLength(1);
    // The server's limit of 60,000 ms applies; with the default of 300,000 ms the sign-in would
    // still be waiting.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await second).toEqual({ success: false, error: 'The sign-in timed out. Try again.' });

    // Neither the replaced sign-in nor the expired one keeps a new one from running.
    const next = signIn();
    await redirect({ code: 'c', state: 's1' });
    expect(await next).toMatchObject({ success: true });

    const busy = setUp({ '__callback:listen': new Error('No available port found in range 6477-6576') });
    expect(await busy.signIn()).toEqual({ success: false, error: 'No available port found in range 6477-6576' });
    expect(busy.called('oauth:cancel')).toEqual([]);
  });

  it('waits for a sign-in that someone else has started', async () => {
    // The server answers that flow f0 is already under way. The test changes this object later,
    // and the next poll sees the new answer.
    const answers: Record<string, unknown> = {
      'oauth:start': { joined: true, flowId: 'f0', expiresInMs: 10_000 },
      'oauth:status': new Error('offline'),
    };
    const { signIn, settle, called } = setUp(answers);
    const result = signIn();
    await settle();
    // The listener is closed while the result is still open, since this sign-in no longer needs a
    // redirect.
    expect(called('__callback:close').length).toBeGreaterThan(0);
    // Three polls two seconds apart: the first fails, the second finds the flow live, the third
    // brings the outcome. A failed poll doesn't end the wait, and the 6,000 ms stay within the
    // limit of 10,000.
    await vi.advanceTimersByTimeAsync(2_000);
    answers['oauth:status'] = { live: true };
    await vi.advanceTimersByTimeAsync(2_000);
    answers['oauth:status'] = { live: false, outcome: { success: true, email: 'x@y.example' } };
    await vi.advanceTimersByTimeAsync(2_000);
    expect(await result).toEqual({ success: true, email: 'x@y.example' });
    expect(called('oauth:status')).toEqual([[{ flowId: 'f0' }], [{ flowId: 'f0' }], [{ flowId: 'f0' }]]);
    expect(called('__shell:openExternal')).toEqual([]);
  });
});

// Parts are trimmed, joined with ' | ' and not repeated: ' denied ' equals the error, and the
// trace ID 'abc' is left out when the description already has it. With no parts a fixed text is
// returned.
it.each<[RedirectQuery, string]>([
  [{ error: 'denied', error_description: ' denied ' }, 'denied'],
  [{ error: 'e', error_codes: '[50]', trace_id: 'abc' }, 'e | Error codes: [50] | Trace ID: abc'],
  [{ error: 'e', error_description: 'trace abc', trace_id: 'abc' }, 'e | trace abc'],
  [{}, 'OAuth authorization failed'],
])('says once what the provider says: %j', (query, text) => {
  expect(formatOAuthCallbackError(query)).toBe(text);
});

describe('signing in to an account', () => {
  it('takes the ChatGPT redirect on its one address', async () => {
    const { client, host, redirect, called } = setUp();
    const good = startChatGptOAuth(client, host, 'my-gpt');
    await redirect({ code: 'c', state: 's1' });
    expect(await good).toEqual({ success: true });
    expect(called('__callback:listen')).toEqual([[{ port: 1455, callbackPaths: ['/auth/callback'] }]]);

    const foreign = startChatGptOAuth(client, host, 'my-gpt');
    await redirect({ code: 'c', state: 'other' });
    expect(await foreign).toMatchObject({ success: false });
    const left = startChatGptOAuth(client, host, 'my-gpt');
    await vi.advanceTimersByTimeAsync(300_000);
    expect(await left).toEqual({ success: false, error: 'The sign-in timed out. Try again.' });
    // Two cancels, for the foreign and the expired sign-in; the good one sends none. The listener
    // is closed after all three.
    expect(called('chatgpt:cancelOAuth')).toEqual([[{ state: 's1' }], [{ state: 's1' }]]);
    expect(called('__callback:close')).toHaveLength(3);
  });

  it('opens the Claude page only when there is one', async () => {
    const refused = { success: false, error: 'no' };
    const { client, host, called } = setUp({ 'onboarding:startClaudeOAuth': refused });
    expect(await startClaudeOAuth(client, host)).toEqual(refused);
    // The refused start carries no address, so nothing is opened and the server's answer comes
    // back unchanged.
    expect(called('__shell:openExternal')).toEqual([]);
    const authUrl = 'https://claude.example/auth';
    const good = setUp({ 'onboarding:startClaudeOAuth': { success: true, authUrl } });
    expect(await startClaudeOAuth(good.client, good.host)).toEqual({ success: true, authUrl });
    expect(good.called('__shell:openExternal')).toEqual([[authUrl]]);
  });
});
