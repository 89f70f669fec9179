/*
 * Pins how model ids are resolved: through the retired ids, the Bedrock forms and the table, down
 * to names derived from the id itself. The expected values depend on the contents and order of the
 * table in models.ts, so a new model generation means changing them too.
 */
import { expect, test } from 'vitest';
import {
  findModelIdByShortName,
  fromBedrockNativeId,
  getModelById,
  getModelDisplayName,
  getModelIdByShortName,
  getModelShortName,
  isAdaptiveThinkingAlwaysOnModel,
  normalizeDeprecatedModelId,
  toBedrockNativeId,
} from './models.ts';

// The first id is retired and resolves to its successor, hence 4.8. The last finds nothing because
// the look-up does not strip "omni/".
test.each([
  ['claude-opus-4-5-20251101', 'Opus 4.8'],
  ['us.anthropic.claude-sonnet-4-6', 'Sonnet 4.6'],
  ['eu.anthropic.claude-opus-4-7-v1', 'Opus 4.7'],
  ['omni/claude-opus-4-7', undefined],
])('finds %s as %s', (id, name) => {
  expect(getModelById(id)?.name).toBe(name);
});

test('a family name stands for its newest model', () => {
  expect(['Opus', 'Sonnet', 'Fable'].map(findModelIdByShortName)).toEqual([
    'claude-opus-5-5',
    'claude-sonnet-5-5',
    'claude-fable-5-1',
  ]);
  expect(() => getModelIdByShortName('Nimbus')).toThrow('Model not found: Nimbus');
});

test('names models that the table does not hold', () => {
  expect(getModelDisplayName('claude-sonnet-4-5-20250929')).toBe('Sonnet 4.5');
  // Splitting at the hyphens leaves an empty family, so the id itself is returned.
  expect(getModelDisplayName('-odd')).toBe('-odd');
  expect(getModelShortName('omni/gpt-5.1')).toBe('gpt-5.1');
});

test('retired ids keep their prefix', () => {
  expect(normalizeDeprecatedModelId('omni/deepseek-v4-flash')).toBe('omni/deepseek-flash');
  expect(normalizeDeprecatedModelId('omni/gpt-5')).toBe('omni/gpt-5');
});

// The first two ids get a region, "us" where none is given. The last two are not keys of the
// Bedrock map and come back unchanged.
test.each([
  ['claude-opus-4-6', 'eu', 'eu.anthropic.claude-opus-4-6-v1'],
  ['claude-haiku-4-5-20251001', undefined, 'us.anthropic.claude-haiku-4-5-20251001-v1:0'],
  ['us.anthropic.claude-opus-4-7', 'eu', 'us.anthropic.claude-opus-4-7'],
  ['amazon.nova-pro', 'eu', 'amazon.nova-pro'],
])('Bedrock id of %s in region %s', (id, region, native) => {
  expect(toBedrockNativeId(id, region)).toBe(native);
});

test('bare ids of Bedrock profiles', () => {
  expect(fromBedrockNativeId('global.anthropic.claude-opus-4-7-v1')).toBe('claude-opus-4-7');
  const withoutGlobalProfile = 'global.anthropic.claude-sonnet-4-5-20250929-v1:0';
  expect(fromBedrockNativeId(withoutGlobalProfile)).toBe(withoutGlobalProfile);
});

// Three sources answer here: the flag in the table, the suffix match for the "apac." prefix, and
// the pattern for claude-mythos-1, which has no entry.
test.each([
  ['claude-opus-5-5', true],
  ['omni/claude-sonnet-5-5', true],
  ['eu.anthropic.claude-haiku-5-5', true],
  ['apac.anthropic.claude-opus-5-5', true],
  ['claude-mythos-1', true],
  ['claude-opus-5', false],
  ['claude-sonnet-4-6', false],
])('thinking of %s is always on: %s', (id, expected) => {
  expect(isAdaptiveThinkingAlwaysOnModel(id)).toBe(expected);
});
