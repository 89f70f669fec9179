import type { SessionMeta, WindowSession } from '../../app/session/types.ts';

export interface SessionLoadState {
  hasLoadedFlag: boolean;
  hasInMemoryMessages: boolean;
  /** A new session: there is nothing to wait for. */
  isKnownEmptySession: boolean;
  hasExpectedPersistedMessages: boolean;
  /** Counts as loaded, but the messages it should have are not there. */
  hasStaleLoadedFlag: boolean;
  messagesReady: boolean;
  messagesLoading: boolean;
  error: string | null;
}

export interface SessionLoadFacts {
  session: WindowSession | null;
  sessionMeta: SessionMeta | undefined;
  messagesLoaded: boolean;
  loadError: string | null;
}

/** Whether a session's transcript can be shown, is awaited, or has failed to come. */
export function getSessionLoadState(facts: SessionLoadFacts): SessionLoadState {
  const { session, sessionMeta, messagesLoaded: hasLoadedFlag, loadError } = facts;
  const expectedCount = session?.messageCount ?? sessionMeta?.messageCount;
  const hasFinalMessage = Boolean(session?.lastFinalMessageId ?? sessionMeta?.lastFinalMessageId);
  const hasInMemoryMessages = session !== null && session.messages.length > 0;
  const hasExpectedPersistedMessages = (expectedCount ?? 0) > 0 || hasFinalMessage;
  const isKnownEmptySession = session !== null && expectedCount === 0 && !hasFinalMessage;
  const hasStaleLoadedFlag = hasLoadedFlag && hasExpectedPersistedMessages && !hasInMemoryMessages;
  const messagesReady = (hasLoadedFlag && !hasStaleLoadedFlag) || hasInMemoryMessages || isKnownEmptySession;
  const error = messagesReady ? null : loadError;
  return {
    hasLoadedFlag,
    hasInMemoryMessages,
    isKnownEmptySession,
    hasExpectedPersistedMessages,
    hasStaleLoadedFlag,
    messagesReady,
    messagesLoading: !messagesReady && error === null,
    error,
  };
}
