/*
 * Keeps workspaces as folders on disk, where the presence of `config.json` makes a folder a
 * workspace. Reads go through `loadWorkspaceConfig`, which brings stored defaults into their
 * present form, and changes load the configuration, spread it and save it whole, so unknown keys
 * survive. The module holds no state between calls. Before the default folder is used,
 * `ensureDefaultWorkspacesDir` brings over workspaces from the former location and then creates
 * the folder.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { parseCyclablePermissionModes, parsePermissionMode } from '../agent/mode-types.ts';
import { loadConfigDefaults } from '../config/config-defaults.ts';
import { assertQuenlowManagedPath, isLegacyMigrationDisabled, joinQuenlowManagedPath } from '../config/paths.ts';
import { normalizeThinkingLevel } from '../config/thinking-levels.ts';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE, saveLabelConfig } from '../labels/storage.ts';
import {
  ensureDefaultIconFiles,
  getDefaultStatusConfig,
  STATUS_CONFIG_FILE,
  saveStatusConfig,
} from '../statuses/storage.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { expandPath, toPortablePath } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';
import { slugifyName } from '../utils/slug.ts';
import {
  assertQuenlowWorkingDirectoryAllowed,
  assertQuenlowWorkingDirectoryConfigured,
} from './external-working-directory.ts';
import {
  DEFAULT_WORKSPACES_DIR,
  getWorkspaceSessionsPath,
  getWorkspaceSkillsPath,
  getWorkspaceSourcesPath,
  LEGACY_WORKSPACES_DIR,
} from './paths.ts';
import type { LoadedWorkspace, WorkspaceConfig, WorkspaceSessionDefaults, WorkspaceSummary } from './types.ts';

/**
 * Letters, digits, underscores and hyphens, 1 to 64 of them. Dots and slashes are left out, so an
 * id like "../x" cannot pass as a path.
 */
const THEME_ID = /^[a-zA-Z0-9_-]{1,64}$/;

/** Null for a missing or unusable file. What it holds in an older or a wrong form is returned in the present one. */
export function loadWorkspaceConfig(workspaceRootPath: string): WorkspaceConfig | null {
  // Stands outside the `try`, so an error from the path check reaches the caller instead of
  // turning into null.
  const file = configFile(workspaceRootPath);
  if (!existsSync(file)) return null;
  try {
    const config = readJsonFileSync(file);
    if (!isWorkspaceConfig(config)) return null;
    // An exception from here ends in the same `catch` as broken JSON, and the workspace then loads
    // as null.
    if (config.defaults) config.defaults = normalizeDefaults(workspaceRootPath, config.defaults);
    return config;
  } catch (error) {
    debug('[loadWorkspaceConfig] Failed to read workspace config:', file, error);
    return null;
  }
}

export function saveWorkspaceConfig(workspaceRootPath: string, config: WorkspaceConfig): void {
  const file = configFile(workspaceRootPath);
  // A copy, so the caller's object keeps its old `updatedAt` and its absolute working directory.
  const stored: WorkspaceConfig = { ...config, updatedAt: Date.now() };
  if (config.defaults?.workingDirectory) {
    // Expanded first, because the check and the portable form both start from a full path:
    // "~/code" is checked as the folder under home and written as "~/code" again. If the check
    // throws, nothing has been written yet.
    const folder = assertQuenlowWorkingDirectoryAllowed(
      workspaceRootPath,
      expandPath(config.defaults.workingDirectory),
    );
    stored.defaults = { ...config.defaults, workingDirectory: toPortablePath(folder) };
  }
  mkdirSync(workspaceRootPath, { recursive: true });
  atomicWriteFileSync(file, JSON.stringify(stored, null, 2));
}

export function loadWorkspace(workspaceRootPath: string): LoadedWorkspace | null {
  const config = loadWorkspaceConfig(workspaceRootPath);
  if (!config) return null;
  // Loading also repairs: a workspace without a manifest gets one from its current name, and a
  // missing skills folder is created.
  ensurePluginManifest(workspaceRootPath, config.name);
  mkdirSync(getWorkspaceSkillsPath(workspaceRootPath), { recursive: true });
  return {
    config,
    sourceSlugs: subfolders(getWorkspaceSourcesPath(workspaceRootPath)),
    sessionCount: subfolders(getWorkspaceSessionsPath(workspaceRootPath)).length,
  };
}

/**
 * The lighter reading for lists: it counts sources and sessions as `loadWorkspace` does, but
 * creates neither the manifest nor the skills folder.
 */
export function getWorkspaceSummary(workspaceRootPath: string): WorkspaceSummary | null {
  const config = loadWorkspaceConfig(workspaceRootPath);
  if (!config) return null;
  const { slug, name, createdAt, updatedAt } = config;
  return {
    slug,
    name,
    sourceCount: subfolders(getWorkspaceSourcesPath(workspaceRootPath)).length,
    sessionCount: subfolders(getWorkspaceSessionsPath(workspaceRootPath)).length,
    createdAt,
    updatedAt,
  };
}

export function isValidWorkspace(workspaceRootPath: string): boolean {
  // Only asks whether the file is there. A workspace with a damaged configuration is still valid
  // here, although `loadWorkspaceConfig` returns null for it.
  return existsSync(configFile(workspaceRootPath));
}

/**
 * Makes a folder a workspace. For folders without a `config.json`; statuses and labels that lie there already are kept.
 */
export function createWorkspaceAtPath(
  workspaceRootPath: string,
  name: string,
  defaults?: WorkspaceSessionDefaults,
): WorkspaceConfig {
  assertQuenlowManagedPath(workspaceRootPath);
  const now = Date.now();
  const { permissionMode, cyclablePermissionModes, localMcpServers } = loadConfigDefaults().workspaceDefaults;
  // The caller's `defaults` are spread last and win over the application's. The id takes the first
  // eight digits of a random UUID, which come before its first hyphen.
  const config: WorkspaceConfig = {
    id: `ws_${randomUUID().slice(0, 8)}`,
    name,
    slug: generateSlug(name),
    defaults: { permissionMode, cyclablePermissionModes, enabledSourceSlugs: [], ...defaults },
    localMcpServers,
    createdAt: now,
    updatedAt: now,
  };
  // `recursive` also creates the root itself and leaves folders that already exist as they are.
  for (const folder of [getWorkspaceSourcesPath, getWorkspaceSessionsPath, getWorkspaceSkillsPath]) {
    mkdirSync(folder(workspaceRootPath), { recursive: true });
  }
  saveWorkspaceConfig(workspaceRootPath, config);
  // Tested by file, so statuses that outlived a lost config.json are not replaced by the defaults.
  // The labels below follow the same rule.
  if (!existsSync(joinQuenlowManagedPath(workspaceRootPath, STATUS_CONFIG_FILE))) {
    saveStatusConfig(workspaceRootPath, getDefaultStatusConfig());
  }
  ensureDefaultIconFiles(workspaceRootPath);
  if (!existsSync(joinQuenlowManagedPath(workspaceRootPath, LABEL_CONFIG_FILE))) {
    saveLabelConfig(workspaceRootPath, getDefaultLabelConfig());
  }
  ensurePluginManifest(workspaceRootPath, name);
  return config;
}

/** Changes the name that people see; the folder keeps its own. */
export function renameWorkspaceFolder(workspaceRootPath: string, name: string): boolean {
  const config = loadWorkspaceConfig(workspaceRootPath);
  if (!config) return false;
  // Id and slug are carried over with the rest, so " Other " changes the name to "Other" and
  // nothing that refers to the slug.
  saveWorkspaceConfig(workspaceRootPath, { ...config, name: name.trim() });
  return true;
}

export function deleteWorkspaceFolder(workspaceRootPath: string): boolean {
  assertQuenlowManagedPath(workspaceRootPath);
  // False stands both for a folder that was not there and for a deletion that failed; only the
  // second leaves a debug message.
  if (!existsSync(workspaceRootPath)) return false;
  try {
    rmSync(workspaceRootPath, { recursive: true });
    return true;
  } catch (error) {
    debug('[deleteWorkspaceFolder] Failed to delete workspace:', workspaceRootPath, error);
    return false;
  }
}

export function generateSlug(name: string): string {
  // The second argument is used when nothing of the name is left: "!!!" gives "workspace".
  return slugifyName(name, 'workspace');
}

/** A folder for a new workspace that does not exist yet. */
export function generateUniqueWorkspacePath(name: string, baseDirectory: string): string {
  const first = joinQuenlowManagedPath(baseDirectory, generateSlug(name));
  let path = first;
  // Counts from 2: with `a` and `a-2` present, the result is `a-3`. Nothing is reserved, so a
  // second call gives the same path until the caller creates the folder.
  for (let number = 2; existsSync(path); number++) path = `${first}-${number}`;
  return path;
}

export function ensureDefaultWorkspacesDir(): void {
  assertQuenlowManagedPath(DEFAULT_WORKSPACES_DIR);
  // Has to come before `mkdirSync`: an existing default folder without a `.copying` folder beside
  // it counts as already moved, and the legacy workspaces would never be copied.
  copyLegacyWorkspaces();
  mkdirSync(DEFAULT_WORKSPACES_DIR, { recursive: true });
}

/** Root paths of the workspaces in the default folder. */
export function discoverWorkspacesInDefaultLocation(): string[] {
  return subfolders(DEFAULT_WORKSPACES_DIR)
    .map((name) => joinQuenlowManagedPath(DEFAULT_WORKSPACES_DIR, name))
    .filter(isValidWorkspace);
}

export function getWorkspaceColorTheme(workspaceRootPath: string): string | undefined {
  return loadWorkspaceConfig(workspaceRootPath)?.defaults?.colorTheme;
}

/** Without a theme, the workspace follows the application's. */
export function setWorkspaceColorTheme(workspaceRootPath: string, themeId: string | null | undefined): void {
  const config = loadWorkspaceConfig(workspaceRootPath);
  if (!config) return;
  // Null and undefined skip the pattern, because they mean clearing the theme. A refused id leaves
  // the stored one unchanged.
  if (themeId && !THEME_ID.test(themeId)) {
    console.warn(`[workspace-storage] Invalid theme ID rejected: ${themeId}`);
    return;
  }
  // Null is turned into undefined, which `JSON.stringify` leaves out, so the key disappears from
  // the file.
  saveWorkspaceConfig(workspaceRootPath, {
    ...config,
    defaults: { ...config.defaults, colorTheme: themeId || undefined },
  });
}

/** Whether the workspace's tool servers may run as processes on this machine. */
export function isLocalMcpEnabled(workspaceRootPath: string): boolean {
  const override = process.env.ORVIK_LOCAL_MCP_ENABLED;
  // Once set, the variable decides alone, and only "true" in any case means yes: "1" switches the
  // servers off even where the workspace allows them.
  if (override !== undefined) return override.toLowerCase() === 'true';
  return loadWorkspaceConfig(workspaceRootPath)?.localMcpServers?.enabled ?? true;
}

/** Agents know the workspace by the name in this file, so it is written once and outlives a renaming. */
export function ensurePluginManifest(workspaceRootPath: string, workspaceName: string): void {
  const folder = joinQuenlowManagedPath(workspaceRootPath, '.claude-plugin');
  const file = joinQuenlowManagedPath(folder, 'plugin.json');
  if (existsSync(file)) return;
  mkdirSync(folder, { recursive: true });
  // Each run of other characters becomes one hyphen, also at the end: "My Workspace!" gives
  // "orvik-workspace-my-workspace-", so this is not simply the slug with a prefix.
  const name = `orvik-workspace-${workspaceName.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  atomicWriteFileSync(file, JSON.stringify({ name, version: '1.0.0' }, null, 2));
}

function configFile(workspaceRootPath: string): string {
  assertQuenlowManagedPath(workspaceRootPath);
  return joinQuenlowManagedPath(workspaceRootPath, 'config.json');
}

function isWorkspaceConfig(value: unknown): value is WorkspaceConfig {
  // Asks for no particular fields, which is how keys unknown to the type get through to the next
  // save.
  return isRecord(value);
}

function normalizeDefaults(workspaceRootPath: string, stored: WorkspaceSessionDefaults): WorkspaceSessionDefaults {
  // The stored object stays unchanged; the edits below go to this copy.
  const defaults = { ...stored };
  if (defaults.workingDirectory) {
    defaults.workingDirectory = expandPath(defaults.workingDirectory);
    assertQuenlowWorkingDirectoryConfigured(workspaceRootPath, defaults.workingDirectory);
  }
  if (typeof defaults.permissionMode === 'string') {
    // An unknown mode becomes undefined and so drops out of the file at the next save.
    defaults.permissionMode = parsePermissionMode(defaults.permissionMode) ?? undefined;
  }
  if (Array.isArray(defaults.cyclablePermissionModes)) {
    defaults.cyclablePermissionModes = parseCyclablePermissionModes(defaults.cyclablePermissionModes);
  }
  // The `in` test keeps a key that was never stored from being added.
  if ('thinkingLevel' in defaults) defaults.thinkingLevel = normalizeThinkingLevel(defaults.thinkingLevel);
  return defaults;
}

/** Names of the folders in a folder; none when it cannot be read. */
function subfolders(folder: string): string[] {
  try {
    // Entries are not followed, so a symbolic link to a folder is not listed.
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => entry.name);
  } catch {
    return [];
  }
}

/**
 * Brings workspaces along when the configuration folder moves for the first time. Each appears at its new place by one
 * rename. The folder of half-made copies stays after a failure, and its presence makes the next start try again.
 */
function copyLegacyWorkspaces(): void {
  // Lies beside the default folder, so that the renames below normally stay within one file
  // system.
  const copies = `${DEFAULT_WORKSPACES_DIR}.copying`;
  if (isLegacyMigrationDisabled() || DEFAULT_WORKSPACES_DIR === LEGACY_WORKSPACES_DIR) return;
  if (!existsSync(LEGACY_WORKSPACES_DIR)) return;
  // The default folder alone means that the move is done or was never needed. With `.copying`
  // beside it, an earlier run stopped halfway and is resumed.
  if (existsSync(DEFAULT_WORKSPACES_DIR) && !existsSync(copies)) return;
  try {
    // Starts over from the legacy folder, overwriting files that an earlier run may have left
    // incomplete. The legacy folder itself is only read.
    cpSync(LEGACY_WORKSPACES_DIR, copies, { recursive: true });
    mkdirSync(DEFAULT_WORKSPACES_DIR, { recursive: true });
    for (const name of readdirSync(copies)) {
      const target = join(DEFAULT_WORKSPACES_DIR, name);
      // A workspace already at the new place wins; its copy stays behind and goes with the folder
      // below.
      if (!existsSync(target)) renameSync(join(copies, name), target);
    }
    // Comes last, because as long as this folder exists the next call repeats the copy.
    rmSync(copies, { recursive: true });
  } catch (error) {
    console.error('[workspace-storage] Failed to copy the workspaces of the former folder:', error);
  }
}
