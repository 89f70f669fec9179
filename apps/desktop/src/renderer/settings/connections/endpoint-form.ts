/*
 * Holds the state of the endpoint fields as a plain object and the functions that change it.
 * `createEndpointForm` makes the first state; `choosePreset`, `typeBaseUrl` and `chooseApi` each
 * return a new one and clear the error, never changing the form they get. `readEndpointForm`
 * finally checks a state and yields either the values for the setup or one error text. Preset key,
 * address and models depend on each other, so they should change through these functions rather
 * than singly.
 */
import type { CustomEndpointApi, LlmConnection } from '@orvik/shared/config/llm-connections';
import { modelIdOf } from '@orvik/shared/config/llm-connections';
import { parseCloudflareGatewayUrl } from '@orvik/shared/config/omni-catalogue';
import {
  BEDROCK,
  CLOUDFLARE,
  CLOUDFLARE_TEMPLATE,
  CUSTOM,
  type EndpointPreset,
  findPresetByUrl,
  getDefaultModelsText,
} from './endpoint-presets.ts';
import type { EndpointSetupValues } from './setup-payload.ts';

/**
 * The order counts: reading lists the models this way with the best first, and
 * `createEndpointForm` fills the tiers back by the same positions.
 */
export const MODEL_TIERS = ['best', 'balanced', 'fast'] as const;

export type ModelTier = (typeof MODEL_TIERS)[number];

/** What the fields about an endpoint hold. */
export interface EndpointForm {
  /**
   * Starts empty even for an edited connection, and is trimmed only on reading.
   */
  apiKey: string;
  presetKey: string;
  /** The last one besides "custom": who changes its address still means that provider. */
  lastPresetKey: string | undefined;
  baseUrl: string;
  /**
   * Decides the protocol only while the preset is custom; otherwise the preset does. It also picks
   * the default models of presets whose `models` is null.
   */
  api: CustomEndpointApi;
  /** Separated by commas, the default model first. */
  modelsText: string;
  /**
   * An empty string means not chosen yet, which reading refuses when tier pickers are shown.
   */
  tiers: Readonly<Record<ModelTier, string>>;
  bedrockAuthMethod: 'iam_credentials' | 'environment';
  accessKeyId: string;
  secretAccessKey: string;
  sessionToken: string;
  awsRegion: string;
  error: string | undefined;
}

export interface EndpointFormContext {
  presets: readonly EndpointPreset[];
  /** For the multi-provider backend. */
  isOmni: boolean;
}

export function createEndpointForm(
  { presets, isOmni }: EndpointFormContext,
  edited?: Pick<LlmConnection, 'baseUrl' | 'models' | 'customEndpoint' | 'omniAuthProvider'>,
): EndpointForm {
  const { baseUrl = '', models = [], customEndpoint, omniAuthProvider } = edited ?? {};
  // A custom endpoint is looked up by address only. Reading stores 'openai' as provider for any
  // endpoint with the OpenAI protocol, so matching by provider would reopen such a connection as
  // the OpenAI preset.
  const byProvider =
    !customEndpoint && presets.find(({ authProvider }) => authProvider && authProvider === omniAuthProvider);
  // With an address that no preset has, this ends at custom; with neither address nor known
  // provider, at the first of the list.
  const preset = baseUrl ? byProvider || findPresetByUrl(presets, baseUrl) : byProvider || presets[0];
  const presetKey = preset?.key ?? CUSTOM;
  const ids = models.map(modelIdOf);
  return {
    apiKey: '',
    presetKey,
    lastPresetKey: presetKey === CUSTOM ? undefined : presetKey,
    baseUrl: baseUrl || preset?.url || '',
    api: customEndpoint?.api ?? (isOmni ? 'openai-completions' : 'anthropic-messages'),
    modelsText: ids.join(', '),
    tiers: { best: ids[0] ?? '', balanced: ids[1] ?? '', fast: ids[2] ?? '' },
    bedrockAuthMethod: 'iam_credentials',
    accessKeyId: '',
    secretAccessKey: '',
    sessionToken: '',
    awsRegion: '',
    error: undefined,
  };
}

export function findPreset({ presets }: EndpointFormContext, key: string | undefined): EndpointPreset | undefined {
  return presets.find((preset) => preset.key === key);
}

/**
 * A deliberate choice overwrites address, models and tiers, even typed ones; keys and protocol
 * stay. A key that no preset has leaves address and models empty.
 */
export function choosePreset(form: EndpointForm, context: EndpointFormContext, presetKey: string): EndpointForm {
  const preset = findPreset(context, presetKey);
  return {
    ...form,
    presetKey,
    lastPresetKey: presetKey === CUSTOM ? form.lastPresetKey : presetKey,
    baseUrl: preset?.url ?? '',
    modelsText: preset ? getModelsText(preset, form.api) : '',
    tiers: { best: '', balanced: '', fast: '' },
    error: undefined,
  };
}

export function typeBaseUrl(form: EndpointForm, context: EndpointFormContext, baseUrl: string): EndpointForm {
  // Never undefined: an unknown address yields the custom preset.
  const matched = findPresetByUrl(context.presets, baseUrl);
  const active = findPreset(context, form.presetKey);
  // A provider without an address of its own keeps the one that is typed for it, as does one whose address is a form to fill in.
  const keepsActive =
    matched.key === CUSTOM && active && active.key !== CUSTOM && (!active.url || active.key === CLOUDFLARE);
  const preset = keepsActive ? active : matched;
  // What the form itself had filled in is no choice of the user's.
  const isUntouched = active && form.modelsText === getModelsText(active, form.api);
  // A profile has fixed models, so it replaces even typed ones.
  const replacesModels = preset.profile || isUntouched || !form.modelsText.trim();
  return {
    ...form,
    baseUrl,
    presetKey: preset.key,
    lastPresetKey: preset.key === CUSTOM ? form.lastPresetKey : preset.key,
    modelsText: replacesModels ? getModelsText(preset, form.api) : form.modelsText,
    error: undefined,
  };
}

export function chooseApi(form: EndpointForm, api: CustomEndpointApi): EndpointForm {
  // Compared with the defaults of the old protocol, before `api` changes; afterwards typed and
  // filled-in models could not be told apart.
  const isUntouched = form.modelsText === getDefaultModelsText(form.api);
  return { ...form, api, modelsText: isUntouched ? getDefaultModelsText(api) : form.modelsText, error: undefined };
}

/** What the form stands for, or what is wrong with it. */
export function readEndpointForm(
  form: EndpointForm,
  context: EndpointFormContext,
  hasTierPickers: boolean,
): { values: EndpointSetupValues } | { error: string } {
  const { apiKey, presetKey, tiers } = form;
  const preset = findPreset(context, presetKey);
  const omniAuthProvider = context.isOmni ? getAuthProvider(form, context) : undefined;
  const typedUrl = form.baseUrl.trim();
  // Comes before the tier branch, so both ways of choosing models need a filled-in gateway
  // address.
  if (presetKey === CLOUDFLARE && !parseCloudflareGatewayUrl(typedUrl)) {
    return { error: `Enter your gateway URL: ${CLOUDFLARE_TEMPLATE}` };
  }
  // Without an address the key would go to a provider that nobody has named.
  if (presetKey === CUSTOM && !typedUrl) return { error: 'Please enter an endpoint URL' };

  if (hasTierPickers) {
    // Mapped over `MODEL_TIERS`, not the object's own keys: { fast: 'c', balanced: 'b', best: 'a'
    // } gives ['a', 'b', 'c'].
    const models = MODEL_TIERS.map((tier) => tiers[tier]);
    if (models.includes('')) return { error: 'Please select a model for each tier.' };
    return {
      values: {
        apiKey: apiKey.trim(),
        baseUrl: typedUrl || undefined,
        connectionDefaultModel: tiers.best,
        models,
        omniAuthProvider,
        modelSelectionMode: 'userDefined3Tier',
      },
    };
  }

  const models = preset?.profile ? [...preset.profile.models] : parseModels(form.modelsText);
  const listed = { connectionDefaultModel: models[0], models: models.length > 0 ? models : undefined };
  // Bedrock leaves before the address checks; it is reached by region and credentials, and a typed
  // address is not passed on.
  if (presetKey === BEDROCK) return readBedrock(form, { ...listed, omniAuthProvider });

  const baseUrl = preset?.profile?.baseUrl ?? typedUrl;
  // A model is demanded only where an address is given and the preset cannot do without named
  // ones.
  if (baseUrl && models.length === 0 && !preset?.hasOwnModels) {
    return { error: 'Default model is required for custom endpoints.' };
  }
  const api = getEndpointApi(form, context);
  // A known provider with a typed address sends `baseUrl` but no `customEndpoint`, because
  // `getEndpointApi` gives undefined for it.
  const customEndpoint = baseUrl && api ? { api } : undefined;
  return {
    values: {
      apiKey: apiKey.trim(),
      baseUrl: baseUrl || undefined,
      ...listed,
      omniAuthProvider: customEndpoint?.api === 'openai-completions' ? 'openai' : omniAuthProvider,
      modelSelectionMode: context.isOmni
        ? models.length > 0
          ? 'userDefined3Tier'
          : 'automaticallySyncedFromProvider'
        : undefined,
      customEndpoint,
    },
  };
}

function readBedrock(form: EndpointForm, shared: Partial<EndpointSetupValues>): ReturnType<typeof readEndpointForm> {
  const { bedrockAuthMethod, accessKeyId, secretAccessKey, sessionToken, awsRegion } = form;
  const usesKeys = bedrockAuthMethod === 'iam_credentials';
  if (usesKeys && !accessKeyId.trim()) return { error: 'Access Key ID is required for IAM authentication.' };
  if (usesKeys && !secretAccessKey.trim()) return { error: 'Secret Access Key is required for IAM authentication.' };
  // A blank token spreads an empty string, which adds no property at all.
  const iamCredentials = {
    accessKeyId: accessKeyId.trim(),
    secretAccessKey: secretAccessKey.trim(),
    ...(sessionToken.trim() && { sessionToken: sessionToken.trim() }),
  };
  return {
    values: {
      ...shared,
      apiKey: '',
      bedrockAuthMethod,
      awsRegion: awsRegion.trim() || 'us-east-1',
      ...(usesKeys && { iamCredentials }),
    },
  };
}

/** The protocol of an endpoint that is reached by its address; undefined for a provider that the backend knows. */
function getEndpointApi(form: EndpointForm, context: EndpointFormContext): CustomEndpointApi | undefined {
  const preset = findPreset(context, form.presetKey);
  if (!preset || preset.key === CUSTOM) return form.api;
  if (preset.isOpenAiCompatible) return 'openai-completions';
  return context.isOmni ? undefined : 'anthropic-messages';
}

/**
 * For custom, the provider chosen before it wins; if there was none, or it has no `authProvider`,
 * the protocol decides.
 */
function getAuthProvider({ presetKey, lastPresetKey, api }: EndpointForm, context: EndpointFormContext) {
  if (presetKey !== CUSTOM) return findPreset(context, presetKey)?.authProvider;
  return findPreset(context, lastPresetKey)?.authProvider ?? (api === 'anthropic-messages' ? 'anthropic' : 'openai');
}

/**
 * `typeBaseUrl` compares against this exact text to see whether the models are untouched, so the
 * separator matters.
 */
function getModelsText({ profile, models }: EndpointPreset, api: CustomEndpointApi): string {
  if (profile) return profile.models.join(', ');
  return models === null ? getDefaultModelsText(api) : (models ?? '');
}

/** The names in a text that separates them by commas. */
export function parseModels(text: string): string[] {
  // ' a, ,b ' gives ['a', 'b']; a text of commas and blanks gives an empty list.
  return text
    .split(',')
    .map((model) => model.trim())
    .filter(Boolean);
}
