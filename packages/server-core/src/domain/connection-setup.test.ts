import { appSettings } from '@orvik/shared/config/app-settings';
import { expect, test } from 'vitest';
import {
  createBuiltInConnection,
  isMaskedApiKey,
  maskApiKey,
  resolveCustomEndpointSetup,
  resolveSetupTestApiKey,
  validateModelList,
} from './connection-setup.ts';

test('creates the connection that a slug stands for', () => {
  expect(createBuiltInConnection('github-copilot-3')).toMatchObject({
    slug: 'github-copilot-3',
    name: 'GitHub Copilot 3',
    providerType: 'omni',
    authType: 'oauth',
    omniAuthProvider: 'github-copilot',
    modelSelectionMode: 'automaticallySyncedFromProvider',
    midStreamBehavior: 'steer',
  });
  const custom = createBuiltInConnection('anthropic-api', 'https://llm.example');
  expect(custom).toMatchObject({
    name: 'Custom Anthropic-Compatible',
    authType: 'api_key_with_endpoint',
    customEndpoint: { api: 'anthropic-messages' },
    defaultModel: 'claude-opus-5-5',
  });
  expect(custom).not.toHaveProperty('baseUrl');
  expect(createBuiltInConnection('anthropic-api-2', appSettings.compatibleEndpoints.zai)).toMatchObject({
    name: 'Z.AI Coding Plan 2',
    authType: 'bearer_token',
    models: ['glm-5.3', 'glm-5.3-flash'],
    defaultModel: 'glm-5.3',
  });
  expect(() => createBuiltInConnection('mine-2')).toThrow('Unknown built-in connection slug: mine-2.');
});

test('a key is shown by its ends only when enough stays hidden', () => {
  expect(maskApiKey('sk-ant-123456789')).toBe('sk-ant-••••••••6789');
  expect(maskApiKey('sk-ant-12345678')).toBe('••••••••');
  expect(isMaskedApiKey(maskApiKey('short'))).toBe(true);
  expect(isMaskedApiKey('sk•')).toBe(false);
});

test.each([
  [
    { apiKey: 'sk-a••••b', connectionSlug: 'a', allowEmptyApiKey: false },
    { apiKey: 'stored', source: 'stored' },
  ],
  [{ apiKey: '••••••••', allowEmptyApiKey: true }, { error: 'Re-enter the API key to test this connection.' }],
  [
    { apiKey: '••••••••', connectionSlug: 'b', allowEmptyApiKey: true },
    { error: expect.stringMatching(/^No API key/) },
  ],
  [{ apiKey: ' ', allowEmptyApiKey: false }, { error: 'API key is required' }],
  [
    { apiKey: ' key ', allowEmptyApiKey: false },
    { apiKey: 'key', source: 'input' },
  ],
  [{ allowEmptyApiKey: true }, { apiKey: '', source: 'input' }],
])('the key of a set-up test for %j', async (form, expected) => {
  const getStoredKey = async (slug: string) => (slug === 'a' ? 'stored' : undefined);
  expect(await resolveSetupTestApiKey(form, getStoredKey)).toMatchObject(expected);
});

test('only a local endpoint goes without a key', () => {
  const setup = (baseUrl: string, credential?: string) =>
    resolveCustomEndpointSetup({ baseUrl, credential, customEndpointApi: 'openai-completions' });
  expect(setup('http://localhost:11434')).toEqual({ authType: 'none', name: 'Local Model' });
  const withKey = { authType: 'api_key_with_endpoint', omniAuthProvider: 'openai' };
  expect(setup('http://localhost:11434', 'key')).toEqual(withKey);
  expect(setup('https://llm.example')).toEqual(withKey);
});

test('the default model must be on the list', () => {
  expect(validateModelList(['a', 'b'])).toEqual({ valid: true, resolvedDefaultModel: 'a' });
  expect(validateModelList(['a', 'b'], 'c')).toEqual({
    valid: false,
    error: 'Default model "c" is not in the provided model list.',
  });
  expect(validateModelList([], 'c')).toEqual({ valid: true });
});
