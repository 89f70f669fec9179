/*
 * Loads a workspace's saved views into state and loads them again when the bridge reports changed
 * labels for that workspace. From the loaded views it builds a function that tells which of them a
 * session matches.
 */
import type { SessionView } from '@orvik/shared/views/storage';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import type { SessionMeta } from '../session/types.ts';
import { compileView, sessionFilterFields } from './view-fields.ts';

export interface Views {
  viewConfigs: readonly SessionView[];
  isLoading: boolean;
  /** The views that a session is in, in their order. */
  evaluateSession: (session: SessionMeta) => readonly SessionView[];
  refresh: () => Promise<void>;
}

const NO_VIEWS: readonly SessionView[] = [];

/** The saved filters of a workspace. */
export function useViews(workspaceId: string | null): Views {
  const [viewConfigs, setViewConfigs] = useState(NO_VIEWS);
  // True from the first render if there is a workspace, so the empty list isn't taken for the
  // result before the effect has run.
  const [isLoading, setLoading] = useState(workspaceId !== null);
  const refresh = useCallback(async () => {
    if (!workspaceId) {
      setViewConfigs(NO_VIEWS);
      return setLoading(false);
    }
    setLoading(true);
    try {
      // If this fails, the views from before stay in place.
      setViewConfigs(await bridge().listViews(workspaceId));
    } catch (error) {
      console.error('[useViews] Failed to load views:', error);
    } finally {
      setLoading(false);
    }
  }, [workspaceId]);
  useEffect(() => {
    void refresh();
    // Saved views are announced as labels.
    return bridge().onLabelsChanged((changedId) => {
      if (changedId === workspaceId) void refresh();
    });
  }, [refresh, workspaceId]);

  // Compiles the expressions once for each loaded list, not for each session. The function changes
  // only with the views, so callers can use it as a dependency.
  const evaluateSession = useMemo(() => {
    const views = viewConfigs.map((view) => ({ view, matches: compileView(view) }));
    return (session: SessionMeta) => {
      if (views.length === 0) return NO_VIEWS;
      const fields = sessionFilterFields(session);
      return views.filter(({ matches }) => matches(fields)).map(({ view }) => view);
    };
  }, [viewConfigs]);
  return { viewConfigs, isLoading, evaluateSession, refresh };
}
