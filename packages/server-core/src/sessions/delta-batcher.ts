import { DELTA_BATCH_INTERVAL_MS } from './constants.ts';
import type { SessionCore } from './core.ts';

/**
 * Collects streamed text, so that windows get it in batches and not piece by piece. A batch goes out a fixed time after
 * its first piece, however many follow.
 */
export function queueDelta(
  core: SessionCore,
  sessionId: string,
  workspaceId: string,
  delta: string,
  turnId: string | undefined,
): void {
  const batch = core.pendingDeltas.get(sessionId);
  core.pendingDeltas.set(sessionId, { delta: (batch?.delta ?? '') + delta, turnId: turnId || batch?.turnId });
  if (core.deltaFlushTimers.has(sessionId)) return;
  const timer = setTimeout(() => flushDelta(core, sessionId, workspaceId), DELTA_BATCH_INTERVAL_MS);
  core.deltaFlushTimers.set(sessionId, timer);
}

/** Pushes what waits now. Whoever pushes the end of an answer or of a turn calls it first. */
export function flushDelta(core: SessionCore, sessionId: string, workspaceId: string): void {
  disarm(core, sessionId);
  const batch = core.pendingDeltas.get(sessionId);
  if (!batch?.delta) return;
  core.pendingDeltas.delete(sessionId);
  core.sendEvent({ type: 'text_delta', sessionId, ...batch }, workspaceId);
}

/** Drops text of a withdrawn answer; a batch of another one stays. */
export function discardDelta(core: SessionCore, sessionId: string, turnId: string | undefined): void {
  const batch = core.pendingDeltas.get(sessionId);
  if (batch && batch.turnId === turnId) dropDeltas(core, sessionId);
}

/** Drops what waits, for a session that goes. */
export function dropDeltas(core: SessionCore, sessionId: string): void {
  disarm(core, sessionId);
  core.pendingDeltas.delete(sessionId);
}

function disarm(core: SessionCore, sessionId: string): void {
  clearTimeout(core.deltaFlushTimers.get(sessionId));
  core.deltaFlushTimers.delete(sessionId);
}
