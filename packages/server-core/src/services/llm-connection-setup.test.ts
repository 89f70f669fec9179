/*
 * Checks what planConnectionSetup makes of a request when no connection is stored yet. A table
 * pairs requests with the fields expected in the resulting connection, and a separate test covers
 * a request that has to fail. The model catalogue is filled beforehand with one provider and one
 * model, so the expected default doesn't depend on a real catalogue.
 */
import { installModelCatalogue } from '@orvik/shared/config/omni-catalogue';
import type { LlmConnectionSetup } from '@orvik/shared/protocol/areas/connections';
import { beforeAll, expect, test, vi } from 'vitest';
import { planConnectionSetup } from './llm-connection-setup.ts';

// Has to run before the cases: the one for groq takes its default from this catalogue, where the
// id 'fast' is expected back as 'omni/fast'.
beforeAll(() => {
  vi.stubEnv('ORVIK_DEBUG', '1');
  vi.stubEnv('QUENLOW_ENABLE_OMNI_DEV', '1');
  const model = { name: 'M', contextWindow: 1, reasoning: false, api: 'x', cost: { input: 1, output: 1 } };
  installModelCatalogue({
    getProviders: () => ['groq'],
    getModels: (provider) => [{ ...model, id: 'fast', provider }],
  });
});

test.each<[string, LlmConnectionSetup, object]>([
  [
    'a local endpoint without a key',
    {
      slug: 'omni-api-key',
      baseUrl: 'http://localhost:1/v1',
      customEndpoint: { api: 'openai-completions' },
      defaultModel: 'm',
    },
    { providerType: 'omni_compat', authType: 'none', name: 'Local Model' },
  ],
  [
    'an endpoint that needs a key',
    {
      slug: 'omni-api-key-2',
      baseUrl: 'https://app.manifest.build/v1',
      customEndpoint: { api: 'openai-completions' },
      credential: 'k',
      models: ['m', 'n'],
    },
    { providerType: 'omni_compat', authType: 'api_key_with_endpoint', name: 'Manifest', defaultModel: 'm' },
  ],
  [
    'a provider whose endpoint is known',
    { slug: 'anthropic-api', baseUrl: 'https://api.deepseek.com/anthropic/', credential: 'k' },
    { providerType: 'anthropic', name: 'DeepSeek', defaultModel: 'deepseek-flash', authType: 'api_key_with_endpoint' },
  ],
  [
    'a provider of the catalogue',
    { slug: 'omni-api-key', omniAuthProvider: 'groq', credential: 'k' },
    {
      providerType: 'omni',
      name: 'Orvik Agents Backend (Groq)',
      defaultModel: 'omni/fast',
      modelSelectionMode: 'automaticallySyncedFromProvider',
    },
  ],
  [
    'Bedrock in Europe',
    {
      slug: 'omni-api-key',
      omniAuthProvider: 'amazon-bedrock',
      bedrockAuthMethod: 'iam_credentials',
      awsRegion: 'eu-west-1',
      models: ['claude-opus-4-8'],
    },
    {
      authType: 'iam_credentials',
      models: [expect.stringMatching(/^omni\/eu\.anthropic\.claude-opus-4-8/)],
      modelSelectionMode: 'userDefined3Tier',
    },
  ],
  [
    'a Claude account',
    { slug: 'claude-max-2', oauthIdentity: { account: { uuid: 'u', emailAddress: 'a@b' } } },
    { name: 'Claude Max 2', authType: 'oauth', oauthAccountEmail: 'a@b', oauthProfileVerifiedAt: expect.any(Number) },
  ],
])('%s', (_case, setup, expected) => {
  // Null means that nothing is stored, so the names and defaults of a new connection apply. Only
  // the listed fields are compared; a case says nothing about the others.
  expect(planConnectionSetup(setup, null).connection).toMatchObject(expected);
});

test('an endpoint without a model has nothing to offer', () => {
  // A default of null is an explicit answer, unlike a field left out: it replaces the template's
  // default, and without a list of models nothing fills the gap.
  const setup: LlmConnectionSetup = {
    slug: 'omni-api-key',
    baseUrl: 'https://models.example',
    customEndpoint: { api: 'openai-completions' },
    credential: 'k',
    defaultModel: null,
  };
  expect(() => planConnectionSetup(setup, null)).toThrow('Default model is required for compatible endpoints.');
});
