import {
  isValidProviderAuthCombination,
  type LlmAuthType,
  type LlmConnection,
  modelIdOf,
} from '../../config/llm-connections.ts';
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm-storage.ts';
import { DEFAULT_MODEL, getModelProvider, normalizeDeprecatedModelId, OMNI_PREFIX } from '../../config/models.ts';
import { isQuenlowOmniDevEnabled } from '../../feature-flags.ts';
import { anthropicDriver } from './drivers/anthropic.ts';
import { omniDriver } from './drivers/omni.ts';
import type { BackendDriver } from './drivers/types.ts';
import type { AgentBackend, AgentProvider, BackendConfig } from './types.ts';

/** Which backend, account and model serve a piece of work. */
export interface ResolvedBackendContext {
  /** Null when no connection is set up. */
  connection: LlmConnection | null;
  provider: AgentProvider;
  authType: BackendConfig['authType'];
  /** Empty when a multi-provider connection names no model. */
  resolvedModel: string;
}

/** The caller's part of an agent's configuration; the rest follows from the connection. */
export type BackendCoreConfig = Omit<
  BackendConfig,
  'provider' | 'providerType' | 'authType' | 'connectionSlug' | 'model' | 'runtime'
>;

/** The agent classes build on this folder, so their constructors come from outside. */
export type CreateAgent = (config: BackendConfig) => AgentBackend;

const DRIVERS: Readonly<Record<AgentProvider, BackendDriver>> = { anthropic: anthropicDriver, omni: omniDriver };

/** The session's own connection, else the workspace's default, else the application's; those that are gone don't count. */
export function resolveSessionConnection(sessionSlug?: string, workspaceDefaultSlug?: string): LlmConnection | null {
  for (const slug of [sessionSlug, workspaceDefaultSlug, getDefaultLlmConnection()]) {
    const connection = slug && getLlmConnection(slug);
    if (connection) return connection;
  }
  return null;
}

export function resolveBackendContext(wanted: {
  sessionConnectionSlug?: string | undefined;
  workspaceDefaultConnectionSlug?: string | undefined;
  /** The session's model. */
  managedModel?: string | undefined;
}): ResolvedBackendContext {
  const connection = resolveSessionConnection(wanted.sessionConnectionSlug, wanted.workspaceDefaultConnectionSlug);
  return contextOf(connection, wanted.managedModel);
}

export function createBackendFromResolvedContext(
  context: ResolvedBackendContext,
  coreConfig: BackendCoreConfig,
  createClaudeAgent: CreateAgent,
): AgentBackend {
  const config = buildBackendConfig(context, coreConfig);
  return config.provider === 'omni' ? config.ports.omni.createOmniAgent(config) : createClaudeAgent(config);
}

/** Fails where this edition or this machine can't serve the connection. */
export function buildBackendConfig(context: ResolvedBackendContext, coreConfig: BackendCoreConfig): BackendConfig {
  const { connection, provider, authType, resolvedModel } = context;
  return {
    ...coreConfig,
    provider,
    providerType: connection?.providerType ?? provider,
    authType: authType ?? (provider === 'omni' ? 'api_key' : undefined),
    connectionSlug: connection?.slug,
    model: resolvedModel,
    runtime: getProviderDriver(provider, connection).buildRuntime(connection),
  };
}

export function createBackendFromConnection(
  slug: string,
  coreConfig: BackendCoreConfig & { model?: string | undefined },
  createClaudeAgent: CreateAgent,
): AgentBackend {
  const connection = getLlmConnection(slug);
  if (!connection) throw new Error(`LLM connection not found: ${slug}`);
  const { providerType, authType, name } = connection;
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(
      `Invalid LLM connection configuration: provider '${providerType}' does not support auth type '${authType}'. Please update the connection settings for '${name}'.`,
    );
  }
  return createBackendFromResolvedContext(contextOf(connection, coreConfig.model), coreConfig, createClaudeAgent);
}

/** The driver of a backend family. Fails where this edition doesn't admit the connection. */
export function getProviderDriver(provider: AgentProvider, connection: LlmConnection | null): BackendDriver {
  assertQuenlowOmniAccess(provider, connection);
  return DRIVERS[provider];
}

export function providerOf(connection: Pick<LlmConnection, 'providerType'> | null): AgentProvider {
  return connection?.providerType === 'omni' || connection?.providerType === 'omni_compat' ? 'omni' : 'anthropic';
}

function contextOf(connection: LlmConnection | null, requestedModel?: string): ResolvedBackendContext {
  const provider = providerOf(connection);
  return {
    connection,
    provider,
    authType: connection ? toBackendAuthType(connection.authType) : undefined,
    resolvedModel: resolveModel(provider, requestedModel, connection),
  };
}

function toBackendAuthType(authType: LlmAuthType): BackendConfig['authType'] {
  return authType === 'none' || authType === 'environment' ? undefined : authType;
}

function resolveModel(provider: AgentProvider, requestedModel?: string, connection?: LlmConnection | null): string {
  const offered = provider === 'omni' ? (connection?.models ?? []).map(modelIdOf) : [];
  // Other providers offer Claude models too, so their list decides. Without one, a model that nobody knows may be the
  // endpoint's own.
  const isServed = (model: string) =>
    offered.length > 0 ? offered.includes(model) : (familyOf(model) ?? provider) === provider;

  const requested = requestedModel && normalizeDeprecatedModelId(requestedModel);
  if (requested && isServed(requested)) return requested;
  const fallback = normalizeDeprecatedModelId(connection?.defaultModel ?? '');
  if (provider === 'anthropic') return fallback || DEFAULT_MODEL;
  const [first] = offered;
  return fallback && first && !offered.includes(fallback) ? first : fallback;
}

function familyOf(model: string): AgentProvider | undefined {
  return model.startsWith(OMNI_PREFIX) ? 'omni' : getModelProvider(model);
}

/** Outside development only a ChatGPT sign-in reaches the multi-provider backend. */
function assertQuenlowOmniAccess(provider: AgentProvider, connection: LlmConnection | null): void {
  if (provider !== 'omni' || isQuenlowOmniDevEnabled()) return;
  const { providerType, authType, omniAuthProvider } = connection ?? {};
  if (providerType === 'omni' && authType === 'oauth' && omniAuthProvider === 'openai-codex') return;
  throw new Error(
    'Quenlow disables the Omni agent backend by default. Only ChatGPT OAuth with the openai-codex provider is allowed in normal runtime. Set QUENLOW_ENABLE_OMNI_DEV=1 only in an explicit development runtime for other Omni diagnostics.',
  );
}
