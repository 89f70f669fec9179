import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR, joinQuenlowManagedPath } from '../config/paths.ts';
import { getSourcePath } from '../sources/paths.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, safeJsonParse } from '../utils/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';
import {
  type ApiEndpointRule,
  type BlockedCommandHint,
  type PermissionPattern,
  type PermissionsConfig,
  PermissionsConfigSchema,
  patternText,
  validatePermissionsConfig,
} from './permissions-types.ts';

/** The rules of one file in the form in which they are merged. */
export interface ParsedPermissionsConfig {
  allowedBashPatterns: { pattern: string; comment?: string | undefined }[];
  allowedMcpPatterns: string[];
  allowedApiEndpoints: ApiEndpointRule[];
  allowedWritePaths: string[];
  blockedCommandHints: BlockedCommandHint[];
}

const PERMISSIONS_FILE = 'permissions.json';

export function getAppPermissionsDir(): string {
  return joinQuenlowManagedPath(CONFIG_DIR, 'permissions');
}

export function getDefaultPermissionsPath(): string {
  return joinQuenlowManagedPath(getAppPermissionsDir(), 'default.json');
}

export function getWorkspacePermissionsPath(workspaceRootPath: string): string {
  return joinQuenlowManagedPath(workspaceRootPath, PERMISSIONS_FILE);
}

/** Throws for a slug that is no safe folder name. */
export function getSourcePermissionsPath(workspaceRootPath: string, sourceSlug: string): string {
  return joinQuenlowManagedPath(getSourcePath(workspaceRootPath, sourceSlug), PERMISSIONS_FILE);
}

/** Rules only allow more, so a file with any mistake in its form counts as one without rules. */
export function parsePermissionsJson(content: string): ParsedPermissionsConfig {
  let data: unknown;
  try {
    data = safeJsonParse(content);
  } catch (error) {
    debug('[SafeMode] JSON parse error:', error);
    return normalize({});
  }
  const result = PermissionsConfigSchema.safeParse(data);
  if (result.success) return normalize(result.data);
  debug('[SafeMode] Validation errors:');
  for (const issue of result.error.issues) debug(`[SafeMode]   - ${issue.path.join('.')}: ${issue.message}`);
  return normalize({});
}

/** Null when there is no such file or it cannot be read. */
export function loadDefaultPermissions(): ParsedPermissionsConfig | null {
  const path = getDefaultPermissionsPath();
  if (!existsSync(path)) {
    debug(`[Permissions] No default.json found at ${path}`);
    return null;
  }
  const rules = readRules(path, 'Error loading default permissions:');
  if (rules) debug(`[Permissions] Loaded default permissions from ${path}`);
  return rules;
}

/** Null when there is no such file or it cannot be read. */
export function loadWorkspacePermissionsConfig(workspaceRootPath: string): ParsedPermissionsConfig | null {
  const path = getWorkspacePermissionsPath(workspaceRootPath);
  if (!existsSync(path)) return null;
  const rules = readRules(path, 'Error loading workspace config:');
  if (rules) debug(`[Permissions] Loaded workspace config from ${path}:`, rules);
  return rules;
}

/** Null when there is no such file or it cannot be read. */
export function loadSourcePermissionsConfig(
  workspaceRootPath: string,
  sourceSlug: string,
): ParsedPermissionsConfig | null {
  const path = getSourcePermissionsPath(workspaceRootPath, sourceSlug);
  if (!existsSync(path)) return null;
  const rules = readRules(path, 'Error loading source config:');
  if (rules) debug(`[Permissions] Loaded source config from ${path}:`, rules);
  return rules;
}

/**
 * The file's own record; null when there is none or it has the wrong form. Throws when it cannot be read or parsed.
 * @contract
 */
export function loadRawWorkspacePermissions(workspaceRootPath: string): PermissionsConfig | null {
  return readRecord(getWorkspacePermissionsPath(workspaceRootPath));
}

/** @contract */
export function loadRawSourcePermissions(workspaceRootPath: string, sourceSlug: string): PermissionsConfig | null {
  return readRecord(getSourcePermissionsPath(workspaceRootPath, sourceSlug));
}

let hasEnsuredDefaults = false;

/**
 * Installs the rules that ship with the application, or adds what is new in them to the installed ones. Runs once; the
 * desktop host calls it at start.
 */
export function ensureDefaultPermissions(): void {
  if (hasEnsuredDefaults) return;
  hasEnsuredDefaults = true;
  installDefaultPermissions();
}

export function installDefaultPermissions(): void {
  mkdirSync(getAppPermissionsDir(), { recursive: true });
  const packagedFolder = getBundledAssetsDir('permissions');
  const packagedPath = packagedFolder && join(packagedFolder, 'default.json');
  if (!packagedPath || !existsSync(packagedPath)) return;

  const installedPath = getDefaultPermissionsPath();
  const installed = readValidRecord(installedPath);
  if (!installed) {
    try {
      // A single typing mistake makes the file invalid, and the rest of it is the user's work.
      if (existsSync(installedPath)) copyFileSync(installedPath, `${installedPath}.invalid-${Date.now()}`);
      atomicWriteFileSync(installedPath, readFileSync(packagedPath, 'utf8'));
      debug('[Permissions] Installed default.json');
    } catch (error) {
      debug('[Permissions] Error installing default.json:', error);
    }
    return;
  }

  try {
    const packaged = PermissionsConfigSchema.parse(safeJsonParse(readFileSync(packagedPath, 'utf8')));
    const from = installed.rules.version ?? OLDEST_VERSION;
    const to = packaged.version ?? OLDEST_VERSION;
    if (to <= from) {
      debug(`[Permissions] Already up to date: ${from}`);
      return;
    }
    const migrated = migratePermissions(installed, packaged);
    atomicWriteFileSync(installedPath, JSON.stringify(migrated, null, 2));
    debug(`[Permissions] Migrated from ${from} to ${to}`);
  } catch (error) {
    debug('[Permissions] Migration error:', error);
  }
}

const OLDEST_VERSION = '2000-01-01';

interface InstalledPermissions {
  /** The file as it is, with keys and comments that no rule needs. */
  record: Record<string, unknown>;
  rules: PermissionsConfig;
}

/** Appends the patterns and hints that the installed file lacks; nothing installed is changed. */
function migratePermissions(
  { record, rules }: InstalledPermissions,
  packaged: PermissionsConfig,
): Record<string, unknown> {
  const bash = missing(packaged.allowedBashPatterns, rules.allowedBashPatterns, patternText);
  const mcp = missing(packaged.allowedMcpPatterns, rules.allowedMcpPatterns, patternText);
  const hints = missing(packaged.blockedCommandHints, rules.blockedCommandHints, hintKey);
  debug(`[Permissions] Adding ${bash.length} new bash patterns`);
  debug(`[Permissions] Adding ${mcp.length} new MCP patterns`);
  debug(`[Permissions] Adding ${hints.length} new blocked command hints`);
  return {
    ...record,
    version: packaged.version,
    allowedBashPatterns: [...listIn(record.allowedBashPatterns), ...bash],
    allowedMcpPatterns: [...listIn(record.allowedMcpPatterns), ...mcp],
    blockedCommandHints: [...listIn(record.blockedCommandHints), ...hints],
  };
}

function missing<T>(packaged: readonly T[] = [], installed: readonly T[] = [], keyOf: (entry: T) => string): T[] {
  const known = new Set(installed.map(keyOf));
  return packaged.filter((entry) => !known.has(keyOf(entry)));
}

function hintKey(hint: BlockedCommandHint): string {
  return `${hint.command}::${hint.whenNotMatching ?? ''}::${hint.reason}`;
}

function listIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Undefined unless the file exists, has the right form and only expressions that compile. */
function readValidRecord(path: string): InstalledPermissions | undefined {
  try {
    const data = safeJsonParse(readFileSync(path, 'utf8'));
    const rules = PermissionsConfigSchema.parse(data);
    return validatePermissionsConfig(rules).length === 0 ? { record: { ...Object(data) }, rules } : undefined;
  } catch {
    return undefined;
  }
}

function readRecord(path: string): PermissionsConfig | null {
  if (!existsSync(path)) return null;
  return PermissionsConfigSchema.safeParse(safeJsonParse(readFileSync(path, 'utf8'))).data ?? null;
}

function readRules(path: string, failure: string): ParsedPermissionsConfig | null {
  try {
    return parsePermissionsJson(readFileSync(path, 'utf8'));
  } catch (error) {
    debug(`[Permissions] ${failure}`, error);
    return null;
  }
}

function normalize(config: PermissionsConfig): ParsedPermissionsConfig {
  const asRecord = (entry: PermissionPattern) => (typeof entry === 'string' ? { pattern: entry } : entry);
  return {
    allowedBashPatterns: (config.allowedBashPatterns ?? []).map(asRecord),
    allowedMcpPatterns: (config.allowedMcpPatterns ?? []).map(patternText),
    allowedApiEndpoints: config.allowedApiEndpoints ?? [],
    allowedWritePaths: (config.allowedWritePaths ?? []).map(patternText),
    blockedCommandHints: config.blockedCommandHints ?? [],
  };
}
