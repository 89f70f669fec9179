import { getCredentialManager } from '../credentials/manager.ts';
import { createLogger, isDebugEnabled } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/storage.ts';
import type { WorkspaceSessionDefaults } from '../workspaces/types.ts';
import { loadStoredConfig, updateStoredConfig } from './config-file.ts';
import { type LlmConnection, modelIdOf } from './llm-connections.ts';
import type { StoredConfig, Workspace } from './stored-config.ts';

const log = createLogger('llm-connections');

/** Absent keeps the stored value, null removes the field. Fields that every connection has can't be removed. */
export type LlmConnectionUpdate = {
  [Field in keyof Omit<LlmConnection, 'slug'>]?: LlmConnection[Field] | null | undefined;
};

/** With the required ones, all that is stored of a connection: an update drops anything else. */
const OPTIONAL_FIELDS = [
  'type',
  'baseUrl',
  'models',
  'defaultModel',
  'modelSelectionMode',
  'omniAuthProvider',
  'customEndpoint',
  'midStreamBehavior',
  'oauthAccountUuid',
  'oauthAccountEmail',
  'oauthOrganizationUuid',
  'oauthOrganizationName',
  'oauthProfileVerifiedAt',
  'lastUsedAt',
] as const;

export function getLlmConnections(): LlmConnection[] {
  return loadStoredConfig()?.llmConnections ?? [];
}

export function getLlmConnection(slug: string): LlmConnection | null {
  return getLlmConnections().find((connection) => connection.slug === slug) ?? null;
}

/** Slug of the default connection; it may name a connection that is gone. */
export function getDefaultLlmConnection(): string | null {
  const config = loadStoredConfig();
  const first = config?.llmConnections?.[0];
  return first ? config.defaultLlmConnection || first.slug : null;
}

/** False when the slug is taken. */
export function addLlmConnection(connection: Omit<LlmConnection, 'createdAt'> & { createdAt?: number }): boolean {
  return updateStoredConfig((config) => {
    const connections = config.llmConnections ?? [];
    if (connections.some(({ slug }) => slug === connection.slug)) return false;
    config.llmConnections = [...connections, { ...connection, createdAt: connection.createdAt ?? Date.now() }];
    ensureDefaultLlmConnection(config);
    return true;
  });
}

/** False when there is no such connection. */
export function updateLlmConnection(slug: string, update: LlmConnectionUpdate): boolean {
  return updateStoredConfig((config) => {
    const connections = config.llmConnections ?? [];
    const index = connections.findIndex((connection) => connection.slug === slug);
    const stored = connections[index];
    if (!stored) return false;
    const updated = applyLlmConnectionUpdate(stored, update);
    connections[index] = updated;
    logModelChange(stored, updated, update);
    return true;
  });
}

/** Sessions that name the connection keep doing so; workspaces lose it as their default. */
export function deleteLlmConnection(slug: string): boolean {
  const deleted = updateStoredConfig((config) => {
    const connections = config.llmConnections ?? [];
    const remaining = connections.filter((connection) => connection.slug !== slug);
    if (remaining.length === connections.length) return false;
    config.llmConnections = remaining;
    if (config.defaultLlmConnection === slug) delete config.defaultLlmConnection;
    ensureDefaultLlmConnection(config);
    return true;
  });
  if (!deleted) return false;
  clearWorkspaceDefaultConnections(loadStoredConfig()?.workspaces ?? [], (name) => name === slug);
  // Reports its own failures.
  void getCredentialManager().deleteLlmCredentials(slug);
  return true;
}

export function setDefaultLlmConnection(slug: string): boolean {
  return updateStoredConfig((config) => {
    if (!config.llmConnections?.some((connection) => connection.slug === slug)) return false;
    config.defaultLlmConnection = slug;
    return true;
  });
}

/** Notes that the connection was used now. */
export function touchLlmConnection(slug: string): void {
  updateStoredConfig((config) => {
    const connection = config.llmConnections?.find((candidate) => candidate.slug === slug);
    if (!connection) return false;
    connection.lastUsedAt = Date.now();
    return true;
  });
}

/** Makes the first connection the default where none is set, or one that is gone. */
export function ensureDefaultLlmConnection(config: StoredConfig): void {
  const connections = config.llmConnections ?? [];
  const [first] = connections;
  if (first && !connections.some(({ slug }) => slug === config.defaultLlmConnection)) {
    config.defaultLlmConnection = first.slug;
  }
}

/** Removes the default connection of every workspace where it is `unwanted`. */
export function clearWorkspaceDefaultConnections(
  workspaces: readonly Workspace[],
  unwanted: (slug: string) => boolean,
): void {
  updateWorkspaceDefaults(workspaces, (defaults) => {
    const slug = defaults.defaultLlmConnection;
    if (slug === undefined || !unwanted(slug)) return false;
    delete defaults.defaultLlmConnection;
    return true;
  });
}

/** `change` answers whether there is something to save. One workspace that can't be written doesn't stop the others. */
export function updateWorkspaceDefaults(
  workspaces: readonly Workspace[],
  change: (defaults: WorkspaceSessionDefaults) => boolean,
): void {
  for (const { rootPath } of workspaces) {
    try {
      const config = loadWorkspaceConfig(rootPath);
      if (config?.defaults && change(config.defaults)) saveWorkspaceConfig(rootPath, config);
    } catch (error) {
      log.warn(`Failed to update the session defaults of workspace ${rootPath}:`, messageOf(error));
    }
  }
}

/** The connection as it will be after the update. */
export function applyLlmConnectionUpdate(stored: LlmConnection, update: LlmConnectionUpdate): LlmConnection {
  const updated: LlmConnection = {
    slug: stored.slug,
    name: update.name ?? stored.name,
    providerType: update.providerType ?? stored.providerType,
    authType: update.authType ?? stored.authType,
    createdAt: update.createdAt ?? stored.createdAt,
  };
  const copyField = <Field extends (typeof OPTIONAL_FIELDS)[number]>(field: Field) => {
    const value = update[field] === undefined ? stored[field] : update[field];
    if (value !== undefined && value !== null) updated[field] = value;
  };
  for (const field of OPTIONAL_FIELDS) copyField(field);
  return updated;
}

/** A model list that changed by itself is hard to explain afterwards. */
function logModelChange(before: LlmConnection, after: LlmConnection, update: LlmConnectionUpdate): void {
  if (after.providerType !== 'omni' || !isDebugEnabled()) return;
  const [old, current] = [before, after].map(({ modelSelectionMode, defaultModel, models = [] }) => ({
    mode: modelSelectionMode,
    defaultModel,
    count: models.length,
    firstIds: models.slice(0, 5).map(modelIdOf),
  }));
  if (JSON.stringify(old) === JSON.stringify(current)) return;
  const caller = new Error().stack?.split('\n').slice(3, 7);
  log.debug(`Models of ${after.slug} changed`, { old, current, fields: Object.keys(update), caller });
}
