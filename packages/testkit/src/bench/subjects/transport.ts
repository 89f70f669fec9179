/*
 * Compares the RPC transport with bare WebSockets in two ways: one call with its answer, and one
 * push to 50 clients. Server and clients live in this process, and each run lasts until the
 * expected number of messages has arrived.
 */
import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import { WsRpcServer } from '@orvik/server-core/transport/server';
import { openBareSockets } from '../bare-sockets.ts';
import { compare } from '../compare.ts';
import { Counter } from '../counter.ts';

const CLIENTS = 50;
const PIECE = { type: 'text_delta', sessionId: '260101-fair-lake', delta: 'A few words of an answer.' } as const;

const bare = await openBareSockets(CLIENTS);
const server = new WsRpcServer({ validateToken: async () => true });
server.handle('server:homeDir', () => '/home/user');
await server.listen();
const clients = Array.from(
  { length: CLIENTS },
  () => new WsRpcClient(`ws://127.0.0.1:${server.port}`, { openSocket: openNodeSocket }),
);
for (const client of clients) client.connect();
// A first call by each client, so that connecting is over before anything is measured.
await Promise.all(clients.map((client) => client.invoke('server:homeDir')));
/**
 * Shared by the 50 clients: one push to all raises it by 50, which is what the run below waits
 * for.
 */
const pushed = new Counter();
for (const client of clients) client.on('session:event', pushed.count);

await compare(
  {
    name: 'Echo of a bare WebSocket',
    times: 500,
    run: () => {
      bare.sockets[0]?.send('{"id":"1","type":"request","channel":"server:homeDir","args":[]}');
      return bare.received.expect(1);
    },
  },
  [{ name: 'RPC call', times: 500, run: () => clients[0]?.invoke('server:homeDir') }],
);
await compare(
  {
    name: `Text to ${CLIENTS} bare WebSockets`,
    times: 100,
    run: () => {
      // Serialised inside the run, so that this work is part of the measured time.
      bare.broadcast(JSON.stringify(PIECE));
      return bare.received.expect(CLIENTS);
    },
  },
  [
    {
      name: `Push to ${CLIENTS} clients`,
      times: 100,
      run: () => {
        server.push('session:event', { to: 'all' }, PIECE);
        return pushed.expect(CLIENTS);
      },
    },
  ],
);

for (const client of clients) client.destroy();
server.close();
bare.dispose();
