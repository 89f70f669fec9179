/*
 * Checks two independent helpers through their public functions alone. The table runs
 * getContextUsage on variants of one base usage and compares just visibility, percent and warning,
 * so a row shows which input turns the warning off. The second test compares logo lookups with
 * each other rather than with fixed addresses.
 */
import type { TokenUsage } from '@orvik/shared/protocol/messages';
import { expect, test } from 'vitest';
import { getContextUsage } from './context-usage.ts';
import { getProviderLogoUrl } from './provider-logo.ts';

/**
 * With 160,000 input tokens and a limit of 200,000 the result is exactly 80 percent, the lowest
 * value that warns.
 */
const USAGE: TokenUsage = { inputTokens: 160_000, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 };
/**
 * Gives the same 80 percent by way of a contextUsage record, which brings its own limit.
 */
const RECORD = { usedTokens: 160_000, limitTokens: 200_000, limitKind: 'context', isEstimate: true } as const;

test.each([
  ['a full context', { ...USAGE, contextWindow: 200_000 }, false, [true, 80, true]],
  ['one that is being compacted', { ...USAGE, contextWindow: 200_000 }, true, [true, 80, false]],
  [
    'an old figure',
    { ...USAGE, contextUsage: { ...RECORD, isStale: true, canCompact: true } },
    false,
    [true, 80, false],
  ],
  [
    'a record without a figure',
    {
      ...USAGE,
      inputTokens: Number.NaN,
      contextUsage: { ...RECORD, usedTokens: null, isStale: false, canCompact: true },
    },
    false,
    [true, null, false],
  ],
  ['nothing yet', undefined, false, [false, null, false]],
])('%s', (_name, tokenUsage, isCompacting, expected) => {
  // No model is named, so the limit can come only from the usage or its record.
  const { visible, percent, showWarning } = getContextUsage(tokenUsage, { model: undefined, isCompacting });
  expect([visible, percent, showWarning]).toEqual(expected);
});

test('a logo is found by the address of an endpoint, then by the provider', () => {
  const logo = (name: string) => getProviderLogoUrl('omni', undefined, name);
  // The searched text is "%3csvg", the start of the tag with its bracket percent-encoded.
  expect(logo('openrouter')).toContain('<svg'.replace('<', '%3c'));
  expect(getProviderLogoUrl('openai_compat', 'https://OpenRouter.ai/api/v1')).toBe(logo('openrouter'));
  // The host decides here, although the path names another provider.
  expect(getProviderLogoUrl('omni_compat', 'https://x.vercel.app/bedrock')).toBe(logo('vercel-ai-gateway'));
  // An unknown host falls through to the third argument, whose regional name shares the logo of
  // the plain one.
  expect(getProviderLogoUrl('omni_compat', 'https://llm.example', 'minimax-cn')).toBe(logo('minimax'));
  expect(getProviderLogoUrl('omni', undefined, 'groq')).toMatch(/groq\.com$/);
  expect([getProviderLogoUrl('omni'), getProviderLogoUrl('other', 'https://llm.example')]).toEqual([
    undefined,
    undefined,
  ]);
});
