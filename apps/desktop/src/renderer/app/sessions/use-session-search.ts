import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

export const MIN_QUERY_LENGTH = 2;

/** The list holds no more. */
export const MAX_RESULTS = 100;

/** Typing goes on within it. */
const TYPING_PAUSE_MS = 200;

interface SearchState {
  query: string;
  /** The first place in each transcript, by session id. */
  snippets: ReadonlyMap<string, string>;
  isUnavailable: boolean;
}

const NOTHING: SearchState = { query: '', snippets: new Map(), isUnavailable: false };

/** Looks through the transcripts of a workspace. What was found last stays until there is more. */
export function useSessionSearch(workspaceId: string | null, text: string): SearchState & { isSearching: boolean } {
  const [state, setState] = useState(NOTHING);
  const trimmed = text.trim();
  const query = trimmed.length >= MIN_QUERY_LENGTH ? trimmed : '';
  useEffect(() => {
    if (!workspaceId || !query) return setState(NOTHING);
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const next = { query, snippets: new Map<string, string>(), isUnavailable: false };
      try {
        for (const { sessionId, matches } of await bridge().searchSessionContent(workspaceId, query)) {
          next.snippets.set(sessionId, matches[0]?.snippet ?? '');
        }
      } catch (error) {
        console.error('[Sessions] Failed to search transcripts:', error);
        next.isUnavailable = true;
      }
      if (isCurrent) setState(next);
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, query]);
  return { ...state, isSearching: workspaceId !== null && query !== state.query };
}
