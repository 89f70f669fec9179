/*
 * Checks the catalogue functions against a small made-up catalogue that is installed before each
 * test. Installing it also registers the resolver through which llm-connections finds a default
 * model, so that path is covered as well. The provider list is not in the order of the form, which
 * lets the sorting show.
 */
import { beforeEach, expect, test } from 'vitest';
import { appSettings } from './app-settings.ts';
import { getDefaultModelForConnection } from './llm-connections.ts';
import {
  getOmniApiKeyProviders,
  getOmniModels,
  getOmniProviderBaseUrl,
  getProviderMetadata,
  installModelCatalogue,
  parseCloudflareGatewayUrl,
} from './omni-catalogue.ts';

const MODELS: Record<string, string[]> = {
  mistral: [],
  azure: ['gpt-5', 'gpt-4o-mini'],
  'github-copilot': ['gpt-5'],
  openai: ['gpt-4.1', 'gpt-5', 'gpt-5.6-luna'],
  'new-provider': ['x'],
  'amazon-bedrock': ['anthropic.claude-opus-4-7', 'us.anthropic.claude-opus-4-7'],
  anthropic: ['claude-opus-5'],
};

beforeEach(() => {
  installModelCatalogue({
    getProviders: () => Object.keys(MODELS),
    getModels: (provider) => {
      const ids = MODELS[provider];
      // Unknown providers throw, as the catalogue's interface says; the functions under test turn
      // that into an empty list.
      if (!ids) throw new Error(`Unknown provider ${provider}`);
      return ids.map((id) => ({
        id,
        name: id === 'gpt-5.6-luna' ? 'The quick GPT 5.6 Luna' : id,
        provider,
        contextWindow: 1000,
        reasoning: true,
        baseUrl: `https://${provider}.example`,
        api: 'openai-responses',
        cost: { input: 1, output: 2 },
      }));
    },
  });
});

test('lists the models that users may choose', () => {
  const idsOf = (provider?: string) => getOmniModels(provider).map((model) => model.id);
  // The application's id is translated to the client's "azure", and gpt-4o-mini falls to the
  // excluded prefix "gpt-4".
  expect(idsOf('azure-openai-responses')).toEqual(['omni/gpt-5']);
  expect(idsOf('amazon-bedrock')).toEqual(['omni/us.anthropic.claude-opus-4-7']);
  // Only a request for Bedrock itself drops Claude ids without a region; the list of all providers
  // keeps them.
  expect(idsOf()).toContain('omni/anthropic.claude-opus-4-7');
  expect(idsOf('unknown')).toEqual([]);
  // The name has 22 characters, over the limit of 20, so only its last word becomes the short
  // name.
  expect(getOmniModels('openai')[1]).toMatchObject({ name: 'The quick GPT 5.6 Luna', shortName: 'Luna' });
  expect(getDefaultModelForConnection('omni', 'openai')).toBe('omni/gpt-5.6-luna');
});

test('offers API-key providers in the order of the form', () => {
  // The first two have a fixed rank, the rest sort by label. github-copilot is absent because it
  // takes no key, and new-provider gets a label made from its id.
  expect(getOmniApiKeyProviders().map(({ key, label }) => [key, label])).toEqual([
    ['anthropic', 'Anthropic'],
    ['openai', 'OpenAI'],
    ['amazon-bedrock', 'Amazon Bedrock'],
    ['azure-openai-responses', 'Azure OpenAI'],
    ['mistral', 'Mistral'],
    ['new-provider', 'New Provider'],
  ]);
  expect(getOmniProviderBaseUrl('azure-openai-responses')).toBe('https://azure.example');
  expect(getOmniProviderBaseUrl('unknown')).toBeUndefined();
});

test('knows whom an error is about', () => {
  expect(getProviderMetadata('anthropic', 'groq')?.name).toBe('Anthropic');
  expect(getProviderMetadata('omni', 'groq')).toEqual({
    name: 'Groq',
    statusPageUrl: expect.any(String),
    dashboardUrl: expect.any(String),
  });
  expect(getProviderMetadata('omni')).toBeUndefined();
  // Every object inherits toString, so this fails if the look-up goes beyond the record's own
  // keys.
  expect(getProviderMetadata('omni', 'toString')).toBeUndefined();
});

// The template's angle brackets are recognised after decoding, and "%E0" is an incomplete sequence
// that makes decoding throw; both give null.
test.each([
  ['/v1/account/gateway/openai', { accountId: 'account', gatewayId: 'gateway' }],
  ['/v1/<account>/<gateway>', null],
  ['/v2/account/gateway', null],
  ['/v1/account', null],
  ['/v1/%E0/gateway', null],
])('gateway address %s', (path, expected) => {
  expect(parseCloudflareGatewayUrl(` https://${appSettings.cloudflareGatewayHost}${path}`)).toEqual(expected);
  expect(parseCloudflareGatewayUrl(`https://other.example${path}`)).toBeNull();
});
