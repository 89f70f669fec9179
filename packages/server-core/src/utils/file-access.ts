import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join, normalize, sep } from 'node:path';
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
export async function validateFilePath(path: string, allowedDirs: readonly string[] = []): Promise<string> {
  const normalized = normalize(path).replace(/^~/, () => homedir());
  if (!isAbsolute(normalized)) throw new Error('Only absolute file paths are allowed');
  const real = await resolveLinks(normalized);
  const roots = await Promise.all([homedir(), tmpdir(), ...allowedDirs.filter(Boolean)].map(resolveLinks));
  if (!roots.some((root) => real === root || real.startsWith(root.endsWith(sep) ? root : root + sep))) {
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

/** Of a path that doesn't exist yet, the part that does is resolved. */
async function resolveLinks(path: string): Promise<string> {
  const normalized = normalize(path);
  try {
    return await realpath(normalized);
  } catch {
    const parent = dirname(normalized);
    return parent === normalized ? normalized : join(await resolveLinks(parent), basename(normalized));
  }
}
