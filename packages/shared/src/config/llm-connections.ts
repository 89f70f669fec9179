import { appSettings } from './app-settings.ts';
import {
  ANTHROPIC_MODELS,
  fromBedrockNativeId,
  type ModelDefinition,
  normalizeDeprecatedModelId,
  stripOmniPrefix,
} from './models.ts';

/**
 * Which backend serves a connection. "anthropic" is the Claude backend, also for compatible endpoints;
 * "omni" one of the multi-provider client's providers; "omni_compat" an endpoint that the user names.
 */
export type LlmProviderType = 'anthropic' | 'omni' | 'omni_compat';

export type LlmAuthType =
  | 'api_key'
  | 'api_key_with_endpoint'
  /** A key that the endpoint expects as a bearer token. */
  | 'bearer_token'
  | 'oauth'
  | 'iam_credentials'
  | 'service_account_file'
  /** Credentials that the provider's client finds in the process environment. */
  | 'environment'
  | 'none';

export type ModelSelectionMode = 'automaticallySyncedFromProvider' | 'userDefined3Tier';

export type CustomEndpointApi = 'openai-completions' | 'anthropic-messages';

export interface CustomEndpoint {
  api: CustomEndpointApi;
  /** Whether the endpoint's models accept images unless a model says otherwise. */
  supportsImages?: boolean;
}

/** What a message sent during a running turn does: steer that turn, or wait for the next. */
export type MidStreamBehavior = 'steer' | 'queue';

/** One configured way of reaching a model provider. Its secrets lie in the credential store under the slug. */
export interface LlmConnection {
  /** Never changes after creation: credentials and session headers refer to it. */
  slug: string;
  name: string;
  providerType: LlmProviderType;
  /** Connection type of the oldest form ("anthropic", "openai", "openai-compat"). */
  type?: string;
  authType: LlmAuthType;
  /** Milliseconds since the epoch, like the other times here. */
  createdAt: number;
  baseUrl?: string;
  models?: (string | ModelDefinition)[];
  /** Model of new sessions. */
  defaultModel?: string;
  /** Whether a refresh replaces `models`, or the user's own choice stays. */
  modelSelectionMode?: ModelSelectionMode;
  /** The multi-provider client's provider id; on "omni_compat" connections the endpoint's protocol family. */
  omniAuthProvider?: string;
  customEndpoint?: CustomEndpoint;
  /** Absent: the provider type's default. */
  midStreamBehavior?: MidStreamBehavior;
  oauthAccountUuid?: string;
  oauthAccountEmail?: string;
  oauthOrganizationUuid?: string;
  oauthOrganizationName?: string;
  oauthProfileVerifiedAt?: number;
  lastUsedAt?: number;
}

/** A connection as windows receive it; the added fields are never stored. */
export interface LlmConnectionWithStatus extends LlmConnection {
  isDefault: boolean;
  isAuthenticated: boolean;
}

const ALLOWED_AUTH_TYPES: Readonly<Record<LlmProviderType, readonly LlmAuthType[]>> = {
  anthropic: ['api_key', 'api_key_with_endpoint', 'bearer_token', 'oauth', 'none'],
  omni: ['api_key', 'oauth', 'iam_credentials', 'environment', 'none'],
  omni_compat: ['api_key_with_endpoint', 'none'],
};

/** A provider with an Anthropic-compatible endpoint that connections to that endpoint take their rules from. */
export interface AnthropicCompatProfile {
  id: keyof typeof appSettings.compatibleEndpoints;
  name: string;
  baseUrl: string;
  defaultModel: string;
  /** Also the Haiku-tier and subagent model of the Claude backend. */
  miniModel: string;
  models: readonly string[];
  /** How the key is sent: as an API key or as a bearer token. */
  authMode: 'api_key' | 'auth_token';
  /** Name of the credential that the user must enter. */
  credentialHint: string;
  disableClaudeCodeNonessentialTraffic?: boolean;
}

const endpoints = appSettings.compatibleEndpoints;

export const QUENLOW_ANTHROPIC_COMPAT_PROFILES: readonly AnthropicCompatProfile[] = [
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: endpoints.deepseek,
    defaultModel: 'deepseek-flash',
    miniModel: 'deepseek-flash',
    models: ['deepseek-flash', 'deepseek-v4-pro'],
    authMode: 'api_key',
    credentialHint: 'DeepSeek API Key',
    disableClaudeCodeNonessentialTraffic: true,
  },
  {
    id: 'kimi-coding',
    name: 'Kimi Code',
    baseUrl: endpoints['kimi-coding'],
    defaultModel: 'kimi-for-coding',
    miniModel: 'kimi-for-coding',
    models: ['kimi-for-coding', 'k3-256k', 'k3', 'kimi-for-coding-highspeed'],
    authMode: 'api_key',
    credentialHint: 'Kimi Code member API Key',
  },
  {
    id: 'mimo',
    name: 'Xiaomi MiMo',
    baseUrl: endpoints.mimo,
    defaultModel: 'mimo-v2.6-pro',
    miniModel: 'mimo-v2.6-flash',
    models: ['mimo-v2.6-pro', 'mimo-v2.6-flash'],
    authMode: 'auth_token',
    credentialHint: 'MiMo pay-as-you-go API Key',
  },
  {
    id: 'zai',
    name: 'Z.AI Coding Plan',
    baseUrl: endpoints.zai,
    defaultModel: 'glm-5.3',
    miniModel: 'glm-5.3-flash',
    models: ['glm-5.3', 'glm-5.3-flash'],
    authMode: 'auth_token',
    credentialHint: 'Z.AI Coding Plan API Key',
  },
  {
    id: 'siliconflow-cn',
    name: 'SiliconFlow',
    baseUrl: endpoints['siliconflow-cn'],
    defaultModel: 'deepseek-ai/DeepSeek-V4-Flash',
    miniModel: 'deepseek-ai/DeepSeek-V4-Flash',
    models: ['deepseek-ai/DeepSeek-V4-Flash', 'deepseek-ai/DeepSeek-V4-Pro'],
    authMode: 'api_key',
    credentialHint: 'SiliconFlow API Key',
  },
];

const OPENAI_PREFERRED = [
  'gpt-6-astra',
  'gpt-6.1-sol',
  'gpt-5.6-sol',
  'gpt-5.6-terra',
  'gpt-5.6-luna',
  'gpt-5.5',
  'gpt-5.2',
  'gpt-5.1',
  'gpt-5',
  'o4-mini',
  'o3',
  'gpt-4o',
];

/** Per auth provider, which catalogue model a new connection starts with. Entries match by prefix. */
export const OMNI_PREFERRED_DEFAULTS: Readonly<Record<string, readonly string[]>> = {
  anthropic: [
    'claude-opus-5-5',
    'claude-opus-5',
    'claude-opus-4-8',
    'claude-opus-4-7',
    'claude-opus-4-6',
    'claude-fable-5-1',
    'claude-fable-5',
    'claude-sonnet-5-5',
    'claude-sonnet-5',
    'claude-sonnet-4-6',
    'claude-haiku-5-5',
    'claude-haiku-4-5',
  ],
  openai: OPENAI_PREFERRED,
  'openai-codex': OPENAI_PREFERRED,
  google: ['gemini-2.5-flash', 'gemini-2.5-pro', 'gemini-3-flash-preview', 'gemini-3.1-flash-lite-preview'],
  deepseek: ['deepseek-v4-pro', 'deepseek-flash'],
  moonshotai: ['kimi-k3', 'kimi-k2.6'],
  'moonshotai-cn': ['kimi-k3', 'kimi-k2.6'],
  'github-copilot': ['claude-sonnet-4-6', 'gpt-5', 'o4-mini', 'claude-haiku-4-5'],
  'amazon-bedrock': [
    'claude-opus-5-5',
    'claude-opus-5',
    'claude-opus-4-8',
    'claude-opus-4-7',
    'claude-opus-4-6',
    'claude-sonnet-5-5',
    'claude-sonnet-5',
    'claude-sonnet-4-6',
    'claude-haiku-5-5',
    'claude-haiku-4-5',
  ],
  'cloudflare-ai-gateway': [
    'claude-opus-5-5',
    'claude-sonnet-5-5',
    'claude-fable-5-1',
    'gpt-6-astra',
    'gpt-6.1-sol',
    'claude-haiku-4-5',
  ],
};

/** Per auth provider, the cheap models for titles and summaries. Others are found by keyword. @contract */
export const OMNI_PREFERRED_MINI_MODELS: Readonly<Record<string, readonly string[]>> = {
  openai: ['gpt-6-luna', 'gpt-5.6-luna', 'gpt-5.4-nano', 'gpt-5.4-mini'],
  'openai-codex': ['gpt-6-luna', 'gpt-5.6-luna'],
  anthropic: ['claude-haiku-5-5', 'claude-haiku-4-5'],
  'amazon-bedrock': ['claude-haiku-5-5', 'claude-haiku-4-5'],
  moonshotai: ['kimi-k2.6'],
  'moonshotai-cn': ['kimi-k2.6'],
  'cloudflare-ai-gateway': ['claude-haiku-4-5', 'gpt-6-luna', 'gpt-5.6-luna'],
};

/** Models of an auth provider, or of all; a fresh list at every call. */
export type OmniModelResolver = (authProvider?: string) => ModelDefinition[];

let omniModelResolver: OmniModelResolver = () => [];

/** The host installs the multi-provider catalogue here; until then "omni" connections have no default models. */
export function registerOmniModelResolver(resolver: OmniModelResolver): void {
  omniModelResolver = resolver;
}

export function isOmniProvider(providerType: LlmProviderType): boolean {
  return providerType === 'omni' || providerType === 'omni_compat';
}

/** The arguments come from a file that may hold older values. */
export function isValidProviderAuthCombination(providerType: string | undefined, authType: string): boolean {
  const allowed = Object.entries(ALLOWED_AUTH_TYPES).find(([type]) => type === providerType)?.[1];
  return allowed?.some((type) => type === authType) ?? false;
}

/** A Claude subscription that the user signed in to. */
export function isClaudeAccountConnection(connection: Pick<LlmConnection, 'providerType' | 'authType'>): boolean {
  return connection.providerType === 'anthropic' && connection.authType === 'oauth';
}

/** @contract */
export function findClaudeArtifactConnection(
  connections: readonly LlmConnection[],
  defaultSlug?: string,
): LlmConnection | undefined {
  const accounts = connections.filter(isClaudeAccountConnection);
  return accounts.find((connection) => connection.slug === defaultSlug) ?? accounts[0];
}

export function getQuenlowAnthropicCompatProfile(baseUrl?: string): AnthropicCompatProfile | undefined {
  const wanted = normalizeAnthropicCompatBaseUrl(baseUrl ?? '');
  if (!wanted) return undefined;
  return QUENLOW_ANTHROPIC_COMPAT_PROFILES.find(
    (profile) => normalizeAnthropicCompatBaseUrl(profile.baseUrl) === wanted,
  );
}

/** The model for titles, summaries and other cheap work; the default model where there is no list to choose from. */
export function getMiniModel(connection: LlmConnection): string | undefined {
  const { baseUrl, providerType, omniAuthProvider, models = [] } = connection;
  const profile = getQuenlowAnthropicCompatProfile(baseUrl);
  if (profile) return profile.miniModel;

  const allowed = models.filter((model) => !isDeniedMiniModelId(modelIdOf(model), omniAuthProvider));
  const preferred = isOmniProvider(providerType) && OMNI_PREFERRED_MINI_MODELS[omniAuthProvider ?? ''];
  if (preferred) {
    const [best] = allowed
      .map((model) => ({ id: modelIdOf(model), rank: preferredModelRank(modelIdOf(model), preferred) }))
      .filter(({ rank }) => rank >= 0)
      .sort((a, b) => a.rank - b.rank);
    if (best) return best.id;
  }

  const keyword = miniModelKeyword(providerType);
  const small = allowed.find((model) => keyword.test(searchTextOf(model))) ?? allowed.at(-1) ?? models.at(-1);
  return small ? modelIdOf(small) : connection.defaultModel;
}

/** Position in a preferred list, whose entries match by prefix; -1 for a model that isn't in it or is retired. */
export function preferredModelRank(modelId: string, preferred: readonly string[]): number {
  const id = stripOmniPrefix(modelId);
  if (normalizeDeprecatedModelId(id) !== id) return -1;
  const rankOf = (candidate: string) =>
    preferred.findIndex((entry) => candidate === entry || candidate.startsWith(`${entry}-`));
  const rank = rankOf(id);
  return rank >= 0 ? rank : rankOf(fromBedrockNativeId(id));
}

/** Every model that a provider is known to offer, in catalogue order. */
export function getModelsForProviderType(providerType: LlmProviderType, authProvider?: string): ModelDefinition[] {
  if (providerType === 'omni_compat') return [];
  return providerType === 'omni' ? omniModelResolver(authProvider) : [...ANTHROPIC_MODELS];
}

/** The same with the preferred models in front: the first is the default model of a new connection. */
export function getDefaultModelsForConnection(providerType: LlmProviderType, authProvider?: string): ModelDefinition[] {
  const models = getModelsForProviderType(providerType, authProvider);
  const preferred = providerType === 'omni' && OMNI_PREFERRED_DEFAULTS[authProvider ?? ''];
  if (!preferred) return models;
  const rankOf = (model: ModelDefinition) => {
    const rank = preferredModelRank(model.id, preferred);
    return rank < 0 ? preferred.length : rank;
  };
  return models.sort((a, b) => rankOf(a) - rankOf(b));
}

/** Empty where the user names the models. */
export function getDefaultModelForConnection(providerType: LlmProviderType, authProvider?: string): string {
  return getDefaultModelsForConnection(providerType, authProvider)[0]?.id ?? '';
}

export function modelSupportsImages(connection: LlmConnection, modelId: string): boolean {
  if (connection.providerType !== 'omni_compat') return true;
  const model = connection.models?.find((entry) => modelIdOf(entry) === modelId);
  const own = typeof model === 'object' ? model.supportsImages : undefined;
  return own ?? connection.customEndpoint?.supportsImages ?? false;
}

/** A changed copy; the connection itself when it doesn't list the model. */
export function setModelSupportsImages(
  connection: LlmConnection,
  modelId: string,
  supportsImages: boolean,
): LlmConnection {
  if (!connection.models?.some((entry) => modelIdOf(entry) === modelId)) return connection;
  return {
    ...connection,
    models: connection.models.map((entry) => {
      if (modelIdOf(entry) !== modelId) return entry;
      return { ...(typeof entry === 'string' ? namedById(entry) : entry), supportsImages };
    }),
  };
}

/** Only the usual loopback names count; text that is no URL doesn't. */
export function isLoopbackBaseUrl(baseUrl?: string): boolean {
  const url = URL.parse(baseUrl?.trim() ?? '');
  return url !== null && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
}

export function defaultMidStreamBehavior(providerType: LlmProviderType): MidStreamBehavior {
  return providerType === 'anthropic' ? 'queue' : 'steer';
}

export function resolveMidStreamBehavior(connection: LlmConnection): MidStreamBehavior {
  const { midStreamBehavior: stored, providerType } = connection;
  return stored === 'steer' || stored === 'queue' ? stored : defaultMidStreamBehavior(providerType);
}

/** Which connection a session uses, for windows; slugs that are set are taken without a check. */
export function resolveEffectiveConnectionSlug(
  sessionSlug: string | undefined,
  workspaceDefaultSlug: string | undefined,
  connections: readonly LlmConnectionWithStatus[],
): string | undefined {
  const fallback = connections.find((connection) => connection.isDefault) ?? connections[0];
  return sessionSlug ?? workspaceDefaultSlug ?? fallback?.slug;
}

/** The session is bound to a connection that was deleted. */
export function isSessionConnectionUnavailable(
  sessionSlug: string | undefined,
  connections: readonly Pick<LlmConnection, 'slug'>[],
): boolean {
  return Boolean(sessionSlug) && !connections.some((connection) => connection.slug === sessionSlug);
}

export function modelIdOf(model: string | ModelDefinition): string {
  return typeof model === 'string' ? model : model.id;
}

function normalizeAnthropicCompatBaseUrl(baseUrl: string): string {
  return baseUrl.trim().replace(/\/+$/, '').toLowerCase();
}

/** Coding models that are offered but can't do small text work. @contract */
export function isDeniedMiniModelId(modelId: string, authProvider?: string): boolean {
  return (
    stripOmniPrefix(modelId) === 'codex-mini-latest' ||
    (authProvider === 'openai-codex' && modelId.includes('codex-mini'))
  );
}

/** As a word of its own: "gemini" holds no "mini". */
function miniModelKeyword(providerType: LlmProviderType): RegExp {
  return providerType === 'anthropic' ? /(?<![a-z])haiku(?![a-z])/ : /(?<![a-z])(?:mini|flash)(?![a-z])/;
}

function searchTextOf(model: string | ModelDefinition): string {
  const text = typeof model === 'string' ? model : [model.id, model.name, model.shortName].join(' ');
  return text.toLowerCase();
}

function namedById(id: string): ModelDefinition {
  return { id, name: id, shortName: id, description: '', provider: 'omni', contextWindow: 0 };
}
