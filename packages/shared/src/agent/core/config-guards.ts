/*
 * Finds tool calls that would leave configuration invalid or change it past the command-line tool,
 * and returns the refusal as text; undefined means no objection. `findInvalidConfigWrite` works
 * out what a file would hold after the write and validates that. The two redirects make paths
 * relative to the workspace and compare them with scopes, one for the path of a file tool and one
 * for the paths found in a shell command. Their messages name the `orvik-agent` command to use.
 */
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import {
  type CliScopeEntry,
  getCliDomainPolicy,
  ORVIK_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES,
  ORVIK_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES,
} from '../../config/cli-domains.ts';
import {
  type ConfigFileDetection,
  detectAppConfigFileType,
  detectConfigFileType,
  validateConfigFileContent,
} from '../../config/validators/all.ts';
import { formatValidationResult } from '../../config/validators/report.ts';
import { normalizePath } from '../../utils/paths.ts';
import type { GatePorts, ToolInput } from './pre-tool-use-types.ts';

/**
 * In the redirects, relative paths start at `workingDirectory`, or at the workspace root when it
 * is undefined.
 */
export interface ConfigGuardContext {
  workspaceRootPath: string;
  workingDirectory?: string | undefined;
  automations?: GatePorts['automations'];
  onDebug?: ((message: string) => void) | undefined;
}

const CONFIG_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit']);
/**
 * `Read` is here too, so for labels even reading is refused.
 */
const LABELS_BLOCKED_FILE_TOOLS: ReadonlySet<string> = new Set(['Read', 'Write', 'Edit']);
const AUTHORIZATION_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit']);

/** Names the external working directory that an isolated development instance may use. */
const WORKING_DIRECTORY_AUTHORIZATION_FILE = '.quenlow-external-working-directory.json';

/**
 * A detected type without an entry here is not redirected.
 */
const CLI_NAMESPACES: Partial<Record<ConfigFileDetection['type'], string>> = {
  labels: 'label',
  automations: 'automation',
  source: 'source',
  skill: 'skill',
};

/** The refusal of a write that would leave a configuration file invalid. */
export function findInvalidConfigWrite(
  toolName: string,
  input: ToolInput,
  { workspaceRootPath, automations, onDebug }: ConfigGuardContext,
): string | undefined {
  // `detection` is false for another tool and undefined for a file that is not configuration;
  // both, like an empty text, end the check without a refusal.
  const detection = CONFIG_WRITE_TOOLS.has(toolName) && detectConfigFile(input.file_path, workspaceRootPath);
  const content = detection && getContentAfter(toolName, input);
  if (!content) return undefined;
  const result = validateConfigFileContent(detection, content, automations);
  if (result.valid) return undefined;
  const { displayFile } = detection;
  onDebug?.(`Config validation blocked ${toolName} to ${displayFile}: ${result.errors.length} errors`);
  return [
    `Cannot write invalid config to ${displayFile}.`,
    '',
    formatValidationResult(result),
    '',
    'Fix the errors above and try again.',
  ].join('\n');
}

/** The refusal of a file tool on a file that the application's command-line tool manages. */
export function getConfigCliRedirect(
  toolName: string,
  input: ToolInput,
  { workspaceRootPath, workingDirectory }: ConfigGuardContext,
): string | undefined {
  const { file_path: filePath } = input;
  if (typeof filePath !== 'string' || !filePath) return undefined;
  // Undefined outside the workspace, so neither of the next two checks applies there. The
  // detection below gets the path as given and also knows the files of the application.
  const relativePath = getWorkspaceRelativePath(filePath, workspaceRootPath, workingDirectory);
  if (AUTHORIZATION_WRITE_TOOLS.has(toolName) && relativePath === WORKING_DIRECTORY_AUTHORIZATION_FILE) {
    return 'Direct modification of Quenlow working-directory authorization is blocked.';
  }
  if (LABELS_BLOCKED_FILE_TOOLS.has(toolName) && relativePath !== undefined) {
    const labelScopes = ORVIK_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES.filter((entry) => entry.namespace === 'label');
    if (findScope(relativePath, labelScopes)) {
      return buildCliDomainBlockMessage('label', `Direct ${toolName} operations in labels/ are blocked.`);
    }
  }
  const detection = CONFIG_WRITE_TOOLS.has(toolName) && detectConfigFile(filePath, workspaceRootPath);
  const namespace = detection && CLI_NAMESPACES[detection.type];
  return namespace
    ? buildCliDomainBlockMessage(namespace, `Direct ${toolName} operations in ${detection.displayFile} are blocked.`)
    : undefined;
}

/** The refusal of a shell command that names a file which the command-line tool manages. */
export function getConfigDomainBashRedirect(
  input: ToolInput,
  { workspaceRootPath, workingDirectory }: ConfigGuardContext,
): string | undefined {
  const command = typeof input.command === 'string' ? input.command.trim() : '';
  if (!command) return undefined;
  // Tested before the exemption for `orvik-agent`, so even a command of that tool is refused when
  // it names this file.
  if (command.includes(WORKING_DIRECTORY_AUTHORIZATION_FILE)) {
    return 'Direct Bash operations targeting Quenlow working-directory authorization are blocked.';
  }
  if (/^orvik-agent\s+(?:label|automation|source|skill)\b/.test(command)) return undefined;

  const base = resolve(workingDirectory ?? workspaceRootPath);
  // The first path within a scope decides the message; later ones are not looked at.
  for (const path of findPathCandidates(command)) {
    const relativePath = getWorkspaceRelativePath(path, workspaceRootPath, base);
    const entry = relativePath !== undefined && findScope(relativePath, ORVIK_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES);
    if (!entry) continue;
    const target = entry.namespace === 'label' ? 'the workspace labels/ folder' : `\`${relativePath}\``;
    return buildCliDomainBlockMessage(entry.namespace, `Direct Bash operations targeting ${target} are blocked.`);
  }
  return undefined;
}

/** A scope is one path, a path with "*" for a segment, or a folder's "/**". */
export function matchesPathScope(relativePath: string, scope: string): boolean {
  if (scope.endsWith('/**')) {
    const folder = scope.slice(0, -'/**'.length);
    return relativePath === folder || relativePath.startsWith(`${folder}/`);
  }
  const source = scope.replace(/[.+^${}()|[\]\\?]/g, '\\$&').replaceAll('*', '[^/]+');
  return new RegExp(`^${source}$`).test(relativePath);
}

function findScope(relativePath: string, entries: readonly CliScopeEntry[]): CliScopeEntry | undefined {
  return entries.find((entry) => matchesPathScope(relativePath, entry.scope));
}

function buildCliDomainBlockMessage(namespace: string, context: string): string {
  const policy = getCliDomainPolicy(namespace);
  return [
    context,
    `Use \`orvik-agent ${namespace} ...\` instead.`,
    `Run \`${policy?.helpCommand}\` for the full ${namespace} command reference.`,
    '',
    namespace === 'label' ? 'Quick examples:' : 'Examples:',
    ...(policy?.quickExamples ?? []).map((example) => `  ${example}`),
  ].join('\n');
}

function detectConfigFile(filePath: unknown, workspaceRootPath: string): ConfigFileDetection | undefined {
  if (typeof filePath !== 'string' || !filePath) return undefined;
  // The files of the workspace are tried first; those of the application are found without its
  // root.
  return detectConfigFileType(filePath, workspaceRootPath) ?? detectAppConfigFileType(filePath);
}

/** What the file would hold; empty when that cannot be told. */
function getContentAfter(toolName: string, input: ToolInput): string {
  if (toolName === 'Write') return typeof input.content === 'string' ? input.content : '';
  const { file_path, old_string, new_string } = input;
  if (typeof file_path !== 'string' || typeof old_string !== 'string' || typeof new_string !== 'string') return '';
  let current: string;
  try {
    current = readFileSync(file_path, 'utf8');
  } catch {
    return '';
  }
  // The replacement is a function so that `$&` or `$1` in the new text is taken literally. Without
  // `replace_all` only the first occurrence changes; if there is none, the present text is
  // validated.
  return input.replace_all === true
    ? current.replaceAll(old_string, () => new_string)
    : current.replace(old_string, () => new_string);
}

/** Undefined for a path outside the workspace, and for the workspace itself. */
function getWorkspaceRelativePath(
  filePath: string,
  workspaceRootPath: string,
  workingDirectory = workspaceRootPath,
): string | undefined {
  // The slash at the end keeps `/w/ab/x` from counting as part of `/w/a`. Both sides go through
  // `resolve`, which takes out `..` before the comparison.
  const prefix = `${normalizePath(resolve(workspaceRootPath)).replace(/\/$/, '')}/`;
  const path = normalizePath(resolve(workingDirectory, filePath));
  return path.startsWith(prefix) ? path.slice(prefix.length) : undefined;
}

function findPathCandidates(command: string): string[] {
  // A word comes from one of three groups: in single quotes, in double quotes, or bare. `cat
  // 'labels/a b.json' > out` gives `cat`, `labels/a b.json` and `out`, and the filter keeps the
  // second for its slash.
  return [...command.matchAll(/'([^']*)'|"([^"]*)"|([^\s'";|&()<>]+)/g)]
    .map((match) => (match[1] ?? match[2] ?? match[3] ?? '').trim())
    .filter((token) => /[/\\]|\.jsonl?$/.test(token));
}
