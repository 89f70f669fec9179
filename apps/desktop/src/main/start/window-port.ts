import { once } from 'node:events';
import { type AddressInfo, createServer, connect as openSocket } from 'node:net';
import { pipeline } from 'node:stream';
import { connect as openTlsSocket } from 'node:tls';

export interface WindowPort {
  port: number;
  close(): void;
}

/**
 * The port on 127.0.0.1 where the windows of this process reach its server without encryption. A server that other
 * machines connect to may speak TLS, or listen on another address alone; it then gets a relay.
 */
export async function openWindowPort(server: {
  host: string;
  port: number;
  protocol: 'ws' | 'wss';
}): Promise<WindowPort> {
  const { host, port, protocol } = server;
  const isEverywhere = ['0.0.0.0', '::'].includes(host);
  if (protocol === 'ws' && (isEverywhere || host === '127.0.0.1')) return { port, close: () => {} };

  const target = { host: isEverywhere ? '127.0.0.1' : host, port };
  const relay = createServer((socket) => {
    // The certificate is this process's own; it need not be valid for a loopback address.
    const upstream = protocol === 'wss' ? openTlsSocket({ ...target, rejectUnauthorized: false }) : openSocket(target);
    const end = () => {
      socket.destroy();
      upstream.destroy();
    };
    pipeline(socket, upstream, end);
    pipeline(upstream, socket, end);
  });
  relay.listen(0, '127.0.0.1');
  await once(relay, 'listening');
  return { port: (relay.address() as AddressInfo).port, close: () => relay.close() };
}
