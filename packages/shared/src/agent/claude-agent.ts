/*
 * Ties one session to a conversation run by the Claude agent SDK, by holding one mutable state
 * record that helper functions read and change to run, stop, redirect and resume turns. The
 * constructor builds that record, then registers the permission mode and tool callbacks under the
 * session id. postInit adds credentials and model names to the config's environment overrides, so
 * it has to finish before a turn or side question that needs them. A message enters through
 * chatImpl and comes back as a stream of events. Side questions leave the turn alone and are
 * tracked apart, so that destroy can abort them.
 */
import { isolateClaudeEnv, resolveAuthEnvVars } from '../config/claude-auth-env.ts';
import { loadConfigDefaults } from '../config/config-defaults.ts';
import { getQuenlowAnthropicCompatProfile, type LlmConnection } from '../config/llm-connections.ts';
import { getLlmConnection } from '../config/llm-storage.ts';
import { DEFAULT_MODEL, getModelContextWindow } from '../config/models.ts';
import type { Workspace } from '../config/stored-config.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import { keepsBackgroundAgents } from '../feature-flags.ts';
import type { SessionScopedToolCallbacks } from '../ports/session-tools.ts';
import type { FileAttachment } from '../utils/files.ts';
import type { ClaudeHost, ClaudeState } from './backend/claude/agent-state.ts';
import { mapSDKErrorToTypedError } from './backend/claude/api-errors.ts';
import { ClaudeEventAdapter } from './backend/claude/event-adapter.ts';
import { respondToPermission } from './backend/claude/hooks.ts';
import { endLiveQuery, stopBackgroundTask, whenProcessEnded } from './backend/claude/live-query.ts';
import { forgetConversation } from './backend/claude/recovery.ts';
import { PendingSteers } from './backend/claude/steering.ts';
import * as stopping from './backend/claude/stop.ts';
import { runClaudeTurn } from './backend/claude/turn.ts';
import type { AgentEvent } from './backend/events.ts';
import type {
  AbortReason,
  BackendConfig,
  ChatOptions,
  LLMQueryRequest,
  LLMQueryResult,
  PendingSteer,
  PostInitResult,
  RuntimeConfigUpdate,
} from './backend/types.ts';
import { BaseAgent } from './base-agent.ts';
import { type ClaudeQueryContext, queryLlm, runMiniCompletion } from './llm-query.ts';
import {
  cleanupModeState,
  cyclePermissionMode,
  getPermissionMode,
  initializeModeState,
  type ModeStateCallbacks,
  setPermissionMode,
} from './mode-manager.ts';
import type { PermissionMode } from './mode-types.ts';

/**
 * Stands in when getModelContextWindow knows no size for the model, so that the base class still
 * gets a number.
 */
const DEFAULT_CONTEXT_WINDOW = 200_000;

/** The agent of sessions with a Claude model: the Claude agent SDK runs its loop in a process of its own. */
export class ClaudeAgent extends BaseAgent {
  protected readonly backendName = 'Claude';
  readonly #state: ClaudeState;
  /**
   * One object for the agent's whole life, as cleanupModeState is given the same reference that
   * initializeModeState got. The handler is looked up at each change, so one assigned after
   * construction is still reached.
   */
  readonly #modeCallbacks: ModeStateCallbacks = {
    onStateChange: ({ permissionMode }) => this.onPermissionModeChange?.(permissionMode),
  };
  /**
   * Kept so that destroy can tell whether the callbacks registered for the session are still this
   * agent's.
   */
  readonly #toolCallbacks: SessionScopedToolCallbacks;
  /** Titles and the like that are being asked for, each of a process of its own. */
  readonly #questions = new Set<AbortController>();

  constructor(config: BackendConfig) {
    const { session } = config;
    // The session's own may be retired, or of a connection that is gone.
    const model = config.model || session?.model || DEFAULT_MODEL;
    // The spread comes first, so the fixed provider and the resolved model replace whatever the
    // caller's config held. An empty string counts as no model: with config.model '' and a session
    // model 'm', the agent starts with 'm'.
    super(
      { ...config, provider: 'anthropic', model },
      DEFAULT_MODEL,
      getModelContextWindow(model) ?? DEFAULT_CONTEXT_WINDOW,
    );
    this.#state = this.#createState();
    this.debug(`Using model: ${model}`);

    // A mode stored with the session wins; the configured defaults are loaded only where it is
    // null or undefined.
    initializeModeState(
      this.hostSessionId,
      session?.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
      this.#modeCallbacks,
    );
    this.#toolCallbacks = this.#createToolCallbacks();
    config.ports.sessionTools.registerSessionScopedToolCallbacks(this.hostSessionId, this.#toolCallbacks);
    if (!config.isHeadless) this.startConfigWatcher();
  }

  /**
   * An empty stored id becomes null, which means that there is no conversation to resume. A fork
   * is noted only if the session names a conversation to branch from. processEnded starts out
   * resolved, so waiting on it before any process exists does not hang.
   */
  #createState(): ClaudeState {
    const { session } = this.config;
    // Needs a name before it is returned, because two of the adapter's callbacks refer to it. They
    // may run only once this assignment is done: a call from within the adapter's constructor
    // would throw.
    const state: ClaudeState = {
      host: this.#createHost(),
      adapter: new ClaudeEventAdapter({
        onDebug: (line) => this.onDebug?.(line),
        mapSDKError: (code) => mapSDKErrorToTypedError(state, code),
        // Leaves a mark on the running turn and throws nothing; between turns there is nothing to
        // mark.
        onAuthenticationFailed: () => {
          if (state.turn) state.turn.credentialsRefused = true;
        },
        toolMetadata: this.config.ports.interceptor.toolMetadataStore,
      }),
      steers: new PendingSteers(),
      keepsProcess: keepsBackgroundAgents(),
      permissions: new Map(),
      stderr: [],
      conversationId: session?.sdkSessionId || null,
      fork: session?.branchFromSdkSessionId
        ? {
            conversationId: session.branchFromSdkSessionId,
            cwd: session.branchFromSdkCwd,
            turnId: session.branchFromSdkTurnId,
          }
        : null,
      pinned: null,
      toldPreferencesChanged: false,
      turn: null,
      live: null,
      processEnded: Promise.resolve(),
      unheard: [],
      backgroundSink: undefined,
    };
    return state;
  }

  #createHost(): ClaudeHost {
    // The managers and the config are handed over by reference, so replacing one on the agent
    // later would not reach the helpers, while changing it in place does. As callbacks is the
    // agent itself, handlers that are set or cleared later take effect here too.
    return {
      config: this.config,
      sessionId: this.hostSessionId,
      callbacks: this,
      permissionManager: this.permissionManager,
      prerequisiteManager: this.prerequisiteManager,
      sourceManager: this.sourceManager,
      promptBuilder: this.promptBuilder,
      usageTracker: this.usageTracker,
      getModel: () => this.getModel(),
      debug: (line) => this.debug(line),
      getCurrentTurnUserMessage: () => this.getCurrentTurnUserMessage(),
      consumePendingSourceActivationRestart: () => this.consumePendingSourceActivationRestart(),
      resetPrerequisiteState: () => this.resetPrerequisiteState(),
      clearSessionForRecovery: () => this.clearSessionForRecovery(),
      buildRecoveryContext: () => this.buildRecoveryContext(),
      runMiniCompletion: (prompt) => this.runMiniCompletion(prompt),
    };
  }

  /** What the session's tools call in the host. */
  #createToolCallbacks(): SessionScopedToolCallbacks {
    return {
      onPlanSubmitted: (planPath) => {
        this.onDebug?.(`[ClaudeAgent] onPlanSubmitted received: ${planPath}`);
        // Comes before the host's handler, so that the state already shows the handoff if the
        // handler calls back into the agent.
        stopping.beginToolHandoff(this.#state);
        this.onPlanSubmitted?.(planPath);
      },
      onAuthRequest: (request) => {
        this.onDebug?.(`[ClaudeAgent] onAuthRequest received: ${request.sourceSlug} (type: ${request.type})`);
        stopping.beginToolHandoff(this.#state);
        this.onAuthRequest?.(request);
      },
      // A new arrow for each agent, which lets destroy use it as the mark of whose registration it
      // is.
      queryFn: (request) => this.queryLlm(request),
      spawnSessionFn: (input) => this.preExecuteSpawnSession(input),
    };
  }

  /**
   * Gives the agent's processes the credentials of its connection. They stand in its own environment alone: other
   * sessions may use other accounts.
   */
  override async postInit(): Promise<PostInitResult> {
    const { config } = this;
    const slug = config.connectionSlug;
    // Also where no credential is found: the process must not fall back on one of this machine.
    this.#setEnvironment({});
    if (!slug) return withoutAuth('No connection slug available');
    const connection = getLlmConnection(slug);
    if (!connection) return withoutAuth(`Connection not found: ${slug}`);

    const getToken = config.ports.signIns.getValidClaudeOAuthToken;
    const auth = await resolveAuthEnvVars(connection, getCredentialManager(), getToken);
    // Applied before success is looked at, so a failed result still leaves the model names in the
    // environment, with any variables it brought.
    this.#setEnvironment({ ...auth.envVars, ...this.#modelTiers(connection) });
    return auth.success ? { authInjected: true } : withoutAuth(auth.warning);
  }

  #setEnvironment(variables: Record<string, string>): void {
    // Earlier overrides stay unless the new map has the same key. The second call in postInit
    // therefore lays credentials and models over what the call with an empty map left.
    this.config.envOverrides = { ...this.config.envOverrides, ...isolateClaudeEnv(variables) };
  }

  /** An endpoint of another provider knows only its own models, also for the work that the process gives to others. */
  #modelTiers({ baseUrl, defaultModel }: LlmConnection): Record<string, string> {
    const { miniModel } = this.config;
    // Without a base URL the larger models keep the process's own choice, and the small one is
    // named only if configured.
    if (!baseUrl) return miniModel ? { ANTHROPIC_DEFAULT_HAIKU_MODEL: miniModel } : {};
    const profile = getQuenlowAnthropicCompatProfile(baseUrl);
    const main = defaultModel || profile?.defaultModel || this.getModel();
    // With defaultModel 'a' and no small model in config or profile, all four variables become
    // 'a'. With miniModel 'b', the last two become 'b'.
    const mini = miniModel || profile?.miniModel || main;
    return {
      ANTHROPIC_DEFAULT_OPUS_MODEL: main,
      ANTHROPIC_DEFAULT_SONNET_MODEL: main,
      ANTHROPIC_DEFAULT_HAIKU_MODEL: mini,
      CLAUDE_CODE_SUBAGENT_MODEL: mini,
    };
  }

  protected override chatImpl(
    message: string,
    attachments: FileAttachment[] = [],
    options: ChatOptions,
  ): AsyncIterable<AgentEvent> {
    // An override of the thinking level holds for this turn alone, as the agent's own level is
    // read and not changed.
    const turn = runClaudeTurn(this.#state, {
      text: message,
      attachments,
      thinkingLevel: options.thinkingOverride ?? this.getThinkingLevel(),
      mini: this.getMiniAgentConfig(),
      isRetry: options.isRetry ?? false,
    });
    return this.#state.steers.runTurn(turn);
  }

  isProcessing(): boolean {
    return this.#state.turn !== null;
  }

  /**
   * A live process takes another model with the next turn; anything else needs a new agent. So does the model of an
   * endpoint of its own, as it also stands in the environment for the agent's helpers.
   */
  async updateRuntimeConfig({ model, providerType, authType, runtime }: RuntimeConfigUpdate): Promise<boolean> {
    const { config } = this;
    // A field left out of the update counts as unchanged. A base URL forces a new agent even if it
    // is the same as before.
    const needsNewAgent =
      (providerType ?? config.providerType) !== config.providerType ||
      (authType ?? config.authType) !== config.authType ||
      Boolean(runtime?.baseUrl || config.envOverrides?.ANTHROPIC_BASE_URL);
    // Nothing has been changed at this point, so false leaves the agent as it was. An update
    // without a model also ends here.
    if (needsNewAgent || !model) return false;
    this.setModel(model);
    return true;
  }

  stopTurn(): boolean {
    return stopping.stopTurn(this.#state);
  }

  override forceAbort(reason?: AbortReason): void {
    stopping.forceAbort(this.#state, reason);
  }

  async abort(): Promise<void> {
    this.forceAbort();
  }

  /**
   * Resolves without waiting for the process to end; disposeForRestart is the method that waits.
   */
  async close(): Promise<void> {
    this.forceAbort();
  }

  override redirect(message: string, metadata?: { messageId?: string | undefined }): boolean {
    return stopping.redirect(this.#state, { message, ...metadata });
  }

  override canSteerNow(): boolean {
    return stopping.canSteerNow(this.#state);
  }

  override isCompactionInFlight(): boolean {
    return stopping.isCompactionInFlight(this.#state);
  }

  takePendingSteers(): PendingSteer[] {
    return stopping.takePendingSteers(this.#state);
  }

  override interruptForHandoff(_reason: AbortReason): void {
    stopping.interruptForHandoff(this.#state);
  }

  respondToPermission(requestId: string, allowed: boolean, alwaysAllow = false): void {
    respondToPermission(this.#state, requestId, allowed, alwaysAllow);
  }

  /**
   * Holds one sink at a time: a new one replaces the last, and undefined removes it.
   */
  setBackgroundEventSink(sink: ((event: AgentEvent) => void) | undefined): void {
    this.#state.backgroundSink = sink;
  }

  stopBackgroundTask(taskId: string): Promise<boolean> {
    return stopBackgroundTask(this.#state, taskId);
  }

  /** Names of the tools that the agent's process has. */
  getSdkTools(): readonly string[] {
    return this.#state.adapter.sdkTools;
  }

  getRecentStderr(): string {
    return this.#state.stderr.join('\n');
  }

  override getSessionId(): string | null {
    return this.#state.conversationId;
  }

  /**
   * Changes the id alone and leaves a live process running, unlike setWorkspace.
   */
  override setSessionId(id: string | null): void {
    this.#state.conversationId = id;
  }

  override setWorkspace(workspace: Workspace): void {
    super.setWorkspace(workspace);
    endLiveQuery(this.#state, 'workspace');
    // With no id left, the next turn does not resume the conversation held in the previous
    // workspace.
    this.#state.conversationId = null;
  }

  override clearHistory(): void {
    this.#state.steers.pause();
    // It still knows what is cleared here.
    endLiveQuery(this.#state, 'clear-history');
    forgetConversation(this.#state);
    super.clearHistory();
  }

  // The mode manager tells `onPermissionModeChange` of every change, whoever makes it.
  override getPermissionMode(): PermissionMode {
    return getPermissionMode(this.hostSessionId);
  }

  override setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.hostSessionId, mode);
  }

  override cyclePermissionMode(modes?: readonly PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.hostSessionId, modes);
  }

  runMiniCompletion(prompt: string): Promise<string | null> {
    return this.#ask((context) => runMiniCompletion(prompt, context));
  }

  queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult> {
    return this.#ask((context) => queryLlm(request, context));
  }

  async #ask<Answer>(question: (context: ClaudeQueryContext) => Promise<Answer>): Promise<Answer> {
    const { miniModel, envOverrides } = this.config;
    const abortController = new AbortController();
    // Several questions may be open at once, each with a controller of its own, so aborting one
    // leaves the others running.
    this.#questions.add(abortController);
    try {
      // The await is needed: without it the finally block would run while the question is still
      // open, and destroy could no longer abort it.
      return await question({ miniModel, envOverrides, abortController, onDebug: (line) => this.debug(line) });
    } finally {
      this.#questions.delete(abortController);
    }
  }

  /** The session's next agent goes on with the conversation. */
  async disposeForRestart(): Promise<void> {
    this.destroy();
    // destroy only starts the shutdown. Waiting here keeps the next agent from taking up the
    // conversation while the old process still runs.
    await whenProcessEnded(this.#state);
  }

  override destroy(): void {
    const { sessionTools } = this.config.ports;
    this.forceAbort('internal_error');
    // Each question removes itself from the set in its own finally block, after this loop has run.
    for (const question of this.#questions) question.abort();
    this.#state.permissions.clear();
    forgetConversation(this.#state);
    this.onSourcesListChange = undefined;
    this.onConfigValidationError = undefined;
    this.onUsageUpdate = undefined;

    const id = this.hostSessionId;
    // The session may already have its next agent, which registered its own.
    if (sessionTools.getSessionScopedToolCallbacks(id)?.queryFn === this.#toolCallbacks.queryFn) {
      // These calls go by the session id alone, so without the check they would take away what a
      // successor registered.
      sessionTools.clearPlanFileState(id);
      sessionTools.unregisterSessionScopedToolCallbacks(id);
      sessionTools.cleanupSessionScopedTools(id);
    }
    // Runs whether or not there is a successor, and passes the callbacks object so that the mode
    // manager can tell which agent is leaving.
    cleanupModeState(id, this.#modeCallbacks);
    super.destroy();
  }
}

/**
 * Missing credentials are reported as a value, so postInit still resolves and its caller decides
 * what follows. A rejection from resolveAuthEnvVars does not pass through here and reaches the
 * caller as it is.
 */
function withoutAuth(authWarning: string): PostInitResult {
  return { authInjected: false, authWarning, authWarningLevel: 'error' };
}
