import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { addToDraft } from '../../chat/composer/drafts.ts';
import { bridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';
import { reportAgentError } from '../session/report-agent-error.ts';
import { applySessionEvent, applySessionList } from '../session/store.ts';
import { recoverFromReconnect } from './recover.ts';
import { refreshSessionList } from './session-list.ts';
import type { WindowState } from './window-state.ts';

/** Keeps the window's sessions in step with the server until the returned function is called. */
export function startSessionSync(window: WindowState): () => void {
  const listeners = [
    bridge().onSessionEvent((event) => handleSessionEvent(window, event)),
    bridge().onReconnected((isStale) => void recoverFromReconnect(window, isStale)),
  ];
  void refreshSessionList(window);
  return () => {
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

async function addSession(store: WindowState['store'], sessionId: string): Promise<void> {
  try {
    const session = await bridge().getSessionMessages(sessionId);
    if (session) applySessionList(store.get, store.set, { sessions: [session], removeMissing: false });
  } catch (error) {
    console.error(`[App] Failed to load the new session ${sessionId}:`, error);
  }
}
