/*
 * Holds the state and the services that agent backends share, and wraps the turns that a subclass
 * runs. The method chat resolves skill mentions, puts waiting context around the user's text,
 * hands the result to chatImpl and passes its events on. While it runs, a private turn record
 * keeps the user's text, the skill files and a pending restart, which other methods read or change
 * in mid-turn. Permissions, sources, prompts, usage and prerequisites live in managers built by
 * the constructor, and many methods just forward to them. Titles and summaries go through
 * runMiniCompletion, and the session tool call_llm goes through queryLlm.
 */
import type { Workspace } from '../config/stored-config.ts';
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel, type ThinkingLevel } from '../config/thinking-levels.ts';
import { createConfigWatcher } from '../config/watcher.ts';
import type { AutomationSystem } from '../ports/automations.ts';
import type { ApiSourceServer, LoadedSource, McpServerMap } from '../ports/sources.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../sessions/paths.ts';
import { messageOf } from '../utils/errors.ts';
import type { FileAttachment } from '../utils/files.ts';
import type { SummarizeCallback } from '../utils/large-response-types.ts';
import type { AgentEvent } from './backend/events.ts';
import type {
  AbortReason,
  AgentBackend,
  AgentCallbacks,
  BackendConfig,
  ChatOptions,
  LLMQueryRequest,
  LLMQueryResult,
  MiniAgentConfig,
  PendingSourceActivationRestart,
  PostInitResult,
  SpawnSessionHelp,
  SpawnSessionResult,
  TitleOptions,
} from './backend/types.ts';
import { ConfigWatcherManager } from './core/config-watcher-manager.ts';
import { PathProcessor } from './core/path-processor.ts';
import { PermissionManager } from './core/permission-manager.ts';
import { PrerequisiteManager } from './core/prerequisite-manager.ts';
import { PromptBuilder } from './core/prompt-builder.ts';
import { SourceManager } from './core/source-manager.ts';
import {
  describeSpawnOptions,
  extractSkillPaths,
  formatBranchSeedContext,
  formatRecoveryContext,
  formatSkillDirective,
  parseSpawnSessionInput,
  type SkillPathExtraction,
} from './core/turn-services.ts';
import type { PermissionMode } from './mode-types.ts';
import {
  buildRegenerateTitlePrompt,
  buildTitlePrompt,
  buildTransferredSessionContext,
  validateTitle,
} from './titles.ts';
import { UsageTracker } from './usage.ts';

/**
 * Given out under the 'mini' preset alone; other agents get empty lists from getMiniAgentConfig.
 */
const MINI_AGENT_TOOLS = ['Read', 'Edit', 'Write', 'Glob', 'Grep', 'Bash'];
const MINI_AGENT_MCP_KEYS = ['session'];

/** The first of these shows that the model has what the turn gave it. */
const MODEL_ANSWERED: ReadonlySet<AgentEvent['type']> = new Set([
  'text_delta',
  'text_complete',
  'tool_start',
  'tool_result',
]);

/** What belongs to the running turn and ends with it. */
interface Turn {
  /** What the user typed, with mentions in plain words. */
  userMessage: string;
  /**
   * Kept after the prompt is built, because a conversation that is lost in mid-turn must read
   * these files again.
   */
  skillPaths: ReadonlyMap<string, string>;
  /**
   * At most one at a time: the first one set stays until it is consumed or the turn ends.
   */
  pendingRestart?: PendingSourceActivationRestart | undefined;
}

/** What every agent backend shares; a subclass runs the turns. */
export abstract class BaseAgent implements AgentBackend {
  /**
   * The callbacks may be set after construction or not at all. The closures below look them up
   * when they fire, so one that is set late still works.
   */
  onPermissionRequest: AgentCallbacks['onPermissionRequest'];
  guardedModeCheck: AgentCallbacks['guardedModeCheck'];
  onPlanSubmitted: AgentCallbacks['onPlanSubmitted'];
  onAuthRequest: AgentCallbacks['onAuthRequest'];
  onSourceChange: AgentCallbacks['onSourceChange'];
  onSourcesListChange: AgentCallbacks['onSourcesListChange'];
  onConfigValidationError: AgentCallbacks['onConfigValidationError'];
  onPermissionModeChange: AgentCallbacks['onPermissionModeChange'];
  onDebug: AgentCallbacks['onDebug'];
  onSourceActivationRequest: AgentCallbacks['onSourceActivationRequest'];
  onUsageUpdate: AgentCallbacks['onUsageUpdate'];
  onBackendAuthRequired: AgentCallbacks['onBackendAuthRequired'];
  onSpawnSession: AgentCallbacks['onSpawnSession'];

  /**
   * Kept by reference and changed in place: setWorkspace, updateWorkingDirectory and updateSdkCwd
   * write to the object that was passed in.
   */
  protected readonly config: BackendConfig;
  protected workingDirectory: string;
  /** Of the session, for its mode and folders; the backend's conversation has an id of its own. */
  protected hostSessionId: string;
  protected readonly permissionManager: PermissionManager;
  protected readonly sourceManager: SourceManager;
  protected readonly promptBuilder: PromptBuilder;
  protected readonly pathProcessor = new PathProcessor();
  protected readonly usageTracker: UsageTracker;
  protected readonly prerequisiteManager: PrerequisiteManager;
  protected readonly automationSystem: AutomationSystem | undefined;
  #model: string;
  #thinkingLevel: ThinkingLevel;
  /**
   * Undefined between turns. A turn is recognised by the identity of this object, so each one
   * needs an object of its own.
   */
  #turn: Turn | undefined;
  /**
   * Set while a watcher runs. Clearing it on stop is what allows a later start.
   */
  #configWatcher: ConfigWatcherManager | undefined;

  /**
   * Fields of the subclass, backendName among them, are not set yet while this runs, so nothing
   * here may read them.
   */
  constructor(config: BackendConfig, defaultModel: string, contextWindow?: number) {
    const { workspace, session, ports } = config;
    const onDebug = (line: string) => this.debug(line);
    this.config = config;
    // Empty strings fall through as well as missing values: first the session's folder, then the
    // workspace's root, then the folder of the process.
    this.workingDirectory = session?.workingDirectory || workspace.rootPath || process.cwd();
    this.hostSessionId = session?.id || newSessionId();
    // Unlike the fallbacks above, this one replaces only a missing model and keeps an empty
    // string.
    this.#model = config.model ?? defaultModel;
    // A level that cannot be normalized ends up as the default, just like a missing one.
    this.#thinkingLevel = normalizeThinkingLevel(config.thinkingLevel) ?? DEFAULT_THINKING_LEVEL;
    // Uses the session id and the working directory worked out above, so those must be set first.
    this.permissionManager = new PermissionManager({
      workspaceId: workspace.id,
      sessionId: this.hostSessionId,
      workingDirectory: this.workingDirectory,
      plansFolderPath: getSessionPlansPath(workspace.rootPath, this.hostSessionId),
      dataFolderPath: getSessionDataPath(workspace.rootPath, this.hostSessionId),
      ports,
    });
    this.sourceManager = new SourceManager({
      onDebug,
      // Asks the config at each call, and gives undefined for an agent without a pool.
      getSourceFeatures: (slug) => this.config.mcpPool?.getSourceFeatures(slug),
      sourceNeedsAuthentication: ports.sources.sourceNeedsAuthentication,
    });
    this.promptBuilder = new PromptBuilder({
      workspace,
      session,
      debugMode: config.debugMode,
      systemPromptPreset: config.systemPromptPreset,
    });
    this.usageTracker = new UsageTracker({
      contextWindow,
      onUsageUpdate: (usage) => this.onUsageUpdate?.(usage),
      onDebug,
    });
    this.prerequisiteManager = new PrerequisiteManager({ workspaceRootPath: workspace.rootPath, onDebug });
    this.automationSystem = config.automationSystem;
  }

  /** For texts that the user and the model read. */
  protected abstract readonly backendName: string;
  /** Runs one turn on a message that is ready for the model. */
  protected abstract chatImpl(
    message: string,
    attachments: FileAttachment[] | undefined,
    options: ChatOptions,
  ): AsyncIterable<AgentEvent>;
  /** Filters the model that a `call_llm` call may name. */
  protected validateCallLlmModel?(modelId: string): string | undefined;
  abstract abort(reason?: string): Promise<void>;
  /**
   * The stop that redirect and interruptForHandoff rely on, each with its own reason.
   */
  abstract forceAbort(reason?: AbortReason): void;
  abstract isProcessing(): boolean;
  abstract respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean): void;
  /**
   * When this throws, a title becomes null, but a caller of the summarize callback gets the error.
   */
  abstract runMiniCompletion(prompt: string): Promise<string | null>;
  abstract queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult>;

  /**
   * Runs a turn from the user's raw message to the last event. The work happens as the caller
   * iterates, and closing the generator early ends the turn too.
   */
  async *chat(
    message: string,
    attachments?: FileAttachment[],
    options: ChatOptions = {},
  ): AsyncGenerator<AgentEvent, void> {
    // A retry comes from inside a turn and repeats a message that already has its context, so
    // adding it again would double it. The record of the outer turn stays in place.
    if (options.isRetry) {
      yield* this.chatImpl(message, attachments, options);
      return;
    }

    const { skillPaths, cleanMessage, missingSkills } = this.extractSkillPaths(message);
    // One unknown skill refuses the whole message: '[skill:nope] hi' gives the error 'Skill(s) not
    // found: nope' and a complete event. No turn has begun by then, and a waiting seed or summary
    // stays for the next message.
    if (missingSkills.length > 0) {
      yield { type: 'error', message: `Skill(s) not found: ${missingSkills.join(', ')}` };
      yield { type: 'complete' };
      return;
    }
    // Must come before chatImpl, so that the rule already holds at the model's first tool call.
    this.prerequisiteManager.registerSkillPrerequisites(skillPaths.values());

    // Seed and summary are read once. The same values then decide what goes into the prompt and
    // what is marked as applied.
    const branchSeed = formatBranchSeedContext(this.config.getBranchSeedMessages?.());
    const summary = this.config.getTransferredSessionSummary?.();
    // The order is that of the prompt: older conversation first, then the skill files to read, the
    // user's text and last the context of this turn.
    const parts = [
      branchSeed,
      summary && buildTransferredSessionContext(summary),
      formatSkillDirective(skillPaths),
      cleanMessage,
      options.turnContext,
    ];

    // Holds the text without the added blocks, so getCurrentTurnUserMessage gives what the user
    // said and not the whole prompt.
    const turn: Turn = { userMessage: cleanMessage, skillPaths };
    this.#turn = turn;
    let modelAnswered = false;
    // The finally block also runs when chatImpl throws or the caller stops iterating, so an ended
    // turn does not stay on record.
    try {
      // Missing and empty parts leave no blank lines behind: 'two' with the context 'hint' alone
      // becomes 'two', an empty line and 'hint', and 'three' alone stays 'three'.
      for await (const event of this.chatImpl(parts.filter(Boolean).join('\n\n'), attachments, options)) {
        // The flag limits the marking to once per turn. It happens before the event is passed on,
        // so it holds even if the caller stops at that very event.
        if (!modelAnswered && MODEL_ANSWERED.has(event.type)) {
          modelAnswered = true;
          // Not earlier: a turn that fails at once must give them to the next one.
          if (branchSeed) this.config.markBranchSeedApplied?.();
          if (summary) this.config.markTransferredSessionSummaryApplied?.();
        }
        yield event;
      }
    } finally {
      // An abandoned turn may end after the next one has begun.
      if (this.#turn === turn) this.#turn = undefined;
    }
  }

  /**
   * During a retry this still gives the text of the turn around it.
   */
  getCurrentTurnUserMessage(): string | undefined {
    return this.#turn?.userMessage;
  }

  setPendingSourceActivationRestart(restart: PendingSourceActivationRestart): void {
    // Outside a turn there is nothing to restart, so the request is dropped.
    if (!this.#turn) return;
    const pending = this.#turn.pendingRestart;
    // The first activation wins. With a set and then b, the turn restarts for a and b leaves only
    // a debug line.
    if (pending) {
      this.debug(
        `source-activation restart already pending (${pending.sourceSlug}); ignoring overlapping activation of "${restart.sourceSlug}"`,
      );
      return;
    }
    this.#turn.pendingRestart = restart;
  }

  /** Gives the restart once. What a turn leaves behind is gone with it. */
  protected consumePendingSourceActivationRestart(): PendingSourceActivationRestart | undefined {
    const pending = this.#turn?.pendingRestart;
    // Clearing it on reading keeps one activation from restarting a turn twice.
    if (this.#turn) this.#turn.pendingRestart = undefined;
    return pending;
  }

  /**
   * The bare name in the body is the imported function, not a call of this method to itself.
   */
  protected extractSkillPaths(message: string): SkillPathExtraction {
    // Undefined without a session. The lookup then gets no project root and uses the agent's own
    // working directory.
    const projectRootPath = this.config.session?.workingDirectory;
    return extractSkillPaths(message, {
      skills: this.config.ports.skills,
      workspaceRootPath: this.config.workspace.rootPath || this.workingDirectory,
      projectRootPath,
      workingDirectory: projectRootPath || this.workingDirectory,
      debug: (line) => this.debug(line),
    });
  }

  /** Recent conversation to put before the message when the backend's conversation has to start again. */
  protected buildRecoveryContext(): string | undefined {
    return formatRecoveryContext(this.config.getRecoveryMessages?.());
  }

  /** The backend's conversation is lost: the next one has read no guide and met no source. */
  protected clearSessionForRecovery(): void {
    this.config.onSdkSessionIdCleared?.();
    this.resetPrerequisiteState();
    // Comes after the reset, so that the skills of the running turn are due again. Between turns
    // there are none, hence the empty list.
    this.prerequisiteManager.registerSkillPrerequisites(this.#turn?.skillPaths.values() ?? []);
    this.debug('Session cleared for recovery');
  }

  /** After a compaction guides must be read, and sources introduced, again. */
  protected resetPrerequisiteState(): void {
    this.prerequisiteManager.resetReadState();
    this.sourceManager.resetSeenSources();
  }

  /**
   * Does no work by default; a backend with a setup of its own overrides it.
   */
  async postInit(): Promise<PostInitResult> {
    return { authInjected: true };
  }

  async ensureBranchReady(): Promise<void> {}

  interruptForHandoff(reason: AbortReason): void {
    this.forceAbort(reason);
  }

  /**
   * Stops the running turn and uses neither argument, so the message is still the caller's to
   * send.
   */
  redirect(_message: string, _metadata?: { messageId?: string | undefined }): boolean {
    this.forceAbort('redirect');
    return false;
  }

  canSteerNow(): boolean {
    return false;
  }

  isCompactionInFlight(): boolean {
    return false;
  }

  get supportsBranching(): boolean {
    return true;
  }

  protected debug(line: string): void {
    this.onDebug?.(line);
  }

  /**
   * A failing automation ends in a debug line and never in a rejection, so callers can await this
   * without guarding their turn.
   */
  protected async emitAutomationEvent(
    event: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<void> {
    try {
      await this.automationSystem?.executeAgentEvent(event, input, signal);
    } catch (error) {
      this.debug(`Automation event ${event} failed: ${error}`);
    }
  }

  getModel(): string {
    return this.#model;
  }

  setModel(model: string): void {
    this.#model = model;
  }

  getThinkingLevel(): ThinkingLevel {
    return this.#thinkingLevel;
  }

  setThinkingLevel(level: ThinkingLevel): void {
    this.#thinkingLevel = level;
    this.debug(`Thinking level set to: ${level}`);
  }

  getPermissionMode(): PermissionMode {
    return this.permissionManager.getPermissionMode();
  }

  /**
   * The callback fires at each call, even when the mode is the one already set.
   */
  setPermissionMode(mode: PermissionMode): void {
    this.permissionManager.setPermissionMode(mode);
    this.onPermissionModeChange?.(mode);
  }

  cyclePermissionMode(modes?: readonly PermissionMode[]): PermissionMode {
    const mode = this.permissionManager.cyclePermissionMode(modes);
    this.onPermissionModeChange?.(mode);
    return mode;
  }

  /** For an agent that runs outside the server, which has a watcher of its own. */
  protected startConfigWatcher(): void {
    // A second start keeps the running watcher, so changes are not reported twice.
    if (this.#configWatcher) return;
    if (this.config.skipConfigWatcher) {
      this.debug('Config watching skipped (managed by server)');
      return;
    }
    const { workspace, isHeadless, ports } = this.config;
    this.#configWatcher = new ConfigWatcherManager(
      {
        workspaceRootPath: workspace.rootPath,
        isHeadless,
        onDebug: (line) => this.debug(line),
        createWatcher: (path, callbacks) => createConfigWatcher(path, callbacks, ports),
      },
      {
        // These closures read the callbacks when a change arrives, so handlers may be set or
        // replaced while the watcher runs.
        onSourceChange: (slug, source) => this.onSourceChange?.(slug, source),
        onSourcesListChange: (sources) => this.onSourcesListChange?.(sources),
        onValidationError: (file, errors) => this.onConfigValidationError?.(file, errors),
      },
    );
    this.#configWatcher.start();
  }

  protected stopConfigWatcher(): void {
    this.#configWatcher?.stop();
    this.#configWatcher = undefined;
  }

  isInSafeMode(): boolean {
    return this.getPermissionMode() === 'safe';
  }

  getWorkspace(): Workspace {
    return this.config.workspace;
  }

  /**
   * The prompt builder got the workspace at construction and must be told of a new one separately.
   */
  setWorkspace(workspace: Workspace): void {
    this.config.workspace = workspace;
    this.promptBuilder.setWorkspace(workspace);
  }

  getSessionId(): string | null {
    return this.hostSessionId;
  }

  /**
   * Null and the empty string both lead to a new id, so the agent is never without one for its
   * folders.
   */
  setSessionId(id: string | null): void {
    this.hostSessionId = id || newSessionId();
  }

  clearHistory(): void {
    this.usageTracker.reset();
    this.prerequisiteManager.resetReadState();
    this.debug('History cleared');
  }

  /**
   * The directory is held in three places that must agree. The session's copy serves as the
   * project root when skills are looked up, so leaving it out would search the old project.
   */
  updateWorkingDirectory(path: string): void {
    this.workingDirectory = path;
    if (this.config.session) this.config.session.workingDirectory = path;
    this.permissionManager.updateWorkingDirectory(path);
    this.debug(`Working directory updated: ${path}`);
  }

  /**
   * Changes only the session's record; the agent's own working directory stays as it is. Without a
   * session this does nothing.
   */
  updateSdkCwd(path: string): void {
    if (this.config.session) this.config.session.sdkCwd = path;
  }

  getAllSources(): LoadedSource[] {
    return this.sourceManager.getAllSources();
  }

  setAllSources(sources: LoadedSource[]): void {
    this.sourceManager.setAllSources(sources);
  }

  /**
   * Records which sources are on and then connects them. It resolves even if connecting fails, so
   * a caller learns of failures from the warning or the debug lines.
   */
  async setSourceServers(
    mcpServers: McpServerMap,
    apiServers: Record<string, ApiSourceServer>,
    intendedSlugs?: string[],
  ): Promise<void> {
    // Done before the connection is tried, so a source that fails to connect still counts as
    // intended. With servers for a and b and the intended slugs a, b and c, all three are reported
    // by getActiveSourceSlugs.
    this.sourceManager.updateActiveState(Object.keys(mcpServers), Object.keys(apiServers), intendedSlugs);
    try {
      // An agent without a pool has nothing to connect and counts as having no failures.
      const failed = (await this.config.mcpPool?.sync(mcpServers, apiServers)) ?? [];
      if (failed.length === 0) return;
      const slugs = failed.join(', ');
      console.warn(
        `[${this.backendName}] ${failed.length} source(s) failed to connect and will be unavailable this session: ${slugs}`,
      );
      this.debug(`MCP sync failures: ${slugs}`);
    } catch (error) {
      this.debug(`Failed to sync MCP pool: ${messageOf(error)}`);
    }
  }

  /**
   * Returns a new array of the intended slugs, which may name sources without a server. For the
   * manager's active ones use getActiveSourceServerNames.
   */
  getActiveSourceSlugs(): string[] {
    return [...this.sourceManager.getIntendedSlugs()];
  }

  getActiveSourceServerNames(): Set<string> {
    return this.sourceManager.getActiveSlugs();
  }

  isSourceServerActive(serverName: string): boolean {
    return this.sourceManager.isSourceActive(serverName);
  }

  markSourceUnseen(slug: string): void {
    this.sourceManager.markSourceUnseen(slug);
  }

  getSourceManager(): SourceManager {
    return this.sourceManager;
  }

  getPermissionManager(): PermissionManager {
    return this.permissionManager;
  }

  getPromptBuilder(): PromptBuilder {
    return this.promptBuilder;
  }

  isMiniAgent(): boolean {
    return this.config.systemPromptPreset === 'mini';
  }

  getMiniAgentConfig(): MiniAgentConfig {
    const enabled = this.isMiniAgent();
    return {
      enabled,
      tools: enabled ? MINI_AGENT_TOOLS : [],
      mcpServerKeys: enabled ? MINI_AGENT_MCP_KEYS : [],
      minimizeThinking: enabled,
    };
  }

  /**
   * Keeps the servers whose key is listed: session and docs with the list ['session'] leave only
   * session. An empty list leaves none, and that is what getMiniAgentConfig gives an ordinary
   * agent, so filter only for a mini agent.
   */
  filterMcpServersForMiniAgent<Server>(
    servers: Readonly<Record<string, Server>>,
    allowedKeys: readonly string[],
  ): Record<string, Server> {
    return Object.fromEntries(Object.entries(servers).filter(([key]) => allowedKeys.includes(key)));
  }

  /** The session's folder. */
  getSessionStoragePath(): string | undefined {
    // Without a root path there is no place for a session folder, and the result is undefined.
    const { rootPath } = this.config.workspace;
    return rootPath ? getSessionPath(rootPath, this.hostSessionId) : undefined;
  }

  /**
   * The arrow function keeps the agent bound, so the callback can be handed on by itself.
   */
  getSummarizeCallback(): SummarizeCallback {
    return (prompt) => this.runMiniCompletion(prompt);
  }

  async generateTitle(message: string, options: TitleOptions = {}): Promise<string | null> {
    return this.#completeTitle('generateTitle', buildTitlePrompt(message, options));
  }

  async regenerateTitle(
    userMessages: string[],
    assistantMessage: string,
    options: TitleOptions = {},
  ): Promise<string | null> {
    return this.#completeTitle('regenerateTitle', buildRegenerateTitlePrompt(userMessages, assistantMessage, options));
  }

  /**
   * Both title methods end here. A title is optional, so an error becomes a debug line and null,
   * the same result as an answer that does not pass as a title.
   */
  async #completeTitle(operation: string, prompt: string): Promise<string | null> {
    try {
      return validateTitle(await this.runMiniCompletion(prompt)) ?? null;
    } catch (error) {
      this.debug(`[${operation}] Failed: ${error}`);
      return null;
    }
  }

  /** Runs the session tool `call_llm`; a failure's message is for the model. */
  async preExecuteCallLlm(input: Record<string, unknown>): Promise<LLMQueryResult> {
    // The validator is handed over as a bare function and needs bind to keep its agent. A subclass
    // that has none passes undefined.
    const request = await this.config.ports.sessionTools.buildCallLlmRequest(input, {
      backendName: this.backendName,
      sessionPath: this.getSessionStoragePath(),
      validateModel: this.validateCallLlmModel?.bind(this),
    });
    return this.queryLlm(request);
  }

  /** Runs the session tool `spawn_session`; a failure's message is for the model. */
  async preExecuteSpawnSession(input: Record<string, unknown>): Promise<SpawnSessionHelp | SpawnSessionResult> {
    // Help comes first, because it must work without a prompt and without a host that can start
    // sessions.
    if (input.help) return this.getSpawnSessionHelp();
    // Parsed before the callback is looked for, so a blank prompt is reported as such even where
    // sessions cannot be started.
    const request = parseSpawnSessionInput(input);
    if (!this.onSpawnSession) throw new Error('spawn_session is not available in this context.');
    return this.onSpawnSession(request);
  }

  /**
   * Loads the sources at each call. Whether one is shown as enabled depends on the slugs active in
   * this agent, not on its own config.
   */
  getSpawnSessionHelp(): SpawnSessionHelp {
    const sources = this.config.ports.sources.loadAllSources(this.config.workspace.rootPath);
    return describeSpawnOptions(sources, this.sourceManager.getActiveSlugs(), this.getPermissionMode());
  }

  /**
   * Another name for destroy, so a subclass that extends destroy is covered by both.
   */
  dispose(): void {
    this.destroy();
  }

  destroy(): void {
    this.stopConfigWatcher();
    this.permissionManager.clearWhitelists();
    this.sourceManager.resetSeenSources();
    this.usageTracker.reset();
    // Not awaited: destroy returns while connections may still be closing. The catch keeps a
    // failed disconnect from becoming an unhandled rejection.
    this.config.mcpPool
      ?.disconnectAll()
      .catch((error: unknown) => this.debug(`Failed to disconnect MCP pool: ${messageOf(error)}`));
    this.debug('Base agent destroyed');
  }
}

/**
 * Made from the clock in milliseconds, so a reading of 1000 gives 'agent-1000'.
 */
function newSessionId(): string {
  return `agent-${Date.now()}`;
}
