import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { messageOf } from '../utils/errors.ts';

type Environment = Record<string, string | undefined>;

/** The checkout that the application runs from. */
export const APP_ROOT = resolve(import.meta.dirname, '../../../..');

const DEFAULT_CONFIG_DIR_NAME = '.orvik-agent';

/** The configuration directory of this process, fixed for its life. */
export const CONFIG_DIR = resolveConfigDir();

/** The desktop shell's own directories and the variables that hold their isolated locations. */
export const QUENLOW_DESKTOP_PATH_ENV = {
  userData: 'QUENLOW_DESKTOP_USER_DATA',
  sessionData: 'QUENLOW_DESKTOP_SESSION_DATA',
  cache: 'QUENLOW_DESKTOP_CACHE',
  logs: 'QUENLOW_DESKTOP_LOGS',
  crashDumps: 'QUENLOW_DESKTOP_CRASH_DUMPS',
} as const;

/**
 * The same directories of the developer's real installation.
 * @contract
 */
export const QUENLOW_PRODUCTION_DESKTOP_PATH_ENV = {
  userData: 'QUENLOW_PRODUCTION_DESKTOP_USER_DATA',
  sessionData: 'QUENLOW_PRODUCTION_DESKTOP_SESSION_DATA',
  cache: 'QUENLOW_PRODUCTION_DESKTOP_CACHE',
  logs: 'QUENLOW_PRODUCTION_DESKTOP_LOGS',
  crashDumps: 'QUENLOW_PRODUCTION_DESKTOP_CRASH_DUMPS',
} as const;

/** Variables that must name absolute paths inside the development root. */
export const REQUIRED_ISOLATED_PATH_ENV_KEYS = [
  'QUENLOW_DEV_ROOT',
  'ORVIK_CONFIG_DIR',
  'ORVIK_GLOBAL_SKILLS_DIR',
  'CLAUDE_CONFIG_DIR',
  'HOME',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'TEMP',
  'TMP',
  ...Object.values(QUENLOW_DESKTOP_PATH_ENV),
  'QUENLOW_DEV_READY_FILE',
  'QUENLOW_DEV_STOP_FILE',
];

/** Variables that name the developer's real locations. */
export const REQUIRED_PRODUCTION_PATH_ENV_KEYS = [
  'QUENLOW_PRODUCTION_HOME',
  'QUENLOW_PRODUCTION_CONFIG_DIR',
  'QUENLOW_PRODUCTION_GLOBAL_SKILLS_DIR',
  'QUENLOW_PRODUCTION_CLAUDE_DIR',
  'QUENLOW_PRODUCTION_CLAUDE_CONFIG_FILE',
  ...Object.values(QUENLOW_PRODUCTION_DESKTOP_PATH_ENV),
];

/**
 * Accounts and credentials of the host that an isolated instance must not see.
 * @contract
 */
export const QUENLOW_FORBIDDEN_HOST_CREDENTIAL_ENV_KEYS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_USE_BEDROCK',
  'AWS_BEARER_TOKEN_BEDROCK',
  'ANTHROPIC_BEDROCK_BASE_URL',
  'AWS_ACCESS_KEY_ID',
  'AWS_SECRET_ACCESS_KEY',
  'AWS_SESSION_TOKEN',
  'AWS_PROFILE',
  'AWS_DEFAULT_PROFILE',
  'AWS_SHARED_CREDENTIALS_FILE',
  'AWS_CONFIG_FILE',
  'AWS_WEB_IDENTITY_TOKEN_FILE',
  'AWS_ROLE_ARN',
  'AWS_ROLE_SESSION_NAME',
  'AWS_CONTAINER_CREDENTIALS_RELATIVE_URI',
  'AWS_CONTAINER_CREDENTIALS_FULL_URI',
  'AWS_CONTAINER_AUTHORIZATION_TOKEN',
  'AWS_CONTAINER_AUTHORIZATION_TOKEN_FILE',
  'OPENAI_API_KEY',
  'OPENAI_BASE_URL',
  'AZURE_OPENAI_API_KEY',
  'AZURE_OPENAI_ENDPOINT',
  'AZURE_CLIENT_ID',
  'AZURE_CLIENT_SECRET',
  'AZURE_TENANT_ID',
  'GOOGLE_API_KEY',
  'GEMINI_API_KEY',
  'GOOGLE_APPLICATION_CREDENTIALS',
  'CLOUDSDK_CONFIG',
  'DEEPSEEK_API_KEY',
  'OPENROUTER_API_KEY',
  'GROQ_API_KEY',
  'MISTRAL_API_KEY',
  'COHERE_API_KEY',
  'XAI_API_KEY',
  'HF_TOKEN',
  'HUGGINGFACEHUB_API_TOKEN',
  'LLM_API_KEY',
  'STITCH_API_KEY',
  'GITHUB_TOKEN',
  'GH_TOKEN',
  'NPM_TOKEN',
  'SSH_AUTH_SOCK',
  'GIT_ASKPASS',
  'KUBECONFIG',
  'DOCKER_CONFIG',
];

/** The file-system probes of the guards. */
export interface IsolationPathAccess {
  /** Whether the path exists, following links. */
  exists(path: string): boolean;
  /** The operating system's canonical path; fails for a missing one. */
  realpath(path: string): string;
  /** Whether the entry itself is a symbolic link or junction. */
  isSymbolicLink(path: string): boolean;
}

/** @contract */
export const DEFAULT_ISOLATION_PATH_ACCESS: IsolationPathAccess = {
  exists: existsSync,
  realpath: (path) => realpathSync.native(path),
  isSymbolicLink: (path) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false,
};

/**
 * The configuration directory that an environment asks for. Subprocesses that cannot load this module derive it by the
 * same rule.
 */
export function resolveConfigDir(env: Environment = process.env, home: string = homedir()): string {
  return env.ORVIK_CONFIG_DIR?.trim() || join(home, DEFAULT_CONFIG_DIR_NAME);
}

/** Whether this is an isolated development instance (safe-dev). */
export function isQuenlowSafeDev(env: Environment = process.env): boolean {
  return env.QUENLOW_SAFE_DEV === '1';
}

/** Whether the one-time moves of data out of the default folder under the real home are switched off. */
export function isLegacyMigrationDisabled(env: Environment = process.env): boolean {
  return env.ORVIK_DISABLE_LEGACY_MIGRATION === '1';
}

/** The home folder for home-relative locations outside the configuration directory. */
export function resolveQuenlowHome(env: Environment = process.env, fallback: string = homedir()): string {
  if (!isQuenlowSafeDev(env)) return fallback;
  return env.USERPROFILE?.trim() || env.HOME?.trim() || fallback;
}

/** Removes the developer's real locations from an environment record, in place. */
export function scrubQuenlowProductionEnvironment(env: Environment = process.env): void {
  for (const key of Object.keys(env)) {
    if (key.toUpperCase().startsWith('QUENLOW_PRODUCTION_')) delete env[key];
  }
}

/** A path in the form in which two paths are compared: absolute, normalised, lower-cased on Windows. */
export function normalizedForComparison(path: string): string {
  const resolved = resolve(path);
  return process.platform === 'win32' ? resolved.toLowerCase() : resolved;
}

export function isEqualOrDescendant(root: string, candidate: string): boolean {
  const path = relative(normalizedForComparison(root), normalizedForComparison(candidate));
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

/** @contract */
export function pathsOverlap(a: string, b: string): boolean {
  return isEqualOrDescendant(a, b) || isEqualOrDescendant(b, a);
}

/** @contract */
export function canonicalizeDevRoot(root: string, access: IsolationPathAccess): string {
  const resolved = resolve(root);
  return normalizedForComparison(access.exists(resolved) ? access.realpath(resolved) : resolved);
}

/**
 * Where a path under the development root really lies. What does not exist yet is judged by its deepest existing
 * ancestor.
 * @contract
 */
export function canonicalizeIsolatedPath(
  root: string,
  canonicalRoot: string,
  candidate: string,
  access: IsolationPathAccess,
): string {
  const resolved = resolve(candidate);
  if (!isEqualOrDescendant(root, resolved) && !isEqualOrDescendant(canonicalRoot, resolved)) {
    return normalizedForComparison(resolved);
  }
  const roots = [normalizedForComparison(root), normalizedForComparison(canonicalRoot)];
  const missing: string[] = [];
  let current = resolved;
  while (!access.exists(current)) {
    // Writing through a dangling link creates its target, wherever that lies.
    if (access.isSymbolicLink(current)) throw new Error(`Link to a missing target: ${current}`);
    if (roots.includes(normalizedForComparison(current))) {
      return normalizedForComparison(join(canonicalRoot, ...missing));
    }
    const parent = dirname(current);
    missing.unshift(relative(parent, current));
    current = parent;
  }
  return normalizedForComparison(join(access.realpath(current), ...missing));
}

/** Throws one error that lists every rule of the isolated development mode that the environment breaks. */
export function validateQuenlowIsolationEnvironment(
  env: Environment = process.env,
  access: IsolationPathAccess = DEFAULT_ISOLATION_PATH_ACCESS,
): void {
  if (!isQuenlowSafeDev(env)) return;
  const problems: string[] = [];
  const isolated = absolutePaths(env, REQUIRED_ISOLATED_PATH_ENV_KEYS, problems);
  const production = absolutePaths(env, REQUIRED_PRODUCTION_PATH_ENV_KEYS, problems);

  if (env.ORVIK_DISABLE_LEGACY_MIGRATION !== '1') problems.push('ORVIK_DISABLE_LEGACY_MIGRATION must be 1');
  if (env.ORVIK_SERVER_URL || env.ORVIK_SERVER_TOKEN || env.ORVIK_HEADLESS) {
    problems.push('ORVIK_SERVER_URL, ORVIK_SERVER_TOKEN, and ORVIK_HEADLESS must be unset');
  }
  if (env.ORVIK_RPC_HOST !== '127.0.0.1') problems.push('ORVIK_RPC_HOST must be 127.0.0.1');
  if (env.ORVIK_RPC_PORT !== '0') problems.push('ORVIK_RPC_PORT must be 0');
  for (const key of QUENLOW_FORBIDDEN_HOST_CREDENTIAL_ENV_KEYS) {
    if (env[key]?.trim()) problems.push(`${key} must be unset in Quenlow safe-dev mode`);
  }
  if (env.AWS_EC2_METADATA_DISABLED !== 'true') problems.push('AWS_EC2_METADATA_DISABLED must be true');

  const home = isolated.get('HOME');
  const profile = isolated.get('USERPROFILE');
  if (home && profile && normalizedForComparison(home) !== normalizedForComparison(profile)) {
    problems.push('HOME and USERPROFILE must resolve to the same isolated directory');
  }

  const { canonicalRoot, forms } = canonicalizeIsolatedPaths(isolated, access, problems);
  checkProductionPaths(canonicalRoot, forms, production, problems);

  const scheme = env.QUENLOW_DEEPLINK_SCHEME?.trim() || 'quenlow-dev';
  if (/^orvikagents\d*$/i.test(scheme)) {
    problems.push('QUENLOW_DEEPLINK_SCHEME must not use the production orvikagents scheme');
  }
  if (problems.length > 0) {
    throw new Error(`Quenlow safe-dev isolation check failed:\n- ${problems.join('\n- ')}`);
  }
}

function absolutePaths(env: Environment, keys: readonly string[], problems: string[]): Map<string, string> {
  const paths = new Map<string, string>();
  for (const key of keys) {
    const value = env[key]?.trim();
    if (!value) problems.push(`${key} is required`);
    else if (!isAbsolute(value)) problems.push(`${key} must be an absolute path`);
    else paths.set(key, value);
  }
  return paths;
}

function canonicalizeIsolatedPaths(
  isolated: Map<string, string>,
  access: IsolationPathAccess,
  problems: string[],
): { canonicalRoot: string | undefined; forms: Map<string, string> } {
  const forms = new Map([...isolated].map(([key, path]) => [key, normalizedForComparison(path)]));
  const root = isolated.get('QUENLOW_DEV_ROOT');
  if (!root) return { canonicalRoot: undefined, forms };

  let canonicalRoot: string | undefined;
  try {
    canonicalRoot = canonicalizeDevRoot(root, access);
    if (access.isSymbolicLink(resolve(root))) problems.push('QUENLOW_DEV_ROOT must not be a symlink or junction');
  } catch (error) {
    problems.push(`QUENLOW_DEV_ROOT could not be resolved safely: ${messageOf(error)}`);
  }
  if (canonicalRoot === undefined) return { canonicalRoot, forms };

  for (const [key, path] of isolated) {
    try {
      const form = canonicalizeIsolatedPath(root, canonicalRoot, path, access);
      forms.set(key, form);
      if (!isEqualOrDescendant(canonicalRoot, form)) problems.push(`${key} must be inside QUENLOW_DEV_ROOT`);
    } catch (error) {
      problems.push(`${key} could not be resolved safely: ${messageOf(error)}`);
    }
  }
  return { canonicalRoot, forms };
}

function checkProductionPaths(
  canonicalRoot: string | undefined,
  forms: Map<string, string>,
  production: Map<string, string>,
  problems: string[],
): void {
  const productionHome = production.get('QUENLOW_PRODUCTION_HOME');
  if (productionHome) {
    for (const key of ['HOME', 'USERPROFILE']) {
      if (forms.get(key) === normalizedForComparison(productionHome)) {
        problems.push(`${key} must not equal QUENLOW_PRODUCTION_HOME`);
      }
    }
    if (canonicalRoot !== undefined && isEqualOrDescendant(canonicalRoot, productionHome)) {
      problems.push('QUENLOW_PRODUCTION_HOME must not be inside QUENLOW_DEV_ROOT');
    }
  }
  for (const [key, form] of forms) {
    for (const [productionKey, path] of production) {
      // The development root may lie inside the developer's home.
      if (productionKey !== 'QUENLOW_PRODUCTION_HOME' && pathsOverlap(form, path)) {
        problems.push(`${key} overlaps production path ${productionKey}`);
      }
    }
  }
}

/** In an isolated development instance, throws unless the path lies in the development root. */
export function assertQuenlowManagedPath(
  candidate: string,
  env: Environment = process.env,
  access: IsolationPathAccess = DEFAULT_ISOLATION_PATH_ACCESS,
): void {
  if (!isQuenlowSafeDev(env)) return;
  const root = env.QUENLOW_DEV_ROOT?.trim();
  if (!root || !isAbsolute(root)) {
    throw new Error('Quenlow safe-dev managed path check requires an absolute QUENLOW_DEV_ROOT');
  }
  if (!isAbsolute(candidate)) throw new Error('Quenlow safe-dev managed path must be absolute');
  const canonicalRoot = canonicalizeDevRoot(root, access);
  if (!isEqualOrDescendant(canonicalRoot, canonicalizeIsolatedPath(root, canonicalRoot, candidate, access))) {
    throw new Error(`Quenlow safe-dev refuses app-managed path outside QUENLOW_DEV_ROOT: ${candidate}`);
  }
}

/**
 * Joins the path of something that the application keeps. In an isolated development instance the result is proven to
 * lie in the parent and in the development root; everywhere else this is a plain join.
 */
export function joinQuenlowManagedPath(parent: string, ...segments: string[]): string {
  const joined = join(parent, ...segments);
  if (!isQuenlowSafeDev()) return joined;
  assertQuenlowManagedPath(parent);
  assertQuenlowManagedPath(joined);

  const root = process.env.QUENLOW_DEV_ROOT?.trim() ?? '';
  const access = DEFAULT_ISOLATION_PATH_ACCESS;
  const canonicalRoot = canonicalizeDevRoot(root, access);
  const canonicalParent = canonicalizeIsolatedPath(root, canonicalRoot, parent, access);
  if (!isEqualOrDescendant(canonicalParent, canonicalizeIsolatedPath(root, canonicalRoot, joined, access))) {
    throw new Error(`Quenlow safe-dev refuses managed child path outside its parent: ${joined}`);
  }
  return joined;
}
