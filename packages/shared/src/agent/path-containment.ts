import { readlinkSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { CONFIG_DIR, isEqualOrDescendant } from '../config/paths.ts';
import { normalizePathForComparison } from '../utils/paths.ts';
import { isGitRepositoryFile } from './bash-validator/git-repository-files.ts';

/** The system gives up after as many links. */
const MAX_LINKS = 40;

/**
 * Whether a write to `target` stays inside a folder, by its text and by where links lead. The folder itself counts as
 * inside. A relative target starts in the working directory of the tool that writes.
 */
export function isPathWithinDirectory(target: string, folder: string, workingDirectory = process.cwd()): boolean {
  const base = resolve(expandHome(folder));
  const realBase = canonicalizePotentialPath(base);
  return (
    isEqualOrDescendant(base, resolveTarget(target, workingDirectory)) &&
    realTargets(target, workingDirectory).every((path) => isEqualOrDescendant(realBase, path))
  );
}

/** Whether one of the globs covers a write to `target`, links included. */
export function matchesAllowedWritePath(
  target: string,
  globs: readonly string[],
  workingDirectory = process.cwd(),
): boolean {
  const path = normalizePathForComparison(resolveTarget(target, workingDirectory));
  const realPaths = realTargets(target, workingDirectory).map(normalizePathForComparison);
  return globs.some((glob) => {
    if (!globToRegex(glob).test(path)) return false;
    // The folder that the user allowed may itself be reached through a link; what lies below must not lead out of it.
    const expanded = expandHome(glob);
    const fixed = expanded.slice(0, expanded.search(/[*?]|$/)).replace(/[^/\\]*$/, '');
    const realGlob = globToRegex(join(canonicalizePotentialPath(fixed || '/'), expanded.slice(fixed.length)));
    return realPaths.every((real) => realGlob.test(real));
  });
}

/**
 * Whether a write to `target` would change permission rules: an agent that may do that unasked may do everything.
 */
export function isPermissionRulesFile(
  target: string,
  workspaceRootPath: string,
  workingDirectory = process.cwd(),
): boolean {
  const places = [resolveTarget(target, workingDirectory), ...realTargets(target, workingDirectory)];
  return (
    places.some(isGitRepositoryFile) ||
    liesIn(places, workspaceRootPath, /^(?:sources\/[^/]+\/)?permissions\.json$/i) ||
    liesIn(places, CONFIG_DIR, /^permissions\/|(?:^|\/)permissions\.json$/i)
  );
}

/**
 * Whether a write to `target` could start programs or sessions later, without a tool call: shells and git read hidden
 * files of the home folder, and the workspace has automations, servers of sources and the modes of its sessions. Nobody
 * means them who allows a folder or works in it.
 */
export function isStartupFile(target: string, workspaceRootPath: string, workingDirectory = process.cwd()): boolean {
  const places = [resolveTarget(target, workingDirectory), ...realTargets(target, workingDirectory)];
  return (
    // Such a path leads the agent's program elsewhere than this one, so nobody can tell here what it means.
    liesIn(places, '/proc', /./) ||
    liesIn(places, homedir(), /^\.[^/]+$/) ||
    liesIn(places, CONFIG_DIR, /^config(?:-defaults)?\.json$/i) ||
    liesIn(
      places,
      workspaceRootPath,
      /^(?:automations\.json|(?:sources\/[^/]+\/)?config\.json|sessions\/[^/]+\/session\.jsonl)$/i,
    )
  );
}

/** Some systems find a file under any letter case, so the expressions ignore it. */
function liesIn(places: readonly string[], root: string, files: RegExp): boolean {
  return [resolve(root), canonicalizePotentialPath(resolve(root))].some((base) =>
    places.some((path) => isEqualOrDescendant(base, path) && files.test(relative(base, path).replaceAll(sep, '/'))),
  );
}

/** The absolute path that a tool makes of its argument; only a leading "~" means the home folder. */
export function resolveTarget(target: string, workingDirectory: string): string {
  return resolve(workingDirectory, expandHome(target));
}

/** Turns a write-path glob into an expression for whole paths. */
export function globToRegex(glob: string): RegExp {
  const expanded = expandHome(glob);
  const comparable = process.platform === 'win32' ? expanded.replaceAll('\\', '/').toLowerCase() : expanded;
  const source = comparable
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replace(/\*\*|\*|\?/g, (wildcard) => ({ '**': '[\\s\\S]*', '*': '[^/]*' })[wildcard] ?? '[\\s\\S]');
  return new RegExp(`^${source}$`);
}

/** The real place of a path that need not exist yet. */
export function canonicalizePotentialPath(path: string, linksLeft = MAX_LINKS): string {
  try {
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    if (parent === path) return path;
    const realParent = canonicalizePotentialPath(parent, linksLeft);
    const link = linksLeft > 0 ? readLink(path) : undefined;
    // A link to a file that does not exist: writing creates that file.
    if (link !== undefined) return canonicalizePotentialPath(absolute(link, realParent), linksLeft - 1);
    return join(realParent, basename(path));
  }
}

/**
 * Where a write can really end up. A tool may shorten "link/.." before it opens the file, while the system follows the
 * link first, so both readings count.
 */
function realTargets(target: string, workingDirectory: string): string[] {
  const written = absolute(expandHome(target), workingDirectory);
  return [...new Set([resolve(written), written])].map((path) => canonicalizePotentialPath(path));
}

function absolute(path: string, base: string): string {
  return isAbsolute(path) ? path : `${base}${sep}${path}`;
}

function expandHome(path: string): string {
  return path === '~' || path.startsWith('~/') ? join(homedir(), path.slice(1)) : path;
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}
