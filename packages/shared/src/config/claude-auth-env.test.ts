/*
 * Runs `resolveAuthEnvVars` over a table of connections and compares the whole result, then checks
 * that `claudeAuthEnv` refuses secrets that cannot be sent. Each table row gives the connection
 * fields that differ from a plain API-key connection, the stored secret and the expected outcome.
 */
import { expect, test } from 'vitest';
import { claudeAuthEnv, resolveAuthEnvVars } from './claude-auth-env.ts';
import type { LlmConnection } from './llm-connections.ts';

const baseUrl = 'https://llm.example';

test.each<[string, Partial<LlmConnection>, string | undefined, object]>([
  ['a key', { authType: 'api_key' }, 'k', { success: true, envVars: { ANTHROPIC_API_KEY: 'k' } }],
  ['a line', { authType: 'api_key' }, 'k\n', { success: true, envVars: { ANTHROPIC_API_KEY: 'k' } }],
  ['no key', { authType: 'api_key' }, undefined, { success: false, envVars: {}, warning: 'No API key found for: c' }],
  [
    'an endpoint that needs no key',
    { authType: 'api_key_with_endpoint', baseUrl },
    undefined,
    { success: true, envVars: { ANTHROPIC_BASE_URL: baseUrl, ANTHROPIC_API_KEY: 'not-needed' } },
  ],
  [
    'a local endpoint',
    { authType: 'none', baseUrl },
    undefined,
    { success: true, envVars: { ANTHROPIC_BASE_URL: baseUrl, ANTHROPIC_API_KEY: 'not-needed' } },
  ],
  [
    'a bearer token',
    { authType: 'bearer_token', baseUrl },
    'k',
    { success: true, envVars: { ANTHROPIC_BASE_URL: baseUrl, ANTHROPIC_AUTH_TOKEN: 'k' } },
  ],
  [
    'a missing bearer token',
    { authType: 'bearer_token', baseUrl },
    undefined,
    { success: false, envVars: { ANTHROPIC_BASE_URL: baseUrl }, warning: 'No API key found for: c' },
  ],
  ['an account', { authType: 'oauth' }, 't', { success: true, envVars: { CLAUDE_CODE_OAUTH_TOKEN: 't' } }],
  [
    'an account that is signed out',
    { authType: 'oauth' },
    undefined,
    { success: false, envVars: {}, warning: 'Failed to get OAuth token for: c' },
  ],
  ['another backend', { providerType: 'omni_compat', baseUrl }, 'k', { success: true, envVars: {} }],
])('environment of %s', async (_name, fields, secret, expected) => {
  // The row's fields are spread last, so they replace the defaults above them. The slug `c` is
  // what the expected warnings end with.
  const connection: LlmConnection = {
    slug: 'c',
    name: 'C',
    providerType: 'anthropic',
    authType: 'api_key',
    createdAt: 1,
    ...fields,
  };
  // The same secret comes back from the key store and from the token getter below, so only the
  // connection decides which variable receives it.
  const credentials = { getLlmApiKey: async () => secret };
  expect(await resolveAuthEnvVars(connection, credentials, async () => ({ accessToken: secret }))).toEqual(expected);
});

test('a secret that no request can carry is refused before anything repeats it', () => {
  // Trimming leaves all three intact: the line break is inside, NUL is not whitespace, and the
  // last holds characters beyond ASCII.
  for (const secret of ['sk-1\n2', 'sk-1\0', 'sk-密钥']) {
    // Each secret contains `1` or `密`, so the pattern also proves that the message quotes none of
    // them.
    expect(() => claudeAuthEnv({ authType: 'api_key' }, secret)).toThrow(/^The key holds a line break[^1密]*$/);
  }
});
