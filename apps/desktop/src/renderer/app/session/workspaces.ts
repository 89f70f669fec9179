import type { Workspace } from '@orvik/shared/config/stored-config';
import type { WorkspaceSettings } from '@orvik/shared/protocol/areas/workspaces';
import { useCallback } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useServerValue } from '../../ui/use-server-value.ts';

const NO_WORKSPACES: readonly Workspace[] = [];
const loadWorkspaces = () => bridge().getWorkspaces();

/** All that the window can show. What wants them inside the shell finds them in `useAppShell`. */
export function useWorkspaces() {
  return useServerValue(NO_WORKSPACES, loadWorkspaces);
}

/** How a workspace is set, and what its new sessions begin with; null until it is known. */
export function useStoredWorkspaceSettings(workspaceId: string | undefined) {
  const load = useCallback(
    async () => (workspaceId ? await bridge().getWorkspaceSettings(workspaceId) : null),
    [workspaceId],
  );
  return useServerValue<WorkspaceSettings | null>(null, load);
}
