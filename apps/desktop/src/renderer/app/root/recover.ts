/*
 * Resynchronises a window after a reconnect, but only when the connection reports itself as stale.
 * The steps run in order: the session list is refreshed, the set of loaded sessions is cleared,
 * then the selected session and the loaded ones still processing are fetched one after another,
 * each with retries. A last forced load covers a selected session that still holds no messages.
 */
import { messageOf } from '@orvik/shared/utils/errors';
import { loadedSessionIdsAtom, sessionAtomFamily, sessionMetaMapAtom } from '../session/atoms.ts';
import { loadSessionMessages } from '../session/load-messages.ts';
import { refreshSessionList } from './session-list.ts';
import type { WindowState } from './window-state.ts';

/**
 * Two waits allow up to three attempts per session, with 6 seconds of waiting between them in
 * total.
 */
const RETRY_DELAYS_MS = [2000, 4000];

/** Brings the window up to date after its connection was lost. Replayed events do that by themselves. */
export async function recoverFromReconnect(window: WindowState, isStale: boolean): Promise<void> {
  if (!isStale) {
    console.info('[App] Reconnected with event replay — no refresh needed');
    return;
  }
  console.warn('[App] Stale reconnect — refreshing session metadata and active/processing sessions');
  const { store } = window;
  const selectedSessionId = window.getSelectedSessionId();
  const listed = await refreshSessionList(window, {
    removeMissing: false,
    reason: 'stale-reconnect',
    selectedSessionId,
  });

  // Any transcript may lack something now. Those that nobody looks at are fetched again when they are opened.
  const loaded = store.get(loadedSessionIdsAtom);
  // A new set is stored instead of emptying the old one, because the filter below still reads the
  // earlier contents through `loaded`.
  store.set(loadedSessionIdsAtom, new Set<string>());
  // When the list refresh failed, `listed` is null and the metadata already held decides what
  // counts as processing.
  const processing = [...(listed ?? store.get(sessionMetaMapAtom)).values()]
    .filter(({ id, isProcessing }) => isProcessing && loaded.has(id))
    .map(({ id }) => id);
  // The selected session comes first, whether or not it was loaded or is processing. With s1
  // selected and s1 and s2 processing, [s1, s1, s2] becomes [s1, s2].
  const sessionIds = [...new Set([...(selectedSessionId ? [selectedSessionId] : []), ...processing])];
  console.info(`[App] Stale reconnect — refreshing ${sessionIds.length} session(s):`, sessionIds);
  // One at a time, so a session that uses up its retries delays those after it.
  for (const sessionId of sessionIds) await refreshSession(window, sessionId);

  const selected = selectedSessionId && store.get(sessionAtomFamily(selectedSessionId));
  if (!selected) return;
  if (selected.messages.length > 0) {
    const count = selected.messages.length;
    console.info(`[App] Stale reconnect recovery complete — active session has ${count} messages`);
    return;
  }
  console.warn(
    '[App] Active session still has no messages after stale reconnect refresh — forcing message reload',
    selected.id,
  );
  await loadSessionMessages(store.get, store.set, selected.id, { force: true }).catch((error) => {
    console.error(`[App] Failed to reload session ${selected.id}:`, error);
  });
}

async function refreshSession(window: WindowState, sessionId: string): Promise<void> {
  let status = await tryRefresh(window, sessionId);
  for (const delay of RETRY_DELAYS_MS) {
    if (status === 'refreshed') return;
    console.warn(`[App] Retrying session refresh for ${sessionId} after ${delay}ms (${status})`);
    await new Promise((resolve) => setTimeout(resolve, delay));
    status = await tryRefresh(window, sessionId);
  }
}

/**
 * Failures come back as text instead of a rejection, so the retry loop can compare and log them.
 */
async function tryRefresh({ store }: WindowState, sessionId: string): Promise<string> {
  try {
    // A panel that shows the session asks for it too: both share the request.
    const session = await loadSessionMessages(store.get, store.set, sessionId);
    return session ? 'refreshed' : 'unknown to the server';
  } catch (error) {
    return messageOf(error);
  }
}
