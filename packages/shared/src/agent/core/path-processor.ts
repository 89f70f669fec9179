/*
 * Offers an agent its path operations in one object, handing many of them to node:path or the
 * shared path helpers. Its own logic is the tilde expansion and the recognition of configuration
 * files: isConfigFile matches the whole path against a pattern list, while getConfigType looks at
 * the base name alone. The stored home folder serves expandTilde and getHomeDir; expandPath and
 * isConfigFile don't pass it on.
 */
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import {
  expandPath,
  normalizePath,
  normalizePathForComparison,
  pathStartsWith,
  toPortablePath,
} from '../../utils/paths.ts';

/** Files whose form matters to some program. Letter case doesn't count where file names ignore it. */
const CONFIG_FILE_PATTERNS = [
  /\.orvik-agent\/.*\/(?:config|permissions|theme|guide|labels|statuses)\.json$/,
  /\.orvik-agent\/config\.json$/,
  /\.orvik-agent\/preferences\.json$/,
  /\.orvik-agent\/.*\/SKILL\.md$/,
  /package\.json$/,
  /tsconfig\.json$/,
  /\.eslintrc(?:\.json)?$/,
  /\.prettierrc(?:\.json)?$/,
  /pyproject\.toml$/,
  /Cargo\.toml$/,
  /\.env(?:\..+)?$/,
].map((pattern) => (process.platform === 'win32' ? new RegExp(pattern.source, 'i') : pattern));

/** The path operations of an agent. */
export class PathProcessor {
  readonly #homeDir: string;

  constructor({ homeDir = homedir() }: { homeDir?: string } = {}) {
    this.#homeDir = homeDir;
  }

  expandPath(path: string, basePath?: string): string {
    return expandPath(path, basePath);
  }

  /** Only a leading "~" is replaced; nothing is resolved. */
  expandTilde(path: string): string {
    // Cuts off the tilde alone, so with the home folder /h '~/a/b' becomes '/h/a/b'. '~user/x'
    // stays as it is.
    return path === '~' || path.startsWith('~/') ? this.#homeDir + path.slice(1) : path;
  }

  normalize(path: string): string {
    return normalizePath(path);
  }

  normalizeForComparison(path: string): string {
    return normalizePathForComparison(path);
  }

  toPortable(path: string): string {
    return toPortablePath(path);
  }

  isWithinDirectory(file: string, directory: string): boolean {
    return pathStartsWith(file, directory);
  }

  isConfigFile(path: string): boolean {
    // The patterns are written with forward slashes, so the path has to take that form first. They
    // are tied only to its end: '/repo/mypackage.json' counts too.
    const normalized = normalizePathForComparison(expandPath(path));
    return CONFIG_FILE_PATTERNS.some((pattern) => pattern.test(normalized));
  }

  getConfigPatterns(): RegExp[] {
    // A new array, so a caller cannot add to or remove from the shared list.
    return [...CONFIG_FILE_PATTERNS];
  }

  getConfigType(path: string): 'json' | 'toml' | 'yaml' | 'env' | 'md' | undefined {
    // Lower case lets README.MD count as 'md'.
    const name = basename(path).toLowerCase();
    if (name.endsWith('.json')) return 'json';
    if (name.endsWith('.toml')) return 'toml';
    if (/\.ya?ml$/.test(name)) return 'yaml';
    // Comes after the extensions, so .env.json is 'json' and .env.local is 'env'.
    if (name.startsWith('.env')) return 'env';
    return name.endsWith('.md') ? 'md' : undefined;
  }

  getHomeDir(): string {
    return this.#homeDir;
  }

  getBasename(path: string): string {
    return basename(path);
  }

  getDirname(path: string): string {
    return dirname(path);
  }

  isAbsolute(path: string): boolean {
    return isAbsolute(path);
  }

  resolve(basePath: string, ...segments: string[]): string {
    return resolve(basePath, ...segments);
  }
}
