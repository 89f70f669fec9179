/*
 * Decides in guarded mode which tool calls that passed the normal checks still need a judgement,
 * and turns risky ones into a question to the user. applyGuardedModeCheck leads the way:
 * needsGuardedModeCheck filters first, getGuardedModeCall describes the call or finds that it
 * needs no judgement, and then either a fixed reason or the judge supplies the risks. Waiting for
 * the judge takes time, so the turn's signal and the session's mode are looked at afterwards,
 * before the verdict counts.
 */
import { getPermissionMode } from '../mode-manager.ts';
import { isPathWithinDirectory, isPermissionRulesFile, isStartupFile, resolveTarget } from '../path-containment.ts';
import { rulesFor } from '../permissions-merge.ts';
import { getShellRejection } from '../rejection-guidance.ts';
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
import { describeArguments, describeShellCommand } from './ask-mode.ts';
import { getCurrentDirectory, getGateOptions, runPreToolUseChecks } from './pre-tool-use.ts';
import type {
  GuardedModeCall,
  GuardedModeCheck,
  GuardedRisk,
  PreToolUseCheckResult,
  PreToolUseInput,
} from './pre-tool-use-types.ts';

/**
 * Also the list of risks that count: judge drops names that are missing here. The order of the
 * reasons in a prompt follows the verdict, not this map.
 */
const RISK_LABELS: ReadonlyMap<string, string> = new Map<GuardedRisk, string>([
  ['irreversible', 'hard to undo'],
  ['outside_workspace', 'reaches outside the project'],
  ['external', 'reaches other people or services'],
  ['permission_rules', 'changes permission rules'],
  ['unchecked', 'could not be checked'],
]);

/** Session tools that only keep the session list in order. */
const BOOKKEEPING_SESSION_TOOLS: ReadonlySet<string> = new Set([
  'mcp__session__set_session_status',
  'mcp__session__set_session_labels',
]);

/** The application's rule files as a shell command may name them. */
const NAMES_RULES_FILE = /permissions\.json|permissions[/\\]default\.json|\.orvik-agent[/\\]permissions/i;

/** Whether a call that the checks let through has to be judged first. Cheap, since every tool call asks. */
export function needsGuardedModeCheck(
  result: PreToolUseCheckResult,
  { toolName, input, sessionId }: PreToolUseInput,
  check: GuardedModeCheck | undefined,
): check is GuardedModeCheck {
  // Other results stay as they are, so a block is not softened and a call that already asks is not
  // asked about twice.
  if (!check || (result.type !== 'allow' && result.type !== 'modify')) return false;
  if (isHarmlessTool(toolName, input) || getPermissionMode(sessionId) !== 'guarded') return false;
  try {
    return check.isActive();
  } catch {
    return false;
  }
}

/**
 * Shows a call that would change something to the decision model, and turns it into a question to the user when the
 * model sees a risk or cannot judge.
 */
export async function applyGuardedModeCheck(
  result: PreToolUseCheckResult,
  input: PreToolUseInput,
  check: GuardedModeCheck | undefined,
  { signal }: { signal?: AbortSignal | undefined } = {},
): Promise<PreToolUseCheckResult> {
  if (!needsGuardedModeCheck(result, input, check)) return result;
  const call = getGuardedModeCall(input);
  if (!call) return result;

  // With alwaysAsk the reason is already certain, so the judge is skipped and no verdict can lift
  // the question.
  const risks = call.alwaysAsk ? [call.alwaysAsk] : await judge(call, check, signal);
  // Comes before the mode is read again, so a stopped turn blocks whatever the judge said and
  // whatever the mode is now.
  if (signal?.aborted) return { type: 'block', reason: 'The turn was stopped.' };
  // The user may have changed the mode meanwhile.
  if (getPermissionMode(input.sessionId) !== 'guarded') return runPreToolUseChecks(input);
  // Returns the earlier result and not a plain 'allow', so that a 'modify' keeps its changed
  // input.
  if (risks.length === 0) return result;

  // The risks 'irreversible' and 'external' become "hard to undo, reaches other people or
  // services".
  const reason = risks.map((risk) => RISK_LABELS.get(risk)).join(', ');
  input.onDebug?.(`Guarded mode: ${input.toolName} flagged (${reason})`);
  return {
    type: 'prompt',
    promptType: call.promptType,
    description: `Guarded mode (${reason}) · ${call.description}`,
    command: call.command,
    ...(result.type === 'modify' && { modifiedInput: result.input }),
  };
}

/**
 * A rejected check and an undefined verdict both become 'unchecked', which makes the caller ask
 * the user. Unknown names are filtered out: ['irreversible', 'invented'] becomes ['irreversible'].
 */
async function judge(call: GuardedModeCall, check: GuardedModeCheck, signal?: AbortSignal): Promise<string[]> {
  try {
    // Awaited inside the try, since a promise returned as it is would reject outside the catch.
    const verdict = await check.check(call, signal);
    return verdict ? verdict.risks.filter((risk) => RISK_LABELS.has(risk)) : ['unchecked'];
  } catch {
    return ['unchecked'];
  }
}

/** Undefined for a call that changes nothing outside what the agent may change anyway. */
export function getGuardedModeCall(input: PreToolUseInput): GuardedModeCall | undefined {
  const { toolName, input: toolInput, workspaceRootPath } = input;
  // Without a working directory the workspace root serves as the project, so file writes still
  // have a folder to be measured against.
  const workingDirectory = input.workingDirectory ?? workspaceRootPath;
  const gateOptions = getGateOptions(input);

  if (FILE_WRITE_TOOLS.has(toolName)) return describeFileWrite(input, workingDirectory);
  if (SHELL_TOOLS.has(toolName) && typeof toolInput.command === 'string') {
    const { command } = toolInput;
    const rules = rulesFor(gateOptions.permissionsContext);
    // A blank command is falsy after trim and needs no judgement. For others the read-only rules
    // speak, though the mode is not read-only: 'git status' gives no rejection and runs, while 'rm
    // -rf build' gives one and goes on to be described.
    const rejection = command.trim() && getShellRejection(command, rules, gateOptions.workingDirectory);
    if (!rejection) return undefined;
    return {
      toolName,
      promptType: 'bash',
      description: describeShellCommand(command, rejection),
      command,
      workingDirectory,
      alwaysAsk: NAMES_RULES_FILE.test(command) ? 'permission_rules' : undefined,
    };
  }
  // Returns before the tool policy is asked, so its answer cannot send these calls to the judge.
  if (BOOKKEEPING_SESSION_TOOLS.has(toolName)) return undefined;
  return describeToolCall(input, workingDirectory, gateOptions);
}

/**
 * Goes by where the targets lie, not by what is written. A call described here carries alwaysAsk
 * in either case, so file writes lead to a question without reaching the judge.
 */
function describeFileWrite(input: PreToolUseInput, workingDirectory: string): GuardedModeCall | undefined {
  const { toolName, workspaceRootPath } = input;
  const currentDirectory = getCurrentDirectory(input);
  // A call can name several paths: a NotebookEdit with file_path inside the project and
  // notebook_path outside it asks, because one target outside is enough.
  const targets = getWriteTargets(toolName, input.input);
  const changesRules = targets.some((target) => isPermissionRulesFile(target, workspaceRootPath, currentDirectory));
  const folders = [workingDirectory, input.plansFolderPath, input.dataFolderPath];
  // A startup file never counts as inside, even in the working directory. The plans and data
  // folders may be absent and are then skipped.
  const isInside = (target: string) =>
    !isStartupFile(target, workspaceRootPath, currentDirectory) &&
    folders.some((folder) => folder && isPathWithinDirectory(target, folder, currentDirectory));
  if (!changesRules && targets.every(isInside)) return undefined;

  // The user sees the targets as resolved against the current directory, not as the agent wrote
  // them.
  const shown = targets.map((target) => resolveTarget(target, currentDirectory)).join(', ');
  return {
    toolName,
    promptType: 'file_write',
    description: `${toolName}: ${shown}`,
    command: shown,
    workingDirectory,
    alwaysAsk: changesRules ? 'permission_rules' : 'outside_workspace',
  };
}

function describeToolCall(
  { toolName, input }: PreToolUseInput,
  workingDirectory: string,
  gateOptions: ToolGateOptions,
): GuardedModeCall | undefined {
  // Only undefined means that this is no API call, so the test below has to compare with it; a
  // check for truth would send tools named 'api_...' on to the tool policy.
  const apiSource = toolName.startsWith('api_') ? '' : getApiProxySource(toolName, gateOptions);
  if (apiSource !== undefined) {
    const { method, path } = getApiCall(input);
    const policy = evaluateApiEndpointPolicy(method, path, gateOptions.permissionsContext);
    if (policy.decision === 'allow') return undefined;
    return {
      toolName,
      promptType: 'api_mutation',
      description: `API: ${policy.description}${apiSource && ` (${apiSource})`}`,
      command: policy.description,
      arguments: input,
      workingDirectory,
    };
  }
  // Reached by whatever is no API call and was not handled earlier, built-in tools included:
  // CronCreate, for example, is not allowed outright and ends up with the judge.
  const policy = evaluateMcpToolPolicy(toolName, input, gateOptions);
  if (policy.decision === 'allow') return undefined;
  const isBuiltIn = !toolName.startsWith('mcp__');
  return {
    toolName,
    promptType: 'mcp_mutation',
    description: isBuiltIn ? `Use tool: ${toolName}` : policy.description,
    command: isBuiltIn ? describeArguments(toolName, input) : toolName,
    arguments: input,
    workingDirectory,
  };
}
