import { existsSync } from 'node:fs';
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { readJsonFileSync } from '../utils/files.ts';
import { expandPath, toPortablePath } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';
import { createWorkspaceAtPath, isValidWorkspace } from '../workspaces/storage.ts';
import { ensureConfigDir } from './config-dir.ts';
import { atomicWriteConfigFile, CONFIG_FILE, recoverInterruptedReplace } from './config-write.ts';
import { ConfigCorruptionError, type StoredConfig } from './stored-config.ts';

let recovered = false;

/** The configuration with absolute workspace folders and a valid active workspace; null on a fresh installation. */
export function loadStoredConfig(): StoredConfig | null {
  if (!recovered) {
    recoverInterruptedReplace();
    recovered = true;
  }
  if (!existsSync(CONFIG_FILE)) return null;
  const config = readStoredConfigFile();
  for (const workspace of config.workspaces) workspace.rootPath = expandPath(workspace.rootPath);
  if (!config.workspaces.some((workspace) => workspace.id === config.activeWorkspaceId)) {
    config.activeWorkspaceId = config.workspaces[0]?.id || null;
  }
  for (const connection of config.llmConnections ?? []) dropNullFields(connection);
  for (const { rootPath, name } of config.workspaces) {
    if (!isValidWorkspace(rootPath)) restoreWorkspaceFolder(rootPath, name);
  }
  return config;
}

/** Older versions wrote null for what was cleared. */
function dropNullFields(record: object): void {
  for (const [field, value] of Object.entries(record)) if (value === null) Reflect.deleteProperty(record, field);
}

function restoreWorkspaceFolder(rootPath: string, name: string): void {
  try {
    createWorkspaceAtPath(rootPath, name);
  } catch (error) {
    debug(`[config] Failed to create workspace at ${rootPath}:`, messageOf(error));
  }
}

/** Replaces the configuration. Fails while the present file is corrupt, so that it can still be repaired. */
export function saveConfig(config: StoredConfig): void {
  if (existsSync(CONFIG_FILE)) readStoredConfigFile();
  ensureConfigDir();
  const stored = {
    ...config,
    // An edited file may lack it, and is then reported as invalid.
    activeSessionId: config.activeSessionId ?? null,
    workspaces: config.workspaces.map((entry) => ({ ...entry, rootPath: toPortablePath(entry.rootPath) })),
  };
  if (stored.serverConfig) {
    const { token: _, ...serverConfig } = stored.serverConfig;
    stored.serverConfig = serverConfig;
  }
  atomicWriteConfigFile(CONFIG_FILE, JSON.stringify(stored, null, 2));
}

/**
 * Changes the newest state of the configuration. The result is false, and nothing is saved, without a file or when
 * `change` answers false.
 */
export function updateStoredConfig(change: (config: StoredConfig) => unknown): boolean {
  const config = loadStoredConfig();
  if (!config || change(config) === false) return false;
  saveConfig(config);
  return true;
}

function readStoredConfigFile(): StoredConfig {
  let parsed: unknown;
  try {
    parsed = readJsonFileSync(CONFIG_FILE);
  } catch (cause) {
    debug('[config] Unable to parse config.json:', messageOf(cause));
    throw new ConfigCorruptionError(`Unable to parse config file at ${CONFIG_FILE}`, CONFIG_FILE, { cause });
  }
  if (!hasWorkspaces(parsed)) {
    throw new ConfigCorruptionError(`Config file at ${CONFIG_FILE} is missing a valid workspaces array`, CONFIG_FILE);
  }
  return parsed;
}

/** An entry without a folder counts as corruption: left out, it would be gone after the next save. */
function hasWorkspaces(value: unknown): value is StoredConfig {
  const entries = isRecord(value) ? value.workspaces : undefined;
  return Array.isArray(entries) && entries.every((entry) => typeof entry?.rootPath === 'string');
}

export function getConfigPath(): string {
  return CONFIG_FILE;
}
