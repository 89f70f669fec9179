/*
 * Checks the endpoint form as a chain of states: a form is created, a preset, address or protocol
 * changes it, and reading turns it into values or an error. Most states come from `choose`, so
 * they pass through the real transitions before a test overrides single fields. The table of
 * readings covers the branches of `readEndpointForm`, including its error texts. Matching is
 * mostly partial, so a field that an expectation leaves out is not checked.
 */
import { expect, test } from 'vitest';
import {
  chooseApi,
  choosePreset,
  createEndpointForm,
  type EndpointForm,
  readEndpointForm,
  typeBaseUrl,
} from './endpoint-form.ts';
import { ANTHROPIC_PRESETS, getDefaultModelsText, getOmniPresets } from './endpoint-presets.ts';

/**
 * Only the key steers `getOmniPresets`, which derives address and `authProvider` from it; label
 * and placeholder are just carried along.
 */
const provider = (key: string) => ({ key, label: key, placeholder: '' });
const anthropic = { presets: ANTHROPIC_PRESETS, isOmni: false };
const omni = {
  presets: getOmniPresets(['openai', 'amazon-bedrock', 'cloudflare-ai-gateway'].map(provider)),
  isOmni: true,
};
const LOCAL = 'http://localhost:11434';

/**
 * Starts from the first preset of the list, since no connection is being edited, and then switches
 * to the wanted one.
 */
const choose = (key: string, context = anthropic) => choosePreset(createEndpointForm(context), context, key);

test('a preset fills address and models in', () => {
  expect(choose('ollama')).toMatchObject({ baseUrl: LOCAL, modelsText: 'qwen3-coder' });
  expect(choose('manifest', omni)).toMatchObject({ modelsText: 'auto' });
  expect(choose('deepseek').modelsText).toBe('deepseek-flash, deepseek-v4-pro');
  // Switching to custom empties the address but remembers ollama in `lastPresetKey`; the models
  // become the defaults of the protocol.
  const custom = choosePreset(choose('ollama'), anthropic, 'custom');
  expect(custom).toMatchObject({ baseUrl: '', lastPresetKey: 'ollama' });
  expect(custom.modelsText).toMatch(/^claude-opus.*, claude-sonnet.*, claude-haiku/);
  // The models still equal the defaults of the old protocol, so they follow the new one.
  expect(chooseApi(custom, 'openai-completions').modelsText).toBe(getDefaultModelsText('openai-completions'));
});

test('a typed address finds its preset and keeps typed models', () => {
  const custom = choose('custom');
  // The trailing slash is dropped before comparing, and the default models count as untouched, so
  // ollama's own replace them.
  expect(typeBaseUrl(custom, anthropic, `${LOCAL}/`)).toMatchObject({ presetKey: 'ollama', modelsText: 'qwen3-coder' });
  // 'mine' differs from what the preset had filled in, so it survives a match with a preset that
  // has no profile.
  const typed = { ...custom, modelsText: 'mine' };
  expect(typeBaseUrl(typed, anthropic, LOCAL)).toMatchObject({ presetKey: 'ollama', modelsText: 'mine' });
  // A fixed endpoint has fixed models.
  expect(typeBaseUrl(typed, anthropic, 'https://api.deepseek.com/anthropic').modelsText).toContain('deepseek');
  // The address matches no preset, but openai has none of its own and therefore stays chosen
  // instead of giving way to custom.
  expect(typeBaseUrl(choose('openai', omni), omni, 'https://eu.example.com')).toMatchObject({ presetKey: 'openai' });
});

/**
 * `tiers` stands for `hasTierPickers`; without it the models are read from the text or the
 * preset's profile, and `form.tiers` is ignored.
 */
const readings: { what: string; form: EndpointForm; context?: typeof anthropic; tiers?: boolean; result: object }[] = [
  {
    what: "the provider's own address is not sent",
    form: { ...createEndpointForm(anthropic), apiKey: ' sk-1 ' },
    result: { values: { apiKey: 'sk-1', baseUrl: undefined, models: undefined, customEndpoint: undefined } },
  },
  {
    what: 'an endpoint for Claude',
    form: { ...choose('custom'), baseUrl: 'https://x.example', modelsText: ' a, ,b ' },
    result: {
      values: { models: ['a', 'b'], connectionDefaultModel: 'a', customEndpoint: { api: 'anthropic-messages' } },
    },
  },
  {
    what: 'a key without an address goes nowhere',
    form: { ...choose('custom'), apiKey: 'sk-1' },
    result: { error: 'Please enter an endpoint URL' },
  },
  {
    what: 'an endpoint needs a model',
    form: { ...choose('custom'), baseUrl: 'https://x.example', modelsText: ' , ' },
    result: { error: 'Default model is required for custom endpoints.' },
  },
  {
    what: 'an endpoint with the OpenAI protocol',
    form: { ...choose('custom', omni), baseUrl: 'https://x.example', modelsText: 'a' },
    context: omni,
    result: {
      values: {
        omniAuthProvider: 'openai',
        modelSelectionMode: 'userDefined3Tier',
        customEndpoint: { api: 'openai-completions' },
      },
    },
  },
  {
    what: 'an unfilled gateway address',
    form: choose('cloudflare-ai-gateway', omni),
    context: omni,
    result: { error: 'Enter your gateway URL: https://gateway.ai.cloudflare.com/v1/<account_id>/<gateway_id>' },
  },
  {
    what: 'a missing tier',
    form: { ...choose('openai', omni), tiers: { best: 'a', balanced: '', fast: 'c' } },
    context: omni,
    tiers: true,
    result: { error: 'Please select a model for each tier.' },
  },
  {
    what: 'all tiers, the best first',
    form: { ...choose('openai', omni), tiers: { fast: 'c', balanced: 'b', best: 'a' } },
    context: omni,
    tiers: true,
    result: { values: { models: ['a', 'b', 'c'], connectionDefaultModel: 'a', omniAuthProvider: 'openai' } },
  },
  {
    what: 'Bedrock without keys names the first',
    form: choose('amazon-bedrock', omni),
    context: omni,
    result: { error: 'Access Key ID is required for IAM authentication.' },
  },
  {
    what: 'Bedrock with keys has a region and no empty token',
    form: { ...choose('amazon-bedrock', omni), accessKeyId: 'id', secretAccessKey: 'secret', sessionToken: ' ' },
    context: omni,
    result: {
      values: { apiKey: '', awsRegion: 'us-east-1', iamCredentials: { accessKeyId: 'id', secretAccessKey: 'secret' } },
    },
  },
];

// A row that names no context is read with the Anthropic presets and without tier pickers.
test.each(readings)('read: $what', ({ form, context = anthropic, tiers = false, result }) => {
  expect(readEndpointForm(form, context, tiers)).toMatchObject(result);
});

test('an edited connection fills the form', () => {
  const edited = {
    baseUrl: 'https://x.example',
    models: ['a', 'b'],
    customEndpoint: { api: 'anthropic-messages' },
  } as const;
  expect(createEndpointForm(anthropic, { ...edited, models: [...edited.models] })).toMatchObject({
    presetKey: 'custom',
    baseUrl: 'https://x.example',
    modelsText: 'a, b',
  });
  // With neither address nor custom endpoint, the stored provider alone finds the preset.
  expect(createEndpointForm(omni, { omniAuthProvider: 'openai' })).toMatchObject({ presetKey: 'openai' });
});
