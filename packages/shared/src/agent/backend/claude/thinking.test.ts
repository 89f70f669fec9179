import { expect, test } from 'vitest';
import { claudeThinkingKey, resolveClaudeThinkingOptions } from './thinking.ts';

test.each([
  ['gpt-4o', 'high', false, {}],
  ['claude-opus-4-8', 'high', false, { thinking: { type: 'adaptive' }, effort: 'high' }],
  ['claude-opus-4-8', 'off', false, { thinking: { type: 'disabled' } }],
  ['claude-opus-4-8', 'high', true, { thinking: { type: 'disabled' } }],
  ['claude-haiku-4-5', 'high', false, { maxThinkingTokens: 6000 }],
  ['claude-haiku-4-5', 'off', false, { maxThinkingTokens: 0 }],
  ['claude-opus-5-5', 'off', false, { thinking: { type: 'adaptive' }, effort: 'low' }],
] as const)('%s at level %s, minimized: %s', (model, level, minimize, options) => {
  expect(resolveClaudeThinkingOptions({ model, level, minimize })).toEqual(options);
});

test('the key tells what a running process has to be told', () => {
  const medium = { thinking: { type: 'adaptive' }, effort: 'medium' } as const;
  expect(claudeThinkingKey(medium)).toBe(claudeThinkingKey({ effort: 'medium' }));
  expect(claudeThinkingKey(medium)).not.toBe(claudeThinkingKey({ ...medium, maxThinkingTokens: 1 }));
});
