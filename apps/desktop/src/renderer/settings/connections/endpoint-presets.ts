import { appSettings } from '@orvik/shared/config/app-settings';
import {
  type AnthropicCompatProfile,
  type CustomEndpointApi,
  getDefaultModelsForConnection,
  OMNI_PREFERRED_DEFAULTS,
  QUENLOW_ANTHROPIC_COMPAT_PROFILES,
} from '@orvik/shared/config/llm-connections';

/** The user gives address and models. */
export const CUSTOM = 'custom';
export const BEDROCK = 'amazon-bedrock';
export const CLOUDFLARE = 'cloudflare-ai-gateway';

export const CLOUDFLARE_TEMPLATE = `https://${appSettings.cloudflareGatewayHost}/v1/<account_id>/<gateway_id>`;

/** An entry of the list from which an endpoint is chosen. */
export interface EndpointPreset {
  key: string;
  /** Absent for the custom one, whose name is translated. */
  label?: string | undefined;
  /** Empty where the provider's own address is used, or the user gives one. */
  url: string;
  /** Whose endpoint and models are fixed. */
  profile?: AnthropicCompatProfile | undefined;
  /** What the empty key field shows. */
  keyHint?: string | undefined;
  /** The provider of the multi-provider backend that it stands for. */
  authProvider?: string | undefined;
  /** Models that it begins with; null: those that are usual for the protocol. */
  models?: string | null | undefined;
  /** The user may give an address, though the preset brings none. */
  takesUrl?: boolean | undefined;
  /** Works without named models. */
  hasOwnModels?: boolean | undefined;
  /** Under an own name, but any endpoint with the OpenAI protocol to the backend. */
  isOpenAiCompatible?: boolean | undefined;
}

const { presetEndpoints, keyHints } = appSettings;
const MINIMAX_MODELS = 'MiniMax-M2.5, MiniMax-M2.5-highspeed';

const OLLAMA: EndpointPreset = { key: 'ollama', label: 'Ollama', url: presetEndpoints.ollama, models: 'qwen3-coder' };
const CUSTOM_PRESET: EndpointPreset = { key: CUSTOM, url: '', models: null };

/** Endpoints that speak the Anthropic protocol. */
export const ANTHROPIC_PRESETS: readonly EndpointPreset[] = [
  { key: 'anthropic', label: 'Anthropic', url: '', keyHint: keyHints.anthropic, hasOwnModels: true },
  ...QUENLOW_ANTHROPIC_COMPAT_PROFILES.map((profile) => ({
    key: profile.id,
    label: profile.name,
    url: profile.baseUrl,
    keyHint: profile.credentialHint,
    profile,
  })),
  {
    key: 'openrouter',
    label: 'OpenRouter',
    url: presetEndpoints.openrouter.anthropic,
    keyHint: keyHints.openrouter,
    models: null,
  },
  {
    key: 'vercel-ai-gateway',
    label: 'Vercel AI Gateway',
    url: presetEndpoints['vercel-ai-gateway'].anthropic,
    models: null,
  },
  { key: 'minimax-global', label: 'MiniMax', url: presetEndpoints['minimax-global'], models: MINIMAX_MODELS },
  { key: 'minimax-cn', label: 'MiniMax CN', url: presetEndpoints['minimax-cn'], models: MINIMAX_MODELS },
  OLLAMA,
  CUSTOM_PRESET,
];

const OMNI_ENDPOINTS: readonly EndpointPreset[] = [
  { key: 'qwen', label: 'Qwen', url: presetEndpoints.qwen, models: null, isOpenAiCompatible: true },
  { key: 'doubao', label: 'Doubao', url: presetEndpoints.doubao, models: null, isOpenAiCompatible: true },
  { key: 'manifest', label: 'Manifest', url: presetEndpoints.manifest, models: 'auto', isOpenAiCompatible: true },
  { ...OLLAMA, url: `${OLLAMA.url}/v1`, isOpenAiCompatible: true },
  CUSTOM_PRESET,
];

/** Providers that the multi-provider backend knows, then endpoints that it reaches by their address. */
export function getOmniPresets(
  providers: readonly { key: string; label: string; placeholder: string }[],
): readonly EndpointPreset[] {
  const known = providers.map(({ key, label, placeholder }) => ({
    key,
    label,
    url: key === CLOUDFLARE ? CLOUDFLARE_TEMPLATE : '',
    keyHint: placeholder,
    authProvider: key,
    // Each customer has an address of its own.
    takesUrl: key === 'azure-openai-responses',
    hasOwnModels: true,
  }));
  return [...known, ...OMNI_ENDPOINTS];
}

export function findPresetByUrl(presets: readonly EndpointPreset[], text: string): EndpointPreset {
  const normalize = (url: string) => url.trim().replace(/\/+$/, '').toLowerCase();
  const wanted = normalize(text);
  return presets.find(({ url }) => url && normalize(url) === wanted) ?? CUSTOM_PRESET;
}

/** The usual models of a protocol, the most capable first. */
export function getDefaultModelsText(api: CustomEndpointApi): string {
  if (api === 'openai-completions') return (OMNI_PREFERRED_DEFAULTS.openai ?? []).slice(0, 3).join(', ');
  const newest = new Map<string, string>();
  for (const { shortName, id } of getDefaultModelsForConnection('anthropic')) {
    if (!newest.has(shortName)) newest.set(shortName, id);
  }
  return ['Opus', 'Sonnet', 'Haiku'].flatMap((family) => newest.get(family) ?? []).join(', ');
}
