import { WsRpcClient, type WsRpcClientOptions } from '@orvik/server-core/transport/client';
import type { WorkspaceRemoteServer } from '@orvik/shared/config/stored-config';
import {
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  LOCAL_CLIENT_CAPABILITIES,
} from '@orvik/shared/protocol/capabilities';
import { HOST_CHANNELS } from '@orvik/shared/protocol/routing';
import type { BridgeSettings } from '../shared/host-channels.ts';
import { RoutedClient } from '../transport/routed-client.ts';

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/**
 * For the server of a workspace that lies elsewhere. The page's own requests to open something stay on this machine, so
 * nobody but that server itself asks here. A file may be a program.
 */
const REMOTE_WORKSPACE_CAPABILITIES = LOCAL_CLIENT_CAPABILITIES.filter(
  (capability) => capability !== CLIENT_OPEN_PATH && capability !== CLIENT_SHOW_IN_FOLDER,
);

class RemoteWorkspaceClient extends WsRpcClient {
  /** It may show web pages, such as those of sign-ins; addresses of other kinds start programs. */
  override handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    const openWebPage = (url: unknown) => {
      if (!/^https?:/i.test(String(url))) throw new Error('A remote server can open web pages only');
      return handler(url);
    };
    super.handleCapability(channel, channel === CLIENT_OPEN_EXTERNAL ? openWebPage : handler);
  }
}

/** Starts the connections of a window, without waiting for them. */
export function connectWindow(settings: BridgeSettings): RoutedClient {
  const serverUrl = settings.environment.ORVIK_SERVER_URL;
  return serverUrl ? connectToServerAlone(settings, serverUrl) : connectToWorkspace(settings);
}

/** The workspace lies on this machine or on another server, and the window may change between them. */
function connectToWorkspace(settings: BridgeSettings): RoutedClient {
  const { workspaceId, remoteServer } = settings;
  const local = createLocal(settings);
  const createRemote = (server: WorkspaceRemoteServer) =>
    new RemoteWorkspaceClient(server.url, {
      token: server.token,
      workspaceId: server.remoteWorkspaceId,
      webContentsId: settings.webContentsId,
      mode: 'remote',
      clientCapabilities: REMOTE_WORKSPACE_CAPABILITIES,
    });
  const remote = remoteServer ? createRemote(remoteServer) : undefined;
  remote?.connect();
  const client = new RoutedClient({
    local,
    workspace: remote ?? local,
    ids: remoteServer ? { local: workspaceId, remote: remoteServer.remoteWorkspaceId } : undefined,
    createRemote,
  });
  local.connect();
  return client;
}

/** Everything but the window itself lies on one given server. */
function connectToServerAlone(settings: BridgeSettings, serverUrl: string): RoutedClient {
  const { protocol, hostname } = new URL(serverUrl);
  if (protocol === 'ws:' && !LOOPBACK_HOSTS.includes(hostname)) {
    throw new Error(
      'Refusing to connect to remote server over unencrypted ws://. Use wss:// (TLS) for non-localhost connections. ' +
        'Set ORVIK_RPC_TLS_CERT/KEY on the server to enable TLS.',
    );
  }
  const { ORVIK_SERVER_TOKEN: token = '' } = settings.environment;
  const workspaceId = settings.workspaceId || undefined;
  const local = createLocal(settings);
  const workspace = create(settings, serverUrl, { token, workspaceId, mode: 'remote' });
  workspace.connect();
  local.connect();
  return new RoutedClient({ local, workspace, staysLocal: (channel) => HOST_CHANNELS.has(channel) });
}

function createLocal(settings: BridgeSettings): WsRpcClient {
  const { port, token, workspaceId } = settings;
  return create(settings, `ws://127.0.0.1:${port}`, { token, workspaceId, mode: 'local' });
}

function create(settings: BridgeSettings, url: string, options: WsRpcClientOptions): WsRpcClient {
  const { webContentsId } = settings;
  return new WsRpcClient(url, { ...options, webContentsId, clientCapabilities: LOCAL_CLIENT_CAPABILITIES });
}
