import { appSettings } from '@orvik/shared/config/app-settings';
import {
  type CustomEndpointApi,
  defaultMidStreamBehavior,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getQuenlowAnthropicCompatProfile,
  isLoopbackBaseUrl,
  type LlmAuthType,
  type LlmConnection,
  type LlmProviderType,
  modelIdOf,
} from '@orvik/shared/config/llm-connections';

const API_KEY_MASK = '••••••••';

interface ConnectionTemplate {
  name: string;
  providerType: LlmProviderType;
  authType: LlmAuthType;
  omniAuthProvider?: string;
  /** What differs for a custom endpoint. */
  custom?: { name: string; authType: LlmAuthType };
}

/** By slug; a further connection of the same kind has a number behind it ("claude-max-2"). */
const TEMPLATES: ReadonlyMap<string, ConnectionTemplate> = new Map([
  [
    'anthropic-api',
    {
      name: 'Anthropic (API Key)',
      providerType: 'anthropic',
      authType: 'api_key',
      custom: { name: 'Custom Anthropic-Compatible', authType: 'api_key_with_endpoint' },
    },
  ],
  ['claude-max', { name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' }],
  ['chatgpt-plus', { name: 'ChatGPT Plus', providerType: 'omni', authType: 'oauth', omniAuthProvider: 'openai-codex' }],
  [
    'github-copilot',
    { name: 'GitHub Copilot', providerType: 'omni', authType: 'oauth', omniAuthProvider: 'github-copilot' },
  ],
  ['omni-api-key', { name: 'Orvik Agents Backend (API Key)', providerType: 'omni', authType: 'api_key' }],
]);

const AUTH_PROVIDER_NAMES: ReadonlyMap<string, string> = new Map([
  ['anthropic', 'Anthropic'],
  ['openai', 'OpenAI'],
  ['openai-codex', 'OpenAI'],
  ['google', 'Google AI Studio'],
  ['openrouter', 'OpenRouter'],
  ['azure-openai-responses', 'Azure OpenAI'],
  ['cloudflare-ai-gateway', 'Cloudflare AI Gateway'],
  ['amazon-bedrock', 'Amazon Bedrock'],
  ['groq', 'Groq'],
  ['mistral', 'Mistral'],
  ['xai', 'xAI'],
  ['cerebras', 'Cerebras'],
  ['zai', appSettings.zaiBrandName],
  ['huggingface', 'Hugging Face'],
  ['minimax', 'Minimax'],
  ['minimax-cn', 'Minimax CN'],
  ['kimi-coding', 'Kimi (Coding)'],
  ['vercel-ai-gateway', 'Vercel AI Gateway'],
]);

/** The connection that a built-in slug stands for. The caller adds the base URL. */
export function createBuiltInConnection(slug: string, baseUrl?: string): LlmConnection {
  const [, baseSlug = slug, number] = /^(.*)-(\d+)$/.exec(slug) ?? [];
  const isNumbered = !TEMPLATES.has(slug);
  const template = TEMPLATES.get(slug) ?? TEMPLATES.get(baseSlug);
  if (!template) {
    throw new Error(
      `Unknown built-in connection slug: ${slug}. Custom connections should be created through settings.`,
    );
  }
  const { providerType, omniAuthProvider } = template;
  const { name, authType } = (baseUrl && template.custom) || template;
  const profile = getQuenlowAnthropicCompatProfile(baseUrl);
  return {
    slug,
    name: (profile?.name ?? name) + (isNumbered ? ` ${number}` : ''),
    providerType,
    authType: profile?.authMode === 'auth_token' ? 'bearer_token' : authType,
    models: profile ? [...profile.models] : getDefaultModelsForConnection(providerType, omniAuthProvider),
    defaultModel: profile?.defaultModel ?? getDefaultModelForConnection(providerType, omniAuthProvider),
    ...(providerType === 'omni' && { modelSelectionMode: 'automaticallySyncedFromProvider' }),
    ...(baseUrl && template.custom && { customEndpoint: { api: 'anthropic-messages' } }),
    ...(omniAuthProvider && { omniAuthProvider }),
    midStreamBehavior: defaultMidStreamBehavior(providerType),
    createdAt: Date.now(),
  };
}

/** How an endpoint that the user names authenticates. */
export function resolveCustomEndpointSetup(endpoint: {
  baseUrl?: string | undefined;
  credential?: string | undefined;
  customEndpointApi: CustomEndpointApi;
}): { authType: LlmAuthType; name?: string; omniAuthProvider?: string } {
  if (isLoopbackBaseUrl(endpoint.baseUrl) && !endpoint.credential) return { authType: 'none', name: 'Local Model' };
  return {
    authType: 'api_key_with_endpoint',
    omniAuthProvider: endpoint.customEndpointApi === 'anthropic-messages' ? 'anthropic' : 'openai',
  };
}

export function omniAuthProviderDisplayName(authProvider: string): string | null {
  return AUTH_PROVIDER_NAMES.get(authProvider) ?? null;
}

/** The error for the user, or nothing. */
export function validateSetupTestInput(input: {
  provider: string;
  baseUrl?: string | undefined;
  omniAuthProvider?: string | undefined;
}): string | undefined {
  if (input.provider !== 'omni' || !input.baseUrl?.trim() || input.omniAuthProvider) return undefined;
  return 'Custom endpoint in Orvik Agents Backend mode requires selecting a provider preset. For arbitrary Anthropic-compatible endpoints, use Anthropic API Key mode.';
}

/** What a window may show of a stored key. */
export function maskApiKey(key: string): string {
  return key.length > 15 ? key.slice(0, 7) + API_KEY_MASK + key.slice(-4) : API_KEY_MASK;
}

/** The form was sent back with the mask still in it. */
export function isMaskedApiKey(value: unknown): boolean {
  return typeof value === 'string' && value.includes('••');
}

export type ResolvedTestKey = { ok: true; apiKey: string; source: 'stored' | 'input' } | { ok: false; error: string };

/** The key that a set-up test uses: the typed one, or the stored one where the form shows its mask. */
export async function resolveSetupTestApiKey(
  form: { apiKey?: string | undefined; connectionSlug?: string | undefined; allowEmptyApiKey: boolean },
  getStoredKey: (connectionSlug: string) => Promise<string | undefined>,
): Promise<ResolvedTestKey> {
  const typed = form.apiKey?.trim() ?? '';
  if (isMaskedApiKey(typed)) {
    if (!form.connectionSlug) return { ok: false, error: 'Re-enter the API key to test this connection.' };
    const stored = await getStoredKey(form.connectionSlug);
    if (stored) return { ok: true, apiKey: stored, source: 'stored' };
    return { ok: false, error: 'No API key is stored for this connection. Re-enter the key to test it.' };
  }
  if (!typed && !form.allowEmptyApiKey) return { ok: false, error: 'API key is required' };
  return { ok: true, apiKey: typed, source: 'input' };
}

export type ModelListCheck = { valid: true; resolvedDefaultModel?: string } | { valid: false; error: string };

export function validateModelList(models: LlmConnection['models'], defaultModel?: string): ModelListCheck {
  const [first, ...others] = (models ?? []).map(modelIdOf);
  if (!first) return { valid: true };
  if (!defaultModel) return { valid: true, resolvedDefaultModel: first };
  if ([first, ...others].includes(defaultModel)) return { valid: true };
  return { valid: false, error: `Default model "${defaultModel}" is not in the provided model list.` };
}
