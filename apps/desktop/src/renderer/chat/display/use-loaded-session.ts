import { messageOf } from '@orvik/shared/utils/errors';
import { useAtomValue, useStore } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import { loadedSessionIdsAtom, sessionAtomFamily, sessionMetaMapAtom } from '../../app/session/atoms.ts';
import { loadSessionMessages } from '../../app/session/load-messages.ts';
import type { WindowSession } from '../../app/session/types.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { getSessionLoadState, type SessionLoadState } from './load-state.ts';

export interface LoadedSession {
  session: WindowSession | null;
  state: SessionLoadState;
  /** The server no longer knows it. */
  isGone: boolean;
  /** Asks the server again after a failure. */
  retry(): void;
}

/** A session for a view of it: its transcript is fetched, and again whenever the window may have missed something. */
export function useLoadedSession(sessionId: string): LoadedSession {
  const t = useT();
  const store = useStore();
  const session = useAtomValue(sessionAtomFamily(sessionId));
  const sessionMeta = useAtomValue(sessionMetaMapAtom).get(sessionId);
  const messagesLoaded = useAtomValue(loadedSessionIdsAtom).has(sessionId);
  const [failure, setFailure] = useState<{ sessionId: string; error: unknown } | null>(null);
  const [attempt, setAttempt] = useState(0);
  const retry = useCallback(() => setAttempt((count) => count + 1), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a transcript that no longer counts as loaded is asked for
  useEffect(() => {
    let isCurrent = true;
    setFailure(null);
    loadSessionMessages(store.get, store.set, sessionId).then(
      (loaded) => isCurrent && !loaded && setFailure({ sessionId, error: null }),
      (error: unknown) => isCurrent && setFailure({ sessionId, error }),
    );
    return () => {
      isCurrent = false;
    };
  }, [store, sessionId, messagesLoaded, attempt]);
  useEffect(() => bridge().onReconnected((isStale) => isStale && retry()), [retry]);

  const loadError =
    failure?.sessionId === sessionId
      ? failure.error === null
        ? t('chat.sessionNoLongerExists')
        : messageOf(failure.error)
      : null;
  const state = getSessionLoadState({ session, sessionMeta, messagesLoaded, loadError });
  return { session, state, isGone: failure?.sessionId === sessionId && failure.error === null, retry };
}
