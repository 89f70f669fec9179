/*
 * Lets a page open, close and adjust windows, and try out a remote server. The window requests go
 * to the `WindowManager`; those that close or adjust act on the caller's own window, so a page
 * cannot name another. The connection test instead opens a client for the length of one call and
 * reports what it found.
 */
import type { RemoteConnectionTest } from '@orvik/shared/protocol/areas/desktop';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { withRemoteServer } from '../remote-server.ts';
import type { WindowManager } from '../window-manager.ts';

/** Opening and closing of windows, and the test of a server before a workspace is bound to it. */
export function registerWorkspaceGuiHandlers(
  server: Pick<RpcServer, 'handle'>,
  { windows }: { windows: WindowManager },
): void {
  server.handle('remote:testConnection', (_context, url, token) => testConnection(url, token));

  // The body returns nothing, so the request is answered without waiting for the window.
  server.handle('window:openWorkspace', (_context, workspaceId) => {
    windows.focusOrCreateWindow(workspaceId);
  });
  server.handle('window:openSessionInNewWindow', (_context, workspaceId, sessionId) => {
    // Makes a new window each time, even if the workspace already has one.
    windows.createWindow({
      workspaceId,
      focused: true,
      navigation: { view: `allSessions/session/${sessionId}` },
    });
  });

  server.handle('window:close', (context) => windows.getCaller(context).close());
  server.handle('window:confirmClose', (context) => windows.forceCloseWindow(windows.getCaller(context)));
  server.handle('window:cancelClose', (context) => windows.cancelPendingClose(windows.getCaller(context)));
  server.handle('window:setTrafficLights', (context, isVisible) =>
    windows.setTrafficLightsVisible(windows.getCaller(context), isVisible),
  );
}

/**
 * Failures to connect or to list the workspaces become `ok: false` with their message, so the page
 * can show them like any other answer.
 */
async function testConnection(url: string, token: string): Promise<RemoteConnectionTest> {
  try {
    return await withRemoteServer({ url, token }, async (client) => {
      const workspaces = await client.invoke('server:getWorkspaces');
      const result = { ok: true, serverVersion: client.getServerVersion() ?? undefined };
      if (workspaces.length === 0) return { ...result, needsWorkspace: true };
      // A single workspace is also named by id and name, as there is nothing to choose. With two
      // or more, only the list is given.
      const [only, ...others] = workspaces;
      return {
        ...result,
        remoteWorkspaces: workspaces,
        ...(others.length === 0 && { remoteWorkspaceId: only?.id, remoteWorkspaceName: only?.name }),
      };
    });
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
