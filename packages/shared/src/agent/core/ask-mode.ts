/*
 * Decides whether a tool call may run unasked in Ask to Edit and, if not, builds the question for
 * the user. `shouldPromptInAskMode` picks a branch by tool name; the branches consult configured
 * rules and the approvals in `permissionManager`, and undefined means that the call may run.
 * Approvals are only read here: a prompt carries in `remember` the entry to be stored, whose key
 * must be the one that a later lookup checks. Commands for the macOS administrator take a separate
 * way, with a hash and a time limit instead of such an entry.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { getBundledAssetsDir } from '../../utils/paths.ts';
import { parseSimpleCommand } from '../bash-validator/read-only.ts';
import { isPermissionRulesFile, isStartupFile, matchesAllowedWritePath } from '../path-containment.ts';
import { rulesFor } from '../permissions-merge.ts';
import type { PermissionsContext } from '../permissions-types.ts';
import { type BashRejectionReason, getShellRejection } from '../rejection-guidance.ts';
import { evaluateApiEndpointPolicy, evaluateMcpToolPolicy } from '../source-policy.ts';
import {
  FILE_WRITE_TOOLS,
  getApiCall,
  getApiProxySource,
  getWriteTargets,
  isHarmlessTool,
  SHELL_TOOLS,
  type ToolGateOptions,
} from '../tool-gate.ts';
import type { PromptInfo, RememberEntry, RememberedApprovals, ToolInput } from './pre-tool-use-types.ts';
import {
  getApiRememberKey,
  getBashRememberKey,
  getFileWriteRememberKey,
  getNetworkCommandHosts,
} from './remember-keys.ts';

export interface AskModeOptions extends ToolGateOptions {
  permissionsContext: PermissionsContext;
  permissionManager: RememberedApprovals;
  onDebug?: ((message: string) => void) | undefined;
}

const APPROVAL_TTL_SECONDS = 120;

/**
 * `describe` gets the first group that `pattern` captures, or an empty string if there is none;
 * `appName`, when set, takes the place of a name made from that group.
 */
interface AdminCommand {
  pattern: RegExp;
  describe(app: string): string;
  appName?: string;
  reason: string;
  impact: string;
  rememberForMinutes: number;
}

/** Tested on the lower-cased command. */
const ADMIN_COMMANDS: readonly AdminCommand[] = [
  {
    pattern: /^brew\s+install\s+--cask\s+(\S+).*$/,
    describe: (app) => `Admin approval required for cask install: ${app}`,
    reason: 'Homebrew needs admin access to complete post-install steps.',
    impact: 'May install files in /Applications and system-managed directories.',
    rememberForMinutes: 10,
  },
  {
    pattern: /^brew\s+upgrade\s+--cask\s+(\S+).*$/,
    describe: (app) => `Admin approval required for cask upgrade: ${app}`,
    reason: 'Homebrew needs admin access to replace app files in protected locations.',
    impact: 'May replace app binaries in /Applications and system-managed directories.',
    rememberForMinutes: 10,
  },
  {
    pattern: /^installer\s+-pkg\s+.+\s+-target\s+\//,
    describe: () => 'Admin approval required for macOS installer package',
    appName: 'Installer Package',
    reason: 'The installer writes files to protected system locations.',
    impact: 'May install system services, app files, or startup items.',
    rememberForMinutes: 5,
  },
];

/** What to ask the user before a tool call in Ask to Edit; undefined when it may run unasked. */
export function shouldPromptInAskMode(
  toolName: string,
  input: ToolInput,
  options: AskModeOptions,
): PromptInfo | undefined {
  // Writes and shell commands are taken out before the test for harmless tools, so that test
  // cannot let them through. A tool that fits no branch ends in the last one, which asks unless
  // the very same call was approved.
  if (FILE_WRITE_TOOLS.has(toolName)) return askForFileWrite(toolName, input, options);
  if (SHELL_TOOLS.has(toolName)) return askForShellCommand(toolName, input, options);
  if (isHarmlessTool(toolName, input)) return undefined;
  if (toolName.startsWith('mcp__')) return askForMcpTool(toolName, input, options);
  if (toolName.startsWith('api_')) return askForApiCall(toolName.slice('api_'.length), input, options);
  return askForBuiltInTool(toolName, input, options);
}

/** A call as the user approves it, whole: its arguments begin at the margin, further lines of their texts do not. */
export function describeArguments(toolName: string, input: ToolInput): string {
  // The two underscored fields stay out of the text and so out of the key that `askForBuiltInTool`
  // makes from it: calls that differ only there share an approval.
  const { _intent, _displayName, ...args } = input;
  const lines = Object.entries(args).map(([name, value]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    // A value `a` followed by a line `b: c` is shown with `b: c` indented, so it cannot pass for
    // an argument named `b`. `\r\n` stands first in the pattern, or it would give two line breaks.
    return `${name}: ${text.replace(/\r\n|[\n\r\u2028\u2029]/g, '\n  ')}`;
  });
  return [toolName, ...lines].join('\n');
}

/** With the reason where the command itself looks harmless. */
export function describeShellCommand(command: string, rejection: BashRejectionReason): string {
  const reason = rejection.type === 'repository_program' ? `\n${rejection.explanation}` : '';
  return `Execute: ${command}${reason}`;
}

/**
 * Recognises the commands that need the macOS administrator. A command line that does more than the one thing shown is
 * an ordinary command.
 */
export function classifyAdminApproval(command: string): PromptInfo | undefined {
  const trimmed = command.trim();
  const lower = trimmed.toLowerCase();
  for (const { pattern, describe, appName, reason, impact, rememberForMinutes } of ADMIN_COMMANDS) {
    // Matching ignores case, but the command that is shown, parsed and hashed keeps its own. The
    // patterns leave room for further text at the end, so a match counts only if
    // `parseSimpleCommand` accepts the line too.
    const match = pattern.exec(lower);
    if (!match || !parseSimpleCommand(trimmed)) continue;
    const app = match[1] ?? '';
    return {
      promptType: 'admin_approval',
      description: describe(app),
      command: trimmed,
      appName: appName ?? toDisplayName(app),
      reason,
      impact,
      requiresSystemPrompt: process.platform === 'darwin',
      rememberForMinutes,
      commandHash: hashCommand(trimmed),
      approvalTtlSeconds: APPROVAL_TTL_SECONDS,
    };
  }
  return undefined;
}

/**
 * The digest covers the exact text, so one space or a change of case gives another hash.
 * `classifyAdminApproval` hashes the trimmed command, and a comparison has to trim first as well.
 */
export function hashCommand(command: string): string {
  return createHash('sha256').update(command).digest('hex');
}

/**
 * Makes macOS ask for the administrator's password when an approved command runs. Homebrew refuses to run as
 * administrator and asks for the password itself, through the helper that it is given.
 */
export function wrapCommandForMacAdminPrompt(command: string): string {
  // Expects a command without leading blanks, as `classifyAdminApproval` returns it: a blank
  // before `brew` would send it down the osascript way.
  if (/^brew\s/i.test(command)) {
    const scripts = getBundledAssetsDir('scripts');
    // The assignment in front sets the variable for this one command. Without a folder of bundled
    // scripts the command is returned unchanged.
    return scripts ? `SUDO_ASKPASS=${quoteForShell(join(scripts, 'admin-askpass.sh'))} ${command}` : command;
  }
  // Two layers of quoting, from the inside out: first backslashes and double quotes for the
  // AppleScript string, then single quotes for the shell. `echo "a"` becomes `echo \"a\"` in the
  // script, and the shell leaves that as it is within its single quotes.
  const escaped = command.replace(/[\\"]/g, '\\$&');
  return `osascript -e ${quoteForShell(`do shell script "${escaped}" with administrator privileges`)}`;
}

function askForFileWrite(toolName: string, input: ToolInput, options: AskModeOptions): PromptInfo | undefined {
  const { permissionManager, permissionsContext, workingDirectory, onDebug } = options;
  const targets = getWriteTargets(toolName, input);
  const shown = targets.join(', ') || 'unknown';
  const prompt: PromptInfo = { promptType: 'file_write', description: `${toolName}: ${shown}`, command: shown };
  const root = permissionsContext.workspaceRootPath;
  // An agent that may change the rules unasked may allow itself everything.
  if (targets.some((target) => isPermissionRulesFile(target, root, workingDirectory))) return prompt;

  // Must come before the checks below: `every` is true for an empty list, so a write without a
  // known target would be allowed.
  const [first] = targets;
  if (first === undefined) return prompt;
  const isStartup = targets.some((target) => isStartupFile(target, root, workingDirectory));
  const keys = targets.map((target) => getFileWriteRememberKey(target, workingDirectory));
  // An approved folder does not cover a startup file; only a configured write path lets that
  // through. One target without approval is enough to fail the check.
  if (!isStartup && keys.every((key) => permissionManager.isCommandWhitelisted(key))) {
    onDebug?.(`Auto-allowing ${toolName} to ${shown} (folder previously approved)`);
    return undefined;
  }
  const globs = rulesFor(permissionsContext).allowedWritePaths ?? [];
  if (targets.every((target) => matchesAllowedWritePath(target, globs, workingDirectory))) {
    onDebug?.(`Auto-allowing ${toolName} to ${shown} (allowed write paths)`);
    return undefined;
  }
  // The entry holds a single key, so a lasting approval is offered for one target only.
  return targets.length === 1 && !isStartup ? { ...prompt, remember: commandEntry(keys[0]) } : prompt;
}

function askForShellCommand(toolName: string, input: ToolInput, options: AskModeOptions): PromptInfo | undefined {
  const { permissionManager, permissionsContext, workingDirectory = process.cwd(), onDebug } = options;
  const command = typeof input.command === 'string' ? input.command : '';
  // A monitor without a command watches an address.
  if (toolName !== 'Bash' && !command) return askForBuiltInTool(toolName, input, options);

  // Comes before the rules and earlier approvals, so neither can let an administrator command run
  // unasked.
  const admin = classifyAdminApproval(command);
  if (admin) return admin;

  const allow = (ground: string) => {
    onDebug?.(`Auto-allowing "${permissionManager.getBaseCommand(command)}" (${ground})`);
    return undefined;
  };
  const rejection = getShellRejection(command, rulesFor(permissionsContext), workingDirectory);
  if (!rejection) return allow('read-only command');
  const key = getBashRememberKey(command, workingDirectory);
  if (key && permissionManager.isCommandWhitelisted(key)) return allow('previously approved');
  // A missing or empty list of hosts must not count as approved, though `every` would say so;
  // hence the check of the length.
  const hosts = getNetworkCommandHosts(command) ?? [];
  if (hosts.length > 0 && hosts.every((host) => permissionManager.isDomainWhitelisted(host))) {
    return allow('domains previously approved');
  }
  // With known hosts the lasting approval is offered for these domains, not for the key of the
  // command. Without hosts and without a key none is offered.
  return {
    promptType: 'bash',
    description: describeShellCommand(command, rejection),
    command,
    remember: hosts.length > 0 ? { kind: 'domains', domains: hosts } : commandEntry(key),
  };
}

function askForMcpTool(toolName: string, input: ToolInput, options: AskModeOptions): PromptInfo | undefined {
  const apiSource = getApiProxySource(toolName, options);
  if (apiSource) {
    // The tool stands for an API source, so the call is judged by its method and path. Undefined,
    // which means allowed, is passed on as it is.
    const prompt = askForApiCall(apiSource, input, options);
    return prompt && { ...prompt, description: `${prompt.description} (${apiSource})` };
  }
  const policy = evaluateMcpToolPolicy(toolName, input, options);
  if (policy.decision === 'allow') return undefined;
  const question = { promptType: 'mcp_mutation', description: policy.description, command: toolName } as const;
  // The key is the bare tool name, so an approval covers later calls with other arguments too.
  const prompt = askUnlessApproved(toolName, toolName, question, options);
  // An API tool whose source cannot be read can still reach all of it: its name says nothing about one call.
  return prompt && /__api_/.test(toolName) ? { ...prompt, remember: undefined } : prompt;
}

function askForApiCall(sourceSlug: string, input: ToolInput, options: AskModeOptions): PromptInfo | undefined {
  const { permissionsContext, onDebug } = options;
  const { method, path } = getApiCall(input);
  const policy = evaluateApiEndpointPolicy(method, path, permissionsContext);
  if (policy.decision === 'allow') {
    if (policy.reason === 'endpoint-allowlisted') onDebug?.(`Auto-allowing API ${method} ${path} (allowed endpoint)`);
    return undefined;
  }
  // `get` and `GET` give the same key.
  const key = getApiRememberKey(sourceSlug, method.toUpperCase(), path);
  const subject = `API ${policy.description}`;
  const question = { description: `API: ${policy.description}`, command: policy.description };
  return askUnlessApproved(key, subject, { promptType: 'api_mutation', ...question }, options);
}

/** What such a tool does depends on all that it is told, so no other call is covered by an approval. */
function askForBuiltInTool(toolName: string, input: ToolInput, options: AskModeOptions): PromptInfo | undefined {
  const command = describeArguments(toolName, input);
  const question = { promptType: 'mcp_mutation', description: `Use tool: ${toolName}`, command } as const;
  // The text shown is also the key, so just what the user saw is approved. `exact:` keeps it apart
  // from the bare tool names that `askForMcpTool` uses.
  return askUnlessApproved(`exact:${command}`, toolName, question, options);
}

/** Nothing when the user has approved the calls with this key for the rest of the session. */
function askUnlessApproved(
  key: string,
  subject: string,
  question: PromptInfo,
  { permissionManager, onDebug }: AskModeOptions,
): PromptInfo | undefined {
  if (permissionManager.isCommandWhitelisted(key)) {
    onDebug?.(`Auto-allowing ${subject} (previously approved)`);
    return undefined;
  }
  return { ...question, remember: commandEntry(key) };
}

function commandEntry(key: string | undefined): RememberEntry | undefined {
  return key ? { kind: 'command', key } : undefined;
}

function toDisplayName(token: string): string {
  // The token comes lower-cased: `visual-studio-code` becomes `Visual Studio Code`.
  return token.replace(/[-_]/g, ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());
}

/**
 * Within single quotes the shell takes everything literally except the closing quote. A quote in
 * the text therefore ends the quoting, follows escaped and opens it again: `it's` becomes
 * `'it'\''s'`.
 */
function quoteForShell(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
