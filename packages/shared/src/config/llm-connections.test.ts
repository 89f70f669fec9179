/*
 * Checks the rules that pick models for a connection and decide on its sign-in types, image
 * support and address. Most cases need no setup beyond a small connection object with a few fields
 * replaced. The one shared state is the registered catalogue resolver, which is set back to an
 * empty list after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { appSettings } from './app-settings.ts';
import {
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getMiniModel,
  getQuenlowAnthropicCompatProfile,
  isLoopbackBaseUrl,
  isValidProviderAuthCombination,
  type LlmConnection,
  modelSupportsImages,
  OMNI_PREFERRED_DEFAULTS,
  preferredModelRank,
  registerOmniModelResolver,
  setModelSupportsImages,
} from './llm-connections.ts';
import { ANTHROPIC_MODELS, type ModelDefinition } from './models.ts';

afterEach(() => registerOmniModelResolver(() => []));

/**
 * The base has no address and no models, so without overrides neither a profile nor a list can
 * decide.
 */
function connection(fields: Partial<LlmConnection>): LlmConnection {
  return { slug: 'c', name: 'C', providerType: 'anthropic', authType: 'api_key', createdAt: 1, ...fields };
}

function omniModel(id: string): ModelDefinition {
  const name = id.toUpperCase();
  return { id: `omni/${id}`, name, shortName: name, description: '', provider: 'omni', contextWindow: 1 };
}

// The cases follow the order of the decision: profile, preferred list, keyword, last model.
// "gpt-6-luna" has rank 0 and beats "gpt-5.4-mini" with rank 3, though that comes first in the
// list. Both coding models are denied, so the last of the unfiltered list remains. Google has no
// preferred small models; a plain search for "mini" would hit "gemini-2.5-pro", and the trailing
// "x" shows that the keyword decided, not the position.
test.each<[string, Partial<LlmConnection>, string | undefined]>([
  [
    'the profile of the endpoint decides',
    { baseUrl: ` ${appSettings.compatibleEndpoints.deepseek.toUpperCase()}/ `, models: [] },
    'deepseek-flash',
  ],
  ['no models', {}, undefined],
  ['first Haiku', { models: [...ANTHROPIC_MODELS] }, 'claude-haiku-5-5'],
  ['last model where none is a Haiku', { baseUrl: 'https://x.example', models: ['a', 'b'] }, 'b'],
  [
    'preferred before the order of the list',
    {
      providerType: 'omni',
      omniAuthProvider: 'openai',
      models: ['omni/gpt-5.4-mini', 'omni/gpt-6-luna', 'omni/gpt-5.6-luna'],
    },
    'omni/gpt-6-luna',
  ],
  [
    'coding models are no small models',
    { providerType: 'omni', omniAuthProvider: 'openai-codex', models: ['omni/codex-mini-1', 'omni/codex-mini-2'] },
    'omni/codex-mini-2',
  ],
  [
    'a keyword is a whole word',
    { providerType: 'omni', omniAuthProvider: 'google', models: ['omni/gemini-2.5-pro', 'omni/gemini-2.5-flash', 'x'] },
    'omni/gemini-2.5-flash',
  ],
])('small model: %s', (_name, fields, expected) => {
  expect(getMiniModel(connection(fields))).toBe(expected);
});

test('ranks Bedrock ids by their bare form and never a retired one', () => {
  const preferred = OMNI_PREFERRED_DEFAULTS['amazon-bedrock'] ?? [];
  // The full id matches no entry; its bare form is the fourth, at index 3.
  expect(preferredModelRank('omni/us.anthropic.claude-opus-4-7', preferred)).toBe(3);
  // The test for a retired id comes before any comparison with the entries.
  expect(preferredModelRank('omni/us.anthropic.claude-opus-4-7-v1', preferred)).toBe(-1);
  // An entry matches the same id or one that goes on with a hyphen, so "gpt-5" covers "gpt-5-mini"
  // but not "gpt-5.1".
  expect(preferredModelRank('gpt-5-mini', ['gpt-5'])).toBe(0);
  expect(preferredModelRank('gpt-5.1', ['gpt-5'])).toBe(-1);
});

test('preferred models lead the default list, the rest keeps its order', () => {
  // The list is sorted in place, so the resolver builds a new one at each call.
  registerOmniModelResolver(() => ['zeta', 'gemini-2.5-pro', 'alpha', 'gemini-2.5-flash'].map(omniModel));
  const idsOf = (provider: string) => getDefaultModelsForConnection('omni', provider).map((model) => model.id);
  // The two Gemini models have ranks 0 and 1. The others share rank 4, the length of the preferred
  // list, and the stable sort keeps "zeta" before "alpha".
  expect(idsOf('google')).toEqual(['omni/gemini-2.5-flash', 'omni/gemini-2.5-pro', 'omni/zeta', 'omni/alpha']);
  expect(idsOf('mistral')[0]).toBe('omni/zeta');
  expect(getDefaultModelForConnection('omni_compat')).toBe('');
  expect(getDefaultModelForConnection('anthropic')).toBe('claude-opus-5-5');
});

// An outdated or absent provider type answers false instead of throwing, since the values come
// from a stored file.
test.each([
  ['anthropic', 'none', true],
  ['omni_compat', 'api_key', false],
  ['omni', 'service_account_file', false],
  ['openai', 'api_key', false],
  [undefined, 'api_key', false],
])('%s with %s is allowed: %s', (providerType, authType, allowed) => {
  expect(isValidProviderAuthCombination(providerType, authType)).toBe(allowed);
});

test('images go to compatible endpoints only where a model or the endpoint takes them', () => {
  const compat = connection({
    providerType: 'omni_compat',
    models: ['a', 'b'],
    customEndpoint: { api: 'openai-completions', supportsImages: true },
  });
  // Model "a" turns from a string into an object with its own flag, which wins over the
  // endpoint's. "b" stays a string and takes the endpoint's true.
  const changed = setModelSupportsImages(compat, 'a', false);
  expect(modelSupportsImages(changed, 'a')).toBe(false);
  expect(modelSupportsImages(changed, 'b')).toBe(true);
  expect(compat.models).toEqual(['a', 'b']);
  // An unlisted model returns the very same object, so callers can tell by identity that nothing
  // changed.
  expect(setModelSupportsImages(compat, 'unknown', true)).toBe(compat);
  expect(modelSupportsImages(connection({ providerType: 'omni_compat' }), 'a')).toBe(false);
  expect(modelSupportsImages(connection({}), 'a')).toBe(true);
});

test.each([
  ['http://localhost:11434/v1', true],
  [' http://[::1]:8080 ', true],
  ['http://127.0.0.2', false],
  ['http://localhost.example.com', false],
  ['localhost', false],
  ['', false],
])('%s is this machine: %s', (url, expected) => {
  expect(isLoopbackBaseUrl(url)).toBe(expected);
});

test('a blank address belongs to no profile', () => {
  // Trimming and removing the slash leave nothing, and the lookup ends before any profile is
  // compared.
  expect(getQuenlowAnthropicCompatProfile(' / ')).toBeUndefined();
});
