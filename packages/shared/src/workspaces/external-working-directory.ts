import { existsSync, mkdirSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import {
  assertQuenlowManagedPath,
  isEqualOrDescendant,
  isQuenlowSafeDev,
  joinQuenlowManagedPath,
  normalizedForComparison,
} from '../config/paths.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { expandPath } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';

/**
 * In an isolated development instance, names the one folder outside the development root in which the workspace's agents
 * may work. Agents must not write it.
 */
export const AUTHORIZATION_FILE = '.quenlow-external-working-directory.json';

export interface ExternalWorkingDirectoryAuthorization {
  version: 1;
  /** Absolute, with links resolved, as found when the user chose it. */
  canonicalPath: string;
  authorizedAt: number;
}

/** Absolute path, with links resolved, of a directory that exists. */
export function canonicalizeExistingWorkingDirectory(candidate: string): string {
  const path = expandPath(candidate.trim());
  if (!path) throw new Error(`Working directory must be an absolute path: ${candidate}`);
  if (!existsSync(path)) throw new Error(`Working directory not found: ${path}`);
  if (!statSync(path).isDirectory()) throw new Error(`Working directory is not a directory: ${path}`);
  return realpathSync.native(path);
}

export function readAuthorization(workspaceRootPath: string): ExternalWorkingDirectoryAuthorization | undefined {
  if (!isQuenlowSafeDev()) return undefined;
  try {
    const record = readJsonFileSync(joinQuenlowManagedPath(workspaceRootPath, AUTHORIZATION_FILE));
    return isAuthorization(record) ? record : undefined;
  } catch {
    return undefined;
  }
}

/** Records the user's choice and returns the folder's canonical path. */
export function authorizeQuenlowExternalWorkingDirectory(workspaceRootPath: string, candidate: string): string {
  if (!isQuenlowSafeDev()) return canonicalizeExistingWorkingDirectory(candidate);
  assertQuenlowManagedPath(workspaceRootPath);
  const canonicalPath = canonicalizeExistingWorkingDirectory(candidate);
  if (isManaged(canonicalPath)) {
    throw new Error('Quenlow managed data cannot be selected as an external working directory');
  }
  mkdirSync(workspaceRootPath, { recursive: true });
  const record: ExternalWorkingDirectoryAuthorization = { version: 1, canonicalPath, authorizedAt: Date.now() };
  const file = joinQuenlowManagedPath(workspaceRootPath, AUTHORIZATION_FILE);
  atomicWriteFileSync(file, JSON.stringify(record, null, 2));
  return canonicalPath;
}

/** Without `requireExisting: false`, a folder that is gone or now leads elsewhere does not count. */
export function getQuenlowAuthorizedExternalWorkingDirectory(
  workspaceRootPath: string,
  { requireExisting = true }: { requireExisting?: boolean } = {},
): string | undefined {
  const path = readAuthorization(workspaceRootPath)?.canonicalPath;
  if (!path || !isAbsolute(path)) return undefined;
  if (!requireExisting) return resolve(path);
  try {
    const current = canonicalizeExistingWorkingDirectory(path);
    return normalizedForComparison(current) === normalizedForComparison(path) ? current : undefined;
  } catch {
    return undefined;
  }
}

/** Checks a stored working directory, which need not exist. */
export function assertQuenlowWorkingDirectoryConfigured(workspaceRootPath: string, directory: string): void {
  if (!isQuenlowSafeDev()) return;
  assertQuenlowManagedPath(workspaceRootPath);
  const path = resolve(expandPath(directory));
  if (isManaged(path)) {
    if (isEqualOrDescendant(workspaceRootPath, path)) return;
    throw new Error(`Quenlow safe-dev refuses working directory in another managed area: ${directory}`);
  }
  const authorized = getQuenlowAuthorizedExternalWorkingDirectory(workspaceRootPath, { requireExisting: false });
  if (!authorized || !isEqualOrDescendant(authorized, path)) {
    throw new Error(`Quenlow safe-dev refuses unconfigured external working directory: ${directory}`);
  }
}

/** Checks a working directory that is about to be used and returns the path to use. */
export function assertQuenlowWorkingDirectoryAllowed(workspaceRootPath: string, directory: string): string {
  if (!isQuenlowSafeDev()) return directory;
  assertQuenlowManagedPath(workspaceRootPath);
  const path = canonicalizeExistingWorkingDirectory(directory);
  if (isManaged(path) && existsSync(workspaceRootPath)) {
    if (isEqualOrDescendant(realpathSync.native(workspaceRootPath), path)) return path;
    throw new Error(`Quenlow safe-dev refuses working directory in another managed area: ${directory}`);
  }
  const authorized = getQuenlowAuthorizedExternalWorkingDirectory(workspaceRootPath);
  if (!authorized) {
    throw new Error('Quenlow safe-dev has no explicit external working-directory authorization for this workspace');
  }
  if (!isEqualOrDescendant(authorized, path)) {
    throw new Error(`Quenlow safe-dev refuses unauthorized working directory: ${directory}`);
  }
  return path;
}

/** The workspace for which a folder was chosen before. */
export function findWorkspaceByQuenlowExternalWorkingDirectory<Workspace extends { rootPath: string }>(
  workspaces: readonly Workspace[],
  candidate: string,
): Workspace | undefined {
  if (!isQuenlowSafeDev()) return undefined;
  const path = normalizedForComparison(canonicalizeExistingWorkingDirectory(candidate));
  return workspaces.find(({ rootPath }) => {
    const authorized = getQuenlowAuthorizedExternalWorkingDirectory(rootPath);
    return authorized !== undefined && normalizedForComparison(authorized) === path;
  });
}

export function assertQuenlowChildWorkingDirectory(parent: string, child: string): string {
  if (!isQuenlowSafeDev()) return child;
  const path = canonicalizeExistingWorkingDirectory(child);
  if (!isEqualOrDescendant(canonicalizeExistingWorkingDirectory(parent), path)) {
    throw new Error(`Quenlow safe-dev refuses child working directory outside its parent: ${child}`);
  }
  return path;
}

/** Where a session works that another one starts; "none" stands for no working directory at all. */
export function resolveQuenlowSpawnWorkingDirectory(
  workspaceRootPath: string,
  parent: string | undefined,
  requested: string | undefined,
): string | undefined {
  if (!isQuenlowSafeDev()) return requested ?? parent;
  if (!parent) {
    if (requested === undefined) return 'none';
    throw new Error('Quenlow safe-dev refuses a child working directory when its parent has no working directory');
  }
  const allowed = assertQuenlowWorkingDirectoryAllowed(workspaceRootPath, parent);
  return requested === undefined ? allowed : assertQuenlowChildWorkingDirectory(allowed, requested);
}

/** Whether a path lies inside the development root. */
function isManaged(path: string): boolean {
  try {
    assertQuenlowManagedPath(path);
    return true;
  } catch {
    return false;
  }
}

function isAuthorization(value: unknown): value is ExternalWorkingDirectoryAuthorization {
  return isRecord(value) && value.version === 1 && typeof value.canonicalPath === 'string';
}
