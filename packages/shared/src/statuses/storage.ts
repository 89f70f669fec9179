/*
 * Reads, checks and saves the list of statuses of a workspace, and puts the default icon files
 * beside it. `readStatusConfig` does the real work and throws on an unusable file;
 * `loadStatusConfig` wraps it and answers with the defaults instead, and the lookups by workspace
 * go through that wrapper. No list is kept here between calls, so each lookup starts a new read. A
 * read can also write: missing icons are created, and old colour values are saved back in their
 * new form.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { migrateColorValue } from '../colors/migrate.ts';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { DEFAULT_ICON_SVGS } from './default-icons.ts';
import type { SessionStatusDef, StatusCategory, StatusConfig } from './types.ts';

export const STATUS_CONFIG_FILE = 'statuses/config.json';
export const STATUS_ICONS_DIR = 'statuses/icons';

/** Where a session without a usable status belongs. */
export const FALLBACK_STATUS_ID = 'todo';

const REQUIRED_STATUS_IDS = ['todo', 'done', 'cancelled'];

class MissingFixedStatusesError extends Error {
  override readonly name = 'MissingFixedStatusesError';
}

/**
 * Builds new objects at each call, so a caller may change the result without altering the defaults
 * of the next one.
 */
export function getDefaultStatusConfig(): StatusConfig {
  const builtIn = { isFixed: false, isDefault: true };
  const fixed = { isFixed: true, isDefault: false };
  return {
    version: 1,
    statuses: [
      { id: 'backlog', label: 'Backlog', category: 'open', ...builtIn, order: 0 },
      { id: 'todo', label: 'Todo', category: 'open', ...fixed, order: 1 },
      { id: 'needs-review', label: 'Needs Review', category: 'open', ...builtIn, order: 2 },
      { id: 'done', label: 'Done', category: 'closed', ...fixed, order: 3 },
      { id: 'cancelled', label: 'Cancelled', category: 'closed', ...fixed, order: 4 },
    ],
    defaultStatusId: FALLBACK_STATUS_ID,
  };
}

/** Never fails: a workspace without a usable file works with the defaults, and the file stays as it is. */
export function loadStatusConfig(workspaceRootPath: string): StatusConfig {
  try {
    return readStatusConfig(workspaceRootPath);
  } catch (error) {
    if (error instanceof MissingFixedStatusesError) {
      console.warn('[loadStatusConfig] Invalid config: missing required fixed statuses, returning defaults');
    } else {
      console.error('[loadStatusConfig] Failed to parse config:', error);
    }
    return getDefaultStatusConfig();
  }
}

/** For changes: throws where `loadStatusConfig` falls back, so that defaults never replace a user's damaged file. */
export function readStatusConfig(workspaceRootPath: string): StatusConfig {
  // Comes before the check for the config, so that a workspace without one gets its icons too.
  // Failed writes are only logged there and do not stop the read.
  ensureDefaultIconFiles(workspaceRootPath);
  const file = joinQuenlowManagedPath(workspaceRootPath, STATUS_CONFIG_FILE);
  // A missing file is no failure, unlike a damaged one: a first change can start from the
  // defaults.
  if (!existsSync(file)) return getDefaultStatusConfig();
  const config = readJsonFileSync(file);
  if (!isStatusConfig(config)) throw new Error(`No list of statuses in ${file}`);
  if (!REQUIRED_STATUS_IDS.every((id) => config.statuses.some((status) => status.id === id && status.isFixed))) {
    throw new MissingFixedStatusesError(`A fixed status is missing in ${file}`);
  }
  // The colours are changed in `config` itself, so the caller gets the new ones even if the save
  // below fails.
  if (migrateStatusColors(config)) {
    debug('[loadStatusConfig] Migrated old color format, writing back');
    try {
      saveStatusConfig(workspaceRootPath, config);
    } catch {
      // Logged by the save. Statuses of a folder that cannot be written are still good to read.
    }
  }
  return config;
}

/**
 * Logs a failure and throws it again: a read that only wanted to update colours ignores it, while
 * other callers learn that the save failed.
 */
export function saveStatusConfig(workspaceRootPath: string, config: StatusConfig): void {
  const file = joinQuenlowManagedPath(workspaceRootPath, STATUS_CONFIG_FILE);
  try {
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, JSON.stringify(config, null, 2));
  } catch (error) {
    console.error('[saveStatusConfig] Failed to save config:', error);
    throw error;
  }
}

/** In display order. */
export function listStatuses(workspaceRootPath: string): SessionStatusDef[] {
  return loadStatusConfig(workspaceRootPath).statuses.toSorted((a, b) => a.order - b.order);
}

/** @contract */
export function getStatus(workspaceRootPath: string, id: string): SessionStatusDef | null {
  return loadStatusConfig(workspaceRootPath).statuses.find((status) => status.id === id) ?? null;
}

/** @contract */
export function isValidStatusId(workspaceRootPath: string, id: string): boolean {
  return getStatus(workspaceRootPath, id) !== null;
}

/** @contract */
export function getStatusCategory(workspaceRootPath: string, id: string): StatusCategory | null {
  return getStatus(workspaceRootPath, id)?.category ?? null;
}

/** The status to show for a stored one, which may have been deleted since. */
export function validateSessionStatus(workspaceRootPath: string, status: string | undefined): string {
  return resolveSessionStatus(status, loadStatusConfig(workspaceRootPath).statuses);
}

/** As `validateSessionStatus`, for callers that look at many sessions. */
export function resolveSessionStatus(status: string | undefined, statuses: readonly SessionStatusDef[]): string {
  // No status at all is normal and gives no warning, unlike an unknown id.
  if (!status) return FALLBACK_STATUS_ID;
  if (statuses.some(({ id }) => id === status)) return status;
  console.warn(
    `[validateSessionStatus] Invalid status '${status}' for workspace, falling back to 'todo'. The status may have been deleted.`,
  );
  return FALLBACK_STATUS_ID;
}

/** @contract */
export function getDefaultIconSvg(statusId: string): string | undefined {
  return DEFAULT_ICON_SVGS.get(statusId);
}

export function ensureDefaultIconFiles(workspaceRootPath: string): void {
  const folder = joinQuenlowManagedPath(workspaceRootPath, STATUS_ICONS_DIR);
  for (const [id, svg] of DEFAULT_ICON_SVGS) {
    const file = joinQuenlowManagedPath(folder, `${id}.svg`);
    // An existing file stays as it is, even if its content differs from the default.
    if (existsSync(file)) continue;
    // Caught for each icon, so one failed write does not keep the others from being tried.
    try {
      mkdirSync(folder, { recursive: true });
      atomicWriteFileSync(file, svg);
    } catch (error) {
      console.error(`[ensureDefaultIconFiles] Failed to write ${id}.svg:`, error);
    }
  }
}

function migrateStatusColors(config: StatusConfig): boolean {
  let changed = false;
  for (const status of config.statuses) {
    const migration = migrateColorValue(status.color);
    if (!migration) continue;
    status.color = migration.migrated;
    changed = true;
  }
  return changed;
}

/**
 * Checks the outer form: a record whose `statuses` is an array of records. An empty array passes
 * here and is refused by the check for fixed statuses.
 */
function isStatusConfig(value: unknown): value is StatusConfig {
  return isRecord(value) && Array.isArray(value.statuses) && value.statuses.every(isRecord);
}
