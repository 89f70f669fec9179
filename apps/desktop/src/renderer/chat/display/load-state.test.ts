/*
 * Checks two pure functions: one decides whether a transcript is ready, awaited or failed, the
 * other what a session cost. Each table row changes a few facts against a shared base, so a row
 * shows just what matters to its outcome.
 */
import type { TokenUsage } from '@orvik/shared/protocol/messages';
import { expect, it } from 'vitest';
import { getSessionLoadState, type SessionLoadFacts } from './load-state.ts';
import { computeSessionCost, type PriceList, type SessionCost } from './session-cost.ts';

const times = { createdAt: 1, lastUsedAt: 1, isProcessing: false, workspaceId: 'w', workspaceRootPath: '' };
const meta = (messageCount: number) => ({ id: 's', ...times, messageCount });
/**
 * The number of messages held and the number expected are set apart, so that a row can make them
 * disagree. Without the second, the expected count comes from the session's meta.
 */
const session = (count: number, messageCount?: number) => ({
  id: 's',
  ...times,
  messageCount,
  messages: Array.from({ length: count }, (_, index) => {
    return { id: `${index}`, role: 'user' as const, content: '', timestamp: 1 };
  }),
  workspaceName: '',
  sessionFolderPath: '',
  supportsBranching: true,
});

// The last column is 'ready', 'loading' or the error text itself. Messages in memory outweigh a
// load error, while a loaded flag alone does not count when messages are expected but absent.
it.each<[string, Partial<SessionLoadFacts>, 'ready' | 'loading' | string]>([
  ['a session that the window knows nothing of', {}, 'loading'],
  ['a new session', { session: session(0, 0) }, 'ready'],
  ['a listed session before its transcript comes', { session: session(0), sessionMeta: meta(4) }, 'loading'],
  ['a loaded session without the messages it should have', { session: session(0, 4), messagesLoaded: true }, 'loading'],
  ['the same after a failure', { session: session(0, 4), messagesLoaded: true, loadError: 'No' }, 'No'],
  ['a failure behind messages that are there', { session: session(1, 4), loadError: 'No' }, 'ready'],
  ['a session that is gone', { loadError: 'Gone' }, 'Gone'],
])('%s', (_name, facts, expected) => {
  const state = getSessionLoadState({
    session: null,
    sessionMeta: undefined,
    messagesLoaded: false,
    loadError: null,
    ...facts,
  });
  // An error is reported only while the messages are not ready, so it can be looked at first.
  expect(state.error ?? (state.messagesReady ? 'ready' : 'loading')).toBe(expected);
  expect(state.messagesLoading).toBe(expected === 'loading');
});

/**
 * With the prices below, a million input tokens cost 3 and 100,000 output tokens 1.5, hence the
 * estimate of 4.5. A cost of 0 counts as not reported.
 */
const usage: TokenUsage = {
  inputTokens: 0,
  outputTokens: 100_000,
  totalTokens: 0,
  contextTokens: 0,
  costUsd: 0,
  cumulativeInputTokens: 1_000_000,
};
const prices: PriceList = {
  inputUsdPerMillionTokens: 3,
  outputUsdPerMillionTokens: 15,
  currency: 'USD',
  source: 'list',
  version: '1',
};
const estimate = { available: true, kind: 'estimated', currency: 'USD', source: 'list', version: '1' } as const;
/**
 * With 400,000 tokens read from the cache, 600,000 stay at full price: 1.8 + 0.4 + 1.5 = 3.7. With
 * 2,000,000 the uncached part stops at 0: 2 + 1.5 = 3.5.
 */
const cached = { ...prices, cacheReadUsdPerMillionTokens: 1 };

it.each<[string, TokenUsage | undefined, PriceList | undefined, SessionCost]>([
  [
    'as reported',
    { ...usage, costUsd: 0.2 },
    prices,
    { available: true, kind: 'reported', amount: 0.2, currency: 'USD' },
  ],
  ['estimated', usage, prices, { ...estimate, amount: 4.5 }],
  ['with cached tokens', { ...usage, cumulativeCacheReadTokens: 400_000 }, cached, { ...estimate, amount: 3.7 }],
  ['never below nothing', { ...usage, cumulativeCacheReadTokens: 2_000_000 }, cached, { ...estimate, amount: 3.5 }],
  [
    'unknown without a price for cached tokens',
    { ...usage, cumulativeCacheReadTokens: 1 },
    prices,
    { available: false },
  ],
  ['unknown without prices', usage, undefined, { available: false }],
  ['unknown without usage', undefined, prices, { available: false }],
])('a session costs %s', (_name, tokenUsage, priceList, expected) => {
  expect(computeSessionCost(tokenUsage, priceList)).toEqual(expected);
});
