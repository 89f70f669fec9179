import { appSettings } from './app-settings.ts';
import { registerOmniModelResolver } from './llm-connections.ts';
import { type ModelDefinition, OMNI_PREFIX } from './models.ts';

/** A model as the multi-provider client's catalogue describes it. */
export interface CatalogueModel {
  id: string;
  name: string;
  provider: string;
  contextWindow: number;
  /** Whether the model supports thinking. */
  reasoning: boolean;
  /** The provider's endpoint. */
  baseUrl?: string;
  /** The endpoint's protocol. */
  api: string;
  cost: { input: number; output: number };
}

/** The models that ship with the multi-provider client; they change only with its version. */
export interface ModelCatalogue {
  getProviders(): string[];
  /** Throws for a provider that the client does not know. */
  getModels(provider: string): CatalogueModel[];
}

let catalogue: ModelCatalogue = { getProviders: () => [], getModels: () => [] };

/** The host calls this once at start; until then no model of the multi-provider backend is known. */
export function installModelCatalogue(installed: ModelCatalogue): void {
  catalogue = installed;
  registerOmniModelResolver(getOmniModels);
}

/** How the application calls the providers that the client knows under another id. */
const OWN_TO_CLIENT_ID: Readonly<Record<string, string>> = { 'azure-openai-responses': 'azure' };

const EXCLUDED_MODELS = new Set([
  'gemini-1.5-flash',
  'gemini-1.5-flash-8b',
  'gemini-1.5-pro',
  'gemini-2.0-flash',
  'gemini-2.0-flash-lite',
  'codex-mini-latest',
]);
const EXCLUDED_MODEL_PREFIX = 'gpt-4';

/** These sign in by other means than a key. */
const PROVIDERS_WITHOUT_KEY = new Set(['github-copilot', 'openai-codex', 'google-vertex']);

const FIRST_PROVIDERS = ['anthropic', 'google', 'openai'];

const CLOUDFLARE_AI_GATEWAY_PROVIDER = 'cloudflare-ai-gateway';

const PASTE_KEY = 'Paste your key here...';
const hints = appSettings.keyHints;

/** Label of an API-key provider and what its empty key field shows. */
const KEY_PROVIDERS: Readonly<Record<string, { label: string; placeholder: string }>> = {
  anthropic: { label: 'Anthropic', placeholder: hints.anthropic },
  google: { label: 'Google AI Studio', placeholder: hints.google },
  openai: { label: 'OpenAI', placeholder: hints.openai },
  openrouter: { label: 'OpenRouter', placeholder: hints.openrouter },
  groq: { label: 'Groq', placeholder: hints.groq },
  mistral: { label: 'Mistral', placeholder: PASTE_KEY },
  deepseek: { label: 'DeepSeek', placeholder: hints.deepseek },
  xai: { label: 'xAI (Grok)', placeholder: hints.xai },
  cerebras: { label: 'Cerebras', placeholder: hints.cerebras },
  'amazon-bedrock': { label: 'Amazon Bedrock', placeholder: hints['amazon-bedrock'] },
  'azure-openai-responses': { label: 'Azure OpenAI', placeholder: PASTE_KEY },
  'vercel-ai-gateway': { label: 'Vercel AI Gateway', placeholder: PASTE_KEY },
  [CLOUDFLARE_AI_GATEWAY_PROVIDER]: { label: 'Cloudflare AI Gateway', placeholder: 'Cloudflare API token' },
  huggingface: { label: 'Hugging Face', placeholder: hints.huggingface },
  minimax: { label: 'Minimax', placeholder: PASTE_KEY },
  'kimi-coding': { label: 'Kimi (Coding)', placeholder: hints['kimi-coding'] },
  moonshotai: { label: 'Moonshot AI', placeholder: hints.moonshotai },
  'moonshotai-cn': { label: 'Moonshot AI (CN)', placeholder: hints['moonshotai-cn'] },
  zai: { label: `${appSettings.zaiBrandName} (GLM)`, placeholder: PASTE_KEY },
};

export interface OmniApiKeyProvider {
  key: string;
  label: string;
  placeholder: string;
}

/** Name and links that an error about a provider carries. */
export interface ProviderMetadata {
  name: string;
  statusPageUrl?: string;
  dashboardUrl: string;
}

const PROVIDER_NAMES: Readonly<Record<keyof typeof appSettings.providerLinks, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google AI Studio',
  'amazon-bedrock': 'Amazon Bedrock',
  'google-vertex': 'Google Vertex AI',
  'github-copilot': 'GitHub Copilot',
  openrouter: 'OpenRouter',
  groq: 'Groq',
  mistral: 'Mistral',
  deepseek: 'DeepSeek',
  xai: 'xAI',
};

/** The models of an auth provider that users may choose, or of all providers. A fresh list at every call. */
export function getOmniModels(authProvider?: string): ModelDefinition[] {
  const models = authProvider
    ? getCatalogueModels(authProvider)
    : catalogue.getProviders().flatMap(modelsOf).filter(isOffered);
  return models.map(toDefinition);
}

/** Providers that a user can set up with a key, in the order of the form. */
export function getOmniApiKeyProviders(): OmniApiKeyProvider[] {
  const rankOf = (key: string) => (FIRST_PROVIDERS.includes(key) ? FIRST_PROVIDERS.indexOf(key) : Infinity);
  return catalogue
    .getProviders()
    .map(fromOmniProviderId)
    .filter((key) => !PROVIDERS_WITHOUT_KEY.has(key))
    .map((key) => ({ key, ...(KEY_PROVIDERS[key] ?? { label: titleOf(key), placeholder: hints.other }) }))
    .sort((a, b) => {
      const order = rankOf(a.key) - rankOf(b.key);
      return Number.isNaN(order) ? a.label.localeCompare(b.label) : order;
    });
}

export function getOmniProviderBaseUrl(provider: string): string | undefined {
  return modelsOf(toOmniProviderId(provider))[0]?.baseUrl || undefined;
}

/** What the catalogue says of the models that users may choose; nothing for a provider that it doesn't know. */
export function getCatalogueModels(authProvider: string): CatalogueModel[] {
  const models = modelsOf(toOmniProviderId(authProvider)).filter(isOffered);
  if (authProvider !== 'amazon-bedrock') return models;
  // Bedrock serves Claude models only through the inference profiles of a region.
  return models.filter(({ id }) => !id.startsWith('anthropic.claude-'));
}

export function getProviderMetadata(providerType: string, authProvider?: string): ProviderMetadata | undefined {
  const wanted = providerType === 'anthropic' ? 'anthropic' : authProvider;
  const id = objectKeys(PROVIDER_NAMES).find((key) => key === wanted);
  if (!id) return undefined;
  const links: { status?: string; console: string } = appSettings.providerLinks[id];
  return {
    name: PROVIDER_NAMES[id],
    ...(links.status && { statusPageUrl: links.status }),
    dashboardUrl: links.console,
  };
}

/** Account and gateway of a Cloudflare AI Gateway address; null for any other address or an unfilled template. */
export function parseCloudflareGatewayUrl(text: string): { accountId: string; gatewayId: string } | null {
  const url = URL.parse(text.trim());
  if (url?.protocol !== 'https:' || url.host !== appSettings.cloudflareGatewayHost) return null;
  let segments: string[];
  try {
    segments = url.pathname.split('/').filter(Boolean).map(decodeURIComponent);
  } catch {
    return null;
  }
  const [version, accountId, gatewayId] = segments;
  if (version !== 'v1' || !accountId || !gatewayId) return null;
  return accountId.startsWith('<') || gatewayId.startsWith('<') ? null : { accountId, gatewayId };
}

/** @contract */
export function toOmniProviderId(provider: string): string {
  return OWN_TO_CLIENT_ID[provider] ?? provider;
}

function fromOmniProviderId(provider: string): string {
  return Object.keys(OWN_TO_CLIENT_ID).find((own) => OWN_TO_CLIENT_ID[own] === provider) ?? provider;
}

function modelsOf(provider: string): CatalogueModel[] {
  try {
    return catalogue.getModels(provider);
  } catch {
    return [];
  }
}

function isOffered({ id }: CatalogueModel): boolean {
  return !EXCLUDED_MODELS.has(id) && !id.startsWith(EXCLUDED_MODEL_PREFIX);
}

function toDefinition(model: CatalogueModel): ModelDefinition {
  return {
    id: OMNI_PREFIX + model.id,
    name: model.name,
    shortName: model.name.length <= 20 ? model.name : model.name.replace(/.*[ -]/s, ''),
    description: `${model.provider} model via Orvik Agents Backend`,
    provider: 'omni',
    contextWindow: model.contextWindow,
    supportsThinking: model.reasoning,
  };
}

function titleOf(provider: string): string {
  return provider.replace(
    /(^|-)([^-]?)/g,
    (_match, dash: string, first: string) => (dash && ' ') + first.toUpperCase(),
  );
}

function objectKeys<K extends string>(record: Readonly<Record<K, unknown>>): K[] {
  return Object.keys(record).filter((key): key is K => key in record);
}
