/*
 * Lets session code run in tests without a model: agents play turns from a script and record what
 * they are asked, and a factory builds a session core that creates them over a workspace of its
 * own. The test and all agents of one factory call share a single script object, so turns and
 * small-model answers are used up in the order in which agents ask. `chat` races each step against
 * an abort signal, which a refused steer, the abort methods and disposal can resolve. Pushes and
 * log lines of the core collect in arrays. The factory's `dispose` comes last, since it removes
 * the workspace.
 */
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { SessionCore, type SessionRuntimeHooks } from '@orvik/server-core/sessions/core';
import { createManagedSession, type ManagedSession } from '@orvik/server-core/sessions/managed-session';
import { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type {
  AgentBackend,
  AgentCallbacks,
  BackendConfig,
  ChatOptions,
  LLMQueryResult,
  PendingSteer,
  PostInitResult,
  RuntimeConfigUpdate,
} from '@orvik/shared/agent/backend/types';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { addWorkspace, ensureConfigDir, loadStoredConfig, saveConfig } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { createAbsentPorts, type Ports } from '@orvik/shared/ports/ports';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { PushTarget } from '@orvik/shared/protocol/rpc';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { generateSessionId } from '@orvik/shared/sessions/storage';
import type { FileAttachment } from '@orvik/shared/utils/files';
import type { SummarizeCallback } from '@orvik/shared/utils/large-response-types';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';

/** What one turn does: events, silence (milliseconds, or until a promise settles) and a failure. */
export type ScriptStep = AgentEvent | { wait: number | Promise<unknown> } | { throws: Error };

/** How scripted agents behave. Tests may change it at any time. */
export interface AgentScript {
  /** The next turns, whichever agent runs them; a turn beyond the last answers "Answer" and completes. */
  turns: ScriptStep[][];
  /** What an abort does to the running turn: end its sequence, fail it, or nothing. */
  onAbort: 'end' | 'throw' | 'ignore';
  /** A refused steer aborts the turn. What is handed back comes as `steer_undelivered` before `complete`. */
  steering: 'accept' | 'refuse' | 'hand-back';
  postInit: PostInitResult;
  /** Answers of the small model, in order; null afterwards. Titles come from here too. */
  miniAnswers: (string | null)[];
  /** Called with every new agent before the session manager gets it. */
  prepare?: ((agent: ScriptedAgent) => void) | undefined;
}

/**
 * One recorded call. `args` keeps references, so an object that the caller changes later shows its
 * later state here.
 */
interface AgentCall {
  method: string;
  args: unknown[];
}

/** An agent without a model: it plays a script and records what it is asked. */
export class ScriptedAgent implements AgentBackend {
  readonly config: BackendConfig;
  readonly calls: AgentCall[] = [];
  readonly supportsBranching: boolean = true;
  /**
   * For a test to set: the agent itself just reports it through `isCompactionInFlight`.
   */
  isCompacting = false;
  disposed = false;

  /**
   * Of these callbacks the agent itself calls only `onPermissionModeChange`. A test calls the
   * others on the agent to play what a backend would ask or report.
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

  /** Absent unless a test sets them, as in backends that lack them. */
  stopTurn?: () => boolean;
  /**
   * Agents made through the `omni` port get a default for this and for `disposeForRestart`, unless
   * `prepare` has set one.
   */
  updateRuntimeConfig?: (update: RuntimeConfigUpdate) => Promise<boolean>;
  disposeForRestart?: () => Promise<void>;
  stopBackgroundTask?: (taskId: string) => Promise<boolean>;

  readonly #script: AgentScript;
  /**
   * The running turn, undefined between turns. Resolving `aborted` is the one way in which other
   * methods reach into `chat`.
   */
  #turn: { message: string; aborted: PromiseWithResolvers<string | undefined> } | undefined;
  /**
   * Filled only with `hand-back`. An aborted turn doesn't clear it: what is left waits until
   * somebody takes it or a later turn reaches `complete`.
   */
  #steers: PendingSteer[] = [];
  #backgroundSink: ((event: AgentEvent) => void) | undefined;
  #sessionId: string | null;
  #model: string;
  #thinkingLevel: ThinkingLevel;
  #permissionMode: PermissionMode;
  #workspace: Workspace;
  #sources: LoadedSource[] = [];
  #activeSlugs: string[] = [];

  constructor(config: BackendConfig, script: AgentScript) {
    this.config = config;
    this.#script = script;
    this.#sessionId = config.session?.sdkSessionId ?? null;
    this.#model = config.model ?? '';
    this.#thinkingLevel = config.thinkingLevel ?? 'medium';
    this.#permissionMode = config.session?.permissionMode ?? 'ask';
    this.#workspace = config.workspace;
    // Runs last, when the fields have their values from the configuration, so what a test sets
    // here isn't overwritten by the constructor.
    script.prepare?.(this);
  }

  /**
   * As a generator it does nothing until its first event is asked for: only then is the call
   * recorded, the turn marked as running and the next script entry taken. Each entry is shifted
   * off, so it plays once.
   */
  async *chat(message: string, attachments?: FileAttachment[], options?: ChatOptions): AsyncGenerator<AgentEvent> {
    this.#record('chat', message, attachments, options);
    const turn = { message, aborted: Promise.withResolvers<string | undefined>() };
    this.#turn = turn;
    const steps = this.#script.turns.shift() ?? [
      { type: 'text_complete', text: 'Answer', isIntermediate: false },
      { type: 'complete' },
    ];
    // The object makes an abort without a reason visible: it gives `{ reason: undefined }`, which
    // is truthy, while a finished step gives plain undefined.
    const abort = turn.aborted.promise.then((reason) => ({ reason }));
    try {
      for (const step of steps) {
        // A wait of 20 becomes a timer of 20 ms, a promise is awaited as it is, and other steps
        // have no work. A promise that rejects fails the turn with its error.
        const work = 'wait' in step ? (typeof step.wait === 'number' ? delay(step.wait) : step.wait) : undefined;
        // `abort` stands first so that it wins when both are ready. Steps without a wait go
        // through the race too: an abort that comes while the reader handles one event stops the
        // turn before the next.
        const stopped = await Promise.race([abort, Promise.resolve(work).then(() => undefined)]);
        if (stopped) {
          // `end` finishes the sequence quietly, without `complete`. Under `ignore` the signal is
          // not resolved in the first place, see `#abort`, so what remains here is `throw`.
          if (this.#script.onAbort === 'end') return;
          throw new Error('The turn was aborted', { cause: stopped.reason });
        }
        if ('throws' in step) throw step.throws;
        if ('wait' in step) continue;
        if (step.type === 'complete') {
          // The list is emptied before the first steer is yielded. One that arrives during these
          // yields stays pending for a later `complete`.
          for (const steer of this.takePendingSteers()) yield { type: 'steer_undelivered', ...steer };
        }
        yield step;
      }
    } finally {
      // Also runs when the reader leaves its loop early. A newer `chat` may have replaced the turn
      // by then, and the older one must not clear it.
      if (this.#turn === turn) this.#turn = undefined;
    }
  }

  /** Reports something that happens between turns. */
  emitInBackground(event: AgentEvent): void {
    // An event without a listener fails the test here instead of vanishing.
    if (!this.#backgroundSink) throw new Error('Nobody listens for background events');
    this.#backgroundSink(event);
  }

  /** Arguments of all calls of a method, in order. */
  callsOf(method: keyof AgentBackend): unknown[][] {
    // Omitted arguments appear as undefined: after `chat('one')` the entry is `['one', undefined,
    // undefined]`.
    return this.calls.filter((call) => call.method === method).map((call) => call.args);
  }

  /**
   * True from the first read of `chat` until its generator ends, so also while the reader still
   * handles the last event.
   */
  isProcessing(): boolean {
    return this.#turn !== undefined;
  }
  getCurrentTurnUserMessage(): string | undefined {
    return this.#turn?.message;
  }
  setPendingSourceActivationRestart(...args: Parameters<AgentBackend['setPendingSourceActivationRestart']>): void {
    this.#record('setPendingSourceActivationRestart', ...args);
  }

  /**
   * Returns whether the running turn takes the steer. `accept` only records it, `hand-back` also
   * keeps it for `complete`. With `refuse` it aborts the turn and returns false; without a running
   * turn it returns false too, and there is nothing to abort.
   */
  redirect(message: string, metadata?: { messageId?: string | undefined }): boolean {
    this.#record('redirect', message, metadata);
    if (this.canSteerNow()) {
      if (this.#script.steering === 'hand-back') this.#steers.push({ message, messageId: metadata?.messageId });
      return true;
    }
    this.#abort('redirect');
    return false;
  }
  canSteerNow(): boolean {
    return this.#turn !== undefined && this.#script.steering !== 'refuse';
  }
  takePendingSteers(): PendingSteer[] {
    // Empties the array in place and returns its former content, so a second call gets nothing.
    return this.#steers.splice(0);
  }
  isCompactionInFlight(): boolean {
    return this.isCompacting;
  }
  /**
   * Resolves without waiting for the turn to end; `isProcessing` can still be true right
   * afterwards.
   */
  async abort(reason?: string): Promise<void> {
    this.#record('abort', reason);
    this.#abort(reason);
  }
  forceAbort(reason?: string): void {
    this.#record('forceAbort', reason);
    this.#abort(reason);
  }
  interruptForHandoff(reason: string): void {
    this.#record('interruptForHandoff', reason);
    this.#abort(reason);
  }
  respondToPermission(...args: Parameters<AgentBackend['respondToPermission']>): void {
    this.#record('respondToPermission', ...args);
  }

  async postInit(): Promise<PostInitResult> {
    this.#record('postInit');
    return this.#script.postInit;
  }
  async ensureBranchReady(): Promise<void> {
    this.#record('ensureBranchReady');
  }
  /**
   * May be called repeatedly: each call is recorded, and without a running turn the abort does
   * nothing. With `onAbort` at `ignore`, a running turn goes on after it.
   */
  dispose(): void {
    this.#record('dispose');
    this.disposed = true;
    this.#abort('dispose');
  }
  /**
   * Shows up in `calls` as `dispose`, not under its own name.
   */
  destroy(): void {
    this.dispose();
  }

  getSessionId(): string | null {
    return this.#sessionId;
  }
  setSessionId(id: string | null): void {
    this.#sessionId = id;
  }
  clearHistory(): void {
    // Only recorded: the session id and pending steers stay as they are.
    this.#record('clearHistory');
  }
  getModel(): string {
    return this.#model;
  }
  setModel(model: string): void {
    this.#record('setModel', model);
    this.#model = model;
  }
  getThinkingLevel(): ThinkingLevel {
    return this.#thinkingLevel;
  }
  setThinkingLevel(level: ThinkingLevel): void {
    this.#record('setThinkingLevel', level);
    this.#thinkingLevel = level;
  }
  getPermissionMode(): PermissionMode {
    return this.#permissionMode;
  }
  setPermissionMode(mode: PermissionMode): void {
    this.#record('setPermissionMode', mode);
    // The call is recorded even when nothing changes, but listeners hear only of real changes. As
    // the field is set before the callback, a listener that sets the same mode again ends here and
    // doesn't loop.
    if (mode === this.#permissionMode) return;
    this.#permissionMode = mode;
    this.onPermissionModeChange?.(mode);
  }
  cyclePermissionMode(modes: readonly PermissionMode[] = ['safe', 'ask', 'allow-all']): PermissionMode {
    // With the default list, `ask` at index 1 leads to `allow-all`, and from there (2 + 1) % 3 = 0
    // leads back to `safe`. A mode outside the list has index -1 and goes to the first entry. An
    // empty list gives no valid index, hence the fallback.
    this.setPermissionMode(modes[(modes.indexOf(this.#permissionMode) + 1) % modes.length] ?? 'ask');
    return this.#permissionMode;
  }
  getWorkspace(): Workspace {
    return this.#workspace;
  }
  setWorkspace(workspace: Workspace): void {
    this.#workspace = workspace;
  }
  updateWorkingDirectory(path: string): void {
    this.#record('updateWorkingDirectory', path);
  }
  updateSdkCwd(path: string): void {
    this.#record('updateSdkCwd', path);
  }

  getAllSources(): LoadedSource[] {
    return this.#sources;
  }
  setAllSources(sources: LoadedSource[]): void {
    this.#record('setAllSources', sources);
    this.#sources = sources;
  }
  async setSourceServers(...args: Parameters<AgentBackend['setSourceServers']>): Promise<void> {
    this.#record('setSourceServers', ...args);
    // Replaces the former list with the names from both objects: `{ a }` and `{ b }` give `['a',
    // 'b']`. A name in both appears twice.
    this.#activeSlugs = [...Object.keys(args[0]), ...Object.keys(args[1])];
  }
  getActiveSourceSlugs(): string[] {
    return this.#activeSlugs;
  }
  isSourceServerActive(serverName: string): boolean {
    return this.#activeSlugs.includes(serverName);
  }
  markSourceUnseen(slug: string): void {
    this.#record('markSourceUnseen', slug);
  }

  async runMiniCompletion(prompt: string): Promise<string | null> {
    this.#record('runMiniCompletion', prompt);
    // Completions, queries and both title methods share this queue: with `['x', 'y']`, a title
    // that is asked for first takes `x` and the next completion `y`.
    return this.#script.miniAnswers.shift() ?? null;
  }
  async queryLlm(...args: Parameters<AgentBackend['queryLlm']>): Promise<LLMQueryResult> {
    this.#record('queryLlm', ...args);
    // The result must hold a text, so null is replaced, whether scripted or from a used-up queue.
    return { text: this.#script.miniAnswers.shift() ?? '' };
  }
  getSummarizeCallback(): SummarizeCallback {
    // Summaries are therefore recorded as `runMiniCompletion` and use up the shared answers.
    return (prompt) => this.runMiniCompletion(prompt);
  }
  async generateTitle(...args: Parameters<AgentBackend['generateTitle']>): Promise<string | null> {
    this.#record('generateTitle', ...args);
    return this.#script.miniAnswers.shift() ?? null;
  }
  async regenerateTitle(...args: Parameters<AgentBackend['regenerateTitle']>): Promise<string | null> {
    this.#record('regenerateTitle', ...args);
    return this.#script.miniAnswers.shift() ?? null;
  }
  setBackgroundEventSink(sink: ((event: AgentEvent) => void) | undefined): void {
    this.#backgroundSink = sink;
  }

  #record(method: keyof AgentBackend, ...args: unknown[]): void {
    this.calls.push({ method, args });
  }
  #abort(reason: string | undefined): void {
    // The script is read at the moment of the abort. Without a running turn nothing is remembered
    // for the next one, and of several aborts the first reason stands.
    if (this.#script.onAbort !== 'ignore') this.#turn?.aborted.resolve(reason);
  }
}

/** A session manager's state over a temporary workspace, with scripted agents. */
export interface TestSessions {
  core: SessionCore;
  /** The same sessions, as the rest of a server sees them. */
  manager: SessionManager;
  workspace: Workspace;
  /**
   * Agents hold this very object: change its fields, since a new object put here wouldn't reach
   * them.
   */
  script: AgentScript;
  /** All agents that were created, oldest first. */
  agents: ScriptedAgent[];
  /** All that was pushed, on any channel. */
  pushes: { channel: string; target: PushTarget; args: unknown[] }[];
  /** What was pushed about sessions. */
  events: SessionEvent[];
  /** Log lines, each after its level: "warn: ...". */
  logs: string[];
  /** An idle session in memory, its transcript loaded; nothing is on disk before the first save. */
  addSession(fields?: Partial<ManagedSession>): ManagedSession;
  /** Waits for running writes and removes the workspace. */
  dispose(): Promise<void>;
}

export async function createTestSessions(
  options: { ports?: Partial<Ports>; script?: Partial<AgentScript>; hooks?: Partial<SessionRuntimeHooks> } = {},
): Promise<TestSessions> {
  ensureConfigDir();
  // A configuration that is already there is kept, so several calls can share one.
  if (!loadStoredConfig()) saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  // The random folder name keeps the workspaces of several calls apart.
  const workspace = await addWorkspace({ name: 'Test', rootPath: join(DEFAULT_WORKSPACES_DIR, randomUUID()) });

  // The merge is shallow: a `turns` array from the options is used itself, and playing turns
  // shortens it.
  const script: AgentScript = {
    turns: [],
    onAbort: 'end',
    steering: 'accept',
    postInit: { authInjected: true },
    miniAnswers: [],
    ...options.script,
  };
  const agents: ScriptedAgent[] = [];
  const createAgent = (config: BackendConfig) => {
    const agent = new ScriptedAgent(config, script);
    // Follows the constructor, so while `prepare` runs the new agent isn't in the list yet.
    agents.push(agent);
    return agent;
  };
  const createOmniAgent = (config: BackendConfig) => {
    const agent = createAgent(config);
    // Adds to the same instance, so `agents` holds the object that the core gets. `prepare` has
    // already run, and what it set is preferred to these defaults.
    return Object.assign(agent, {
      updateRuntimeConfig: agent.updateRuntimeConfig ?? (async () => true),
      disposeForRestart: agent.disposeForRestart ?? (async () => agent.dispose()),
      getRecentStderr: () => '',
    });
  };

  const logs: string[] = [];
  const log =
    (level: string) =>
    (message: string, ...args: unknown[]) => {
      // `log('warn')('slow', 5)` adds `warn: slow 5`.
      logs.push([`${level}: ${message}`, ...args.map(String)].join(' '));
    };
  const absent = createAbsentPorts();
  // Later spreads win, and whole ports are replaced: an `omni` among the options also drops the
  // scripted `createOmniAgent`.
  const core = new SessionCore({
    ports: { ...absent, omni: { ...absent.omni, createOmniAgent }, ...options.ports },
    createClaudeAgent: createAgent,
    log: { debug: log('debug'), info: log('info'), warn: log('warn'), error: log('error') },
    hooks: options.hooks,
  });
  const pushes: TestSessions['pushes'] = [];
  const events: SessionEvent[] = [];
  core.eventSink = (channel, target, ...args) => {
    const values: unknown[] = args;
    pushes.push({ channel, target, args: values });
    if (channel === 'session:event') events.push(...values.filter(isSessionEvent));
  };

  return {
    core,
    manager: new SessionManager(core),
    workspace,
    script,
    agents,
    pushes,
    events,
    logs,
    addSession(fields = {}) {
      const id = fields.id ?? generateSessionId(workspace.rootPath);
      // `fields` comes last and can override `messagesLoaded`.
      const session = createManagedSession(core, workspace, { id }, { messagesLoaded: true, ...fields });
      core.sessions.set(id, session);
      return session;
    },
    async dispose() {
      // The order matters: the flag is up before aborted turns begin to end, and the folder goes
      // only after the pending writes have been flushed.
      core.shuttingDown = true;
      for (const agent of agents) agent.dispose();
      await core.flushAllSessions();
      rmSync(workspace.rootPath, { recursive: true, force: true });
    },
  };
}

/**
 * Checks only that both keys are present, not their values.
 */
function isSessionEvent(value: unknown): value is SessionEvent {
  return typeof value === 'object' && value !== null && 'type' in value && 'sessionId' in value;
}
