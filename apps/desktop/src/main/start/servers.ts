import { randomUUID } from 'node:crypto';
import { prepareConfigDir } from '@orvik/server-core/bootstrap/config-artifacts';
import { bootstrapServer } from '@orvik/server-core/bootstrap/server';
import { registerCoreRpcHandlers } from '@orvik/server-core/handlers/register';
import type { ServerPlatform } from '@orvik/server-core/runtime/platform';
import type { SessionCoreOptions } from '@orvik/server-core/sessions/core';
import type { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import { WsRpcServer } from '@orvik/server-core/transport/server';
import type { EventSink, RpcServer } from '@orvik/shared/protocol/rpc';
import { registerServerSettingsHandlers } from '../handlers/server-settings.ts';
import { restrictToWindows } from '../handlers/window-requests.ts';
import { createPorts } from '../ports.ts';
import type { ApplicationEnd } from '../quit.ts';
import type { WindowManager } from '../window-manager.ts';
import { ownWorkspaces, remoteWorkspaces, type WindowWorkspaces } from '../window-workspaces.ts';
import { readServerSettings } from './server-settings.ts';
import { sessionManagerFactory } from './session-manager.ts';
import { openWindowPort } from './window-port.ts';

export interface DesktopServerOptions {
  platform: ServerPlatform;
  windows: WindowManager;
  end: ApplicationEnd;
  /** Registers what only a host with windows serves. */
  registerDesktopHandlers(server: RpcServer, sessionManager?: SessionManager): void;
}

/** The server that the windows of this process connect to. */
export interface DesktopServer {
  /** On 127.0.0.1, without encryption. */
  port: number;
  push: EventSink;
  workspaces: WindowWorkspaces;
  /** Absent where the sessions lie on another server. */
  sessionManager?: SessionManager | undefined;
}

/** Starts the whole server: for the windows of this process, and in server mode for other installations too. */
export async function startEmbeddedServer(
  { platform, windows, end, registerDesktopHandlers }: DesktopServerOptions,
  hooks: SessionCoreOptions['hooks'],
): Promise<DesktopServer> {
  const ports = createPorts();
  const { isServerMode, storedToken, rpcHost, rpcPort, tls, tlsError } = await readServerSettings(platform.logger);
  const server = await bootstrapServer({
    ports,
    platform,
    rpcHost,
    rpcPort,
    tls,
    serverId: 'local',
    serverToken: (isServerMode && storedToken) || randomUUID(),
    validateWindowToken: windows.clients.validateToken,
    onClientConnected: windows.clients.connected,
    onClientDisconnected: windows.clients.disconnected,
    windowManager: windows,
    createSessionManager: sessionManagerFactory({ ports, hooks }),
    registerRpcHandlers(rpcServer, deps, context) {
      registerCoreRpcHandlers(rpcServer, deps, context);
      registerDesktopHandlers(rpcServer, deps.sessionManager);
    },
  });
  end.defer('stop the server', () => server.stop());
  const { wsServer, sessionManager } = server;
  registerServerSettingsHandlers(restrictToWindows(wsServer, windows), { ...server, isServerMode, tlsError });
  const { port, close } = await openWindowPort(server);
  end.defer('close the port of the windows', close);
  return { port, push: wsServer.push, workspaces: ownWorkspaces, sessionManager };
}

/**
 * Starts a server that has nothing but the desktop, for windows whose work lies on another server: in one workspace of
 * that, or in those that their users choose.
 */
export async function startWindowServer(
  { platform, windows, end, registerDesktopHandlers }: DesktopServerOptions,
  workspaceId?: string,
): Promise<DesktopServer> {
  prepareConfigDir(platform.logger);
  const server = new WsRpcServer({
    serverId: 'local',
    serverVersion: platform.appVersion,
    requireAuth: true,
    validateToken: windows.clients.validateToken,
    onClientConnected: windows.clients.connected,
    onClientDisconnected: windows.clients.disconnected,
  });
  registerDesktopHandlers(server);
  // The server that holds the workspaces answers the page, which then tells it here.
  server.handle('window:switchWorkspace', (context, workspaceId) => {
    windows.updateWindowWorkspace(windows.getCaller(context).id, workspaceId);
    server.updateClientWorkspace(context.clientId, workspaceId);
    return { workspaceId, remoteServer: null };
  });
  await server.listen();
  end.defer('close the server', () => server.close());
  return { port: server.port, push: server.push, workspaces: remoteWorkspaces(workspaceId) };
}
