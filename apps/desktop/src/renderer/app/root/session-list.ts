/*
 * Fetches the server's session list, merges it into the store and logs how it differs from what
 * the window held. The connection state, the workspaces and the metadata from before are gathered
 * first, so that the success and failure logs share the same context. The store does the merging,
 * and the result is read back from it.
 */
import type { Session } from '@orvik/shared/protocol/session-records';
import { bridge } from '../../ui/bridge.ts';
import { isSessionListLoadedAtom, sessionMetaMapAtom } from '../session/atoms.ts';
import { applySessionList } from '../session/store.ts';
import type { SessionMeta } from '../session/types.ts';
import type { WindowState } from './window-state.ts';

export interface RefreshOptions {
  /** False when the answer may be incomplete: sessions that the server leaves out then stay. */
  removeMissing?: boolean | undefined;
  /** For the log. */
  reason?: string | undefined;
  /**
   * Goes into the log record only; it has no influence on which sessions are kept.
   */
  selectedSessionId?: string | null | undefined;
}

/** Takes over the server's list of sessions and resolves to the window's new one, or to null when that failed. */
export async function refreshSessionList(
  { store, workspaceId }: WindowState,
  { removeMissing = true, reason = 'manual-or-authoritative', selectedSessionId = null }: RefreshOptions = {},
): Promise<ReadonlyMap<string, SessionMeta> | null> {
  // This lookup and the next serve the log, so a failure becomes null or an empty list and the
  // refresh goes on.
  const transportState = await bridge()
    .getTransportConnectionState()
    .catch(() => null);
  const workspaces = await bridge()
    .getWorkspaces()
    .catch(() => []);
  const before = store.get(sessionMetaMapAtom);
  const known = {
    reason,
    removeMissing,
    windowWorkspaceId: workspaceId,
    windowRemoteWorkspaceId: workspaces.find(({ id }) => id === workspaceId)?.remoteServer?.remoteWorkspaceId ?? null,
    selectedSessionId,
    beforeCount: before.size,
    beforeIds: summarizeIds(before.keys()),
    beforeWorkspaceIds: countWorkspaces(before.values()),
    transportState,
  };
  try {
    const sessions = await bridge().getSessions();
    const returned = new Set(sessions.map(({ id }) => id));
    // Compared with the snapshot taken before the request: if the window held a and b and the
    // server returns b and c, a is missing and c is added.
    const missing = [...before.keys()].filter((id) => !returned.has(id));
    const record = {
      ...known,
      returnedCount: sessions.length,
      returnedIds: summarizeIds(returned),
      returnedWorkspaceIds: countWorkspaces(sessions),
      missingIds: summarizeIds(missing),
      addedIds: summarizeIds([...returned].filter((id) => !before.has(id))),
    };
    console.info('[App] Session list metadata refresh result', record);
    if (!removeMissing && missing.length > 0) {
      console.warn(
        '[App] Non-destructive refresh preserved sessions omitted by getSessions(); this indicates a partial backend response or workspace-context mismatch',
        record,
      );
    }
    applySessionList(store.get, store.set, { sessions, removeMissing });
    // Read from the store, not built from the answer, so sessions that the merge kept are
    // included.
    return store.get(sessionMetaMapAtom);
  } catch (error) {
    console.error('[App] Failed to refresh session list metadata after reconnect:', { ...known, error });
    return null;
  } finally {
    // Set after a failure too, so the flag says that an attempt has ended, not that it succeeded.
    store.set(isSessionListLoadedAtom, true);
  }
}

const MAX_LOGGED_IDS = 10;

/**
 * Twelve ids give the first ten followed by ", … (12)"; ten or fewer are listed in full, and none
 * gives an empty string.
 */
function summarizeIds(ids: Iterable<string>): string {
  const all = [...ids];
  const more = all.length > MAX_LOGGED_IDS ? `, … (${all.length})` : '';
  return all.slice(0, MAX_LOGGED_IDS).join(', ') + more;
}

/**
 * Two sessions of w1 and one of w2 give { w1: 2, w2: 1 }.
 */
function countWorkspaces(sessions: Iterable<Pick<Session, 'workspaceId'>>): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { workspaceId } of sessions) counts[workspaceId] = (counts[workspaceId] ?? 0) + 1;
  return counts;
}
