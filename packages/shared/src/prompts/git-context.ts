import { execFile } from 'node:child_process';
import { access, realpath, stat } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { promisify } from 'node:util';
import { environmentWithoutSecrets } from '../utils/child-env.ts';
import { normalizePath } from '../utils/paths.ts';
import { redactPromptUrlCredentials, sanitizePromptLine } from './sanitize.ts';

const GIT_TIMEOUT_MS = 700;
const GIT_OUTPUT_LIMIT = 128 * 1024;
const MAX_CHANGED_FILE_SAMPLE = 20;
const DEVELOPER_CONTEXT_TAGS = ['developer_context'];

/** Git only reads here: no lock that the user's own command would meet, no program named by the repository. */
const GIT_OPTIONS = ['--no-optional-locks', '-c', 'core.fsmonitor=false', '-c', 'core.quotepath=off'];

interface RepositoryPlace {
  /** These three with symbolic links resolved. */
  repoRoot: string;
  repoParent: string;
  selectedWorkingDirectory: string;
  /** With "/", and "." for the top level. */
  selectedPathWithinRepo: string;
}

interface RepositoryState {
  branch?: string | undefined;
  /** Short hash of the commit when no branch is checked out. */
  detachedHead?: string | undefined;
  upstream?: string | undefined;
  status: WorktreeStatus;
}

interface WorktreeStatus {
  worktreeState: 'clean' | 'dirty' | 'unknown';
  stagedFiles: number;
  unstagedFiles: number;
  untrackedFiles: number;
  ahead?: string | undefined;
  behind?: string | undefined;
  changedFilesSample: string[];
}

const GUIDANCE = [
  "Uncommitted changes are the user's work: look at them before you overwrite anything.",
  'Prefer small diffs that are easy to review.',
  'Read the root CLAUDE.md or AGENTS.md first, then the path-specific context files that matter for the task.',
  'Update the nearest CLAUDE.md or AGENTS.md when behavior or conventions change.',
  'Never switch branches, reset, rebase, force-push or delete work unless the user explicitly asks for it.',
  'Create a git worktree as a sibling of repoRoot inside repoParent unless the user asks for another place.',
  'Before you commit, check the status and add the configured co-author trailer when one is required.',
];

/** The nearest folder at or above the given one that holds a `.git` entry. */
export async function findGitRepositoryRoot(workingDirectory: string | undefined): Promise<string | undefined> {
  if (!workingDirectory) return undefined;
  const path = resolve(workingDirectory);
  const stats = await stat(path).catch(() => undefined);
  if (!stats) return undefined;
  for (let folder = stats.isDirectory() ? path : dirname(path); ; folder = dirname(folder)) {
    const isRoot = await access(join(folder, '.git')).then(
      () => true,
      () => false,
    );
    if (isRoot) return folder;
    if (folder === dirname(folder)) return undefined;
  }
}

/** What stays the same of a repository while a session works in it; undefined outside of one. */
export async function formatStableGitDeveloperContext(
  workingDirectory: string | undefined,
): Promise<string | undefined> {
  const place = await locate(workingDirectory);
  if (!place) return undefined;
  const [origin, originHead] = await Promise.all([
    runGit(place.repoRoot, ['remote', 'get-url', 'origin']),
    runGit(place.repoRoot, ['symbolic-ref', '--quiet', '--short', 'refs/remotes/origin/HEAD']),
  ]);
  return [
    '<developer_context kind="git_repository" scope="stable">',
    line('repoRoot', place.repoRoot),
    line('repoParent', place.repoParent),
    line('selectedWorkingDirectory', place.selectedWorkingDirectory),
    line('selectedPathWithinRepo', place.selectedPathWithinRepo),
    ...optionalLine('origin', origin),
    ...optionalLine('defaultBranch', originHead?.replace(/^origin\//, '')),
    '',
    'Guidance:',
    ...GUIDANCE.map((rule) => `- ${rule}`),
    '</developer_context>',
  ].join('\n');
}

/** The state of a repository at this moment; undefined outside of one. */
export async function formatVolatileGitDeveloperContext(
  workingDirectory: string | undefined,
): Promise<string | undefined> {
  const place = await locate(workingDirectory);
  if (!place) return undefined;
  const { branch, detachedHead, upstream, status } = await readState(place.repoRoot);
  const sample = status.changedFilesSample.map((path) => `- ${clean(path)}`);
  return [
    '<developer_context kind="git_repository" scope="volatile">',
    ...optionalLine('branch', branch ?? (detachedHead && `detached@${detachedHead}`)),
    ...optionalLine('upstream', upstream),
    ...optionalLine('ahead', status.ahead),
    ...optionalLine('behind', status.behind),
    `worktreeState: ${status.worktreeState}`,
    `stagedFiles: ${status.stagedFiles}`,
    `unstagedFiles: ${status.unstagedFiles}`,
    `untrackedFiles: ${status.untrackedFiles}`,
    ...(sample.length > 0 ? ['changedFilesSample:', ...sample] : []),
    '</developer_context>',
  ].join('\n');
}

async function locate(workingDirectory: string | undefined): Promise<RepositoryPlace | undefined> {
  const root = await findGitRepositoryRoot(workingDirectory);
  if (!root || !workingDirectory) return undefined;
  const selectedWorkingDirectory = await realPath(workingDirectory);
  const topLevel = await runGit(selectedWorkingDirectory, ['rev-parse', '--show-toplevel']);
  const repoRoot = await realPath(topLevel ?? root);
  return {
    repoRoot,
    repoParent: dirname(repoRoot),
    selectedWorkingDirectory,
    selectedPathWithinRepo: normalizePath(relative(repoRoot, selectedWorkingDirectory)) || '.',
  };
}

async function readState(repoRoot: string): Promise<RepositoryState> {
  const [branch, upstream, output] = await Promise.all([
    runGit(repoRoot, ['branch', '--show-current']),
    runGit(repoRoot, ['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{u}']),
    readStatus(repoRoot),
  ]);
  const detachedHead = branch ? undefined : await runGit(repoRoot, ['rev-parse', '--short', 'HEAD']);
  return { branch, detachedHead, upstream, status: parseStatus(output) };
}

/**
 * Git would pass changed files through the filters that the repository names, look into submodules with theirs, and
 * fetch missing objects with the repository's own program.
 */
async function readStatus(repoRoot: string): Promise<string | undefined> {
  // One of the options above is always listed, so no output means that the filters are not known.
  const list = ['config', '--null', '--show-scope', '--name-only', '--get-regexp', '^(filter\\.|core\\.fsmonitor$)'];
  const fields = (await runGit(repoRoot, list))?.split('\0');
  if (!fields) return undefined;
  const ownFilters = fields.flatMap((name, index) =>
    /^(?:local|worktree)$/.test(fields[index - 1] ?? '') && name.startsWith('filter.')
      ? name.replace(/\.[^.]*$/, '')
      : [],
  );
  const env: NodeJS.ProcessEnv = { GIT_NO_LAZY_FETCH: '1' };
  let count = Number(process.env.GIT_CONFIG_COUNT) || 0;
  // As variables, since a name may hold what ends it in an option.
  for (const filter of new Set(ownFilters)) {
    for (const [name, value] of [
      ['clean', ''],
      ['process', ''],
      ['required', 'false'],
    ]) {
      env[`GIT_CONFIG_KEY_${count}`] = `${filter}.${name}`;
      env[`GIT_CONFIG_VALUE_${count}`] = value;
      count++;
    }
  }
  env.GIT_CONFIG_COUNT = String(count);
  const status = ['status', '--porcelain=v1', '--branch', '--untracked-files=all', '--ignore-submodules=dirty'];
  return runGit(repoRoot, status, env);
}

function parseStatus(output: string | undefined): WorktreeStatus {
  const status: WorktreeStatus = {
    worktreeState: 'unknown',
    stagedFiles: 0,
    unstagedFiles: 0,
    untrackedFiles: 0,
    changedFilesSample: [],
  };
  if (output === undefined) return status;

  for (const entry of output.split('\n').filter(Boolean)) {
    if (entry.startsWith('## ')) {
      status.ahead = /\bahead (\d+)/.exec(entry)?.[1];
      status.behind = /\bbehind (\d+)/.exec(entry)?.[1];
      continue;
    }
    if (entry.startsWith('??')) {
      status.untrackedFiles++;
    } else {
      if (entry[0] !== ' ') status.stagedFiles++;
      if (entry[1] !== ' ') status.unstagedFiles++;
    }
    const path = entry.slice(3).trim();
    if (path && status.changedFilesSample.length < MAX_CHANGED_FILE_SAMPLE) status.changedFilesSample.push(path);
  }
  const changes = status.stagedFiles + status.unstagedFiles + status.untrackedFiles;
  status.worktreeState = changes > 0 ? 'dirty' : 'clean';
  return status;
}

/** The output without surrounding white space; undefined when there is none or the command failed. */
async function runGit(
  folder: string,
  args: readonly string[],
  more: NodeJS.ProcessEnv = {},
): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)('git', [...GIT_OPTIONS, '-C', folder, ...args], {
      encoding: 'utf8',
      env: { ...environmentWithoutSecrets(), ...more },
      timeout: GIT_TIMEOUT_MS,
      maxBuffer: GIT_OUTPUT_LIMIT,
      windowsHide: true,
    });
    return stdout.trim() || undefined;
  } catch {
    return undefined;
  }
}

function realPath(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

function line(name: string, value: string): string {
  return `${name}: ${clean(value)}`;
}

function optionalLine(name: string, value: string | undefined): string[] {
  return value ? [line(name, value)] : [];
}

function clean(value: string): string {
  return sanitizePromptLine(redactPromptUrlCredentials(value), DEVELOPER_CONTEXT_TAGS);
}
