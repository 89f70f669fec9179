import { join } from 'node:path';
import { addWorkspace, getWorkspaces } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { mainLog } from '../logger.ts';
import type { WindowManager } from '../window-manager.ts';
import { loadWindowState } from '../window-state.ts';

/** Opens the windows of the last run again, or one for the first workspace. Resolves once they can be seen. */
export async function openFirstWindows(windows: WindowManager): Promise<void> {
  const [first, ...others] = await getOrCreateWorkspaces();
  const saved = loadWindowState()?.windows ?? [];
  const known = saved.filter((entry) => [first, ...others].some(({ id }) => id === entry.workspaceId));
  const opened = known.map(({ workspaceId, focused, url, bounds }) =>
    windows.createWindow({ workspaceId, focused, restoreUrl: url, bounds }),
  );
  if (opened.length === 0) opened.push(windows.createWindow({ workspaceId: first.id }));
  else mainLog.info(`Restored ${opened.length} window(s) from saved state`);
  await Promise.all(opened.map((window) => windows.whenOpened(window)));
}

/** For an application that runs on without any window. */
export function reopenWindow(windows: WindowManager): void {
  const workspaces = getWorkspaces();
  const last = loadWindowState()?.lastFocusedWorkspaceId;
  const workspace = workspaces.find(({ id }) => id === last) ?? workspaces[0];
  if (workspace) windows.createWindow({ workspaceId: workspace.id });
}

async function getOrCreateWorkspaces(): Promise<[Workspace, ...Workspace[]]> {
  const [first, ...others] = getWorkspaces();
  if (first) return [first, ...others];
  mainLog.info('Creating the default workspace for the first run');
  return [await addWorkspace({ name: 'My Workspace', rootPath: join(DEFAULT_WORKSPACES_DIR, 'my-workspace') })];
}
