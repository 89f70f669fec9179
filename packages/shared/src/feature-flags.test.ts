/*
 * Checks how environment variables set the feature flags, including defaults, unknown words and a
 * flag that needs a second variable.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FEATURE_FLAGS } from './feature-flags.ts';

afterEach(() => vi.unstubAllEnvs());

test.each<[Record<string, string>, Partial<typeof FEATURE_FLAGS>]>([
  [{}, { developerFeedback: false, orvikAgentsCli: false, quenlowOmniDev: false, pagesSharing: true }],
  [{ ORVIK_FEATURE_PAGES_SHARING: ' OFF ' }, { pagesSharing: false }],
  [{ ORVIK_FEATURE_PAGES_SHARING: 'maybe' }, { pagesSharing: true }],
  [{ NODE_ENV: 'Development' }, { developerFeedback: true, quenlowOmniDev: false }],
  [{ ORVIK_DEBUG: '1', ORVIK_FEATURE_DEVELOPER_FEEDBACK: '0' }, { developerFeedback: false }],
  [{ QUENLOW_ENABLE_OMNI_DEV: '1' }, { quenlowOmniDev: false }],
  [{ QUENLOW_ENABLE_OMNI_DEV: '1', ORVIK_DEBUG: '1' }, { quenlowOmniDev: true }],
])('%j sets %j', (environment, expected) => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  // `FEATURE_FLAGS` is imported before the variables are set, so these cases pass only if a flag
  // is worked out when it is read.
  expect(FEATURE_FLAGS).toMatchObject(expected);
});
