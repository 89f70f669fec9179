/*
 * Gives `useServerValue` a loader for the workspace's projects and a subscription that reloads
 * them when the bridge reports a change.
 */
import type { LoadedProject } from '@orvik/shared/projects/types';
import { useMemo } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useServerValue } from '../../ui/use-server-value.ts';

const NO_PROJECTS: readonly LoadedProject[] = [];

const followProjects = (reload: () => void) => bridge().onProjectsChanged(reload);

/** The workspace's projects, as they stand. */
export function useProjects(workspaceId: string | null): readonly LoadedProject[] {
  // Stays the same function until the workspace changes; without a workspace it gives the empty
  // list and asks nothing.
  const load = useMemo(
    () => async () => (workspaceId ? await bridge().getProjects(workspaceId) : NO_PROJECTS),
    [workspaceId],
  );
  return useServerValue(NO_PROJECTS, load, followProjects)[0];
}
