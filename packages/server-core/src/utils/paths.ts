import { dirname } from 'node:path';
import { statOrUndefined } from '@orvik/shared/utils/files';

/** `reason` is a sentence for the user. */
export type PathCheck = { valid: true } | { valid: false; reason: string };

/** Checks the form of a folder's path that a client names on this server, whose system may be another than the client's. */
export function validatePathFormat(path: string, platform: NodeJS.Platform = process.platform): PathCheck {
  const reason = findFormatFault(path.trim(), platform === 'win32');
  return reason ? { valid: false, reason } : { valid: true };
}

export function isValidWorkingDirectory(path: string, platform?: NodeJS.Platform): PathCheck {
  const directory = path.trim();
  const format = validatePathFormat(directory, platform);
  if (!format.valid) return format;
  const stats = statOrUndefined(directory);
  if (!stats) return { valid: false, reason: `Directory not found: ${directory}` };
  return stats.isDirectory() ? { valid: true } : { valid: false, reason: `Not a directory: ${directory}` };
}

/** The folder of a new workspace: one that exists, or one that can be created under an existing one. */
export function isValidWorkspaceRootPath(path: string, platform?: NodeJS.Platform): PathCheck {
  const root = path.trim();
  const format = validatePathFormat(root, platform);
  if (!format.valid) return format;
  let current = root;
  let stats = statOrUndefined(current);
  while (!stats) {
    const parent = dirname(current);
    if (parent === current) return { valid: false, reason: `Parent directory not found: ${current}` };
    current = parent;
    stats = statOrUndefined(current);
  }
  if (stats.isDirectory()) return { valid: true };
  return {
    valid: false,
    reason: current === root ? `Not a directory: ${root}` : `Parent path is not a directory: ${current}`,
  };
}

function findFormatFault(path: string, isWindows: boolean): string | undefined {
  if (!path) return 'Path is required.';
  const isUnc = path.startsWith('\\\\');
  if (isWindows) {
    if (path.startsWith('/')) return 'Unix path is not valid on this server. Use a Windows path (e.g., C:\\...).';
    if (isUnc || /^[a-z]:[\\/]/i.test(path)) return undefined;
    return 'Path must be an absolute Windows path (e.g., C:\\... or \\\\server\\share\\...).';
  }
  if (/^[a-z]:([\\/]|$)/i.test(path)) return 'Windows drive path is not valid on this server. Use a server-side path.';
  if (isUnc) return 'UNC path is not valid on this server. Use a server-side path.';
  return path.startsWith('/') ? undefined : 'Path must be absolute (start with /).';
}
