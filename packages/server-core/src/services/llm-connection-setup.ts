/*
 * Turns the answers of a guided set-up into an update for a connection and the connection that
 * results, without saving either. planConnectionSetup starts from the stored connection or a
 * built-in template and gathers one update object. The apply functions return partial updates that
 * are merged in turn, so a later rule overwrites an earlier one and their order matters.
 * prefixModels then rewrites the gathered model ids in place, the list is validated, and the
 * merged connection has to pass assertUsable before the plan is returned.
 */
import { getProviderDriver, providerOf } from '@orvik/shared/agent/backend/factory';
import { appSettings } from '@orvik/shared/config/app-settings';
import {
  type CustomEndpoint,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getQuenlowAnthropicCompatProfile,
  isValidProviderAuthCombination,
  type LlmConnection,
} from '@orvik/shared/config/llm-connections';
import { applyLlmConnectionUpdate, type LlmConnectionUpdate } from '@orvik/shared/config/llm-storage';
import {
  deriveBedrockRegionPrefix,
  type ModelDefinition,
  OMNI_PREFIX,
  stripOmniPrefix,
  toBedrockNativeId,
} from '@orvik/shared/config/models';
import type { LlmConnectionSetup } from '@orvik/shared/protocol/areas/connections';
import {
  createBuiltInConnection,
  omniAuthProviderDisplayName,
  resolveCustomEndpointSetup,
  validateModelList,
} from '../domain/connection-setup.ts';

export interface PlannedConnection {
  /** The connection as it will be. */
  connection: LlmConnection;
  /** What that changes in a stored one. */
  update: LlmConnectionUpdate;
}

/** What a guided set-up makes of a connection, or of a new one. Fails, before anything is saved, where it can't work. */
export function planConnectionSetup(setup: LlmConnectionSetup, stored: LlmConnection | null): PlannedConnection {
  // A blank address counts as none from here on. The raw field still matters to applyAddress,
  // which tells a blank address (remove it) from a missing one (leave it alone).
  const baseUrl = setup.baseUrl?.trim() || undefined;
  const before = stored ?? createBuiltInConnection(setup.slug, baseUrl);
  // Comes first because it may reset models and default to the standard ones; the user's own
  // choices in the next lines then replace them.
  const update = applyAddress(setup, before, baseUrl);
  // Undefined means that the request doesn't mention the field, while null is passed on as a
  // value.
  if (setup.defaultModel !== undefined) update.defaultModel = setup.defaultModel;
  if (setup.models !== undefined) update.models = setup.models;
  // A template's default is nobody's choice: the first of the given models takes its place.
  if (!stored && setup.models?.length) update.defaultModel ??= null;
  if (setup.modelSelectionMode !== undefined) update.modelSelectionMode = setup.modelSelectionMode;
  const endpoint = baseUrl ? setup.customEndpoint : undefined;
  if (endpoint) Object.assign(update, applyEndpoint(endpoint, { ...setup, baseUrl }, !stored));
  // After the described endpoint, so that for a known address the profile's provider type,
  // authentication and models win.
  Object.assign(update, applyProfile(setup, baseUrl, !stored));
  // Skipped for a described endpoint, which has set its own provider and name. It gets the update
  // so far in order to keep a selection mode already chosen.
  if (setup.omniAuthProvider && !endpoint) Object.assign(update, applyProvider(setup, setup.omniAuthProvider, update));
  if (setup.bedrockAuthMethod) update.authType = setup.bedrockAuthMethod;
  Object.assign(update, applyIdentity(setup));
  // Has to follow the steps that set models, since they may supply ids without a prefix.
  if ((update.providerType ?? before.providerType) === 'omni') prefixModels(setup, before, update);

  // A first merge, only to see the provider and default model that would result; the update still
  // changes below.
  const { providerType, omniAuthProvider, defaultModel } = applyLlmConnectionUpdate(before, update);
  // Looks at the stored connection and not at the template, so a new connection gets its mode from
  // the rule below. Bedrock with a given list of models, for example, ends up with
  // 'userDefined3Tier'.
  const selectionMode = update.modelSelectionMode ?? stored?.modelSelectionMode;
  if (providerType === 'omni' && omniAuthProvider && !selectionMode) {
    update.modelSelectionMode = setup.models?.length ? 'userDefined3Tier' : 'automaticallySyncedFromProvider';
  }
  // The default may come from the update or from the connection before it. With models 'm' and 'n'
  // and no default, a new connection gets 'm'.
  if (update.models?.length) {
    const check = validateModelList(update.models, defaultModel);
    if (!check.valid) throw new Error(check.error);
    if (check.resolvedDefaultModel) update.defaultModel = check.resolvedDefaultModel;
  }
  // Merged again, because the selection mode and the default model may have been added since the
  // first merge.
  const connection = applyLlmConnectionUpdate(before, update);
  assertUsable(connection);
  return { connection, update };
}

/** Fails for a connection that no session could use. */
export function assertUsable(connection: LlmConnection): void {
  const { providerType, authType, defaultModel } = connection;
  // Says so where this edition doesn't offer the provider.
  getProviderDriver(providerOf(connection), connection);
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(`Provider '${providerType}' does not support auth type '${authType}'.`);
  }
  if (providerType === 'omni_compat' && !defaultModel) {
    throw new Error('Default model is required for compatible endpoints.');
  }
}

/** A key goes where the address says, so one that was given up is removed and not only left out. */
function applyAddress(
  setup: LlmConnectionSetup,
  { providerType, authType }: LlmConnection,
  baseUrl: string | undefined,
): LlmConnectionUpdate {
  // No mention of an address leaves the address, endpoint and authentication as they are.
  if (setup.baseUrl === undefined) return {};
  // The old endpoint's description goes with its address; applyEndpoint or applyProfile puts a new
  // one in place where there is one.
  const update: LlmConnectionUpdate = { baseUrl: baseUrl ?? null, customEndpoint: null };
  if (authType === 'oauth') return update;
  // Only provisional: applyEndpoint turns it back into 'omni_compat' if the request describes an
  // endpoint.
  if (providerType === 'omni_compat') return { ...update, providerType: 'omni', authType: 'api_key' };
  if (providerType !== 'anthropic') return update;
  if (baseUrl) return { ...update, authType: 'api_key_with_endpoint', customEndpoint: { api: 'anthropic-messages' } };
  // Without an address the connection talks to the standard service again, so models of the former
  // endpoint give way to the standard ones.
  return {
    ...update,
    authType: 'api_key',
    models: getDefaultModelsForConnection('anthropic'),
    defaultModel: getDefaultModelForConnection('anthropic'),
  };
}

/** An endpoint that the user describes. */
function applyEndpoint(
  customEndpoint: CustomEndpoint,
  { baseUrl, credential }: { baseUrl: string | undefined; credential?: string | undefined },
  isNew: boolean,
): LlmConnectionUpdate {
  const { api } = customEndpoint;
  const resolved = resolveCustomEndpointSetup({ baseUrl, credential, customEndpointApi: api });
  const isRouter = baseUrl?.toLowerCase().includes(appSettings.manifestRouterHost);
  // The router's name is given to new connections only, so that a stored one keeps its name here.
  const name = resolved.name ?? (isNew && isRouter ? 'Manifest' : undefined);
  return {
    customEndpoint,
    providerType: api === 'anthropic-messages' ? 'anthropic' : 'omni_compat',
    authType: resolved.authType,
    omniAuthProvider: api === 'anthropic-messages' ? null : resolved.omniAuthProvider,
    ...(name && { name }),
  };
}

/** An endpoint whose rules are known. */
function applyProfile(setup: LlmConnectionSetup, baseUrl: string | undefined, isNew: boolean): LlmConnectionUpdate {
  // For the DeepSeek address, for example, a new connection gets the name 'DeepSeek' and the
  // default 'deepseek-flash'. Models and a default from the request take precedence, but a default
  // of null falls back to the profile's.
  const profile = getQuenlowAnthropicCompatProfile(baseUrl);
  if (!profile) return {};
  return {
    providerType: 'anthropic',
    authType: profile.authMode === 'auth_token' ? 'bearer_token' : 'api_key_with_endpoint',
    customEndpoint: { api: 'anthropic-messages' },
    omniAuthProvider: null,
    models: setup.models ?? [...profile.models],
    defaultModel: setup.defaultModel ?? profile.defaultModel,
    ...(isNew && { name: profile.name }),
  };
}

/** A provider of the multi-provider backend. */
function applyProvider(
  { baseUrl, models }: LlmConnectionSetup,
  omniAuthProvider: string,
  { modelSelectionMode }: LlmConnectionUpdate,
): LlmConnectionUpdate {
  const displayName = omniAuthProviderDisplayName(omniAuthProvider);
  const update: LlmConnectionUpdate = {
    omniAuthProvider,
    ...(displayName && { name: `Orvik Agents Backend (${displayName})` }),
  };
  // With an address or models of the user's own, the catalogue's models would overwrite them, so
  // only the provider and the name are set.
  if (baseUrl?.trim() || models?.length) return update;
  return {
    ...update,
    models: getDefaultModelsForConnection('omni', omniAuthProvider),
    defaultModel: getDefaultModelForConnection('omni', omniAuthProvider),
    modelSelectionMode: modelSelectionMode ?? 'automaticallySyncedFromProvider',
  };
}

function applyIdentity({ oauthIdentity }: LlmConnectionSetup): LlmConnectionUpdate {
  const { account, organization } = oauthIdentity ?? {};
  // Without an identity nothing is returned, so a stored identity and the time of its verification
  // stay untouched.
  if (!account && !organization) return {};
  return {
    oauthAccountUuid: account?.uuid,
    oauthAccountEmail: account?.emailAddress,
    oauthOrganizationUuid: organization?.uuid,
    oauthOrganizationName: organization?.name,
    oauthProfileVerifiedAt: Date.now(),
  };
}

/** The multi-provider backend knows its models by prefixed ids, and Bedrock's by those of a region. */
function prefixModels(setup: LlmConnectionSetup, before: LlmConnection, update: LlmConnectionUpdate): void {
  const isBedrock = (update.omniAuthProvider ?? before.omniAuthProvider) === 'amazon-bedrock';
  // Strips the prefix before adding it, so an id that already has one doesn't get a second:
  // 'omni/fast' stays 'omni/fast'. For Bedrock in 'eu-west-1', 'claude-opus-4-8' becomes an id
  // that starts with 'omni/eu.anthropic.claude-opus-4-8'.
  const toId = (id: string) => {
    const bare = stripOmniPrefix(id);
    return OMNI_PREFIX + (isBedrock ? toBedrockNativeId(bare, deriveBedrockRegionPrefix(setup.awsRegion)) : bare);
  };
  const toModel = (model: string | ModelDefinition) =>
    typeof model === 'string' ? toId(model) : { ...model, id: toId(model.id) };
  // Only what the update sets is rewritten. A default of null stays null and doesn't become a bare
  // prefix.
  if (update.models) update.models = update.models.map(toModel);
  if (update.defaultModel) update.defaultModel = toId(update.defaultModel);
}
