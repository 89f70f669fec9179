import { sanitizePromptLine } from '../prompts/sanitize.ts';
import { debug } from '../utils/debug.ts';
import {
  DEFAULT_PERMISSION_MODES,
  PERMISSION_MODE_CONFIG,
  type PermissionMode,
  toCanonicalPermissionMode,
} from './mode-types.ts';

/** A session's mode and how it came about. Never changed in place: a record handed out stays a snapshot. */
export interface ModeState {
  readonly sessionId: string;
  readonly permissionMode: PermissionMode;
  /** Raised by every change that really changes the mode. */
  readonly modeVersion: number;
  readonly previousPermissionMode?: PermissionMode | undefined;
  /** ISO timestamp; creation time until the first change. */
  readonly lastChangedAt: string;
  /** "system", "user", "restore" or "unknown". */
  readonly lastChangedBy: string;
  /** The version whose change by the user the model has been told of. */
  readonly lastUserSignalConsumedModeVersion?: number | undefined;
}

export interface ModeStateCallbacks {
  onStateChange(state: ModeState): void;
}

export interface ModeChangeMetadata {
  changedBy?: string | undefined;
  changedAt?: string | undefined;
}

export interface PermissionModeDiagnostics {
  permissionMode: PermissionMode;
  previousPermissionMode?: PermissionMode | undefined;
  /** Display names of the previous and the current mode around an arrow. */
  transitionDisplay?: string | undefined;
  modeVersion: number;
  lastChangedAt: string;
  lastChangedBy: string;
  /** The user changed the mode and the model has not been told. */
  userModeSignalPending: boolean;
}

export interface SessionStateOptions {
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
  /** Marks a pending change by the user as announced; set once per turn. */
  consumeModeChangeUserSignal?: boolean | undefined;
}

type GuardedModeActiveResolver = (sessionId: string | undefined) => boolean;

/** The one authority on the permission mode of every session. */
class ModeManager {
  readonly #states = new Map<string, ModeState>();
  readonly #callbacks = new Map<string, ModeStateCallbacks>();
  readonly #subscribers = new Map<string, Set<() => void>>();

  getState(sessionId: string): ModeState {
    const known = this.#states.get(sessionId);
    if (known) return known;
    const state: ModeState = {
      sessionId,
      permissionMode: 'ask',
      modeVersion: 0,
      lastChangedAt: new Date().toISOString(),
      lastChangedBy: 'system',
    };
    this.#states.set(sessionId, state);
    return state;
  }

  setPermissionMode(sessionId: string, mode: PermissionMode, metadata: ModeChangeMetadata = {}): boolean {
    const old = this.getState(sessionId);
    if (old.permissionMode === mode) return false;

    const changedBy = metadata.changedBy ?? 'unknown';
    // The first restore replaces the default of a fresh state, which was no mode anybody chose.
    const isFirstRestore = old.modeVersion === 0 && changedBy === 'restore';
    const state: ModeState = {
      ...old,
      permissionMode: mode,
      previousPermissionMode: isFirstRestore ? undefined : old.permissionMode,
      modeVersion: old.modeVersion + 1,
      lastChangedAt: metadata.changedAt ?? new Date().toISOString(),
      lastChangedBy: changedBy,
    };
    this.#states.set(sessionId, state);
    debug(`[Mode] ${mode} for session ${sessionId} (by ${changedBy}, version ${state.modeVersion})`);

    this.#callbacks.get(sessionId)?.onStateChange(state);
    for (const notify of [...(this.#subscribers.get(sessionId) ?? [])]) notify();
    return true;
  }

  setPreviousPermissionMode(sessionId: string, previous: PermissionMode | undefined): void {
    const state = this.getState(sessionId);
    if (state.previousPermissionMode === previous) return;
    this.#states.set(sessionId, { ...state, previousPermissionMode: previous });
  }

  consumeUserModeSignal(sessionId: string): void {
    const state = this.getState(sessionId);
    if (state.lastChangedBy !== 'user' || state.lastUserSignalConsumedModeVersion === state.modeVersion) return;
    this.#states.set(sessionId, { ...state, lastUserSignalConsumedModeVersion: state.modeVersion });
  }

  registerCallbacks(sessionId: string, callbacks: ModeStateCallbacks): void {
    this.#callbacks.set(sessionId, callbacks);
  }

  unregisterCallbacks(sessionId: string, callbacks?: ModeStateCallbacks): void {
    if (!callbacks || this.#callbacks.get(sessionId) === callbacks) this.#callbacks.delete(sessionId);
  }

  subscribe(sessionId: string, callback: () => void): () => void {
    const subscribers = this.#subscribers.get(sessionId) ?? new Set();
    this.#subscribers.set(sessionId, subscribers);
    subscribers.add(callback);
    return () => void subscribers.delete(callback);
  }

  /** With `callbacks`, does nothing when another agent has registered its own since: the session lives on with that one. */
  cleanupSession(sessionId: string, callbacks?: ModeStateCallbacks): void {
    if (callbacks && this.#callbacks.get(sessionId) !== callbacks) return;
    this.#states.delete(sessionId);
    this.#callbacks.delete(sessionId);
    this.#subscribers.delete(sessionId);
  }
}

/** @contract */
export const modeManager = new ModeManager();

let isGuardedModeActive: GuardedModeActiveResolver = () => false;

export function getPermissionMode(sessionId: string): PermissionMode {
  return modeManager.getState(sessionId).permissionMode;
}

/** True when the mode changed. */
export function setPermissionMode(sessionId: string, mode: PermissionMode, metadata?: ModeChangeMetadata): boolean {
  return modeManager.setPermissionMode(sessionId, mode, metadata);
}

/** Ties a new agent to its session's mode. A mode that was restored before stays as it is. */
export function initializeModeState(
  sessionId: string,
  initial: PermissionMode | { permissionMode?: PermissionMode | undefined } | undefined,
  callbacks?: ModeStateCallbacks,
): void {
  const mode = typeof initial === 'string' ? initial : initial?.permissionMode;
  if (callbacks) modeManager.registerCallbacks(sessionId, callbacks);
  modeManager.setPermissionMode(sessionId, mode || 'ask', { changedBy: 'restore' });
}

/** Moves to the next of the enabled modes, as the user's mode key does. */
export function cyclePermissionMode(sessionId: string, enabled?: readonly PermissionMode[]): PermissionMode {
  const modes = enabled && enabled.length >= 2 ? enabled : DEFAULT_PERMISSION_MODES;
  const next = modes[(modes.indexOf(getPermissionMode(sessionId)) + 1) % modes.length] ?? 'ask';
  modeManager.setPermissionMode(sessionId, next, { changedBy: 'user' });
  return next;
}

/** @contract */
export function consumeUserModeSignal(sessionId: string): void {
  modeManager.consumeUserModeSignal(sessionId);
}

/** Gives a restored session the mode that it had before its present one. */
export function hydratePreviousPermissionMode(sessionId: string, previous: PermissionMode | undefined): void {
  modeManager.setPreviousPermissionMode(sessionId, previous);
}

export function getPermissionModeDiagnostics(sessionId: string): PermissionModeDiagnostics {
  const state = modeManager.getState(sessionId);
  const { permissionMode, previousPermissionMode, modeVersion, lastChangedAt, lastChangedBy } = state;
  return {
    permissionMode,
    previousPermissionMode,
    transitionDisplay: previousPermissionMode && `${nameOf(previousPermissionMode)} -> ${nameOf(permissionMode)}`,
    modeVersion,
    lastChangedAt,
    lastChangedBy,
    userModeSignalPending:
      lastChangedBy === 'user' && modeVersion > 0 && state.lastUserSignalConsumedModeVersion !== modeVersion,
  };
}

/** @contract */
export function getModeState(sessionId: string): ModeState {
  return modeManager.getState(sessionId);
}

/** @contract */
export function getSessionState(sessionId: string): { permissionMode: PermissionMode } {
  return { permissionMode: getPermissionMode(sessionId) };
}

export function subscribeModeChanges(sessionId: string, callback: () => void): () => void {
  return modeManager.subscribe(sessionId, callback);
}

/**
 * Forgets a session's mode when its agent goes. With the callbacks that the agent registered, a successor that already
 * registered its own keeps the state.
 */
export function cleanupModeState(sessionId: string, callbacks?: ModeStateCallbacks): void {
  modeManager.cleanupSession(sessionId, callbacks);
}

/** Installs the test whether guarded mode is in force for a session; without one it never is. */
export function setGuardedModeActiveResolver(resolver?: GuardedModeActiveResolver): void {
  isGuardedModeActive = resolver ?? (() => false);
}

/** The mode whose rules apply: a guarded session that nothing guards is asked like in Ask to Edit. */
export function resolveEffectivePermissionMode(mode: PermissionMode, sessionId?: string): PermissionMode {
  if (mode !== 'guarded') return mode;
  try {
    return isGuardedModeActive(sessionId) ? 'guarded' : 'ask';
  } catch {
    return 'ask';
  }
}

/** The block that tells the model its session's mode and folders. */
export function formatSessionState(sessionId: string, options: SessionStateOptions = {}): string {
  const mode = getPermissionModeDiagnostics(sessionId);
  const clean = (value: string) => sanitizePromptLine(value, ['session_state']);
  const transition = mode.transitionDisplay ?? `Unknown -> ${nameOf(mode.permissionMode)}`;

  const lines = [
    '<session_state>',
    `sessionId: ${clean(sessionId)}`,
    `permissionMode: ${toCanonicalPermissionMode(mode.permissionMode)}`,
  ];
  if (mode.transitionDisplay) lines.push(`modeTransition: ${mode.transitionDisplay}`);
  lines.push(
    `modeChangedBy: ${mode.lastChangedBy}`,
    `modeChangedAt: ${mode.lastChangedAt}`,
    `modeVersion: ${mode.modeVersion}`,
    `modeChangeSummary: Last mode change by ${mode.lastChangedBy} at ${mode.lastChangedAt} (${transition}, modeVersion=${mode.modeVersion})`,
  );
  if (mode.userModeSignalPending) {
    lines.push('modeChangeUserSignal: The user changed mode manually. Apply this mode immediately for this turn.');
    if (options.consumeModeChangeUserSignal) modeManager.consumeUserModeSignal(sessionId);
  }
  if (options.plansFolderPath) lines.push(`plansFolderPath: ${clean(options.plansFolderPath)}`);
  if (options.dataFolderPath) lines.push(`dataFolderPath: ${clean(options.dataFolderPath)}`);
  lines.push('</session_state>');
  return lines.join('\n');
}

/** What a tool hook of the Claude agent SDK answers to refuse a call and let the agent go on. */
export function blockWithReason(reason: string): { continue: true; decision: 'block'; reason: string } {
  return { continue: true, decision: 'block', reason: `[ERROR] ${reason}` };
}

function nameOf(mode: PermissionMode): string {
  return PERMISSION_MODE_CONFIG[mode].displayName;
}
