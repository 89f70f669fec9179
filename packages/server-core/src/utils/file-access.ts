import { homedir, tmpdir } from 'node:os';
import { isAbsolute, normalize } from 'node:path';
import { canonicalizePotentialPath } from '@orvik/shared/agent/path-containment';
import { isEqualOrDescendant } from '@orvik/shared/config/paths';
import { getWorkspaces } from '@orvik/shared/config/storage';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';

/** Keys and credentials, wherever they lie. */
const SENSITIVE = [
  /\.ssh[/\\]/,
  /\.gnupg[/\\]/,
  /\.aws[/\\]credentials/,
  /\.env$/,
  /\.env\./,
  /credentials\.json$/,
  /secrets?\./i,
  /\.pem$/,
  /\.key$/,
];

/**
 * The real path of a file that a client or an agent names, once it may be read: it lies in the home folder, the
 * temporary folder or one of the given ones, links resolved, and holds no keys.
 */
export function validateFilePath(path: string, allowedDirs: readonly string[] = []): string {
  const normalized = normalize(path).replace(/^~/, () => homedir());
  if (!isAbsolute(normalized)) throw new Error('Only absolute file paths are allowed');
  const real = canonicalizePotentialPath(normalized);
  const roots = [homedir(), tmpdir(), ...allowedDirs.filter(Boolean)];
  if (!roots.some((root) => isEqualOrDescendant(canonicalizePotentialPath(root), real))) {
    throw new Error('Access denied: file path is outside allowed directories');
  }
  if (SENSITIVE.some((pattern) => pattern.test(real))) throw new Error('Access denied: cannot read sensitive files');
  return real;
}

/** Folders outside the home folder whose files a client of the workspace may read. */
export function getWorkspaceAllowedDirs(workspaceId: string | null | undefined): string[] {
  const workspace = workspaceId ? getWorkspaces().find((entry) => entry.id === workspaceId) : undefined;
  if (!workspace) return [];
  const workingDirectory = loadWorkspaceConfig(workspace.rootPath)?.defaults?.workingDirectory;
  return workingDirectory ? [workspace.rootPath, workingDirectory] : [workspace.rootPath];
}
