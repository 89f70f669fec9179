import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { WebSocket, WebSocketServer } from 'ws';
import { Counter } from './counter.ts';

/** WebSockets with nothing above them, and a server that sends back whatever it gets. */
export interface BareSockets {
  sockets: WebSocket[];
  /** Sends a text from the server over every socket. */
  broadcast(text: string): void;
  /** Counts what arrives at the sockets. */
  received: Counter;
  dispose(): void;
}

export async function openBareSockets(count = 1): Promise<BareSockets> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  server.on('connection', (socket) => socket.on('message', (data) => socket.send(String(data))));
  const { port } = server.address() as AddressInfo;
  const sockets = Array.from({ length: count }, () => new WebSocket(`ws://127.0.0.1:${port}`));
  await Promise.all(sockets.map((socket) => once(socket, 'open')));
  const received = new Counter();
  for (const socket of sockets) socket.on('message', received.count);
  return {
    sockets,
    received,
    broadcast: (text) => {
      for (const socket of server.clients) socket.send(text);
    },
    dispose: () => {
      for (const socket of sockets) socket.terminate();
      server.close();
    },
  };
}
