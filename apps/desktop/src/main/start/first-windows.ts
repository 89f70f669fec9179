import { mainLog } from '../logger.ts';
import type { WindowManager } from '../window-manager.ts';
import { loadWindowState } from '../window-state.ts';

/** Opens the windows of the last run again, or one for the first workspace. Resolves once they can be seen. */
export async function openFirstWindows(windows: WindowManager): Promise<void> {
  const first = await windows.workspaces.getFirst();
  const saved = loadWindowState()?.windows ?? [];
  const known = saved.filter(({ workspaceId }) => windows.workspaces.find(workspaceId) === workspaceId);
  const opened = known.map(({ workspaceId, focused, url, bounds }) =>
    windows.createWindow({ workspaceId, focused, restoreUrl: url, bounds }),
  );
  if (opened.length === 0) opened.push(windows.createWindow({ workspaceId: first }));
  else mainLog.info(`Restored ${opened.length} window(s) from saved state`);
  await Promise.all(opened.map((window) => windows.whenOpened(window)));
}

/** For an application that runs on without any window. */
export async function reopenWindow(windows: WindowManager): Promise<void> {
  const last = loadWindowState()?.lastFocusedWorkspaceId;
  const workspaceId = (last && windows.workspaces.find(last)) || (await windows.workspaces.getFirst());
  windows.createWindow({ workspaceId });
}
