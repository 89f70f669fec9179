import { existsSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../../config/paths.ts';
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import {
  AGENTS_PLUGIN_NAME,
  GLOBAL_AGENT_SKILLS_DIR,
  getWorkspaceSkillPath,
  PROJECT_AGENT_SKILLS_DIR,
} from '../../skills/paths.ts';
import { expandPath } from '../../utils/paths.ts';
import { assertQuenlowWorkingDirectoryAllowed } from '../../workspaces/external-working-directory.ts';
import { parseMcpToolName } from '../mcp-tool-names.ts';
import { getPermissionModeDiagnostics, resolveEffectivePermissionMode } from '../mode-manager.ts';
import { PERMISSION_MODE_CONFIG, type PermissionMode } from '../mode-types.ts';
import { shouldAllowToolInMode, type ToolGateOptions } from '../tool-gate.ts';
import { type AskModeOptions, shouldPromptInAskMode, wrapCommandForMacAdminPrompt } from './ask-mode.ts';
import { findInvalidConfigWrite, getConfigCliRedirect, getConfigDomainBashRedirect } from './config-guards.ts';
import { getPluginExecutionBlock } from './plugin-gate.ts';
import type { PreToolUseCheckResult, PreToolUseInput, PromptInfo, ToolInput } from './pre-tool-use-types.ts';
import { rewriteWithRtk } from './rtk-rewrite.ts';

const FILE_PATH_TOOLS: ReadonlySet<string> = new Set([
  'Read',
  'Write',
  'Edit',
  'MultiEdit',
  'Glob',
  'Grep',
  'NotebookEdit',
]);

/** The application's own tools: no source, and judged as the application's. */
const SESSION_TOOL_PREFIX = 'mcp__session__';

/**
 * The one decision that every tool call of every agent passes before it runs. Asks nobody and waits for nothing: the
 * caller carries the answer out. The refusals and the question to the user rest on what the model wrote; what runs
 * is that input after all rewriting.
 */
export function runPreToolUseChecks(call: PreToolUseInput): PreToolUseCheckResult {
  const { toolName, onDebug } = call;
  const mode = getEffectiveMode(call);
  const refusal = findRefusal(call, mode);
  if (refusal) return refusal;

  if (toolName === `${SESSION_TOOL_PREFIX}call_llm`) return { type: 'call_llm_intercept', input: call.input };
  if (toolName === `${SESSION_TOOL_PREFIX}spawn_session`) return { type: 'spawn_session_intercept', input: call.input };

  let input = expandToolPaths(call);
  const configRefusal = findConfigRefusal(call, input);
  if (configRefusal) return { type: 'block', reason: configRefusal };
  if (toolName === 'Skill') input = qualifySkillName(call, input);
  input = stripToolMetadata(call, input);
  input = compactCommand(call, input);
  const changedInput = input === call.input ? undefined : input;

  if (mode === 'ask') {
    const options: AskModeOptions = { ...getGateOptions(call), permissionManager: call.permissionManager, onDebug };
    const prompt = shouldPromptInAskMode(toolName, call.input, options);
    if (prompt) return { type: 'prompt', ...prompt, modifiedInput: getApprovedInput(prompt, input) ?? changedInput };
  }
  return changedInput ? { type: 'modify', input: changedInput } : { type: 'allow' };
}

export function getGateOptions(call: PreToolUseInput): ToolGateOptions & Pick<AskModeOptions, 'permissionsContext'> {
  return {
    plansFolderPath: call.plansFolderPath,
    dataFolderPath: call.dataFolderPath,
    workingDirectory: getCurrentDirectory(call),
    permissionsContext: { workspaceRootPath: call.workspaceRootPath, activeSourceSlugs: call.activeSourceSlugs },
    ports: call.ports,
  };
}

export function getCurrentDirectory(call: PreToolUseInput): string {
  return call.currentDirectory ?? call.workingDirectory ?? call.workspaceRootPath;
}

/** The session's own mode state decides, never what the caller remembers of it. */
function getEffectiveMode({ sessionId, permissionMode, onDebug }: PreToolUseInput): PermissionMode {
  const state = getPermissionModeDiagnostics(sessionId);
  const mode = resolveEffectivePermissionMode(state.permissionMode, sessionId);
  if (mode !== permissionMode) {
    onDebug?.(
      `[ModeSync] sessionId=${sessionId} incomingMode=${permissionMode} effectiveMode=${mode} modeVersion=${state.modeVersion} changedBy=${state.lastChangedBy} changedAt=${state.lastChangedAt}`,
    );
  }
  return mode;
}

function findRefusal(call: PreToolUseInput, mode: PermissionMode): PreToolUseCheckResult | undefined {
  const { toolName, input, sessionId, activeSourceSlugs, allSourceSlugs, prerequisiteManager, onDebug } = call;
  const gate = shouldAllowToolInMode(toolName, input, mode, getGateOptions(call));
  if (!gate.allowed) {
    onDebug?.(`Permission mode ${mode}: blocking ${toolName} — ${gate.reason}`);
    return { type: 'block', reason: withPermissionModeContext(gate.reason, sessionId, mode) };
  }

  const knownSlugs = [...activeSourceSlugs, ...allSourceSlugs];
  const pluginBlock = getPluginExecutionBlock(toolName, input, {
    workspaceRootPath: call.workspaceRootPath,
    sourceSlugs: knownSlugs,
    skills: call.ports.skills,
    onDebug,
  });
  if (pluginBlock) {
    onDebug?.(`[PluginGate] blocking ${toolName}: ${pluginBlock}`);
    return { type: 'block', reason: pluginBlock };
  }

  const isSessionTool = toolName.startsWith(SESSION_TOOL_PREFIX);
  const sourceSlug = isSessionTool ? undefined : parseMcpToolName(toolName, knownSlugs)?.sourceSlug;
  if (sourceSlug && !activeSourceSlugs.includes(sourceSlug)) {
    const sourceExists = allSourceSlugs.includes(sourceSlug);
    onDebug?.(
      `Source "${sourceSlug}" is not active (exists=${sourceExists}, can be activated=${call.hasSourceActivation})`,
    );
    return { type: 'source_activation_needed', sourceSlug, sourceExists };
  }

  const prerequisites =
    toolName === 'Bash'
      ? prerequisiteManager?.checkBashPrerequisites(typeof input.command === 'string' ? input.command : '')
      : prerequisiteManager?.checkPrerequisites(toolName);
  return prerequisites?.allowed === false ? { type: 'block', reason: prerequisites.blockReason } : undefined;
}

function withPermissionModeContext(reason: string, sessionId: string, mode: PermissionMode): string {
  if (reason.includes('Effective mode:')) return reason;
  const state = getPermissionModeDiagnostics(sessionId);
  return [
    reason,
    '',
    `Effective mode: ${PERMISSION_MODE_CONFIG[mode].displayName}`,
    `Last mode change: ${state.lastChangedBy} at ${state.lastChangedAt} (modeVersion=${state.modeVersion})`,
  ].join('\n');
}

function findConfigRefusal(call: PreToolUseInput, input: ToolInput): string | undefined {
  const { toolName, workspaceRootPath, ports, onDebug } = call;
  const workingDirectory = getCurrentDirectory(call);
  const context = { workspaceRootPath, workingDirectory, automations: ports.automations, onDebug };
  const hasCli = FEATURE_FLAGS.orvikAgentsCli;
  return (
    (hasCli && toolName === 'Bash' ? getConfigDomainBashRedirect(input, context) : undefined) ??
    findInvalidConfigWrite(toolName, input, context) ??
    (hasCli ? getConfigCliRedirect(toolName, input, context) : undefined)
  );
}

/** What an approval runs when that differs from the checked input. */
function getApprovedInput(prompt: PromptInfo, input: ToolInput): ToolInput | undefined {
  const isWrapped =
    prompt.promptType === 'admin_approval' && process.platform === 'darwin' && typeof input.command === 'string';
  return isWrapped ? { ...input, command: wrapCommandForMacAdminPrompt(prompt.command) } : undefined;
}

function expandToolPaths({ toolName, input, onDebug }: PreToolUseInput): ToolInput {
  if (!FILE_PATH_TOOLS.has(toolName)) return input;
  const expanded: ToolInput = {};
  for (const [name, label] of [
    ['file_path', 'path'],
    ['notebook_path', 'notebook path'],
    ['path', 'search path'],
  ] as const) {
    const path = input[name];
    if (typeof path !== 'string') continue;
    const trimmed = path.trim();
    const meant = /^~(?:\/|$)/.test(trimmed) ? expandPath(trimmed) : trimmed;
    if (meant === path) continue;
    expanded[name] = meant;
    onDebug?.(`Expanding ${label}: ${path} → ${meant}`);
  }
  return Object.keys(expanded).length > 0 ? { ...input, ...expanded } : input;
}

/** Skills are called by "<plugin>:<slug>", whatever prefix the model remembers. */
function qualifySkillName(call: PreToolUseInput, input: ToolInput): ToolInput {
  const name = typeof input.skill === 'string' ? input.skill : '';
  const slug = name.slice(name.lastIndexOf(':') + 1);
  const qualified = slug && resolveSkillName(slug, call);
  if (!qualified || qualified === name) return input;
  call.onDebug?.(`Qualifying skill: ${name} → ${qualified}`);
  return { ...input, skill: qualified };
}

/** Undefined for a slug that no skill can have. */
function resolveSkillName(slug: string, call: PreToolUseInput): string | undefined {
  const { workspaceId, workspaceRootPath, workingDirectory } = call;
  let workspaceSkill: string;
  try {
    workspaceSkill = getWorkspaceSkillPath(workspaceRootPath, slug);
  } catch {
    return undefined;
  }
  if (workingDirectory && isProjectSkill(slug, workspaceRootPath, workingDirectory)) {
    return `${AGENTS_PLUGIN_NAME}:${slug}`;
  }
  if (hasSkillFile(workspaceSkill)) return `${workspaceId}:${slug}`;
  const isGlobal = hasSkillFile(joinQuenlowManagedPath(GLOBAL_AGENT_SKILLS_DIR, slug));
  return `${isGlobal ? AGENTS_PLUGIN_NAME : workspaceId}:${slug}`;
}

function isProjectSkill(slug: string, workspaceRootPath: string, workingDirectory: string): boolean {
  try {
    const folder = assertQuenlowWorkingDirectoryAllowed(workspaceRootPath, workingDirectory);
    return hasSkillFile(joinQuenlowManagedPath(folder, PROJECT_AGENT_SKILLS_DIR, slug));
  } catch {
    // An isolated development instance may not look there.
    return false;
  }
}

function hasSkillFile(folder: string): boolean {
  return existsSync(joinQuenlowManagedPath(folder, 'SKILL.md'));
}

/** Takes out what the model adds to a call for display; only the proxies of sources read the intent. */
function stripToolMetadata(call: PreToolUseInput, input: ToolInput): ToolInput {
  if (!('_intent' in input || '_displayName' in input)) return input;
  const { _intent: intent, _displayName: displayName, ...rest } = input;
  call.onDebug?.(
    `Stripped tool metadata from ${call.toolName}: _intent=${Boolean(intent)}, _displayName=${Boolean(displayName)}`,
  );
  const isSourceTool = parseMcpToolName(call.toolName, call.activeSourceSlugs);
  const keepsIntent =
    call.keepSourceToolIntent &&
    '_intent' in input &&
    isSourceTool &&
    call.activeSourceSlugs.includes(isSourceTool.sourceSlug);
  return keepsIntent ? { ...rest, _intent: intent } : rest;
}

function compactCommand({ toolName, rtkContext, onDebug }: PreToolUseInput, input: ToolInput): ToolInput {
  if (toolName !== 'Bash' || !rtkContext?.enabled || !rtkContext.path || typeof input.command !== 'string')
    return input;
  const { path, exclude } = rtkContext;
  const command = rewriteWithRtk(input.command, { path, exclude, onDebug });
  return command === undefined ? input : { ...input, command };
}
