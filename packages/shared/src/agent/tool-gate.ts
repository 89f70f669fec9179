import { FEATURE_FLAGS } from '../feature-flags.ts';
import { isGitRepositoryFile } from './bash-validator/git-repository-files.ts';
import { validateBashWriteCommand } from './bash-validator/write.ts';
import { isBrowserToolNameOrAlias } from './browser-tool-names.ts';
import type { GatePorts, ToolInput } from './core/pre-tool-use-types.ts';
import { isReadOnlyMcpToolName, type McpToolIdentity, parseMcpToolName } from './mcp-tool-names.ts';
import type { PermissionMode } from './mode-types.ts';
import { isPathWithinDirectory, isPermissionRulesFile, matchesAllowedWritePath } from './path-containment.ts';
import { isApiEndpointAllowed, rulesFor } from './permissions-merge.ts';
import type { MergedPermissionsConfig, PermissionsContext } from './permissions-types.ts';
import { validatePowerShellWriteCommand } from './powershell-validator.ts';
import {
  formatBashRejectionMessage,
  getRepositoryRejection,
  getShellRejection,
  normalizeWindowsPathsForBashParser,
} from './rejection-guidance.ts';

export type ToolGateResult = { allowed: true } | { allowed: false; reason: string };

export interface ToolGateOptions {
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
  /** Where relative paths of the call start. */
  workingDirectory?: string | undefined;
  /** Without one, no rule file counts. */
  permissionsContext?: PermissionsContext | undefined;
  /** Without them, no session tool and no API source is known. */
  ports?: Pick<GatePorts, 'sessionTools' | 'sources'> | undefined;
}

/** Names that the application's own tools have; an outside server may not borrow their trust. */
const APP_OWNED_MCP_ACTIONS: ReadonlySet<string> = new Set([
  'Read',
  'Glob',
  'Grep',
  'Task',
  'WebFetch',
  'WebSearch',
  'TodoWrite',
  'SubmitPlan',
  'LSP',
  'browser_tool',
]);

/**
 * Built-in tools of the agent programs that change nothing by themselves; what subagents and skills do passes the gate
 * call by call. A tool that is missing here, such as one of a newer agent program, counts as one that may change things.
 */
const HARMLESS_TOOLS: ReadonlySet<string> = new Set([
  ...APP_OWNED_MCP_ACTIONS,
  'Agent',
  'AskUserQuestion',
  'BashOutput',
  'CronList',
  'EnterPlanMode',
  'ExitPlanMode',
  'Find',
  'KillShell',
  'ListAgents',
  'ListMcpResourcesTool',
  'Ls',
  'ReadMcpResourceDirTool',
  'ReadMcpResourceTool',
  'ReportFindings',
  'SendUserMessage',
  'Skill',
  'StructuredOutput',
  'SubagentHandback',
  'TaskCreate',
  'TaskGet',
  'TaskList',
  'TaskOutput',
  'TaskStop',
  'TaskUpdate',
  'ToolSearch',
  'WaitForMcpServers',
]);

/** Tools that run the shell command in their `command` argument. */
export const SHELL_TOOLS: ReadonlySet<string> = new Set(['Bash', 'Monitor']);

export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']);

const ALLOWED: ToolGateResult = { allowed: true };

/**
 * Whether a tool call may run in a mode without asking anybody. Only Explore refuses: what the other modes ask or check
 * comes later.
 */
export function shouldAllowToolInMode(
  toolName: string,
  toolInput: ToolInput,
  mode: PermissionMode,
  options: ToolGateOptions = {},
): ToolGateResult {
  if (mode !== 'safe') return ALLOWED;
  const rules = rulesFor(options.permissionsContext);

  if (isHarmlessTool(toolName, toolInput)) return ALLOWED;
  if (SHELL_TOOLS.has(toolName)) return judgeShellCommand(toolInput.command, rules, options);
  if (FILE_WRITE_TOOLS.has(toolName)) return judgeFileWrite(toolName, toolInput, rules, options);
  if (toolName.startsWith('mcp__')) return judgeMcpTool(toolName, toolInput, rules, options);
  if (toolName.startsWith('api_')) return judgeApiCall(toolInput, rules);
  return refuse(getBlockReasonWithConfig(toolName, rules));
}

/** Whether a tool is known to change nothing by itself, whatever the permission rules say. */
export function isHarmlessTool(toolName: string, toolInput: ToolInput): boolean {
  const isOwnName = !toolName.startsWith('mcp__') || toolName.startsWith('mcp__session__');
  if (isOwnName && isBrowserToolNameOrAlias(toolName)) return true;
  // An isolated subagent gets a checkout of its own, here or on another machine.
  return HARMLESS_TOOLS.has(toolName) && !toolInput.isolation;
}

/**
 * The paths that a file tool may write, the one it is known to use first. A call that names several is judged by all:
 * which argument counts differs between the agent programs.
 */
export function getWriteTargets(toolName: string, toolInput: ToolInput): string[] {
  const { file_path, notebook_path, path } = toolInput;
  const named = toolName === 'NotebookEdit' ? [notebook_path, file_path, path] : [file_path, notebook_path, path];
  // The agent program drops blanks around a path: " ~/.profile" is no file of the working directory.
  return [...new Set(named.flatMap((target) => (typeof target === 'string' ? target.trim() || [] : [])))];
}

export interface ApiCall {
  /** As the model wrote it; "GET" when absent. */
  method: string;
  path: string;
}

export function getApiCall(toolInput: ToolInput): ApiCall {
  return { method: String(toolInput.method || 'GET'), path: String(toolInput.path ?? '') };
}

/** The source behind an MCP tool that is the API tool of a configured API source. */
export function getApiProxySource(toolName: string, options: ToolGateOptions): string | undefined {
  const identity = parseMcpToolName(toolName, options.permissionsContext?.activeSourceSlugs);
  return identity && isConfiguredApiProxyTool(identity, options) ? identity.sourceSlug : undefined;
}

function getBlockReasonWithConfig(toolName: string, rules: MergedPermissionsConfig): string {
  const { displayName, shortcutHint } = rules;
  return toolName !== 'NotebookEdit' && FILE_WRITE_TOOLS.has(toolName)
    ? `File modifications are blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to make changes.`
    : `${toolName} is blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to use this tool.`;
}

function judgeShellCommand(command: unknown, rules: MergedPermissionsConfig, options: ToolGateOptions): ToolGateResult {
  if (typeof command !== 'string') {
    return refuse(
      `Bash command is missing or invalid. Switch to Ask or Allow All mode (${rules.shortcutHint}) to run it.`,
    );
  }
  const rejection = getShellRejection(command, rules, options.workingDirectory);
  if (!rejection) return ALLOWED;

  const isLikelyWrite =
    (rejection.type === 'dangerous_operator' && rejection.operatorType === 'redirect') ||
    looksLikePotentialWrite(command);
  // Bash drops null bytes of its input: "EO\0F" would end a here-document, and what follows would run.
  if (rejection.type !== 'control_char' && isLikelyWrite && (options.plansFolderPath || options.dataFolderPath)) {
    const targets = getShellWriteTargets(command, rules);
    const outside = targets.find((target) => !isInSessionFolder(target, options));
    if (outside !== undefined) return refuse(describeWriteRefusal('Write', outside, rules, options));
    if (targets.length > 0) {
      const program = getRepositoryRejection(command, options.workingDirectory);
      return program ? refuse(formatBashRejectionMessage(program, rules)) : ALLOWED;
    }
  }
  return refuse(formatBashRejectionMessage(rejection, rules));
}

/** Empty unless the command does nothing but write what a reading command prints. */
function getShellWriteTargets(command: string, rules: MergedPermissionsConfig): readonly string[] {
  // Bash gets the text as it is, whatever was meant on Windows: both have to be harmless.
  const readings = process.platform === 'win32' ? [normalizeWindowsRedirectTargets(command), command] : [command];
  const bash = readings.map((text) => validateBashWriteCommand(text, rules.readOnlyBashPatterns));
  if (bash.every(({ allowed }) => allowed)) return bash.flatMap(({ targetPaths }) => targetPaths);
  const powerShell = validatePowerShellWriteCommand(command, rules.readOnlyBashPatterns);
  return powerShell.allowed ? powerShell.targetPaths : [];
}

function judgeFileWrite(
  toolName: string,
  toolInput: ToolInput,
  rules: MergedPermissionsConfig,
  options: ToolGateOptions,
): ToolGateResult {
  const targets = getWriteTargets(toolName, toolInput);
  const outside = targets.find((target) => !isInSessionFolder(target, options) && !isAllowedByRules(target));
  if (targets.length > 0 && outside === undefined) return ALLOWED;
  if (outside !== undefined && (options.plansFolderPath || options.dataFolderPath)) {
    return refuse(describeWriteRefusal(toolName, outside, rules, options));
  }
  return refuse(getBlockReasonWithConfig(toolName, rules));

  function isAllowedByRules(target: string): boolean {
    const root = options.permissionsContext?.workspaceRootPath;
    return (
      matchesAllowedWritePath(target, rules.allowedWritePaths ?? [], options.workingDirectory) &&
      !(root && isPermissionRulesFile(target, root, options.workingDirectory))
    );
  }
}

function judgeMcpTool(
  toolName: string,
  toolInput: ToolInput,
  rules: MergedPermissionsConfig,
  options: ToolGateOptions,
): ToolGateResult {
  const { displayName, shortcutHint } = rules;
  if (toolName.startsWith('mcp__session__')) {
    const safeNames = options.ports?.sessionTools.getSessionSafeAllowedToolNames({
      prefix: 'mcp__session__',
      includeDeveloperFeedback: FEATURE_FLAGS.developerFeedback,
      includeDecide: true,
    });
    if (safeNames?.has(toolName)) return ALLOWED;
    return refuse(
      `Session configuration changes are blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to create, update, or delete sources and agents.`,
    );
  }

  const knownSlugs = options.permissionsContext?.activeSourceSlugs;
  const identity = parseMcpToolName(toolName, knownSlugs);
  if (!identity) return refuse(`Malformed MCP tool name is blocked in ${displayName}.`);
  const matchesPattern = rules.readOnlyMcpPatterns.some((pattern) => pattern.test(toolName));
  if (APP_OWNED_MCP_ACTIONS.has(identity.actionName) && !matchesPattern) {
    return refuse(`External MCP tools cannot use an app-owned tool name in ${displayName}.`);
  }
  if (identity.actionName.startsWith('api_')) {
    return isConfiguredApiProxyTool(identity, options)
      ? judgeApiCall(toolInput, rules)
      : refuse(`Unverified API proxy tool is blocked in ${displayName}.`);
  }
  if (matchesPattern || isReadOnlyMcpToolName(toolName, rules.readOnlyMcpVerbs, knownSlugs)) return ALLOWED;
  return refuse(
    `MCP write operations are blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to make changes.`,
  );
}

function judgeApiCall(toolInput: ToolInput, rules: MergedPermissionsConfig): ToolGateResult {
  const { method, path } = getApiCall(toolInput);
  if (isApiEndpointAllowed(method, path, rules)) return ALLOWED;
  return refuse(
    `API ${method} ${path} is blocked in ${rules.displayName}. Switch to Ask or Allow All mode (${rules.shortcutHint}) to make changes.`,
  );
}

function isConfiguredApiProxyTool({ sourceSlug, actionName }: McpToolIdentity, options: ToolGateOptions): boolean {
  if (!options.permissionsContext || actionName !== `api_${sourceSlug}`) return false;
  try {
    const config = options.ports?.sources.loadSourceConfig(options.permissionsContext.workspaceRootPath, sourceSlug);
    return config?.slug === sourceSlug && config.type === 'api' && Boolean(config.api);
  } catch {
    return false;
  }
}

function isInSessionFolder(target: string, options: ToolGateOptions): boolean {
  if (isGitRepositoryFile(target)) return false;
  return [options.plansFolderPath, options.dataFolderPath].some(
    (folder) => folder && isPathWithinDirectory(target, folder, options.workingDirectory),
  );
}

/** Redirections to a file and the PowerShell commands that write one. */
function looksLikePotentialWrite(command: string): boolean {
  return /(?:^|[\s;|&()])\d*>>?(?![>=])/.test(command) || /(?:out-file|set-content|add-content)\b/i.test(command);
}

/** Gives quoted Windows targets of redirections the slashes that the bash parser reads. */
function normalizeWindowsRedirectTargets(command: string): string {
  return normalizeWindowsPathsForBashParser(command).replace(
    /((?:^|\s)\d*(?:>>?|<)[^\S\r\n]*)("[A-Za-z]:\\[^"\r\n]*")/g,
    (_match, operator: string, target: string) => operator + target.replaceAll('\\', '/'),
  );
}

function describeWriteRefusal(
  subject: string,
  target: string,
  rules: MergedPermissionsConfig,
  { plansFolderPath, dataFolderPath }: ToolGateOptions,
): string {
  const hint = plansFolderPath && getPathHint(target, plansFolderPath);
  return [
    `${subject} blocked (Explore mode) - target not in allowed folders:`,
    '',
    `  Target: ${target}`,
    ...(plansFolderPath ? [`  Plans:  ${plansFolderPath}`] : []),
    ...(dataFolderPath ? [`  Data:   ${dataFolderPath}`] : []),
    ...(hint ? ['', hint] : []),
    '',
    'Allowed paths in Explore mode:',
    ...(plansFolderPath ? [`• For plans, write to: ${plansFolderPath}`] : []),
    ...(dataFolderPath ? [`• For data output, write to: ${dataFolderPath}`] : []),
    `• Or ask the user to switch to Ask or Auto mode (${rules.shortcutHint}) to enable writes anywhere`,
  ].join('\n');
}

function getPathHint(target: string, plansFolder: string): string | undefined {
  const path = target.replaceAll('\\', '/').toLowerCase();
  const current = /sessions\/([^/]+)/i.exec(plansFolder.replaceAll('\\', '/'))?.[1];
  const named = /sessions\/([^/]+)/.exec(path)?.[1];
  if (path.includes('/sessions/') && !path.includes('/plans/') && !path.includes('/data/')) {
    return 'Hint: Write to the /plans/ or /data/ subfolder, not the session folder directly.';
  }
  if (named && current && named !== current.toLowerCase()) {
    return `Hint: Wrong session ID. Current session is "${current}".`;
  }
  if (path.includes('/.orvik-agent/workspaces/') && !path.includes('/sessions/')) {
    return 'Hint: Write to the session plans or data folder, not the workspace root.';
  }
  if (!path.includes('/.orvik-agent/')) {
    return 'Hint: Files must be written to the session plans or data folder. Use plansFolderPath or dataFolderPath from <session_state>.';
  }
  return undefined;
}

function refuse(reason: string): ToolGateResult {
  return { allowed: false, reason };
}
