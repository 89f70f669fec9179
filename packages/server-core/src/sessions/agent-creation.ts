/*
 * Gives a session a live agent: the one it has, the one another caller is already building, or a
 * new one made from its resolved connection and settings. Concurrent callers meet in
 * session.agentReady, so a session has one creation under way at a time. A creation builds a tool
 * pool and a backend, starts the backend, hooks it to the session through callbacks, and stores
 * both on the session as the last step. A failure after the pool is made releases what was built.
 * The callbacks in the backend's config read and write the session record, which keeps
 * conversation id, branch state and messages in step with the backend.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { type BackendCoreConfig, createBackendFromResolvedContext } from '@orvik/shared/agent/backend/factory';
import type { AgentBackend, RecoveryMessage } from '@orvik/shared/agent/backend/types';
import { getPermissionModeDiagnostics } from '@orvik/shared/agent/mode-manager';
import { isolateClaudeEnv } from '@orvik/shared/config/claude-auth-env';
import { getMiniModel, type LlmConnection } from '@orvik/shared/config/llm-connections';
import { joinQuenlowManagedPath } from '@orvik/shared/config/paths';
import { getEnable1MContext } from '@orvik/shared/config/settings';
import type { Message } from '@orvik/shared/protocol/messages';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { messageOf } from '@orvik/shared/utils/errors';
import { perf } from '@orvik/shared/utils/perf';
import { assertQuenlowWorkingDirectoryAllowed } from '@orvik/shared/workspaces/external-working-directory';
import { resizeImageForAPI } from '../utils/image.ts';
import { showNotice } from './append-message.ts';
import { onAuthRequest } from './auth-requests.ts';
import { buildBrowserPaneFns, hasBrowserPanes } from './browser-control.ts';
import type { SessionCore } from './core.ts';
import { isAttendedSession, type ManagedSession, resolveSupportsBranching } from './managed-session.ts';
import { onPermissionModeChange, onPermissionRequest, restorePermissionMode } from './permissions.ts';
import { onPlanSubmitted } from './plans.ts';
import { processEvent } from './process-event.ts';
import { releaseAgent, resolveSessionRuntime, runtimeSignatures, tryRefreshAgentRuntime } from './runtime-config.ts';
import { onSourceActivationRequest } from './session-sources.ts';
import { buildSessionToolCallbacks, spawnSession } from './tool-callbacks.ts';

/**
 * Counted after the transcript is reduced to plain user and assistant text, so tool calls and
 * notices use up none of the six.
 */
const RECOVERY_MESSAGE_COUNT = 6;
/** Before the record of a tool call that the permission mode refused, in an agent's debug lines. */
const PERMISSION_BLOCK_MARKER = '__PERMISSION_BLOCK__';

/** The session's agent, brought up to date, or a new one. Rejects when none can be made; the session then has none. */
export async function getOrCreateAgent(core: SessionCore, session: ManagedSession): Promise<AgentBackend> {
  // Comes first, so that the refresh and a creation work with checked paths, and a bad path
  // rejects before either begins.
  canonicalizePaths(session);
  // The agent is read after this wait, not before it, because the refresh may change what the
  // session holds.
  await tryRefreshAgentRuntime(core, session, 'send-path refresh');
  if (session.agent) return session.agent;
  // Another caller is building the agent. Starting over after the wait covers both outcomes: the
  // agent is there, or that creation failed and this caller tries for itself, so one caller's
  // failure is not handed to the next.
  if (session.agentReady) {
    await session.agentReady;
    return getOrCreateAgent(core, session);
  }
  // No wait may come between the check of agentReady and its assignment below. createAgent runs
  // without a break up to its first await, so a second caller can't slip in and build a second
  // agent.
  const creation = createAgent(core, session);
  // Fulfils whether the creation succeeds or fails. Waiters need just the moment it ends, and a
  // rejection here would go unhandled when nobody waits.
  session.agentReady = creation.then(
    () => {},
    () => {},
  );
  try {
    return await creation;
  } finally {
    // Needed after a failure too: with a settled promise left here and no agent, later callers
    // would wait and start over without end.
    session.agentReady = undefined;
  }
}

/**
 * Rejects without touching session.agent. The caller must make sure that no other creation runs
 * for the session.
 */
async function createAgent(core: SessionCore, session: ManagedSession): Promise<AgentBackend> {
  assertMayRun(core, session);
  const stopTimer = perf.start('agent.create', { sessionId: session.id });
  const context = resolveSessionRuntime(session);
  const { connection, provider, resolvedModel } = context;
  if (connection) {
    core.log.info(`Session ${session.id} uses connection "${connection.slug}" (${connection.providerType})`);
    // Pinned before the backend exists, so the choice stands even if the rest of the creation
    // fails.
    lockConnection(core, session, connection);
  } else {
    core.log.warn(`No LLM connection for session ${session.id}, using the default Anthropic provider`);
  }

  const { rootPath } = session.workspace;
  const sessionPath = getSessionPath(rootPath, session.id);
  core.ports.interceptor.toolMetadataStore.setSessionDir(sessionPath);
  // Made before the agent because the agent's config needs it. The catch below releases it when a
  // later step in the try block fails.
  const mcpPool = core.ports.sources.createPool({
    debug: (line) => core.log.debug(line),
    workspaceRootPath: rootPath,
    sessionPath,
  });
  const miniModel = connection ? getMiniModel(connection) : undefined;
  const ownEnvironment = {
    ORVIK_WORKSPACE_PATH: rootPath,
    // Of the agent's own processes: those of several sessions run at once.
    ORVIK_SESSION_DIR: sessionPath,
    ...(miniModel && { ANTHROPIC_DEFAULT_HAIKU_MODEL: miniModel }),
  };
  // For the Anthropic provider the variables pass through isolateClaudeEnv first; other providers
  // get them as they stand.
  const envOverrides = provider === 'anthropic' ? isolateClaudeEnv(ownEnvironment) : ownEnvironment;

  // Declared outside the try block so that the catch can release it; still undefined there if the
  // factory itself threw.
  let agent: AgentBackend | undefined;
  try {
    const config = { ...buildCoreConfig(core, session), miniModel, mcpPool, envOverrides };
    agent = createBackendFromResolvedContext(context, config, core.createClaudeAgent);
    const resuming = session.sdkSessionId ? ' (resuming)' : '';
    core.log.info(`Created ${provider} agent for session ${session.id}, model ${resolvedModel}${resuming}`);

    // This handler and the next are set before postInit, so what the agent reports while it starts
    // is already logged or shown.
    agent.onDebug = (line) => logAgentLine(core, line);
    agent.onBackendAuthRequired = (reason) => {
      core.log.warn(`The agent of session ${session.id} needs a new sign-in: ${reason}`);
      showNotice(core, session, `Authentication required: ${reason}`, 'error');
    };
    // The one wait on the way to a finished agent. A sign-in warning does not stop the creation:
    // the user sees a notice and still gets the agent. Without a level it counts as an error, and
    // 'info' becomes undefined because showNotice has names for warnings and errors alone.
    const { authWarning, authWarningLevel = 'error' } = await agent.postInit();
    if (authWarning) {
      core.log.warn(`Agent of session ${session.id}: ${authWarning}`);
      showNotice(core, session, authWarning, authWarningLevel === 'info' ? undefined : authWarningLevel);
    }
    // The pool is older than the agent, so it gets the agent's summarizer afterwards.
    mcpPool.setSummarizeCallback(agent.getSummarizeCallback());
    installCallbacks(core, session, agent);
    applyPermissionMode(core, session, agent);
    // The session may have been deleted, and the server may have begun to stop, during the wait above.
    assertMayRun(core, session);
  } catch (error) {
    // Both are passed by hand because the session does not hold them yet. The release is awaited
    // before the error goes on, so a caller that tries again starts after the cleanup.
    await releaseAgent(core, session, { agent, mcpPool }, 'agent creation failed');
    throw error;
  }

  // Only now: nobody else may take a half-built agent for a finished one.
  Object.assign(session, { agent, mcpPool, envOverrides }, runtimeSignatures(context));
  stopTimer();
  return agent;
}

/**
 * Called at the start, when there is nothing to release, and again after postInit, because either
 * flag may be set during that wait.
 */
function assertMayRun(core: SessionCore, session: ManagedSession): void {
  if (core.shuttingDown) throw new Error('The server is shutting down');
  if (session.deleting) throw new Error(`Session ${session.id} is being deleted`);
}

/**
 * Writes back what the check returns, so later readers get that form and not the one stored
 * before. Unset fields are skipped. The error names the field and keeps the original as its cause.
 */
function canonicalizePaths(session: ManagedSession): void {
  for (const field of ['workingDirectory', 'sdkCwd', 'branchFromSdkCwd'] as const) {
    const path = session[field];
    if (!path) continue;
    try {
      session[field] = assertQuenlowWorkingDirectoryAllowed(session.workspace.rootPath, path);
    } catch (error) {
      throw new Error(`Session ${session.id} has an invalid ${field}: ${messageOf(error)}`, { cause: error });
    }
  }
}

/** A conversation stays with the account on which it began. */
function lockConnection(core: SessionCore, session: ManagedSession, { slug }: LlmConnection): void {
  // Later agents of the session stop here, so the save and the event happen once.
  if (session.connectionLocked) return;
  session.llmConnection = slug;
  session.connectionLocked = true;
  core.persistSession(session);
  // Worked out after the slug is set, so the event describes the session on its pinned connection.
  const supportsBranching = resolveSupportsBranching(session);
  core.sendEvent(
    { type: 'connection_changed', sessionId: session.id, connectionSlug: slug, supportsBranching },
    session.workspace.id,
  );
}

/**
 * The values in the session part are read once, at creation; a later change of the session does
 * not reach the backend through them. The callbacks look at the session when they are called.
 */
function buildCoreConfig(core: SessionCore, session: ManagedSession): BackendCoreConfig {
  const { workspace } = session;
  // The parent's conversation ids go along for a fork alone. A session with another strategy gets
  // the parent's content as messages, through the callbacks below.
  const forks = session.branchContextStrategy === 'sdk-fork';
  return {
    workspace,
    ports: core.ports,
    thinkingLevel: session.thinkingLevel,
    session: {
      id: session.id,
      workspaceRootPath: workspace.rootPath,
      sdkSessionId: session.sdkSessionId,
      ...(forks && {
        branchFromSdkSessionId: session.branchFromSdkSessionId,
        branchFromSessionPath: session.branchFromSessionPath,
        branchFromSdkCwd: session.branchFromSdkCwd,
        branchFromSdkTurnId: session.branchFromSdkTurnId,
      }),
      branchFromMessageId: session.branchFromMessageId,
      workingDirectory: session.workingDirectory,
      sdkCwd: session.sdkCwd,
      model: session.model,
      permissionMode: session.permissionMode,
      projectId: session.projectId,
    },
    isHeadless: false,
    skipConfigWatcher: true,
    automationSystem: core.automationSystems.get(workspace.rootPath),
    systemPromptPreset: session.systemPromptPreset,
    debugMode: core.debugLogFile ? { enabled: true, logFilePath: core.debugLogFile } : undefined,
    enable1MContext: getEnable1MContext(),
    onImageResize: (filePath, maxBytes) => shrinkImage(core, session, filePath, maxBytes),
    ...buildConversationCallbacks(core, session),
  };
}

/** How the backend keeps its own conversation and the session's record of it together. */
function buildConversationCallbacks(core: SessionCore, session: ManagedSession) {
  // The backend does not wait for the write, so a failure is logged here and goes no further.
  const saveNow = () => {
    core.persistSession(session);
    core.flushSession(session.id).catch((error: unknown) => {
      core.log.error(`Failed to save the conversation id of session ${session.id}:`, error);
    });
  };
  // Leaves branchFromMessageId in place: it still marks the session as a branch, which
  // getBranchFallbackMessages relies on after a failed fork.
  const forgetFork = () => {
    session.branchFromSdkSessionId = undefined;
    session.branchFromSdkCwd = undefined;
    session.branchFromSdkTurnId = undefined;
  };
  const pastConversation = () => conversationOf(pastMessagesOf(session));
  // Open from the branching until the backend reports that it has passed the messages on.
  const isSeedOpen = () => session.branchContextStrategy === 'seeded-fresh-session' && !session.branchSeedApplied;

  return {
    onSdkSessionIdUpdate(sdkSessionId) {
      // Read before forgetFork clears it, for the log line below.
      const parent = session.branchFromSdkSessionId;
      session.sdkSessionId = sdkSessionId;
      // The fork now has a conversation of its own. With the parent's ids still set, the next
      // agent built for this session would be told to fork again.
      if (parent) forgetFork();
      const origin = parent ? `, forked from ${parent}` : '';
      core.log.info(`Session ${session.id} has the backend conversation ${sdkSessionId}${origin}`);
      saveNow();
    },
    onSdkSessionIdCleared() {
      core.log.info(`Session ${session.id} starts a new backend conversation`);
      session.sdkSessionId = undefined;
      saveNow();
    },
    // Drops the conversation id as well as the fork, so nothing is left to resume and the backend
    // can ask for the parent's messages instead.
    onBranchForkInvalidated() {
      core.log.warn(`Session ${session.id} can't fork its parent's conversation and restores it from its messages`);
      session.sdkSessionId = undefined;
      forgetFork();
      saveNow();
    },
    // Of ten such messages the last six are returned in their order; of four, all four.
    getRecoveryMessages: () => pastConversation().slice(-RECOVERY_MESSAGE_COUNT),
    getUnheardMessages() {
      const messages = pastMessagesOf(session);
      // Any answer, tool call or plan shows that the agent heard what came before it. For user A,
      // assistant B, user C, user D the index is 1 and the result is C and D. Without a sign the
      // index is -1, the slice starts at 0 and the whole conversation counts as unheard.
      const lastSign = messages.findLastIndex(({ role }) => role === 'assistant' || role === 'tool' || role === 'plan');
      return conversationOf(messages.slice(lastSign + 1)).map(({ content }) => content);
    },
    getBranchFallbackMessages: () => (session.branchFromMessageId ? pastConversation() : []),
    // Reading the seed does not use it up; that takes the mark below. A backend that fails in
    // between can read it again.
    getBranchSeedMessages: () => (isSeedOpen() ? pastConversation() : []),
    markBranchSeedApplied() {
      if (!isSeedOpen()) return;
      session.branchSeedApplied = true;
      core.log.info(`Session ${session.id} was given its parent's conversation (${session.branchContextStrategy})`);
    },
    getTransferredSessionSummary: () =>
      session.transferredSessionSummaryApplied ? undefined : session.transferredSessionSummary,
    markTransferredSessionSummaryApplied() {
      // A repeated mark, or one without a summary, changes nothing and saves nothing.
      if (!session.transferredSessionSummary || session.transferredSessionSummaryApplied) return;
      session.transferredSessionSummaryApplied = true;
      core.log.info(`Session ${session.id} was given the summary of its transfer`);
      core.persistSession(session);
    },
  } satisfies Partial<BackendCoreConfig>;
}

/** Without what the agent is being told now, and what waits in the queue. */
function pastMessagesOf({ messages, isProcessing, lastSent }: ManagedSession): Message[] {
  // lastSent counts only while a turn runs. Once the turn is over, the same messages belong to the
  // past and must be included.
  const current = isProcessing ? lastSent?.messageIds : undefined;
  return messages.filter(({ id, isQueued }) => !isQueued && !current?.includes(id));
}

/** What the user and the agent said to each other. */
export function conversationOf(messages: readonly Message[]): RecoveryMessage[] {
  return messages.flatMap(({ role, content, isIntermediate }) =>
    (role === 'user' || role === 'assistant') && !isIntermediate ? { type: role, content } : [],
  );
}

/**
 * Runs after postInit, and before the session holds the agent, so no turn can start with a
 * callback missing.
 */
function installCallbacks(core: SessionCore, session: ManagedSession, agent: AgentBackend): void {
  const { sessionTools, decisions } = core.ports;
  agent.guardedModeCheck = decisions.buildGuardedModeCheck({
    ...core.decisionOptions(session),
    // A function and not a value, because whether somebody attends the session can change during
    // the agent's life.
    isInteractive: () => isAttendedSession(session),
  });
  agent.onPermissionRequest = (request) => onPermissionRequest(core, session, request);
  agent.onPermissionModeChange = (mode) => onPermissionModeChange(core, session, mode);
  // The agent gets no promise back, so it can't wait for the plan to be handled.
  agent.onPlanSubmitted = (planPath) => void onPlanSubmitted(core, session, planPath);
  agent.onAuthRequest = (request) => onAuthRequest(core, session, request);
  agent.onSpawnSession = (request) => spawnSession(core, session, request);
  agent.onSourceActivationRequest = (slug) => onSourceActivationRequest(core, session, slug);

  // The agent has registered callbacks of its own by now, which stay.
  if (hasBrowserPanes(core)) {
    const browserPaneFns = buildBrowserPaneFns(core, session);
    sessionTools.mergeSessionScopedToolCallbacks(session.id, { browserPaneFns });
  }
  sessionTools.mergeSessionScopedToolCallbacks(session.id, buildSessionToolCallbacks(core, session));

  // One after another: what an event writes to disk must not overtake the event before it.
  let last = Promise.resolve();
  // A backend without this setter is skipped.
  agent.setBackgroundEventSink?.((event) => {
    // The catch belongs to the chain: it turns a failed event into a log line, so the next one
    // still runs. Without it, one rejection would keep all later events from being processed.
    last = last
      .then(() => processEvent(core, session, event))
      .catch((error: unknown) => core.log.error(`Background event ${event.type} of ${session.id} failed:`, error));
  });
}

function applyPermissionMode(core: SessionCore, session: ManagedSession, agent: AgentBackend): void {
  const { id, permissionMode } = session;
  // Without a mode of its own, the session leaves the agent in the mode it started with.
  if (!permissionMode) return;
  restorePermissionMode(session);
  agent.setPermissionMode(permissionMode);
  // Read after the two steps above, so the log line shows the state they leave.
  const { modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(id);
  core.log.info(
    `Session ${id} runs in mode ${permissionMode} (version ${modeVersion}, by ${lastChangedBy} at ${lastChangedAt})`,
  );
}

function logAgentLine(core: SessionCore, line: string): void {
  // The marker may stand anywhere in the line, and what follows it must be JSON. In 'x
  // __PERMISSION_BLOCK__{"a":1}' it is found at 2 and has 20 characters, so parsing starts at 22.
  const at = line.indexOf(PERMISSION_BLOCK_MARKER);
  if (at !== -1) {
    try {
      const record: unknown = JSON.parse(line.slice(at + PERMISSION_BLOCK_MARKER.length));
      core.log.info('Tool blocked by permission mode', record);
      return;
    } catch {
      // Logged below as it is.
    }
  }
  core.log.info(line);
}

/** Makes a copy that the model accepts, in the session's temporary folder. */
async function shrinkImage(
  core: SessionCore,
  session: ManagedSession,
  filePath: string,
  maxSizeBytes: number,
): Promise<string | undefined> {
  try {
    const original = await readFile(filePath);
    const resized = await resizeImageForAPI(original, { maxSizeBytes });
    // Undefined stands for "no copy" here and after a failure below, so the backend gets no error
    // from this callback in either case.
    if (!resized) return undefined;
    const { buffer, width, height, format } = resized;
    const folder = joinQuenlowManagedPath(getSessionPath(session.workspace.rootPath, session.id), 'tmp');
    await mkdir(folder, { recursive: true });
    // The random part keeps the copies of several images, or of one image resized twice, from
    // overwriting each other.
    const path = joinQuenlowManagedPath(folder, `resized-${randomUUID()}.${format === 'jpeg' ? 'jpg' : 'png'}`);
    await writeFile(path, buffer);
    core.log.info(`Resized image ${toMegabytes(original)} -> ${toMegabytes(buffer)} (${width}x${height})`);
    return path;
  } catch (error) {
    core.log.error(`Failed to resize image ${filePath}:`, error);
    return undefined;
  }
}

function toMegabytes({ length }: Uint8Array): string {
  // 1,572,864 bytes become "1.5MB"; below about 50 KB the result is "0.0MB".
  return `${(length / 1024 / 1024).toFixed(1)}MB`;
}
