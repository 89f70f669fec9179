/*
 * Drives a `WsRpcClient` against a socket held in memory, with timers that the tests advance
 * themselves. `setUp` hands the client an `openSocket` that makes a `FakeSocket` per attempt and
 * records it, so a test plays the server: it accepts the handshake, pushes frames, closes, and
 * reads back what the client sent. Since a reconnection makes a new socket, the tests ask for the
 * latest one again at each step. Advancing the time by 0 lets pending promise steps run, which a
 * call needs between the acknowledgement and the sending of its request.
 */
import type { RpcEnvelope } from '@orvik/shared/protocol/envelope';
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WsRpcClient, type WsRpcClientOptions } from './client.ts';
import type { OpenSocket, SocketClose, SocketEvents } from './client-socket.ts';
import { deserializeEnvelope, serializeEnvelope } from './codec.ts';

// Waits between attempts, call limits and the hour in the calls test pass at once this way.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** The server's side of one socket. */
class FakeSocket {
  readonly sent: RpcEnvelope[] = [];
  isOpen = false;
  closedByClient = false;
  readonly #events: SocketEvents;

  /**
   * The handlers belong to one attempt: after the client has moved on to another socket, it
   * ignores what is raised through these.
   */
  constructor(events: SocketEvents) {
    this.#events = events;
  }

  open(): void {
    this.isOpen = true;
    this.#events.open();
  }

  /** Accepts the handshake. */
  accept(more: object = {}): void {
    // Opening first makes the client send its handshake, so the acknowledgement never comes before
    // the question.
    if (!this.isOpen) this.open();
    this.receive({ id: 'h', type: 'handshake_ack', clientId: 'client-1', ...more });
  }

  receive(frame: RpcEnvelope): void {
    // Frames travel as text in both directions, so the codec takes part in the tests.
    this.#events.message(serializeEnvelope(frame));
  }

  error(): void {
    this.#events.error(undefined);
  }

  /**
   * Code 1006 stands for a connection that broke without a closing handshake; no close frame
   * carries it.
   */
  close(event: Partial<SocketClose> = { code: 1006 }): void {
    this.isOpen = false;
    this.#events.close({ wasClean: false, ...event });
  }

  /**
   * Finds the newest frame of a type on this socket alone; frames sent on earlier sockets do not
   * count.
   */
  last<T extends RpcEnvelope['type']>(type: T): Extract<RpcEnvelope, { type: T }> {
    const frame = this.sent.findLast((sent): sent is Extract<RpcEnvelope, { type: T }> => sent.type === type);
    if (!frame) throw new Error(`No ${type} was sent`);
    return frame;
  }
}

function setUp(options: WsRpcClientOptions = {}) {
  const sockets: FakeSocket[] = [];
  const openSocket: OpenSocket = (_url, events) => {
    const socket = new FakeSocket(events);
    sockets.push(socket);
    return {
      send: (text) => {
        // A send before `open()` or after a close is dropped and answered with false, as the
        // `ClientSocket` contract says.
        if (socket.isOpen) socket.sent.push(deserializeEnvelope(text));
        return socket.isOpen;
      },
      close: () => {
        socket.closedByClient = true;
        // The close event comes after `close()` has returned, as with a real socket. Tests that
        // have the client close must therefore let microtasks run before they look at the result.
        queueMicrotask(() => socket.close({ code: 1005, wasClean: true }));
      },
    };
  };
  // The spread lets a test replace any option, and the address makes the client count as local.
  const client = new WsRpcClient('ws://127.0.0.1:1', { openSocket, ...options });
  const states: TransportConnectionState[] = [];
  // The listener is called at once with the idle state, so `states` is never empty at the start.
  client.onConnectionStateChanged((state) => states.push(state));
  const socket = () => {
    const latest = sockets.at(-1);
    if (!latest) throw new Error('No socket was opened');
    return latest;
  };
  // Empties the list as it reads it, so each call shows the changes since the one before.
  const seen = () => states.splice(0).map(({ status, attempt, nextRetryInMs }) => [status, attempt, nextRetryInMs]);
  return { client, sockets, socket, states, seen };
}

describe('reconnecting', () => {
  it('waits twice as long after each failure, up to the cap, and starts over after a connection that held', async () => {
    const { client, socket, seen, states } = setUp();
    client.connect();
    const waits: (number | undefined)[] = [];
    // Ends the current attempt, notes the announced wait, then lets exactly that wait pass so that
    // the next socket exists.
    const fail = async () => {
      socket().close();
      waits.push(client.getConnectionState().nextRetryInMs);
      await vi.advanceTimersByTimeAsync(waits.at(-1) ?? 0);
    };
    // The waits are 1000 ms times a power of two: the fifth is 16000, the sixth would be 32000 and
    // is cut to 30000.
    for (let round = 0; round < 7; round++) await fail();
    expect(waits).toEqual([1000, 2000, 4000, 8000, 16000, 30000, 30000]);

    socket().accept();
    // One millisecond short of the 10 seconds after which a connection counts as good, so the next
    // wait is still 30000.
    await vi.advanceTimersByTimeAsync(9_999);
    await fail();
    socket().accept();
    // Now the connection has held long enough: the count falls to 0 and the next wait is 1000
    // again.
    await vi.advanceTimersByTimeAsync(10_000);
    seen();
    socket().close({ code: 1006, reason: 'gone' });
    expect(states[0]?.lastClose).toEqual({ code: 1006, reason: 'gone', wasClean: false });
    expect(seen()).toEqual([
      ['disconnected', 0, undefined],
      ['reconnecting', 1, 1000],
    ]);
    expect(waits.at(-1)).toBe(30000);
  });

  it('stops when the server says that it stops, until a connection succeeds again', async () => {
    const { client, sockets, socket, states } = setUp();
    const listener = vi.fn();
    client.on('server:shuttingDown', listener);
    client.connect();
    socket().accept();
    const notice = { reason: 'shutdown', graceMs: 2000, timestamp: 1 };
    socket().receive({ id: 'e', type: 'event', channel: 'server:shuttingDown', args: [notice], seq: 1 });
    expect(listener).toHaveBeenCalledWith(notice);
    // The loss after the notice plans no attempt. Two minutes later there is still one socket, and
    // the state keeps the shutdown as its last error.
    socket().close();
    await vi.advanceTimersByTimeAsync(120_000);
    expect(sockets).toHaveLength(1);
    expect(states.at(-1)).toMatchObject({
      status: 'disconnected',
      lastError: { kind: 'server', code: 'SERVER_SHUTDOWN' },
    });

    // A call still connects, and does so before `invoke` returns, so the next line already talks
    // to the second socket.
    const answer = client.invoke('system:homeDir');
    socket().accept();
    await vi.advanceTimersByTimeAsync(0);
    socket().receive({ id: socket().last('request').id, type: 'response', result: '/home' });
    await expect(answer).resolves.toBe('/home');
    // The acknowledgement has lifted the stop, so this loss is retried after 1000 ms and makes the
    // third socket.
    socket().close();
    await vi.advanceTimersByTimeAsync(1_000);
    expect(sockets).toHaveLength(3);
  });

  it('asks for what it missed until one handshake is acknowledged', async () => {
    const { client, socket } = setUp({ workspaceId: 'w', webContentsId: 3, token: 't' });
    const reconnected = vi.fn();
    client.on('__transport:reconnected', reconnected);
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    client.connect();
    socket().open();
    const first = socket().last('handshake');
    expect(first).toMatchObject({ protocolVersion: '1.0', workspaceId: 'w', webContentsId: 3, token: 't' });
    // Nothing to resume on a first connection.
    expect(Object.keys(first)).not.toContain('reconnectClientId');
    expect(Object.keys(first)).not.toContain('clientCapabilities');
    socket().accept();
    expect(reconnected).not.toHaveBeenCalled();
    socket().receive({ id: 'e', type: 'event', channel: 'labels:changed', args: ['w'], seq: 4 });

    // The second round closes a socket that was never acknowledged. The client has no id of its
    // own then and must still repeat `client-1` and 4 from the last good connection. The waits are
    // 1000 and 2000 ms, so 2000 covers both.
    for (let round = 0; round < 2; round++) {
      socket().close();
      await vi.advanceTimersByTimeAsync(2_000);
      socket().open();
      expect(socket().last('handshake')).toMatchObject({ reconnectClientId: 'client-1', lastSeq: 4 });
    }
    socket().accept({ reconnected: true });
    // False means that the server recognised the client and nothing has to be loaded again. The
    // count goes on from 4, so event 5 is no gap.
    expect(reconnected).toHaveBeenLastCalledWith(false);
    socket().receive({ id: 'e', type: 'event', channel: 'labels:changed', args: ['w'], seq: 5 });
    expect(warn).not.toHaveBeenCalled();

    client.reconnectNow();
    // Lets the close event arrive, which is what opens the next socket.
    await vi.advanceTimersByTimeAsync(0);
    socket().accept({ reconnected: true, stale: true });
    expect(reconnected).toHaveBeenLastCalledWith(true);
    // The last number was 5, so 6 was due and 9 leaves a gap. The client warns, goes on from 9 and
    // reports 9 as received.
    socket().receive({ id: 'e', type: 'event', channel: 'labels:changed', args: ['w'], seq: 9 });
    expect(warn).toHaveBeenCalledWith('[WsRpc] Sequence gap: expected 6, got 9');
    await vi.advanceTimersByTimeAsync(5_000);
    expect(socket().last('sequence_ack').lastSeq).toBe(9);
  });

  it('connects at once on request and keeps the count of failures', async () => {
    const { client, sockets, socket } = setUp();
    client.connect();
    for (let round = 0; round < 6; round++) {
      socket().close();
      // The last round lets no time pass, so a retry is still pending when `reconnectNow` is
      // called.
      if (round < 5) await vi.advanceTimersByTimeAsync(30_000);
    }
    // Attempts also run into their 10 second limit while the time advances, so the number of
    // sockets is read here and not written out.
    const before = sockets.length;
    client.reconnectNow();
    expect(sockets).toHaveLength(before + 1);
    socket().close();
    // A count that had started over would give 1000 here.
    expect(client.getConnectionState()).toMatchObject({ status: 'reconnecting', nextRetryInMs: 30_000 });
  });

  it('names the workspace that the window was switched to', async () => {
    const { client, socket } = setUp({ workspaceId: 'old' });
    client.connect();
    socket().accept();
    const switching = client.invoke('window:switchWorkspace', 'new');
    await vi.advanceTimersByTimeAsync(0);
    const result = { workspaceId: 'new', remoteServer: null };
    socket().receive({ id: socket().last('request').id, type: 'response', result });
    await switching;
    socket().close();
    await vi.advanceTimersByTimeAsync(1_000);
    socket().open();
    expect(socket().last('handshake').workspaceId).toBe('new');
  });
});

describe('a failed attempt', () => {
  // Each row holds a name, the way in which the attempt fails, and the error that both the waiting
  // call and the connection state must show.
  it.each<[string, (socket: FakeSocket) => unknown, object]>([
    [
      'a refused token',
      (socket) => {
        socket.open();
        socket.receive({ id: 'h', type: 'error', error: { code: 'AUTH_FAILED', message: 'Invalid token' } });
        // The close comes with a code of its own, but the refusal that came first remains the
        // reported cause.
        socket.close({ code: 4005, reason: 'Auth failed' });
      },
      { kind: 'auth', code: 'AUTH_FAILED', message: 'Invalid token' },
    ],
    [
      'a close code',
      (socket) => socket.close({ code: 4001 }),
      { kind: 'timeout', code: 'WS_CLOSE_4001', message: 'Connection closed (4001)' },
    ],
    [
      'a socket error',
      (socket) => {
        socket.error();
        // Likewise the socket error wins over the close code 1006 that follows it.
        socket.close();
      },
      { kind: 'network', code: 'WS_ERROR', message: 'WebSocket error during connection setup' },
    ],
    [
      'a close without a reason',
      (socket) => socket.close({ code: 4008 }),
      { kind: 'unknown', message: 'Connection lost before handshake' },
    ],
    [
      'silence',
      () => vi.advanceTimersByTimeAsync(10_000),
      { kind: 'timeout', code: 'HANDSHAKE_TIMEOUT', message: 'Connection timeout after 10000ms' },
    ],
  ])('fails the waiting calls and shows why: %s', async (_name, fail, error) => {
    const { client, socket, states } = setUp({ autoReconnect: false });
    // Catching at once turns the rejection into a value and keeps it from counting as unhandled
    // while the attempt still runs.
    const call = client.invoke('system:homeDir').catch((reason: unknown) => reason);
    await fail(socket());
    expect(await call).toMatchObject(error);
    expect(states.at(-1)).toMatchObject({ status: 'failed', lastError: error });

    // Nothing is left behind that would keep the next call from connecting.
    const next = client.invoke('system:homeDir');
    // `invoke` has opened a second socket by itself, although `autoReconnect` is off.
    socket().accept();
    await vi.advanceTimersByTimeAsync(0);
    socket().receive({ id: socket().last('request').id, type: 'response', result: '/' });
    await expect(next).resolves.toBe('/');
  });

  it('shows an address that no socket can be made for', async () => {
    // Without `openSocket` the platform's WebSocket is used, whose constructor throws for this
    // address. The attempt is over before `connect` returns, and the call still gets its cause.
    const client = new WsRpcClient('nonsense', { autoReconnect: false });
    await expect(client.invoke('system:homeDir')).rejects.toMatchObject({ kind: 'network', code: 'WS_ERROR' });
  });
});

describe('calls', () => {
  it('end with an answer, their limit, the connection or the client', async () => {
    const { client, socket } = setUp();
    client.connect();
    socket().accept();
    const outcome = (call: Promise<unknown>) => call.then(String, (error: Error) => error.message);
    const refused = client.invoke('labels:list', 'w').catch((error: unknown) => error);
    await vi.advanceTimersByTimeAsync(0);
    const error = { code: 'HANDLER_ERROR', message: 'no', data: { a: 1 } };
    socket().receive({ id: socket().last('request').id, type: 'response', error });
    expect(await refused).toMatchObject(error);

    const slow = outcome(client.invoke('labels:list', 'w'));
    // This channel has no limit, so the call outlasts the hour below and ends with the connection.
    const asksAPerson = outcome(client.invoke('file:openDialog'));
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await slow).toBe('Request timeout: labels:list (30000ms)');
    await vi.advanceTimersByTimeAsync(3_600_000);
    socket().close();
    expect(await asksAPerson).toBe('Connection lost');
    // A retry is pending now, so the call fails at once with the cause of the loss and does not
    // wait.
    expect(await outcome(client.invoke('labels:list', 'w'))).toBe('Connection closed (1006)');
    client.destroy();
    expect(await outcome(client.invoke('labels:list', 'w'))).toBe('Client destroyed (channel: labels:list)');
    expect(client.getConnectionState()).toMatchObject({
      status: 'disconnected',
      lastError: { code: 'CLIENT_DESTROYED' },
    });
  });

  it('of the server are answered by capability handlers', async () => {
    const { client, socket } = setUp({ clientCapabilities: ['client:openPath'] });
    client.connect();
    socket().accept();
    expect(socket().last('handshake').clientCapabilities).toEqual(['client:openPath']);
    // Handlers are awaited, so the response is there once microtasks have run.
    const ask = async (args: unknown[], channel = 'client:openPath') => {
      socket().receive({ id: 'ask', type: 'request', channel, args });
      await vi.advanceTimersByTimeAsync(0);
      return socket().last('response');
    };
    client.handleCapability('client:openPath', (path) => {
      if (path === '/coded') throw Object.assign(new Error('c'), { code: 'CAPABILITY_UNAVAILABLE' });
      // A code that the protocol does not pass on becomes `HANDLER_ERROR`, while the message
      // stays.
      if (path === '/other') throw Object.assign(new Error('o'), { code: 'ENOENT' });
      return { path };
    });
    expect(await ask(['/a'])).toMatchObject({ id: 'ask', result: { path: '/a' } });
    expect(await ask(['/coded'])).toMatchObject({ error: { code: 'CAPABILITY_UNAVAILABLE', message: 'c' } });
    expect(await ask(['/other'])).toMatchObject({ error: { code: 'HANDLER_ERROR', message: 'o' } });
    // Not offered to this server.
    client.handleCapability('x:y', () => 'done');
    expect(await ask([], 'x:y')).toMatchObject({
      error: { code: 'CHANNEL_NOT_FOUND', message: 'No handler for: x:y' },
    });
  });
});

it('passes events on in order, whatever a listener does', () => {
  const { client, socket } = setUp();
  const heard: string[] = [];
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const stop = client.on('labels:changed', () => {
    heard.push('first');
    stop();
    throw new Error('broken listener');
  });
  client.on('labels:changed', (workspaceId) => heard.push(`second ${workspaceId}`));
  client.onAnyEvent((channel, ...args) => heard.push(`any ${channel} ${args}`));
  client.connect();
  socket().accept();
  // The first listener removes itself and throws during event 1. The second still hears that
  // event, and event 2 reaches the second and the general listener alone.
  for (const seq of [1, 2]) socket().receive({ id: 'e', type: 'event', channel: 'labels:changed', args: ['w'], seq });
  expect(heard).toEqual(['first', 'second w', 'any labels:changed w', 'second w', 'any labels:changed w']);
});

it('knows which channels the server has once the server has said so', () => {
  const { client, socket } = setUp();
  // Before the server has sent its list, a channel counts as available; an empty list then rules
  // out all of them.
  expect(client.isChannelAvailable('a:b')).toBe(true);
  client.connect();
  socket().accept({ registeredChannels: [], serverVersion: '1.2.3' });
  expect(client.isChannelAvailable('a:b')).toBe(false);
  expect(client.getServerVersion()).toBe('1.2.3');
});
