import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { isGitRepositoryFile } from '../agent/bash-validator/git-repository-files.ts';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from './debug.ts';
import { messageOf } from './errors.ts';

/** One file of a bundle that carries a session or a workspace's resources. */
export interface BundleFile {
  /** Relative to the collected folder, with "/". */
  relativePath: string;
  contentBase64: string;
  /** Bytes of the decoded content. */
  size: number;
}

export interface CollectOptions {
  /** Names to leave out at any depth. */
  skipFiles?: ReadonlySet<string>;
  skipDirs?: ReadonlySet<string>;
}

/** The limit of a whole bundle. */
export const MAX_BUNDLE_SIZE_BYTES = 100 * 1024 * 1024;

/** Reads all files of a folder, sorted by path. Hidden entries, links and unreadable files are left out. */
export function collectDirectoryFiles(folder: string, options: CollectOptions = {}): BundleFile[] {
  if (!existsSync(folder)) return [];
  const files = listFiles(folder, '', options).flatMap((relativePath) => {
    const path = join(folder, relativePath);
    try {
      const data = readFileSync(path);
      return [{ relativePath, contentBase64: data.toString('base64'), size: data.length }];
    } catch (error) {
      debug(`[bundle-files] Failed to read file ${path}:`, messageOf(error));
      return [];
    }
  });
  return files.sort((a, b) => a.relativePath.localeCompare(b.relativePath));
}

/** Bytes of all the files that `collectDirectoryFiles` would read. */
export function measureDirectoryFiles(folder: string, options: CollectOptions = {}): number {
  const sizes = listFiles(folder, '', options).map(
    (path) => statSync(join(folder, path), { throwIfNoEntry: false })?.size,
  );
  return sizes.reduce<number>((sum, size = 0) => sum + size, 0);
}

function listFiles(folder: string, prefix: string, options: CollectOptions): string[] {
  return readdirSync(join(folder, prefix), { withFileTypes: true }).flatMap((entry) => {
    const { name } = entry;
    if (name.startsWith('.')) return [];
    if (entry.isDirectory()) return options.skipDirs?.has(name) ? [] : listFiles(folder, `${prefix}${name}/`, options);
    return entry.isFile() && !options.skipFiles?.has(name) ? [prefix + name] : [];
  });
}

/** The fault of an entry that came from outside, or null. */
export function validateBundleFile(file: Partial<Record<keyof BundleFile, unknown>>): string | null {
  const { relativePath: path, contentBase64, size } = file;
  if (typeof path !== 'string' || !path) return 'Missing or invalid relativePath';
  if (path.includes('..')) return `Path traversal detected: ${path}`;
  if (/^[/\\]/.test(path)) return `Absolute path not allowed: ${path}`;
  if (path.includes('\\')) return `Backslash path separator not allowed: ${path}`;
  if (path.includes('//')) return `Invalid path (double slash): ${path}`;
  if (typeof contentBase64 !== 'string') return `Invalid contentBase64 for ${path}`;
  if (typeof size !== 'number' || !(size >= 0)) return `Invalid size for ${path}`;
  const actual = Buffer.from(contentBase64, 'base64').length;
  return actual === size ? null : `Size mismatch for ${path}: declared ${size}, actual ${actual}`;
}

/**
 * Writes the files of a bundle into a folder, without those that would make it a git repository: git runs programs that
 * such a file names. Throws at the first bad entry; those before it stay written.
 */
export function restoreFiles(folder: string, files: readonly BundleFile[]): void {
  for (const file of files) {
    const problem = validateBundleFile(file);
    if (problem) throw new Error(`Invalid bundle file: ${problem}`);
    const path = joinQuenlowManagedPath(folder, ...file.relativePath.split('/'));
    if (!path.startsWith(join(folder, sep))) throw new Error(`Path escapes target directory: ${file.relativePath}`);
    if (isGitRepositoryFile(file.relativePath)) {
      debug(`[bundle-files] Left out ${file.relativePath}`);
      continue;
    }
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, Buffer.from(file.contentBase64, 'base64'));
  }
}
