import type { CreateAgent } from '@orvik/shared/agent/backend/factory';
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import { keepsBackgroundAgents } from '@orvik/shared/feature-flags';
import type { AutomationSystem } from '@orvik/shared/ports/automations';
import type { BrowserPaneManager } from '@orvik/shared/ports/browser-panes';
import type { DecisionOptions } from '@orvik/shared/ports/decisions';
import type { MessagingPort } from '@orvik/shared/ports/messaging';
import type { Ports } from '@orvik/shared/ports/ports';
import type { PermissionRequest } from '@orvik/shared/protocol/messages';
import type { EventSink, RpcServer } from '@orvik/shared/protocol/rpc';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { emptyTokenUsage, messageToStored, pickSessionFields } from '@orvik/shared/sessions/jsonl';
import { sessionPersistenceQueue } from '@orvik/shared/sessions/persistence-queue';
import { updateSessionMetadata } from '@orvik/shared/sessions/storage';
import type { SessionMetadataUpdates } from '@orvik/shared/sessions/types';
import type { Logger } from '@orvik/shared/utils/debug';
import { PrivilegedExecutionBroker } from '../services/privileged-execution-broker.ts';
import { hydrateMessagesForColdPersist } from './load.ts';
import type { ManagedSession } from './managed-session.ts';

/** What a session manager is built from. */
export interface SessionCoreOptions {
  ports: Ports;
  /** Every agent of a Claude connection is made with it; those of other connections come from `ports.omni`. */
  createClaudeAgent: CreateAgent;
  log: Logger;
  /** Those not given do nothing, except that exceptions are logged. */
  hooks?: Partial<SessionRuntimeHooks> | undefined;
}

/** What the host does with news of sessions. */
export interface SessionRuntimeHooks {
  updateBadgeCount: (count: number) => void;
  onSessionStarted: () => void;
  onSessionStopped: () => void;
  captureException: (error: Error, context: ExceptionContext) => void;
}

interface ExceptionContext {
  errorSource: 'chat' | 'auth-retry' | 'chat-queue';
  sessionId?: string | undefined;
}

/** Why a turn ended. */
export type TurnEndReason = 'complete' | 'interrupted' | 'error' | 'timeout';

/** Told to listeners in this process at the end of every turn; windows get other events. */
export interface SessionCompletionEvent {
  sessionId: string;
  workspaceId: string;
  reason: TurnEndReason;
  /** The answer of this turn; absent when it produced none. */
  finalMessageId?: string | undefined;
  finalText?: string | undefined;
  /** Background agents and workflows still running. */
  backgroundWorkRunning: number;
  /** False only when a hidden message started the turn. */
  fromUser: boolean;
  tokenUsage?: ManagedSession['tokenUsage'];
}

/** A question that waits for the user, whole, so that a window that comes later can be asked again. */
export interface PendingPermissionRequest {
  request: PermissionRequest;
  sessionId: string;
  type: PermissionRequest['type'];
  commandHash?: string | undefined;
  /** Set once the user was asked: who waits for the answer, and the session's `stopEpoch` then. */
  prompt?: { agent: AgentBackend | null; stopEpoch: number | undefined } | undefined;
}

export interface AdminRememberApproval {
  createdAt: number;
  expiresAt: number;
  sourceRequestId: string;
}

export type PageThumbnailer = (request: { workspaceId: string; workspaceRootPath: string; slug: string }) => void;

interface ConfigWatcherHandle {
  stop(): void;
  notifyFileChange(relativePath: string): void;
}

/**
 * State of the one session manager of a server, and the few operations on which everything else stands. The files
 * of this folder take it as their first argument.
 */
export class SessionCore {
  readonly sessions = new Map<string, ManagedSession>();
  readonly ports: Ports;
  readonly createClaudeAgent: CreateAgent;
  readonly log: Logger;
  readonly privilegedExecutionBroker: PrivilegedExecutionBroker;
  readonly hooks: SessionRuntimeHooks;
  /** Whether background agents outlive the turn that started them. */
  readonly keepBackgroundTasksAlive = keepsBackgroundAgents();

  /** Streamed text that has not been pushed yet, by session id. */
  readonly pendingDeltas = new Map<string, { delta: string; turnId?: string | undefined }>();
  readonly deltaFlushTimers = new Map<string, NodeJS.Timeout>();
  /** By workspace root. */
  readonly configWatchers = new Map<string, ConfigWatcherHandle>();
  /** By workspace root. */
  readonly automationSystems = new Map<string, AutomationSystem>();
  /** By request id. */
  readonly pendingPermissionRequests = new Map<string, PendingPermissionRequest>();
  /** By session id and command hash, joined by a colon. */
  readonly adminRememberApprovals = new Map<string, AdminRememberApproval>();
  /** The session that a workspace's windows show, by workspace id. */
  readonly activeViewingSession = new Map<string, string>();
  readonly agentRefreshLocks = new Map<string, Promise<void>>();
  readonly remoteBpms = new Map<string, BrowserPaneManager>();
  /** The client that hosts a session's browser. */
  readonly browserHostByCanvas = new Map<string, string>();
  readonly sessionCompletionListeners = new Set<(event: SessionCompletionEvent) => void>();
  readonly sessionActivityListeners = new Map<string, Set<() => void>>();

  automationBinder: MessagingPort['bindAutomationSession'] | undefined;
  browserPaneManager: BrowserPaneManager | undefined;
  enqueuePageThumbnailFn: PageThumbnailer | undefined;
  rpcServer: RpcServer | undefined;
  /** Set where the host runs in debug mode: agents are told of it. */
  debugLogFile: string | undefined;
  eventSink: EventSink | undefined;
  /** Settled by the start-up; who reads sessions for a client waits for it. */
  readonly initGate = Promise.withResolvers<void>();
  /** Set by the clean-up: no new turn, no replay, no new agent from here on. */
  shuttingDown = false;

  private lastTimestamp = 0;

  constructor(options: SessionCoreOptions) {
    this.ports = options.ports;
    this.createClaudeAgent = options.createClaudeAgent;
    this.log = options.log;
    this.privilegedExecutionBroker = new PrivilegedExecutionBroker(options.log);
    this.hooks = {
      updateBadgeCount: () => {},
      onSessionStarted: () => {},
      onSessionStopped: () => {},
      captureException: ({ message, stack }, { errorSource, sessionId }) => {
        this.log.error('[runtime-hooks] captureException fallback:', { errorSource, sessionId, message, stack });
      },
      ...options.hooks,
    };
    // Those who wait get the failure; the start itself reports it too.
    this.initGate.promise.catch(() => {});
  }

  captureException(error: unknown, context: ExceptionContext): void {
    this.hooks.captureException(error instanceof Error ? error : new Error(String(error)), context);
  }

  /** Whether the record still stands for a session and its turn is still the given one. Ask after every wait. */
  isCurrent(session: ManagedSession, generation: number): boolean {
    return this.isLive(session) && session.processingGeneration === generation;
  }

  isLive(session: ManagedSession): boolean {
    return this.sessions.get(session.id) === session && !session.deleting;
  }

  /** Milliseconds since the epoch, always greater than the last answer: keeps messages in order. */
  monotonic(): number {
    this.lastTimestamp = Math.max(Date.now(), this.lastTimestamp + 1);
    return this.lastTimestamp;
  }

  setProcessing(session: ManagedSession, processing: boolean): void {
    if (session.isProcessing === processing) return;
    session.isProcessing = processing;
    if (processing) this.hooks.onSessionStarted();
    else this.hooks.onSessionStopped();
  }

  /** Pushes an event about one session to the windows of its workspace. */
  sendEvent(event: SessionEvent, workspaceId: string): void {
    if (!this.eventSink) {
      this.log.warn('Cannot send event - no event sink');
      return;
    }
    if (!workspaceId) {
      this.log.warn(`Cannot send ${event.type} event - no workspaceId`);
      return;
    }
    this.eventSink('session:event', { to: 'workspace', workspaceId }, event);
  }

  decisionOptions({ id: sessionId }: ManagedSession): DecisionOptions {
    return { sessionId, log: (line) => this.log.info(line) };
  }

  /** Saves the session within half a second; a transcript that was never read is read first. */
  persistSession(session: ManagedSession): void {
    if (!session.messagesLoaded) hydrateMessagesForColdPersist(this, session);
    this.enqueuePersist(session);
  }

  /** The caller has loaded the transcript. */
  enqueuePersist(session: ManagedSession): void {
    // A late event of a deleted session must not write its folder again.
    if (!this.isLive(session)) return;
    if (session.transcriptUnreadable) {
      this.log.error(`Session ${session.id} is not saved: its file can't be read`);
      return;
    }
    try {
      sessionPersistenceQueue.enqueue({
        ...pickSessionFields(session),
        id: session.id,
        workspaceRootPath: session.workspace.rootPath,
        createdAt: session.createdAt,
        lastUsedAt: Date.now(),
        messages: session.messages.filter((message) => message.role !== 'status').map(messageToStored),
        tokenUsage: session.tokenUsage ?? emptyTokenUsage(),
      });
    } catch (error) {
      this.log.error(`Failed to queue session ${session.id} for persistence:`, error);
    }
  }

  /** Saves the session and settles when it is on disk. */
  async saveNow(session: ManagedSession): Promise<void> {
    this.persistSession(session);
    if (session.transcriptUnreadable) throw new Error(`The file of session ${session.id} can't be read`);
    await this.flushSession(session.id);
  }

  /**
   * Changes fields in memory and in the newest state of the file, which never loses a transcript that still waits to be
   * saved, and settles when it is on disk. For small changes of sessions whose transcript may not be loaded.
   */
  async writeFields(session: ManagedSession, updates: SessionMetadataUpdates): Promise<void> {
    Object.assign(session, updates);
    if (!this.isLive(session)) return;
    // Memory has the newest transcript: to read a large one again would hold up every session.
    if (session.messagesLoaded) await this.saveNow(session);
    else await updateSessionMetadata(session.workspace.rootPath, session.id, updates);
  }

  /** Waits until everything saved so far is on disk; rejects when a write failed. */
  flushSession(sessionId: string): Promise<void> {
    return sessionPersistenceQueue.flush(sessionId);
  }

  flushAllSessions(): Promise<void> {
    return sessionPersistenceQueue.flushAll();
  }
}
