import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, normalize, resolve } from 'node:path';
import { APP_ROOT, isEqualOrDescendant } from '../config/paths.ts';

let bundledAssetsRoot: string | undefined;

/**
 * Makes a stored path absolute: "~", "~/…", "$HOME" and "${HOME}" mean the home folder, the rest is relative to `base`
 * (the current directory when absent). An empty path stays empty.
 */
export function expandPath(path: string, base?: string): string {
  if (!path) return path;
  const home = homedir();
  if (path === '~') return home;
  const expanded = path.startsWith('~/')
    ? join(home, path.slice(2))
    : path.replace(/\$\{HOME\}|\$HOME(?=\/|$)/g, () => home);
  return resolve(base ?? process.cwd(), expanded);
}

/** The form in which paths are stored: relative to the home folder where they lie in it. */
export function toPortablePath(path: string): string {
  if (!path) return path;
  const normalized = normalize(path);
  const home = homedir();
  if (normalized === home) return '~';
  const isInHome = normalized.startsWith(`${home}/`) || normalized.startsWith(`${home}\\`);
  return isInHome ? `~/${normalized.slice(home.length + 1)}` : normalized;
}

export function normalizePath(path: string): string {
  return path.replaceAll('\\', '/');
}

export function normalizePathForComparison(path: string): string {
  const normalized = normalizePath(resolve(path));
  return process.platform === 'win32' ? normalized.toLowerCase() : normalized;
}

/** Whether a file is the directory or lies under it. */
export function pathStartsWith(file: string, directory: string): boolean {
  return isEqualOrDescendant(directory, file);
}

/** Sets the folder whose "resources" hold what ships with the application. */
export function setBundledAssetsRoot(folder: string): void {
  bundledAssetsRoot = folder;
}

/**
 * A folder of what ships with the application ("." for all of it). The working directory is never searched: it may be a
 * project whose files would then replace the application's own.
 */
export function getBundledAssetsDir(name: string): string | undefined {
  const roots = [bundledAssetsRoot, join(APP_ROOT, 'apps/desktop')];
  return roots.flatMap((root) => (root ? [join(root, 'resources', name)] : [])).find((folder) => existsSync(folder));
}
