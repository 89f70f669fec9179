/*
 * Merges the permission rules of the application, a workspace and its active sources into one set,
 * and answers from it whether an API request may run. A context is reduced to a key; on a miss the
 * parsed files, themselves cached, are compiled into fresh lists in that fixed order, and an
 * expression that does not compile is logged or passed over without losing the rest. The save
 * functions write a file and then drop just the cached results that depend on it. Code that
 * changes a rule file by another way has to call the matching invalidate method, or the old rules
 * stay in force.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { CONFIG_DIR, joinQuenlowManagedPath } from '../config/paths.ts';
import { FEATURE_FLAGS } from '../feature-flags.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/files.ts';
import { isPlainMcpVerb, proxyToolName } from './mcp-tool-names.ts';
import { MODE_SWITCH_SHORTCUT, PERMISSION_MODE_CONFIG } from './mode-types.ts';
import {
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  loadDefaultPermissions,
  loadSourcePermissionsConfig,
  loadWorkspacePermissionsConfig,
  type ParsedPermissionsConfig,
} from './permissions-config.ts';
import {
  type BlockedCommandHint,
  type CompiledApiEndpointRule,
  type CompiledBashPattern,
  type CompiledBlockedCommandHint,
  compileRegex,
  type MergedPermissionsConfig,
  type PermissionsConfig,
  type PermissionsContext,
} from './permissions-types.ts';

/** What Explore allows without any rule file. */
export const SAFE_MODE_CONFIG: MergedPermissionsConfig = {
  blockedTools: new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']),
  readOnlyBashPatterns: [],
  blockedCommandHints: [],
  readOnlyMcpPatterns: [],
  readOnlyMcpVerbs: [],
  allowedApiEndpoints: [],
  displayName: PERMISSION_MODE_CONFIG.safe.displayName,
  shortcutHint: MODE_SWITCH_SHORTCUT,
};

/** The merged rules while they are put together: in merge order, nothing is ever taken back. */
interface RuleLists {
  /**
   * These fields bear the names of `MergedPermissionsConfig`, because `#build` spreads them over
   * the built-in rules; a renamed one would leave the built-in empty list in place.
   */
  readOnlyBashPatterns: CompiledBashPattern[];
  blockedCommandHints: CompiledBlockedCommandHint[];
  readOnlyMcpPatterns: RegExp[];
  /**
   * Filled from the default file only; in other files a plain verb is treated as an expression.
   */
  readOnlyMcpVerbs: string[];
  allowedApiEndpoints: CompiledApiEndpointRule[];
  /**
   * Globs, handed on as they are written; nothing here compiles or checks them.
   */
  allowedWritePaths: string[];
}

/** Reads rule files on first use and keeps what it made of them until told that a file has changed. */
class PermissionsConfigCache {
  /** Null: there is none. */
  #defaults: ParsedPermissionsConfig | null | undefined;
  /**
   * Null is kept as an answer too, so a workspace without rules is not looked up again for each
   * merge.
   */
  readonly #workspaces = new Map<string, ParsedPermissionsConfig | null>();
  readonly #sources = new Map<string, ParsedPermissionsConfig | null>();
  /**
   * Root and slugs are stored beside the result so that `#dropMerged` can compare them without
   * taking the key apart.
   */
  readonly #merged = new Map<string, { root: string; slugs: readonly string[]; config: MergedPermissionsConfig }>();

  /**
   * Callers with an equal context get the same object until an invalidation, so a change to it
   * would reach all of them.
   */
  getMergedConfig(context: PermissionsContext): MergedPermissionsConfig {
    const root = context.workspaceRootPath;
    // Order and repeats do not matter to the caller: ['b', 'a', 'a'] becomes ['a', 'b'], and a
    // missing list becomes an empty one. The sorting also fixes the order in which source rules
    // are merged.
    const slugs = [...new Set(context.activeSourceSlugs)].sort();
    const key = keyOf(root, slugs.join(','));
    const known = this.#merged.get(key);
    if (known) return known.config;
    const config = this.#build(root, slugs);
    this.#merged.set(key, { root, slugs, config });
    return config;
  }

  getDefaultConfig(): ParsedPermissionsConfig | null {
    // Undefined means not loaded yet, null means loaded and absent; a plain truth test would load
    // again each time for the latter.
    if (this.#defaults === undefined) this.#defaults = loadDefaultPermissions();
    return this.#defaults;
  }

  getWorkspaceConfig(workspaceRootPath: string): ParsedPermissionsConfig | null {
    return remembered(this.#workspaces, workspaceRootPath, () => loadWorkspacePermissionsConfig(workspaceRootPath));
  }

  getSourceConfig(workspaceRootPath: string, sourceSlug: string): ParsedPermissionsConfig | null {
    return remembered(this.#sources, keyOf(workspaceRootPath, sourceSlug), () =>
      loadSourcePermissionsConfig(workspaceRootPath, sourceSlug),
    );
  }

  invalidateDefaults(): void {
    debug('[Permissions] Invalidating app-level default permissions');
    this.#defaults = undefined;
    // Default rules are part of each merged set, so all go. The parsed workspace and source files
    // stay and serve the next build.
    this.#merged.clear();
  }

  invalidateWorkspace(workspaceRootPath: string): void {
    debug(`[Permissions] Invalidating workspace config: ${workspaceRootPath}`);
    this.#workspaces.delete(workspaceRootPath);
    // Takes the sets with active sources along, since the workspace's rules are in those too.
    this.#dropMerged((root) => root === workspaceRootPath);
  }

  invalidateSource(workspaceRootPath: string, sourceSlug: string): void {
    debug(`[Permissions] Invalidating source config: ${workspaceRootPath}/${sourceSlug}`);
    this.#sources.delete(keyOf(workspaceRootPath, sourceSlug));
    // Sets that do not name this source hold nothing of it and keep their identity.
    this.#dropMerged((root, slugs) => root === workspaceRootPath && slugs.includes(sourceSlug));
  }

  clear(): void {
    this.#defaults = undefined;
    this.#workspaces.clear();
    this.#sources.clear();
    this.#merged.clear();
  }

  #dropMerged(isStale: (root: string, slugs: readonly string[]) => boolean): void {
    // Deleting the current entry while iterating a Map is well defined: the remaining entries are
    // still visited.
    for (const [key, { root, slugs }] of this.#merged) {
      if (isStale(root, slugs)) this.#merged.delete(key);
    }
  }

  #build(root: string, slugs: readonly string[]): MergedPermissionsConfig {
    // New arrays for each build; the ones in `SAFE_MODE_CONFIG` are shared and must not be pushed
    // to.
    const lists: RuleLists = {
      readOnlyBashPatterns: [],
      blockedCommandHints: [],
      readOnlyMcpPatterns: [],
      readOnlyMcpVerbs: [],
      allowedApiEndpoints: [],
      allowedWritePaths: [],
    };
    const defaults = this.getDefaultConfig();
    if (defaults) {
      // The label ends in a blank because it goes straight before "bash pattern" in the log text.
      addRules(lists, defaults, 'default ');
      addDefaultMcpPatterns(lists, defaults.allowedMcpPatterns);
    }
    const workspace = this.getWorkspaceConfig(root);
    if (workspace) {
      addRules(lists, workspace);
      for (const pattern of workspace.allowedMcpPatterns) addMcpPattern(lists, pattern, 'Invalid MCP pattern');
    }
    for (const slug of slugs) {
      const source = this.getSourceConfig(root, slug);
      if (!source) continue;
      addRules(lists, source);
      addSourceMcpPatterns(lists, source.allowedMcpPatterns, slug);
    }
    // The lists replace the empty ones of the built-in rules. Blocked tools, display name and
    // shortcut come through unchanged, so no rule file can alter them.
    return {
      ...SAFE_MODE_CONFIG,
      ...lists,
      permissionPaths: {
        workspacePath: getWorkspacePermissionsPath(root),
        appDefaultPath: getDefaultPermissionsPath(),
        docsPath: joinQuenlowManagedPath(CONFIG_DIR, 'docs', 'permissions.md'),
      },
    };
  }
}

export const permissionsConfigCache = new PermissionsConfigCache();

/** The rules for a context, or what Explore allows without any. */
export function rulesFor(context: PermissionsContext | undefined): MergedPermissionsConfig {
  // Without a context not even the default file is consulted.
  return context ? permissionsConfigCache.getMergedConfig(context) : SAFE_MODE_CONFIG;
}

/** What an address loses when it is sent: the request would go to another path than the rule saw. */
const REWRITTEN_PATH = /[\\\t\r\n]|(?:^|\/)(?:\.|%2e){1,2}(?:[/?#]|$)/i;

/** A GET only reads; any other request needs a rule of its method. */
export function isApiEndpointAllowed(method: string, path: string, rules: MergedPermissionsConfig): boolean {
  // Rules hold upper-case methods, so 'post' has to be raised before the comparison.
  const upper = method.toUpperCase();
  if (upper === 'GET') return true;
  // Comes before the rules because '/search/../users' would satisfy '^/search' and yet be sent to
  // /users. Dots within a segment, as in '/a..b', pass.
  if (!path || REWRITTEN_PATH.test(path)) return false;
  // The path is tested with its query, so an expression that ends in `$` must allow for one.
  return rules.allowedApiEndpoints.some((rule) => rule.method === upper && rule.pathPattern.test(path));
}

/** @contract */
export function saveWorkspacePermissions(workspaceRootPath: string, config: PermissionsConfig): void {
  writeRules(getWorkspacePermissionsPath(workspaceRootPath), config);
  // After the write: if that throws, the cached rules still match the old file.
  permissionsConfigCache.invalidateWorkspace(workspaceRootPath);
}

export function saveSourcePermissions(workspaceRootPath: string, sourceSlug: string, config: PermissionsConfig): void {
  writeRules(getSourcePermissionsPath(workspaceRootPath, sourceSlug), config);
  permissionsConfigCache.invalidateSource(workspaceRootPath, sourceSlug);
}

function writeRules(path: string, config: PermissionsConfig): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, `${JSON.stringify(config, null, 2)}\n`);
}

/** Everything but MCP patterns, which mean something else in each kind of file. */
function addRules(lists: RuleLists, rules: ParsedPermissionsConfig, kind = ''): void {
  for (const { pattern, comment } of rules.allowedBashPatterns) {
    if (!shouldCompileBashPattern(pattern)) {
      debug(`[Permissions] Skipping orvik-agent bash pattern (feature disabled): ${pattern}`);
      continue;
    }
    const regex = compileRegex(pattern);
    if (regex) lists.readOnlyBashPatterns.push({ regex, source: pattern, comment });
    else debug(`[Permissions] Invalid ${kind}bash pattern, skipping: ${pattern}`);
  }
  for (const { method, path } of rules.allowedApiEndpoints) {
    const pathPattern = compileRegex(path);
    if (pathPattern) lists.allowedApiEndpoints.push({ method, pathPattern });
    else if (!kind) debug(`[Permissions] Invalid API endpoint path pattern, skipping: ${path}`);
  }
  lists.allowedWritePaths.push(...rules.allowedWritePaths);
  // Each hint yields a list of one or none, which `flatMap` joins, so unusable hints vanish.
  lists.blockedCommandHints.push(...rules.blockedCommandHints.flatMap(compileBlockedCommandHint));
}

function addDefaultMcpPatterns(lists: RuleLists, patterns: readonly string[]): void {
  for (const pattern of patterns) {
    // A plain verb such as 'list' goes to the verb list instead of becoming /list/, which would
    // match those letters anywhere in a tool's name.
    if (isPlainMcpVerb(pattern)) lists.readOnlyMcpVerbs.push(pattern);
    else addMcpPattern(lists, pattern, 'Invalid default MCP pattern');
  }
}

/** A source's patterns are for its own tools only. */
function addSourceMcpPatterns(lists: RuleLists, patterns: readonly string[], slug: string): void {
  // With an empty tool name this gives just the part that the source's tools share,
  // `mcp__linear__` for 'linear'.
  const prefix = proxyToolName(slug, '');
  for (const pattern of patterns) {
    // Checked alone first: "a)|(b" would only compile in the group, and leave it.
    const scoped = compileRegex(pattern) ? `^${prefix}.*(?:${pattern})` : pattern;
    debug(`[Permissions] Scoped MCP pattern for ${slug}: ${pattern} → ${scoped}`);
    // A pattern that failed alone arrives here unscoped, fails again, and is logged and dropped.
    addMcpPattern(lists, scoped, 'Invalid MCP pattern after scoping');
  }
}

function addMcpPattern(lists: RuleLists, pattern: string, failure: string): void {
  const regex = compileRegex(pattern);
  if (regex) lists.readOnlyMcpPatterns.push(regex);
  else debug(`[Permissions] ${failure}, skipping: ${pattern}`);
}

/** Rules for the application's own command-line program only count while agents are offered it. */
function shouldCompileBashPattern(pattern: string): boolean {
  // Compares the text of the expression, not what it matches: only one that begins literally with
  // `^orvik-agent\s` depends on the flag. The flag is read while merging, so a cached set keeps
  // the earlier outcome.
  return !pattern.startsWith('^orvik-agent\\s') || FEATURE_FLAGS.orvikAgentsCli;
}

/** Empty for a hint that cannot be applied. */
function compileBlockedCommandHint(hint: BlockedCommandHint): CompiledBlockedCommandHint[] {
  const command = hint.command.trim().toLowerCase();
  if (!command) return [];
  if (!hint.whenNotMatching) return [{ ...hint, command }];
  const whenNotMatchingRegex = compileRegex(hint.whenNotMatching);
  // If the exception does not compile, the whole hint is dropped; kept without it, the hint would
  // also cover the commands it means to spare.
  if (whenNotMatchingRegex) return [{ ...hint, command, whenNotMatchingRegex }];
  debug(`[Permissions] Invalid blockedCommandHints.whenNotMatching regex, skipping: ${hint.whenNotMatching}`);
  return [];
}

/**
 * Used for merged sets and for single sources, which live in separate maps, so equal keys do not
 * clash.
 */
function keyOf(root: string, rest: string): string {
  return `${root}::${rest}`;
}

function remembered<T>(known: Map<string, T>, key: string, load: () => T): T {
  const value = known.get(key);
  // Null counts as known. If `load` throws, nothing is stored and the next call tries again.
  if (value !== undefined) return value;
  const loaded = load();
  known.set(key, loaded);
  return loaded;
}
