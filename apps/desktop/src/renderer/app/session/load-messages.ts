import type { Session } from '@orvik/shared/protocol/session-records';
import { atom, type Getter, type Setter } from 'jotai';
import { bridge } from '../../ui/bridge.ts';
import {
  authRequestsAtomFamily,
  loadedSessionIdsAtom,
  permissionRequestsAtomFamily,
  sessionAtomFamily,
} from './atoms.ts';
import { forgetSession, setLoaded, storeSession } from './store.ts';
import { findLastFinalMessageId, mergeTranscript, toSignInRequests } from './transcript.ts';
import type { WindowSession } from './types.ts';

/** By session id. */
const pendingLoadsAtom = atom(() => new Map<string, Promise<WindowSession | null>>());

/**
 * Fetches a session's transcript unless the window has it. Resolves to the window's copy, or to null when the server no
 * longer knows the session; it is then gone from the window's list too. Rejects when the server can't be asked.
 */
export function loadSessionMessages(
  get: Getter,
  set: Setter,
  sessionId: string,
  { force = false }: { force?: boolean } = {},
): Promise<WindowSession | null> {
  const pendingLoads = get(pendingLoadsAtom);
  if (force) {
    setLoaded(get, set, sessionId, false);
  } else {
    if (get(loadedSessionIdsAtom).has(sessionId)) return Promise.resolve(get(sessionAtomFamily(sessionId)));
    const pending = pendingLoads.get(sessionId);
    if (pending) return pending;
  }
  const load = fetchSession(get, set, sessionId).finally(() => {
    if (pendingLoads.get(sessionId) === load) pendingLoads.delete(sessionId);
  });
  pendingLoads.set(sessionId, load);
  return load;
}

async function fetchSession(get: Getter, set: Setter, sessionId: string): Promise<WindowSession | null> {
  const permissions = permissionRequestsAtomFamily(sessionId);
  const asked = new Set(get(permissions));
  const answer = await bridge().getSessionMessages(sessionId);
  if (!answer) {
    forgetSession(get, set, sessionId);
    return null;
  }
  // What still waits for an answer came again, just before this.
  if (asked.size > 0)
    set(
      permissions,
      get(permissions).filter((request) => !asked.has(request)),
    );

  const known = get(sessionAtomFamily(sessionId));
  const session = mergeSession(known, answer);
  storeSession(get, set, session);
  set(authRequestsAtomFamily(sessionId), toSignInRequests(session));
  // A transcript that the server has yet to write is asked for again next time.
  const isBehind = answer.messages.length === 0 && session.messages.length > 0;
  if (!isBehind) setLoaded(get, set, sessionId, true);
  return session;
}

function mergeSession(known: WindowSession | null, answer: Session): WindowSession {
  if (!known) return answer;
  const isBehind = answer.messages.length === 0;
  const messages = isBehind ? known.messages : mergeTranscript(answer.messages, known.messages, answer.isProcessing);
  const isOnItsWay = messages.some(({ role, isPending }) => role === 'user' && isPending);
  return {
    ...known,
    messages,
    tokenUsage: answer.tokenUsage ?? known.tokenUsage,
    sessionFolderPath: answer.sessionFolderPath || known.sessionFolderPath,
    lastFinalMessageId: findLastFinalMessageId(answer.messages) ?? known.lastFinalMessageId,
    isProcessing: answer.isProcessing || isOnItsWay,
  };
}
