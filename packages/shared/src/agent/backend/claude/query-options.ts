import { setTimeout as wait } from 'node:timers/promises';
import { getSessionMessages, type McpSdkServerConfigWithInstance, type Options } from '@anthropic-ai/claude-agent-sdk';
import { getModelContextWindow } from '../../../config/models.ts';
import { formatPreferencesForPrompt, getCoAuthorPreference } from '../../../config/preferences.ts';
import { listProjectAssets } from '../../../projects/assets.ts';
import { loadProjectMemory } from '../../../projects/memory.ts';
import { getProjectAssetsPath, getProjectMemoryPath } from '../../../projects/paths.ts';
import { loadProjectById } from '../../../projects/storage.ts';
import type { ProjectPromptContext } from '../../../prompts/project-context.ts';
import { getMiniAgentSystemPrompt, getSystemPrompt } from '../../../prompts/system.ts';
import { getSessionPath } from '../../../sessions/paths.ts';
import { createLogger } from '../../../utils/debug.ts';
import { isRecord } from '../../../utils/records.ts';
import { getDefaultOptions } from '../../options.ts';
import { isExistingDirectory } from '../../spawn-helpers.ts';
import type { MiniAgentConfig } from '../types.ts';
import type { ClaudeHost, ClaudeState, ConversationFork, PinnedPromptInputs } from './agent-state.ts';
import { buildHooks } from './hooks.ts';
import type { TurnSettings } from './live-query.ts';
import { createSourceProxyServers } from './source-proxy.ts';

const DISALLOWED_TOOLS = [
  // The application has its own ways to plan, to ask and to use skills.
  ...['EnterPlanMode', 'ExitPlanMode', 'AskUserQuestion', 'Skill'],
  // The process starts no turn of its own here: what it schedules would never run, but stand in the user's next message.
  ...['CronCreate', 'CronDelete', 'CronList', 'ScheduleWakeup'],
];

const MAX_STDERR_ENTRIES = 20;

const FORK_POINT_LOOKS = 10;

const log = createLogger('claude-agent');

/** What a process of the agent is started with. */
export async function buildQueryOptions(
  state: ClaudeState,
  pinned: PinnedPromptInputs,
  { model, thinking, createServers }: TurnSettings,
  mini: MiniAgentConfig,
): Promise<Options> {
  const { host } = state;
  const { env, ...executable } = getDefaultOptions(host.config.envOverrides);
  return {
    ...executable,
    // Without it the executable refuses to run its tools for root, as in a container. What may run is decided here.
    env: { ...env, ...(process.getuid?.() === 0 && { IS_SANDBOX: '1' }) },
    model,
    ...thinking,
    stderr: (chunk) => recordStderr(state, chunk),
    systemPrompt: mini.enabled
      ? getMiniAgentSystemPrompt({
          workspaceRootPath: host.config.workspace.rootPath,
          hasSessionTools: hasSessionTools(host),
        })
      : { type: 'preset', preset: 'claude_code', snapshot: true, append: await buildSystemPrompt(host, pinned) },
    cwd: resolveSpawnCwd(state),
    // Without one the executable asks the model for a title, which the application has its own way to do.
    title: host.sessionId,
    includePartialMessages: true,
    tools: mini.enabled ? [...mini.tools] : { type: 'preset', preset: 'claude_code' },
    // A stop is for the turn; background work has a control of its own for each task.
    perTaskStopAffordance: true,
    permissionMode: 'bypassPermissions',
    allowDangerouslySkipPermissions: true,
    hooks: buildHooks(state),
    ...(await resumeOptions(state)),
    mcpServers: createServers(),
    disallowedTools: DISALLOWED_TOOLS,
    plugins: [],
  };
}

/** The model as the agent's executable takes it; the mark asks for the large context window. */
export function toSdkModel({ config }: ClaudeHost, model: string): string {
  const isLarge = config.enable1MContext !== false && getModelContextWindow(model) === 1_000_000;
  return isLarge ? `${model}[1m]` : model;
}

export function readPromptInputs(host: ClaudeHost): PinnedPromptInputs {
  return {
    preferences: formatPreferencesForPrompt(),
    includeCoAuthor: getCoAuthorPreference(),
    project: resolveProjectContext(host),
  };
}

/** The executable keeps its conversations by this folder, so it stays the same for a session. */
export function resolveSpawnCwd({ host, fork }: Pick<ClaudeState, 'host' | 'fork'>): string {
  const { workspace, session } = host.config;
  const candidates = [fork?.cwd, session?.sdkCwd, getSessionPath(workspace.rootPath, host.sessionId)];
  return candidates.find((path) => isExistingDirectory(path)) ?? workspace.rootPath;
}

async function resumeOptions({ conversationId, fork }: ClaudeState): Promise<Options> {
  if (conversationId) return { resume: conversationId };
  if (!fork) return {};
  const resumeSessionAt = fork.turnId && (await findForkPoint(fork, fork.turnId));
  return { resume: fork.conversationId, forkSession: true, ...(resumeSessionAt && { resumeSessionAt }) };
}

/** Sessions know an answer by the provider's id for it, the executable by the id of its last entry in the transcript. */
async function findForkPoint({ conversationId, cwd }: ConversationFork, messageId: string): Promise<string> {
  for (let look = 1; look <= FORK_POINT_LOOKS; look++) {
    const messages = await getSessionMessages(conversationId, cwd ? { dir: cwd } : {});
    const entry = messages.findLast(({ message }) => isRecord(message) && message.id === messageId);
    if (entry) return entry.uuid;
    // The parent's process writes a little later than it speaks.
    await wait(100);
  }
  return messageId;
}

/** Tells whether a process still offers the tools that the sources have now. */
export function listSourceTools({ config: { mcpPool } }: ClaudeHost): string {
  const slugs = mcpPool?.getConnectedSlugs() ?? [];
  return JSON.stringify(slugs.map((slug) => [slug, mcpPool?.getTools(slug).map((tool) => tool.name)]));
}

/** The session's own tools and those of its sources, by the names under which the model sees them. */
export function buildMcpServers(
  { config, sessionId }: ClaudeHost,
  mini: MiniAgentConfig,
): Record<string, McpSdkServerConfigWithInstance> {
  const session = config.ports.sessionTools.getSessionScopedTools(sessionId, config.workspace.rootPath);
  const servers = {
    ...(config.mcpPool && createSourceProxyServers(config.mcpPool)),
    ...(session && { session }),
  };
  if (!mini.enabled) return servers;
  return Object.fromEntries(Object.entries(servers).filter(([key]) => mini.mcpServerKeys.includes(key)));
}

/** The provider caches the prompt, so nothing in it may change within a conversation. */
async function buildSystemPrompt(host: ClaudeHost, pinned: PinnedPromptInputs): Promise<string> {
  const { config } = host;
  return getSystemPrompt({
    ...pinned,
    hasSessionTools: hasSessionTools(host),
    debugMode: config.debugMode,
    workspaceRootPath: config.workspace.rootPath,
    workingDirectory: config.session?.workingDirectory,
    isDecideToolActive: config.ports.decisions.isDecisionFeatureActive('decideTool'),
  });
}

function hasSessionTools({ config, sessionId }: ClaudeHost): boolean {
  return config.ports.sessionTools.getSessionScopedTools(sessionId, config.workspace.rootPath) !== undefined;
}

function resolveProjectContext({ config, debug }: ClaudeHost): ProjectPromptContext | undefined {
  const projectId = config.session?.projectId;
  if (!projectId) return undefined;
  const { rootPath } = config.workspace;
  try {
    const project = loadProjectById(rootPath, projectId);
    if (!project) return undefined;
    const { name, slug, description, details } = project.config;
    return {
      name,
      description,
      details,
      assetsPath: getProjectAssetsPath(rootPath, slug),
      assets: listProjectAssets(rootPath, slug).map(({ filename, mimeType, sizeBytes }) => ({
        filename,
        mimeType,
        sizeBytes,
      })),
      memoryPath: getProjectMemoryPath(rootPath, slug),
      memoryContent: loadProjectMemory(rootPath, slug) ?? undefined,
    };
  } catch (error) {
    debug(`[resolveProjectContext] Failed to load project ${projectId}: ${error}`);
    return undefined;
  }
}

function recordStderr({ stderr }: ClaudeState, chunk: string): void {
  const isLateHookAnswer = chunk.includes('Error in hook callback') && /stream closed/i.test(chunk);
  if (isLateHookAnswer) log.debug('A hook answered after the end of its turn');
  else log.warn('[SDK stderr]', chunk);
  stderr.push(isLateHookAnswer ? 'hook callback: Stream closed (turn-end teardown)' : chunk);
  if (stderr.length > MAX_STDERR_ENTRIES) stderr.shift();
}
