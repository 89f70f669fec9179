/*
 * Keeps two sorts of listeners on the core: sets by session id for activity, and one set for the
 * completion of any session. Each subscribing function returns the function that takes its
 * listener out again. The two announcing functions call the listeners one after another and log
 * what one throws, so that a failing listener stops neither the others nor the announcing code.
 */
import type { SessionCompletionEvent, SessionCore } from './core.ts';

/** Calls the listener at everything that the session's agent reports. Returns what ends that. */
export function onSessionActivity(core: SessionCore, sessionId: string, listener: () => void): () => void {
  const listeners = core.sessionActivityListeners.get(sessionId) ?? new Set();
  core.sessionActivityListeners.set(sessionId, listeners.add(listener));
  return () => {
    listeners.delete(listener);
    // A set that became empty has left the map, and a later subscriber starts a new one. Ending
    // the old subscription a second time finds its own set empty again, and without the comparison
    // would delete the new set with its listeners.
    if (listeners.size === 0 && core.sessionActivityListeners.get(sessionId) === listeners) {
      core.sessionActivityListeners.delete(sessionId);
    }
  };
}

export function notifySessionActivity(core: SessionCore, sessionId: string): void {
  // Goes through a copy, as a set's iteration would also reach listeners that are added during the
  // calls.
  for (const listener of [...(core.sessionActivityListeners.get(sessionId) ?? [])]) {
    try {
      listener();
    } catch (error) {
      core.log.error(`onSessionActivity listener threw for session ${sessionId}:`, error);
    }
  }
}

/** Calls the listener when the turns of any session have ended. Returns what ends that. */
export function onSessionComplete(core: SessionCore, listener: (event: SessionCompletionEvent) => void): () => void {
  core.sessionCompletionListeners.add(listener);
  return () => core.sessionCompletionListeners.delete(listener);
}

export function emitSessionComplete(core: SessionCore, event: SessionCompletionEvent): void {
  for (const listener of [...core.sessionCompletionListeners]) {
    try {
      listener(event);
    } catch (error) {
      core.log.error(`onSessionComplete listener threw for session ${event.sessionId}:`, error);
    }
  }
}
