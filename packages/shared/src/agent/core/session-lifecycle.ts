import type { AbortReason } from '../backend/types.ts';

interface SessionLifecycleConfig {
  sessionId: string;
  /** Receives a copy. */
  onStateChange?: ((state: SessionLifecycleState) => void) | undefined;
  onDebug?: ((line: string) => void) | undefined;
}

interface SessionLifecycleState {
  sessionId: string;
  isActive: boolean;
  /** Messages that were answered to their end. */
  messageCount: number;
  /** Both in milliseconds. */
  startedAt: number;
  lastActivityAt: number;
  hasReceivedContent: boolean;
}

/** For backends that keep no record of their turns: how far a conversation has come, and why it was aborted. */
export class SessionLifecycleManager {
  readonly #config: SessionLifecycleConfig;
  #state: SessionLifecycleState;
  #abortReason: AbortReason | null = null;

  constructor(config: SessionLifecycleConfig) {
    this.#config = config;
    this.#state = freshState(config.sessionId);
  }

  getState(): SessionLifecycleState {
    return { ...this.#state };
  }

  getSessionId(): string {
    return this.#state.sessionId;
  }

  isFirstMessage(): boolean {
    return this.#state.messageCount === 0;
  }

  recordMessageStart(): void {
    this.#debug(`Message ${this.#state.messageCount + 1} started`);
    this.#state.lastActivityAt = Date.now();
  }

  recordMessageComplete(): void {
    this.#state.messageCount++;
    this.#state.lastActivityAt = Date.now();
    this.#debug(`Message ${this.#state.messageCount} completed`);
    this.#notify();
  }

  recordContentReceived(): void {
    this.#state.lastActivityAt = Date.now();
    if (this.#state.hasReceivedContent) return;
    this.#state.hasReceivedContent = true;
    this.#debug('First content received');
    this.#notify();
  }

  /** Gives the reason that stood before. */
  setAbortReason(reason: AbortReason): AbortReason | null {
    const previous = this.#abortReason;
    this.#abortReason = reason;
    this.#debug(`Abort reason set: ${reason}`);
    return previous;
  }

  /** Gives the reason once. */
  consumeAbortReason(): AbortReason | null {
    const reason = this.#abortReason;
    this.#abortReason = null;
    return reason;
  }

  getAbortReason(): AbortReason | null {
    return this.#abortReason;
  }

  wasUserAbort(): boolean {
    return this.#abortReason === 'user_stop';
  }

  /** Aborted before it said anything, a first message leaves a conversation that can be resumed but is broken. */
  shouldClearSessionOnAbort(): boolean {
    return !this.#state.hasReceivedContent && this.isFirstMessage();
  }

  deactivate(): void {
    this.#state.isActive = false;
    this.#abortReason = null;
    this.#debug('Session deactivated');
    this.#notify();
  }

  reset(): void {
    this.#state = freshState(this.#state.sessionId);
    this.#abortReason = null;
    this.#debug('Session reset');
    this.#notify();
  }

  #notify(): void {
    this.#config.onStateChange?.(this.getState());
  }

  #debug(line: string): void {
    this.#config.onDebug?.(`[SessionLifecycle] ${line}`);
  }
}

function freshState(sessionId: string): SessionLifecycleState {
  const now = Date.now();
  return { sessionId, isActive: true, messageCount: 0, startedAt: now, lastActivityAt: now, hasReceivedContent: false };
}
