import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';

const CONNECT_LIMIT_MS = 10_000;

export interface RemoteAddress {
  url: string;
  token?: string | undefined;
  workspaceId?: string | undefined;
  /** Milliseconds that one call may take. */
  requestTimeout?: number | undefined;
}

/** Connects to another server for as long as `use` takes. Fails with what went wrong with the connection. */
export async function withRemoteServer<T>(
  { url, ...options }: RemoteAddress,
  use: (client: WsRpcClient) => Promise<T>,
): Promise<T> {
  const client = new WsRpcClient(url, {
    ...options,
    autoReconnect: false,
    connectTimeout: CONNECT_LIMIT_MS,
    openSocket: openNodeSocket,
  });
  try {
    await connect(client);
    return await use(client);
  } finally {
    client.destroy();
  }
}

function connect(client: WsRpcClient): Promise<void> {
  return new Promise((resolve, reject) => {
    client.connect();
    client.onConnectionStateChanged(({ status, lastError }) => {
      if (status === 'connected') resolve();
      else if (status === 'failed' || status === 'disconnected') {
        reject(new Error(lastError?.message || 'Connection failed'));
      }
    });
  });
}
