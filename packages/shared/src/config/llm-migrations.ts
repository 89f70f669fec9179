/*
 * Rewrites settings stored in earlier forms, step by step, on a single configuration object. The
 * settings of a lone account become a connection, provider types are replaced, models are filled
 * in, renamed and matched with the catalogue, and last come the workspaces. Steps rely on the ones
 * before them, so the order is fixed. `migrationsApplied` tells the one-time steps whether they
 * have run. Orphaned defaults and secrets have passes of their own, which look connections up by
 * slug and so need the finished list.
 */
import { getCredentialManager } from '../credentials/manager.ts';
import { loadStoredConfig, saveConfig, updateStoredConfig } from './config-file.ts';
import {
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  type LlmAuthType,
  type LlmConnection,
  type ModelSelectionMode,
  modelIdOf,
} from './llm-connections.ts';
import {
  clearWorkspaceDefaultConnections,
  ensureDefaultLlmConnection,
  getLlmConnection,
  updateWorkspaceDefaults,
} from './llm-storage.ts';
import {
  fromBedrockNativeId,
  getModelById,
  getModelDisplayName,
  getModelProvider,
  type ModelDefinition,
  normalizeDeprecatedModelId,
  OMNI_PREFIX,
  stripOmniPrefix,
  toBedrockNativeId,
} from './models.ts';
import type { StoredConfig } from './stored-config.ts';

const OPUS_48 = 'claude-opus-4-8';
const OPUS_47 = 'claude-opus-4-7';
const OPUS_46 = 'claude-opus-4-6';
const SONNET_46 = 'claude-sonnet-4-6';
const SONNET_45 = 'claude-sonnet-4-5-20250929';

/** Entries of `migrationsApplied`: what a user undoes afterwards stays undone. */
const OPUS_46_RESTORED = 'opus-4-6-restored-2';
/**
 * Covers the defaults of connections and of workspaces alike, so it may only be recorded once both
 * have been handled.
 */
const OPUS_47_DEFAULT_RAISED = 'opus-4-7-default-raised';

type ModelEntry = string | ModelDefinition;

/** Settings from the time of a single account, and others that older versions wrote. */
type LegacyConfig = StoredConfig & {
  authType?: string;
  anthropicBaseUrl?: string;
  customModel?: string;
  model?: string;
  modelDefaults?: Record<string, string>;
  openaiVariant?: unknown;
};

/** Besides its present values `providerType` may hold retired ones, or be absent in the oldest form. */
type LegacyConnection = LlmConnection & { codexPath?: unknown };

/**
 * Brings the connections that older versions stored to their present form. Runs at every start, before sessions are
 * loaded, and changes nothing once the configuration is current.
 */
export function migrateLegacyLlmConnectionsConfig(): void {
  const config: LegacyConfig | null = loadStoredConfig();
  if (!config) return;
  const before = JSON.stringify(config);
  // The marks as they were before this run. New ones don't go in here, so the workspaces still see
  // a step as open after the connections have taken it.
  const applied = new Set(config.migrationsApplied);

  const legacy = takeLegacySettings(config);
  // Only a missing list is built from the old account. An empty one means that there are no
  // connections, and it stays empty.
  config.llmConnections ??= connectionFromLegacyAccount(config, legacy);
  // Comes before the steps that ask for `providerType`, since `isOfficialAnthropic` and
  // `syncWithCatalogue` compare it with present values only.
  config.llmConnections = config.llmConnections.map(toPresentProvider);
  applyLegacyDefaultModel(config, legacy.anthropicModel);
  // Filling comes first so that updating finds a list and a default to translate; matching comes
  // last because it compares the translated ids with the catalogue.
  config.llmConnections = config.llmConnections.map((connection) =>
    syncWithCatalogue(updateModels(fillModels(connection), applied)),
  );
  updateWorkspaceModels(config, applied);
  // Recorded whether or not a step found anything to do, so that a model chosen later isn't taken
  // for an old default.
  config.migrationsApplied = [...new Set([...applied, OPUS_46_RESTORED, OPUS_47_DEFAULT_RAISED])];

  if (JSON.stringify(config) !== before) saveConfig(config);
}

/** Default connections that are gone: the application takes the first one, a workspace none of its own. */
export function migrateOrphanedDefaultConnections(): void {
  updateStoredConfig((config) => {
    const before = config.defaultLlmConnection;
    ensureDefaultLlmConnection(config);
    return config.defaultLlmConnection !== before;
  });
  const { llmConnections: connections = [], workspaces = [] } = loadStoredConfig() ?? {};
  // With no connections at all every slug would count as gone, and the workspaces would lose their
  // setting.
  if (connections.length === 0) return;
  clearWorkspaceDefaultConnections(workspaces, (slug) => !connections.some((connection) => connection.slug === slug));
}

/** Gives the connections that once shared a global secret a copy of their own. */
export async function migrateLegacyCredentials(): Promise<void> {
  const credentials = getCredentialManager();

  // The global entry stays: signing in and refreshing go on using it.
  const account = await credentials.getClaudeOAuthCredentials();
  // A connection that already has tokens keeps them: they may be newer than the global ones, which
  // stay in place and would otherwise be copied over them on each run.
  if (account?.accessToken && getLlmConnection('claude-max') && !(await credentials.getLlmOAuth('claude-max'))) {
    const { source: _, ...tokens } = account;
    await credentials.setLlmOAuth('claude-max', tokens);
  }

  const key = await credentials.getApiKey();
  if (key && getLlmConnection('anthropic-api') && !(await credentials.getLlmApiKey('anthropic-api'))) {
    await credentials.setLlmApiKey('anthropic-api', key);
    // Unlike the sign-in, the key moves. The copy is written first, so a failure in between leaves
    // the key in both places rather than in none.
    await credentials.delete({ type: 'anthropic_api_key' });
  }
}

interface LegacySettings {
  authType: string | undefined;
  baseUrl: string | undefined;
  customModel: string | undefined;
  /** Default model from the time before each connection had its own. */
  anthropicModel: string | undefined;
}

/**
 * Deletes what it reads: the settings live on only in the returned object, and the configuration
 * is saved without them. An empty endpoint or custom model becomes `undefined`.
 */
function takeLegacySettings(config: LegacyConfig): LegacySettings {
  const { authType, anthropicBaseUrl, customModel, model, modelDefaults } = config;
  for (const key of [
    'authType',
    'anthropicBaseUrl',
    'customModel',
    'model',
    'modelDefaults',
    'openaiVariant',
  ] as const) {
    delete config[key];
  }
  // A model of unknown provider counts as Anthropic's. If the chosen one belongs to another
  // provider, or there is none, the default comes from `modelDefaults.anthropic`.
  const isAnthropic = model && (getModelProvider(model) ?? 'anthropic') === 'anthropic';
  return {
    authType,
    baseUrl: anthropicBaseUrl || undefined,
    customModel: customModel || undefined,
    anthropicModel: isAnthropic ? model : modelDefaults?.anthropic,
  };
}

/** The one account of a configuration without a connection list. */
function connectionFromLegacyAccount(
  config: StoredConfig,
  { authType, baseUrl, customModel }: LegacySettings,
): LlmConnection[] {
  const account = accountOf(authType, baseUrl);
  if (!account) return [];
  config.defaultLlmConnection = account.slug;
  const connection: LlmConnection = { ...account, createdAt: Date.now() };
  if (baseUrl) connection.baseUrl = baseUrl;
  // Set as default only. With an endpoint `fillModels` makes the list from it, so `my-model` gives
  // `['my-model']`; without one, `applyLegacyDefaultModel` may still put the old global model in
  // its place.
  if (customModel) connection.defaultModel = customModel;
  return [connection];
}

/**
 * The slugs `claude-max` and `anthropic-api` have to stay as they are, because
 * `migrateLegacyCredentials` finds the connections by them. `baseUrl` matters only for `api_key`.
 */
function accountOf(authType: string | undefined, baseUrl: string | undefined) {
  switch (authType) {
    case 'oauth_token':
      return { slug: 'claude-max', name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' } as const;
    case 'codex_oauth':
      return {
        slug: 'codex',
        name: 'ChatGPT Plus (via Omni)',
        providerType: 'omni',
        authType: 'oauth',
        omniAuthProvider: 'openai-codex',
      } as const;
    case 'codex_api_key':
      return {
        slug: 'codex-api',
        name: 'OpenAI API (via Omni)',
        providerType: 'omni',
        authType: 'api_key',
        omniAuthProvider: 'openai',
      } as const;
    case 'api_key':
      return baseUrl
        ? ({
            slug: 'anthropic-api',
            name: 'Custom Anthropic-Compatible',
            providerType: 'anthropic',
            authType: 'api_key_with_endpoint',
            customEndpoint: { api: 'anthropic-messages' },
          } as const)
        : ({
            slug: 'anthropic-api',
            name: 'Anthropic (API Key)',
            providerType: 'anthropic',
            authType: 'api_key',
          } as const);
    default:
      return undefined;
  }
}

/** Replaces retired provider types. Endpoints that speak Anthropic's protocol go to the Claude backend. */
function toPresentProvider({ codexPath: _, ...connection }: LegacyConnection): LlmConnection {
  const providerType: string | undefined = connection.providerType ?? legacyTypeOf(connection);
  switch (providerType) {
    case 'openai':
      // An endpoint of its own is no provider that the catalogue knows.
      if (connection.baseUrl?.trim() && connection.authType !== 'oauth') return toOpenAiEndpoint(connection);
      return connection.authType === 'oauth'
        ? toOmni(connection, 'openai-codex', 'oauth', 'ChatGPT Plus (via Omni)')
        : toOmni(connection, 'openai', 'api_key', 'OpenAI API (via Omni)');
    case 'openai_compat':
      return toOpenAiEndpoint(connection);
    case 'copilot':
      return toOmni(connection, 'github-copilot', 'oauth', 'GitHub Copilot (via Omni)');
    // Keeps its models, unlike the cases that go through `toOmni`: `presentModelId` can turn them
    // into the ids of a region.
    case 'bedrock':
      return {
        ...connection,
        providerType: 'omni',
        omniAuthProvider: connection.omniAuthProvider ?? 'amazon-bedrock',
        authType: connection.authType === 'api_key_with_endpoint' ? 'api_key' : connection.authType,
      };
    case 'vertex':
      // The provider's client finds the account file through its own environment variable.
      return {
        ...connection,
        providerType: 'omni',
        omniAuthProvider: 'google-vertex',
        authType: connection.authType === 'service_account_file' ? 'environment' : connection.authType,
      };
    case 'anthropic_compat':
      return {
        ...connection,
        providerType: 'anthropic',
        authType: connection.authType === 'api_key' ? 'api_key_with_endpoint' : connection.authType,
        customEndpoint: { api: 'anthropic-messages' },
      };
    case 'omni':
      return repairAuthProvider(connection);
    case 'anthropic':
      return { ...connection, providerType: 'anthropic' };
    default:
      return connection;
  }
}

/** The oldest records had one `type` for provider and protocol. */
function legacyTypeOf({ type }: LlmConnection): string {
  return type === 'openai-compat' ? 'openai_compat' : (type ?? 'anthropic');
}

function toOmni(connection: LlmConnection, authProvider: string, authType: LlmAuthType, name: string): LlmConnection {
  // The models are those of another client; the catalogue fills them in again.
  const { models: _, defaultModel: __, ...rest } = connection;
  return { ...rest, providerType: 'omni', omniAuthProvider: authProvider, authType, name };
}

/**
 * Models and default are kept, since they are the endpoint's own, and an existing `customEndpoint`
 * wins over the assumed protocol. Every `authType` but `none` becomes a key with an endpoint.
 */
function toOpenAiEndpoint(connection: LlmConnection): LlmConnection {
  return {
    ...connection,
    providerType: 'omni_compat',
    omniAuthProvider: 'openai',
    authType: connection.authType === 'none' ? 'none' : 'api_key_with_endpoint',
    customEndpoint: connection.customEndpoint ?? { api: 'openai-completions' },
  };
}

/** Keys belong to OpenAI's platform, sign-ins to ChatGPT accounts. */
function repairAuthProvider(connection: LlmConnection): LlmConnection {
  const { omniAuthProvider, authType, baseUrl } = connection;
  if (omniAuthProvider === 'openai-codex' && authType.startsWith('api_key')) {
    return { ...connection, omniAuthProvider: 'openai' };
  }
  if (omniAuthProvider === 'openai' && authType === 'oauth' && !baseUrl?.trim()) {
    return { ...connection, omniAuthProvider: 'openai-codex' };
  }
  return connection;
}

function applyLegacyDefaultModel({ llmConnections = [], defaultLlmConnection }: StoredConfig, model?: string): void {
  const candidates = llmConnections.filter(isOfficialAnthropic);
  // The default connection gets the old model if it is one of Claude's own, otherwise the first
  // that is. A `defaultModel` already there is overwritten, which happens once, as
  // `takeLegacySettings` has removed the setting.
  const target = candidates.find(({ slug }) => slug === defaultLlmConnection) ?? candidates[0];
  if (target && model) target.defaultModel = model;
}

/** Custom endpoints offer what they offer: Claude's own generations say nothing about them. */
function isOfficialAnthropic({ providerType, baseUrl }: LlmConnection): boolean {
  return providerType === 'anthropic' && !baseUrl?.trim();
}

function fillModels(connection: LlmConnection): LlmConnection {
  const { providerType, omniAuthProvider, models = [], defaultModel, baseUrl } = connection;
  // For a custom endpoint the official list could name models that it doesn't have, so the chosen
  // default becomes the only entry.
  const isOwnEndpoint = providerType === 'anthropic' && baseUrl && defaultModel;
  const defaults = isOwnEndpoint ? [defaultModel] : getDefaultModelsForConnection(providerType, omniAuthProvider);
  const firstModel = defaultModel ?? getDefaultModelForConnection(providerType, omniAuthProvider);
  return {
    ...connection,
    ...(models.length === 0 && defaults.length > 0 && { models: defaults }),
    ...(firstModel && { defaultModel: firstModel }),
  };
}

/** Replaces retired ids in the list and the default, and keeps the default on the list. */
function updateModels(connection: LlmConnection, applied: ReadonlySet<string>): LlmConnection {
  if (connection.providerType === 'omni_compat') return connection;
  const isOfficial = isOfficialAnthropic(connection);
  const present = (id: string) => {
    if (!isOfficial) return presentModelId(connection, id);
    // Bedrock's ids stem from the time when the Claude agent reached it too.
    const current = fromBedrockNativeId(id);
    return current === SONNET_45 ? SONNET_46 : current;
  };

  let defaultModel = connection.defaultModel && present(connection.defaultModel);
  // Only the default is raised. A list of Opus 4.7 and Sonnet 4.5 with 4.7 as default becomes Opus
  // 4.8, Opus 4.7 and Sonnet 4.6, and Opus 4.6 is then added at the end.
  if (isOfficial && defaultModel === OPUS_47 && !applied.has(OPUS_47_DEFAULT_RAISED)) defaultModel = OPUS_48;

  // Two old ids may become the same one. The map keeps the first entry and its position: Opus 4.5
  // followed by 4.8 leaves a single 4.8.
  const models = new Map<string, ModelEntry>();
  for (const entry of connection.models ?? []) {
    const id = present(modelIdOf(entry));
    if (!models.has(id)) models.set(id, withId(entry, id, isOfficial));
  }
  const list = [...models.values()];
  if (defaultModel && list.length > 0 && !models.has(defaultModel)) {
    list.unshift(isOfficial ? (getModelById(defaultModel) ?? defaultModel) : defaultModel);
  }
  const ids = list.map(modelIdOf);
  // Looked up after the default has been added, so a default just raised to 4.8 counts. A list
  // without 4.7 or 4.8 doesn't get 4.6 back.
  const offersNewerOpus = ids.includes(OPUS_48) || ids.includes(OPUS_47);
  const opus46 = getModelById(OPUS_46);
  if (isOfficial && opus46 && offersNewerOpus && !ids.includes(OPUS_46) && !applied.has(OPUS_46_RESTORED)) {
    list.push(opus46);
  }
  return { ...connection, ...(connection.models && { models: list }), ...(defaultModel && { defaultModel }) };
}

function presentModelId({ providerType, omniAuthProvider }: LlmConnection, id: string): string {
  const current = normalizeDeprecatedModelId(id);
  // The live list of GitHub Copilot knows other ids than the catalogue.
  if (providerType !== 'omni' || omniAuthProvider === 'github-copilot') return current;
  const isBedrock = omniAuthProvider === 'amazon-bedrock';
  const bare = stripOmniPrefix(current);
  // On Bedrock `claude-haiku-4-5-20251001` becomes
  // `omni/us.anthropic.claude-haiku-4-5-20251001-v1:0`; elsewhere only the prefix is added.
  const prefixed = OMNI_PREFIX + (isBedrock ? toBedrockNativeId(bare) : bare);

  // The replacement of a retired model may be newer than the catalogue.
  const offered = getDefaultModelsForConnection(providerType, omniAuthProvider).map((model) => model.id);
  const older = prefixed.replace(OPUS_48, OPUS_47);
  // If 4.8 isn't offered but 4.7 is, 4.7 is taken. For ids without 4.8 both variables are equal,
  // so the condition can't hold.
  if (!offered.includes(prefixed) && offered.includes(older)) return older;
  // Other providers keep an id that the catalogue lacks without a new prefix: `gpt-3` stays
  // `gpt-3` until `syncWithCatalogue` drops it.
  return isBedrock || offered.includes(prefixed) ? prefixed : current;
}

function withId(entry: ModelEntry, id: string, isOfficial: boolean): ModelEntry {
  const known = getModelById(id);
  // Bare ids of this generation come from versions that didn't know its models.
  if (isOfficial && known && (id === OPUS_46 ? typeof entry === 'string' : id === OPUS_48 && modelIdOf(entry) !== id)) {
    return known;
  }
  if (typeof entry === 'string') return id;
  if (entry.id === id) return entry;
  // Only names that still mention the old generation are replaced; any other name stays, even
  // though the id has changed.
  const named = /Opus 4\.[56]|Sonnet 4\.5/.test(entry.name) ? getModelDisplayName(stripOmniPrefix(id)) : entry.name;
  return { ...entry, id, name: named };
}

/** Lists of multi-provider connections follow the catalogue, whole or in the user's choice. */
function syncWithCatalogue(connection: LlmConnection): LlmConnection {
  const { providerType, omniAuthProvider, models = [] } = connection;
  let synced = connection;
  const offered = getDefaultModelsForConnection(providerType, omniAuthProvider);
  // Without an offer the models and the mode stay as they are, or a catalogue that isn't there
  // would empty the list.
  if (providerType === 'omni' && omniAuthProvider && offered.length > 0) {
    const ids = models.map(modelIdOf);
    const offeredIds = new Set(offered.map((model) => model.id));
    // Equal sizes and full membership mean the same set in any order. This relies on
    // `updateModels` having removed duplicates.
    const followsCatalogue = ids.length === offeredIds.size && ids.every((id) => offeredIds.has(id));
    const mode = selectionModeOf(connection, followsCatalogue);
    synced = { ...connection, modelSelectionMode: mode };
    if (!followsCatalogue && omniAuthProvider !== 'github-copilot') {
      // With `omni/gpt-5` and `gpt-3` chosen and only the former offered, `omni/gpt-5` is left. If
      // nothing is left, the whole offer takes its place.
      const chosen = mode === 'userDefined3Tier' ? models.filter((model) => offeredIds.has(modelIdOf(model))) : [];
      synced.models = chosen.length > 0 ? chosen : offered;
    }
  }
  const ids = (synced.models ?? []).map(modelIdOf).filter(Boolean);
  const [first] = ids;
  // Holds for every provider type: a default that isn't on the list gives way to the first id that
  // isn't blank. An empty list leaves it alone.
  return first && !ids.includes(synced.defaultModel ?? '') ? { ...synced, defaultModel: first } : synced;
}

function selectionModeOf(
  { omniAuthProvider, modelSelectionMode }: LlmConnection,
  followsCatalogue: boolean,
): ModelSelectionMode {
  if (omniAuthProvider === 'github-copilot') return 'automaticallySyncedFromProvider';
  // A stored mode wins. Without one, a list that differs from the catalogue is taken as the user's
  // choice, which keeps the models still offered.
  return modelSelectionMode ?? (followsCatalogue ? 'automaticallySyncedFromProvider' : 'userDefined3Tier');
}

function updateWorkspaceModels(config: StoredConfig, applied: ReadonlySet<string>): void {
  const connections = config.llmConnections ?? [];
  updateWorkspaceDefaults(config.workspaces, (defaults) => {
    if (!defaults.model) return false;
    const slug = defaults.defaultLlmConnection ?? config.defaultLlmConnection;
    const connection = connections.find((candidate) => candidate.slug === slug);
    let model = normalizeDeprecatedModelId(defaults.model);
    // A workspace whose connection is gone is treated like one on Claude's own endpoint; its
    // orphaned default is cleared only after this step.
    if (!connection || isOfficialAnthropic(connection)) {
      if (model === SONNET_45) model = SONNET_46;
      if (model === OPUS_47 && !applied.has(OPUS_47_DEFAULT_RAISED)) model = OPUS_48;
    }
    if (model === defaults.model) return false;
    defaults.model = model;
    return true;
  });
}
