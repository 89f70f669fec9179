/*
 * Checks how stored thinking levels are read and turned into token budgets.
 */
import { expect, test } from 'vitest';
import { getThinkingTokens, normalizeThinkingLevel } from './thinking-levels.ts';

test('reads the old name and refuses anything unknown', () => {
  expect(['think', 'max', 'Medium', '', 3].map(normalizeThinkingLevel)).toEqual([
    'medium',
    'max',
    undefined,
    undefined,
    undefined,
  ]);
});

test('Haiku models get smaller budgets', () => {
  // The id is lowercased before the search, so "Haiku" inside a longer id still selects the
  // smaller table.
  expect(getThinkingTokens('xhigh', 'us.anthropic.claude-Haiku-4-5')).toBe(7_000);
  expect(getThinkingTokens('xhigh', 'claude-opus-4-7')).toBe(26_000);
  expect(getThinkingTokens('off', 'claude-opus-4-7')).toBe(0);
});
