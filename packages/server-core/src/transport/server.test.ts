/*
 * Runs real servers on local sockets and checks what goes over the wire. RawClient records the
 * frames it gets and sends whatever it is told, so a test can break the protocol; `connect` gives
 * the real client where its decoding or its capabilities matter. `serve`, RawClient and `connect`
 * register their own ending in `cleanUp`, which runs after each test. Tests about time fake only
 * the timer functions they need, so that sockets and setImmediate keep working.
 */
import { once } from 'node:events';
import type { RpcEnvelope, RpcHandshake } from '@orvik/shared/protocol/envelope';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { requestClientOpenExternal, requestClientOpenPath } from './capabilities.ts';
import { WsRpcClient, type WsRpcClientOptions } from './client.ts';
import { deserializeEnvelope } from './codec.ts';
import { openNodeSocket } from './node-socket.ts';
import { WsRpcServer, type WsRpcServerOptions } from './server.ts';

const cleanUp: (() => void)[] = [];
afterEach(() => {
  // splice(0) empties the list while handing over its entries, so nothing is ended twice. They run
  // in the order they were added, a server before the clients that were made from it.
  for (const end of cleanUp.splice(0)) end();
  vi.useRealTimers();
});

async function serve(options: WsRpcServerOptions = {}): Promise<WsRpcServer> {
  const server = new WsRpcServer(options);
  cleanUp.push(() => server.close());
  // Clients build their address from `server.port`, so the server has to listen before a test gets
  // it.
  await server.listen();
  return server;
}

/** A client without any logic of its own. */
class RawClient {
  readonly frames: RpcEnvelope[] = [];
  /**
   * The same frames undecoded, for checks that decoding would hide, such as the tagged form of
   * bytes.
   */
  readonly texts: string[] = [];
  readonly closed: Promise<string>;
  readonly #socket: WebSocket;

  constructor(server: WsRpcServer, headers: Record<string, string> = {}) {
    this.#socket = new WebSocket(`ws://127.0.0.1:${server.port}/any/path`, { headers });
    this.#socket.on('message', (data) => {
      this.texts.push(String(data));
      this.frames.push(deserializeEnvelope(String(data)));
    });
    // Listening starts together with the socket, so a close that comes before a test awaits it
    // isn't lost. Code and reason are joined by a space, which stays at the end when the reason is
    // empty: `1006 `.
    this.closed = once(this.#socket, 'close').then(([code, reason]) => `${code} ${reason}`);
    cleanUp.push(() => this.#socket.terminate());
  }

  async send(frame: object | string): Promise<void> {
    if (this.#socket.readyState !== WebSocket.OPEN) await once(this.#socket, 'open');
    this.#socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
  }

  /** Shakes hands; resolves to the server's first frame. */
  async greet(handshake: Partial<RpcHandshake> = {}): Promise<RpcEnvelope> {
    await this.send({ id: 'h', type: 'handshake', protocolVersion: '1.0', ...handshake });
    // Reads frame 0, so this suits only the first exchange of a client.
    return this.frame(0);
  }

  frame(index: number): Promise<RpcEnvelope> {
    return vi.waitFor(() => {
      const frame = this.frames[index];
      if (!frame) throw new Error(`Frame ${index} has not come`);
      return frame;
    });
  }

  /** Sends a request and waits for its answer. */
  async ask(channel: string, ...args: unknown[]): Promise<RpcEnvelope> {
    // The count before sending is both the id and the index of the expected answer: with the ack
    // at 0, the first call sends `ask-1` and reads frame 1. An event arriving in between would be
    // taken for the answer.
    const count = this.frames.length;
    await this.send({ id: `ask-${count}`, type: 'request', channel, args });
    return this.frame(count);
  }

  end(): void {
    this.#socket.terminate();
  }
}

function connect(server: WsRpcServer, options: WsRpcClientOptions = {}): WsRpcClient {
  const client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { openSocket: openNodeSocket, ...options });
  cleanUp.push(() => client.destroy());
  // Returns before the handshake is done; a test that needs the server to know the client must
  // wait for that itself.
  client.connect();
  return client;
}

describe('the handshake', () => {
  const auth: WsRpcServerOptions = {
    requireAuth: true,
    // `window-7` proves a window, `good` proves access only, and other tokens prove nothing.
    validateToken: async (token) => (token === 'window-7' ? { webContentsId: 7 } : token === 'good'),
    validateSessionCookie: async (cookie) => cookie === 'sid=1',
  };
  const versionError = (message: string) => ({ code: 'PROTOCOL_VERSION_UNSUPPORTED', message });

  // The version is tested before the token: the last three rows send no token and still get the
  // version error. `v1` parses to NaN, which equals no number, so it is refused like a different
  // major version.
  it.each<[Partial<RpcHandshake>, object, string]>([
    [{ token: 'bad' }, { code: 'AUTH_FAILED', message: 'Invalid token' }, '4005 Auth failed'],
    [{}, { code: 'AUTH_FAILED', message: 'Token required' }, '4005 Auth failed'],
    [{ protocolVersion: '2.0' }, versionError('Server protocol 1.0, client 2.0'), '4004 Protocol version unsupported'],
    [{ protocolVersion: 'v1' }, versionError('Server protocol 1.0, client v1'), '4004 Protocol version unsupported'],
    [
      { protocolVersion: '' },
      versionError('Missing protocolVersion. Server protocol 1.0'),
      '4004 Protocol version unsupported',
    ],
  ])('refuses %j', async (handshake, error, close) => {
    const client = new RawClient(await serve(auth));
    expect(await client.greet(handshake)).toEqual({ id: 'h', type: 'error', error });
    expect(await client.closed).toBe(close);
  });

  // Only the major version counts, so `1.7` and `1` both match 1.0. A bad token doesn't shut out a
  // good cookie, and a page's origin is accepted when it names the host that was asked.
  it.each<[Partial<RpcHandshake>, Record<string, string>]>([
    [{ token: 'good', protocolVersion: '1.7' }, {}],
    [{ token: 'good', protocolVersion: '1' }, {}],
    [{ token: 'bad' }, { cookie: 'sid=1' }],
    [{}, { cookie: 'sid=1', host: 'desk:9100', origin: 'https://desk:9100' }],
  ])('accepts %j with %j', async (handshake, headers) => {
    const server = await serve({ ...auth, serverVersion: '9.9' });
    server.handle('labels:list', () => []);
    expect(await new RawClient(server, headers).greet(handshake)).toEqual({
      id: 'h',
      type: 'handshake_ack',
      protocolVersion: '1.0',
      serverVersion: '9.9',
      maxMessageBytes: 104857600,
      clientId: expect.stringMatching(/^[0-9a-f-]{36}$/),
      registeredChannels: ['labels:list'],
    });
  });

  // The cookie itself is good, but one origin differs from the host by its port, and `null` is
  // what browsers send for a page without an origin of its own.
  it.each(['http://desk:3000', 'null'])('takes no cookie from a page of %s', async (origin) => {
    const client = new RawClient(await serve(auth), { cookie: 'sid=1', host: 'desk:9100', origin });
    expect(await client.greet()).toMatchObject({ error: { code: 'AUTH_FAILED' } });
  });

  it('takes large messages from clients only', async () => {
    const server = await serve(auth);
    server.handle('sessions:get', () => []);
    const large = 'x'.repeat(200_000);
    const stranger = new RawClient(server);
    await stranger.send({ id: 'h', type: 'handshake', protocolVersion: '1.0', token: large });
    // 1006 stands for a connection that ended without a close frame, so the stranger gets no
    // reason. The same 200,000 characters pass below once the client is accepted.
    expect(await stranger.closed).toBe('1006 ');
    const client = new RawClient(server);
    await client.greet({ token: 'good' });
    expect(await client.ask('sessions:get', large)).toMatchObject({ result: [] });
  });

  it('believes a window’s number only from its token', async () => {
    const onClientConnected = vi.fn();
    const server = await serve({ ...auth, onClientConnected });
    await new RawClient(server).greet({ token: 'good', webContentsId: 7 });
    await new RawClient(server).greet({ token: 'window-7', webContentsId: 8 });
    // The claims 7 and 8 are both ignored: `good` names no window, and `window-7` overrides the 8.
    // Awaiting each greeting fixes the order of the calls.
    expect(onClientConnected.mock.calls.map(([client]) => client.webContentsId)).toEqual([null, 7]);
  });

  it('closes connections that break the rules', async () => {
    const server = await serve({ maxClients: 1 });
    const talkative = new RawClient(server);
    await talkative.send({ id: '1', type: 'request', channel: 'a:b' });
    expect(await talkative.closed).toBe('4003 Expected handshake');

    const client = new RawClient(server);
    await client.greet();
    // The greeted client holds the only place. The talkative one is gone and doesn't count any
    // more.
    expect(await new RawClient(server).closed).toBe('4008 Server at capacity');
    await client.send({ id: 'again', type: 'handshake', protocolVersion: '1.0' });
    // The repeated handshake got no answer. Had one come, it would have taken the next index and
    // `ask` would have returned it instead.
    expect(await client.ask('nothing:there')).toMatchObject({ error: { code: 'CHANNEL_NOT_FOUND' } });
    // This is valid JSON but no frame, and it ends the connection with the same reason as broken
    // text.
    await client.send('{"id":""}');
    expect(await client.closed).toBe('4002 Invalid JSON');
  });

  it('forgets a client that leaves while its token is tested', async () => {
    // Does nothing until the token test starts and puts the promise's own resolve here, so the
    // verdict may only be given after that.
    let finish = (_verdict: boolean) => {};
    const tested = vi.fn(
      () =>
        new Promise<boolean>((resolve) => {
          finish = resolve;
        }),
    );
    const onClientConnected = vi.fn();
    const server = await serve({ requireAuth: true, validateToken: tested, onClientConnected });
    const client = new RawClient(server);
    const handshake = { id: 'h', type: 'handshake', protocolVersion: '1.0', token: 't' };
    await client.send(handshake);
    // A second handshake during the test must not start another one; the call count below checks
    // this.
    await client.send(handshake);
    await vi.waitFor(() => expect(tested).toHaveBeenCalled());
    client.end();
    // A full exchange on another connection gives the server time to notice that the first client
    // has left before the verdict comes.
    const next = new RawClient(server);
    await next.send('no frame');
    await next.closed;
    finish(true);
    // Lets what waits for the verdict run first; otherwise the checks below would pass simply
    // because nothing had happened yet.
    await new Promise(setImmediate);
    expect(tested).toHaveBeenCalledOnce();
    expect(server.getConnectedClientCount()).toBe(0);
    expect(onClientConnected).not.toHaveBeenCalled();
  });

  it('ends a silent connection after 5 s, but not a slow token test', async () => {
    // Faked before the server exists, so that its timers are the faked ones.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    let finish = (_verdict: boolean) => {};
    const tested = vi.fn(
      () =>
        new Promise<boolean>((resolve) => {
          finish = resolve;
        }),
    );
    const server = await serve({ requireAuth: true, validateToken: tested });
    const silent = new RawClient(server);
    const slow = new RawClient(server);
    await slow.send({ id: 'h', type: 'handshake', protocolVersion: '1.0', token: 't' });
    // Time may move only once the handshake has arrived, or the slow client would count as silent
    // too. vi.waitFor is no help here, since it advances faked timers by itself.
    while (tested.mock.calls.length === 0) await new Promise(setImmediate);
    vi.advanceTimersByTime(5_000);
    expect(await silent.closed).toBe('4001 Handshake timeout');
    finish(true);
    while (slow.frames.length === 0) await new Promise(setImmediate);
    expect(slow.frames[0]?.type).toBe('handshake_ack');
  });
});

describe('requests', () => {
  it('reach the handler with their context and bring back its result or failure', async () => {
    const server = await serve();
    server.handle('labels:list', (context, workspace) => {
      // A mismatch throws inside the handler and so reaches the client as an error, which fails
      // the expected results below.
      expect(context).toEqual({ clientId: expect.any(String), workspaceId: 'w', webContentsId: 3 });
      if (workspace === 'busy') throw Object.assign(new Error('busy'), { code: 'SESSION_NOT_IDLE' });
      // This is no code the protocol knows, so the answer carries HANDLER_ERROR in its place but
      // keeps the message. SESSION_NOT_IDLE passes through.
      if (workspace === 'limited') throw Object.assign(new Error('slow down'), { code: 'RATE_LIMIT' });
      return [{ id: workspace, name: workspace }];
    });
    server.handle('file:readBinary', () => new Uint8Array([1, 2, 3, 4]).subarray(1));
    server.handle('window:close', () => {});
    expect(() => server.handle('window:close', () => {})).toThrow(
      'Handler already registered for channel: window:close',
    );

    const client = new RawClient(server);
    await client.greet({ workspaceId: 'w', webContentsId: 3 });
    const failure = (code: string, message: string) => ({ type: 'response', error: { code, message } });
    expect(await client.ask('labels:list', 'bug')).toMatchObject({ result: [{ id: 'bug', name: 'bug' }] });
    expect(await client.ask('labels:list', 'busy')).toMatchObject(failure('SESSION_NOT_IDLE', 'busy'));
    expect(await client.ask('labels:list', 'limited')).toMatchObject(failure('HANDLER_ERROR', 'slow down'));
    expect(await client.ask('no:such')).toMatchObject(failure('CHANNEL_NOT_FOUND', 'No handler for: no:such'));
    expect(await client.ask('')).toMatchObject(failure('CHANNEL_NOT_FOUND', 'Missing channel'));
    // JSON leaves out undefined, so a handler that returns nothing yields a frame without
    // `result`. The ack and five answers came before, hence `ask-6`.
    expect(await client.ask('window:close')).toEqual({ id: 'ask-6', type: 'response', channel: 'window:close' });
    await client.send({ id: 'x', type: 'request', channel: 'window:close', args: 'text' });
    expect(await client.frame(7)).toMatchObject({ error: { code: 'HANDLER_ERROR' } });

    await client.ask('file:readBinary', '/a');
    // The raw text shows the tag, and that only the three bytes of the subarray were sent. The
    // real client below gets them back as bytes.
    expect(client.texts.at(-1)).toContain('"result":{"__orvikRpcType":"u8","base64":"AgME"}');
    expect(await connect(server).invoke('file:readBinary', '/a')).toEqual(new Uint8Array([2, 3, 4]));
  });

  it('end after a minute, unless they wait for a person', async () => {
    const server = await serve();
    let choose = (_paths: string[]) => {};
    server.handle('labels:list', () => new Promise(() => {}));
    server.handle(
      'file:openDialog',
      () =>
        new Promise((resolve) => {
          choose = resolve;
        }),
    );
    const client = new RawClient(server);
    await client.greet();
    // Faked only after the greeting, which needs real timers to poll for its frame.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await client.send({ id: 'dialog', type: 'request', channel: 'file:openDialog' });
    await client.send({ id: 'slow', type: 'request', channel: 'labels:list', args: ['w'] });
    // Advancing before the server has started its timer would achieve nothing: the minute would
    // begin afterwards and never run out.
    while (vi.getTimerCount() === 0) await new Promise(setImmediate);
    vi.advanceTimersByTime(60_000);
    while (client.frames.length < 2) await new Promise(setImmediate);
    expect(client.frames[1]).toMatchObject({
      id: 'slow',
      error: { message: 'Handler timeout: labels:list (60000ms)' },
    });
    // Ten more minutes pass and the dialog's answer still counts.
    vi.advanceTimersByTime(600_000);
    choose(['/picked']);
    while (client.frames.length < 3) await new Promise(setImmediate);
    expect(client.frames[2]).toMatchObject({ id: 'dialog', result: ['/picked'] });
  });
});

describe('pushed events', () => {
  const seqs = (client: RawClient) => client.frames.flatMap((frame) => (frame.type === 'event' ? [frame.seq] : []));
  const idOf = (frame: RpcEnvelope) => (frame.type === 'handshake_ack' ? frame.clientId : '');

  it('go to their target, numbered for each client', async () => {
    const server = await serve({ serverId: 'headless' });
    const [a, b, none] = [new RawClient(server), new RawClient(server), new RawClient(server)];
    const aId = idOf(await a.greet({ workspaceId: 'w' }));
    const bId = idOf(await b.greet({ workspaceId: 'other' }));
    await none.greet();
    server.push('labels:changed', { to: 'workspace', workspaceId: 'w' }, 'one');
    server.push('labels:changed', { to: 'client', clientId: bId }, 'two');
    server.push('labels:changed', { to: 'all', exclude: bId }, 'three');
    // From here on the client also gets what is pushed to `w`.
    server.updateClientWorkspace(bId, 'w');
    server.push('labels:changed', { to: 'workspace', workspaceId: 'w', exclude: aId }, 'four');
    server.push('labels:changed', { to: 'all' }, 'last');
    const heard = async (client: RawClient) => {
      // The last push goes to everyone, so once it is in, whatever was sent before it is in too.
      // That also shows which events did not come.
      await vi.waitFor(() => expect(client.texts.at(-1)).toContain('last'));
      return client.frames.flatMap((frame) => (frame.type === 'event' ? [`${frame.seq} ${frame.args}`] : []));
    };
    // Numbers count what one client was sent, not what the server pushed: `three` is 2 here but 1
    // for the client without a workspace.
    expect(await heard(a)).toEqual(['1 one', '2 three', '3 last']);
    expect(await heard(b)).toEqual(['1 two', '2 four', '3 last']);
    expect(await heard(none)).toEqual(['1 three', '2 last']);
    expect(a.frames.at(-1)).toEqual({
      id: expect.stringMatching(/^[0-9a-f-]{36}$/),
      type: 'event',
      channel: 'labels:changed',
      args: ['last'],
      serverId: 'headless',
      seq: 3,
    });
  });

  it('are replayed to a client that comes back, as long as none is lost', async () => {
    const onClientDisconnected = vi.fn();
    const server = await serve({ onClientDisconnected });
    const first = new RawClient(server);
    const clientId = idOf(await first.greet({ workspaceId: 'w' }));
    const push = (count: number) => {
      for (let n = 0; n < count; n++) server.push('labels:changed', { to: 'workspace', workspaceId: 'w' }, 'w');
    };
    const leave = async (client: RawClient) => {
      const before = onClientDisconnected.mock.calls.length;
      client.end();
      // The next push must find the client gone, so this waits until the server has noticed.
      await vi.waitFor(() => expect(onClientDisconnected).toHaveBeenCalledTimes(before + 1));
    };
    const comeBack = async (lastSeq: number, more: Partial<RpcHandshake> = {}) => {
      const client = new RawClient(server);
      const ack = await client.greet({ workspaceId: 'w', reconnectClientId: clientId, lastSeq, ...more });
      return { client, ack };
    };
    push(2);
    await first.frame(2);
    await leave(first);
    push(1);

    const second = await comeBack(0);
    expect(second.ack).toMatchObject({ clientId, reconnected: true });
    expect(second.ack).not.toHaveProperty('stale');
    await second.client.frame(3);
    expect(seqs(second.client)).toEqual([1, 2, 3]);
    // A replayed event is the same text as at first, id included, so a client can recognise it.
    expect(second.client.texts[1]).toBe(first.texts[1]);
    await second.client.send({ id: 'a', type: 'sequence_ack', lastSeq: 2 });
    // Messages are handled in order, so this answer shows that the acknowledgement before it has
    // been taken.
    await second.client.ask('no:such');
    await leave(second.client);

    // Acknowledged events are gone.
    const third = await comeBack(1);
    // Event 2 was acknowledged and dropped, so a replay after 1 would have a gap. The client keeps
    // its id but is told that it is stale.
    expect(third.ack).toMatchObject({ clientId, reconnected: true, stale: true });
    push(1);
    await third.client.frame(1);
    // Event 3 is still kept but isn't replayed to a stale client; live events go on with the next
    // number.
    expect(seqs(third.client)).toEqual([4]);
    await leave(third.client);

    push(501);
    const other = await comeBack(4, { workspaceId: 'x' });
    // Another workspace makes it a new client, and the old id stays free to come back to.
    expect(other.ack).not.toHaveProperty('reconnected');
    expect(idOf(other.ack)).not.toBe(clientId);
    // Of 505 events the first five have made room.
    const late = await comeBack(5);
    // Events 6 to 505 are left, so 5 is the lowest number that can be replayed from without a gap.
    expect(late.ack).not.toHaveProperty('stale');
    await late.client.frame(500);
    expect(seqs(late.client)[0]).toBe(6);
  });
});

describe('capabilities', () => {
  it('are called on the client that has them', async () => {
    const server = await serve();
    const clientCapabilities = ['client:openPath', 'client:openExternal'];
    const client = connect(server, { clientCapabilities, workspaceId: 'w' });
    client.handleCapability('client:openPath', (path) =>
      path === '/ok' ? { error: undefined } : { error: 'no such' },
    );
    // Never settles, so only the loss of the client can end the call.
    client.handleCapability('client:openExternal', () => new Promise(() => {}));
    // In the same workspace but without capabilities, so the search must pass it over.
    connect(server, { workspaceId: 'w' });
    await vi.waitFor(() => expect(server.getConnectedClientCount()).toBe(2));

    const [id = ''] = server.findClientsWithCapability('client:openPath', { workspaceId: 'w' });
    expect(server.findClientsWithCapability('client:openPath', { workspaceId: 'x' })).toEqual([]);
    expect(await requestClientOpenPath(server, id, '/ok')).toEqual({});
    expect(await requestClientOpenPath(server, id, '/gone')).toEqual({ error: 'no such' });
    await expect(server.invokeClient(id, 'client:confirmDialog')).rejects.toMatchObject({
      code: 'CAPABILITY_UNAVAILABLE',
    });
    const opening = requestClientOpenExternal(server, id, 'https://a.example');
    // This answer shows that the request sent before it has reached the client, so `destroy` cuts
    // off a call that is under way.
    await server.invokeClient(id, 'client:openPath', '/ok');
    client.destroy();
    // The helper turns the failure into a result and keeps the address, so its caller needs no
    // catch.
    expect(await opening).toEqual({
      opened: false,
      error: `CLIENT_DISCONNECTED: Client disconnected: ${id}`,
      authUrl: 'https://a.example',
    });
    // The id is no longer connected, which is told apart from a client that lacks the capability.
    await expect(server.invokeClient(id, 'client:openPath')).rejects.toMatchObject({ code: 'CLIENT_DISCONNECTED' });
  });
});

it('ends a client that answers no ping', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const server = await serve();
  // The socket library answers pings by itself unless told not to.
  const deaf = new WebSocket(`ws://127.0.0.1:${server.port}`, { autoPong: false });
  cleanUp.push(() => deaf.terminate());
  const pinged = vi.fn();
  deaf.on('ping', pinged);
  await once(deaf, 'open');
  const closed = once(deaf, 'close');
  deaf.send(JSON.stringify({ id: 'h', type: 'handshake', protocolVersion: '1.0' }));
  // Only after the ack does the server count it as a client.
  await once(deaf, 'message');
  vi.advanceTimersByTime(60_000);
  // The clock is faked but the socket is real, so the ping still takes a moment to arrive.
  await once(deaf, 'ping');
  expect(server.getConnectedClientCount()).toBe(1);
  // One missed answer isn't held against it at once; after another 30 s the connection is cut
  // without a close frame, hence 1006.
  vi.advanceTimersByTime(30_000);
  expect((await closed)[0]).toBe(1006);
});
