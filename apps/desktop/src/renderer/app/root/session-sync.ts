import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { addToDraft } from '../../chat/composer/drafts.ts';
import { bridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';
import { sessionAtomFamily, sessionMetaMapAtom } from '../session/atoms.ts';
import { reportAgentError } from '../session/report-agent-error.ts';
import { applySessionEvent, applySessionList, storeSession } from '../session/store.ts';
import { recoverFromReconnect } from './recover.ts';
import { viewSession } from './session-actions.ts';
import { refreshSessionList } from './session-list.ts';
import type { WindowState } from './window-state.ts';

/** Longer than the end of a turn takes to arrive after the news that it has left something unread. */
const UNREAD_SETTLE_MS = 300;

/** Keeps the window's sessions in step with the server until the returned function is called. */
export function startSessionSync(window: WindowState): () => void {
  let unreadTimer: ReturnType<typeof setTimeout> | undefined;
  const listeners = [
    bridge().onUnreadSummaryChanged(({ byWorkspace }) => {
      clearTimeout(unreadTimer);
      unreadTimer = setTimeout(() => void checkUnread(window.store, byWorkspace), UNREAD_SETTLE_MS);
    }),
    bridge().onSessionEvent((event) => handleSessionEvent(window, event)),
    bridge().onReconnected((isStale) => {
      // The server forgets what a lost window shows.
      const selected = window.getSelectedSessionId();
      if (selected) viewSession(window, selected);
      void recoverFromReconnect(window, isStale);
    }),
  ];
  void refreshSessionList(window);
  // From then on the server follows what changes in the folder of a workspace that it did not know when it started.
  bridge()
    .getWindowWorkspace()
    .catch((error) => console.error('[App] Failed to follow the workspace:', error));
  return () => {
    clearTimeout(unreadTimer);
    for (const stop of listeners) stop();
  };
}

function handleSessionEvent({ store }: WindowState, event: SessionEvent): void {
  const { sessionId } = event;
  for (const { text } of applySessionEvent(store.get, store.set, event)) {
    void addToDraft(store.get, store.set, sessionId, text);
  }
  if (event.type === 'session_created') void addSession(store, sessionId);
  if (event.type === 'working_directory_error') toast.error(event.error);
  reportAgentError(event);
}

/** No event says which session was read or marked as unread: the list does, where the numbers differ. */
async function checkUnread(store: WindowState['store'], byWorkspace: Record<string, number>): Promise<void> {
  const metas = [...store.get(sessionMetaMapAtom).values()];
  const count = metas.filter(({ hasUnread, isArchived }) => hasUnread && !isArchived).length;
  if (count === byWorkspace[metas[0]?.workspaceId ?? '']) return;
  try {
    for (const { id, hasUnread } of await bridge().getSessions()) {
      const session = store.get(sessionAtomFamily(id));
      if (session && session.hasUnread !== hasUnread) storeSession(store.get, store.set, { ...session, hasUnread });
    }
  } catch (error) {
    console.error('[App] Failed to learn which sessions are unread:', error);
  }
}

async function addSession(store: WindowState['store'], sessionId: string): Promise<void> {
  try {
    const session = await bridge().getSessionMessages(sessionId);
    if (session) applySessionList(store.get, store.set, { sessions: [session], removeMissing: false });
  } catch (error) {
    console.error(`[App] Failed to load the new session ${sessionId}:`, error);
  }
}
