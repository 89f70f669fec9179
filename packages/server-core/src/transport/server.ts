/*
 * Serves the RPC protocol over WebSockets on top of an HTTP or HTTPS server: it runs registered
 * handlers for client requests, pushes events to clients and sends calls to them. A connection
 * starts as pending and gets a client record only when its first frame passes the handshake; later
 * frames are then sorted into requests, responses and acknowledgements. When its socket closes,
 * the record waits for a limited time, still collecting events, so that the same client can take
 * it up again on a new socket. Because a record outlives its sockets, code here reads the current
 * socket from the record and compares sockets before it acts on a late event. Channels must be
 * registered before a client connects to appear in the list its handshake is answered with.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer as createHttpServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { RequestArgs } from '@orvik/shared/protocol/channel-types';
import type { RpcChannel } from '@orvik/shared/protocol/channels';
import {
  CodedError,
  DISCONNECTED_CLIENT_TTL_MS,
  HEARTBEAT_INTERVAL_MS,
  HEARTBEAT_MAX_MISSED,
  MAX_MESSAGE_BYTES,
  PROTOCOL_VERSION,
  type RpcEnvelope,
  type RpcHandshake,
  type RpcRequest,
  toWireError,
} from '@orvik/shared/protocol/envelope';
import type { EventSink, PushTarget, RpcHandler, RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { callTimeLimit } from '@orvik/shared/protocol/time-limits';
import { createLogger } from '@orvik/shared/utils/debug';
import { withTimeLimit } from '@orvik/shared/utils/waiting';
import { type WebSocket, WebSocketServer } from 'ws';
import { ClientCalls } from './client-calls.ts';
import { deserializeEnvelope, encodeWireValue, serializeEnvelope } from './codec.ts';
import { EventBuffer } from './event-buffer.ts';
import {
  type AuthOptions,
  authenticate,
  type ClientIdentity,
  checkVersion,
  readCapabilities,
  readIdentity,
} from './handshake.ts';

const HANDSHAKE_TIMEOUT_MS = 5_000;
/**
 * The default handed to callTimeLimit, which may give a channel another limit or, with null, none.
 */
const HANDLER_TIMEOUT_MS = 60_000;
const MAX_RETAINED_CLIENTS = 50;
/** A page in any browser of this machine can connect, and what it sends is kept in memory until a frame is whole. */
const MAX_HANDSHAKE_BYTES = 64 * 1024;

const log = createLogger('ws-rpc-server');

export interface WsRpcServerOptions extends AuthOptions {
  /** Loopback unless given. */
  host?: string | undefined;
  /** 0, the default, takes a free one. */
  port?: number | undefined;
  /** Named on events and requests. */
  serverId?: string | undefined;
  serverVersion?: string | undefined;
  /** Makes the server speak wss. */
  tls?: TlsMaterial | undefined;
  /** 50 unless given; 0 for no limit. */
  maxClients?: number | undefined;
  /** After every completed handshake, also of a client that came back. */
  onClientConnected?: ((client: RpcClientInfo) => void) | undefined;
  /**
   * Called as soon as the socket is gone, while the client can still come back under the same id;
   * a successful return then shows as another onClientConnected. Shutting down with close() does
   * not call it.
   */
  onClientDisconnected?: ((clientId: string) => void) | undefined;
  /** Answers plain HTTP requests on the same port. */
  httpHandler?: RequestListener | undefined;
}

export interface TlsMaterial {
  cert: string | Buffer;
  key: string | Buffer;
  ca?: string | Buffer | undefined;
  passphrase?: string | undefined;
}

export interface RpcClientInfo {
  clientId: string;
  /** Number of the window that the client proved to be. */
  webContentsId: number | null;
  workspaceId: string | null;
  capabilities: string[];
}

/**
 * What the server knows of one client, independent of the socket it uses at the moment. The same
 * object moves between the connected and the retained map, so its event buffer survives a lost
 * connection.
 */
interface ClientConnection {
  id: string;
  /** Replaced when the client comes back. */
  socket: WebSocket;
  workspaceId: string | null;
  webContentsId: number | null;
  /** What the client says of its window: a client that comes back must say the same. */
  claimedWebContentsId: number | null;
  capabilities: ReadonlySet<string>;
  missedPongs: number;
  /** A pong came since the last ping. */
  alive: boolean;
  events: EventBuffer;
}

/**
 * A client without a connection, and the timer that will forget it. Whoever takes the entry out
 * early must also clear the timer, or it could later delete a newer entry under the same id.
 */
interface RetainedClient {
  client: ClientConnection;
  timer: NodeJS.Timeout;
}

/** A connection before its client is known. */
interface PendingConnection {
  socket: WebSocket;
  cookie: string | undefined;
  handshakeTimer: NodeJS.Timeout;
  /**
   * Set at the first handshake frame and not reset, so a second handshake sent during
   * authentication is ignored instead of creating a second client.
   */
  handshaking: boolean;
  client: ClientConnection | null;
}

type AnyHandler = (context: RpcRequestContext, args: unknown[]) => unknown;

/** The server end of the RPC protocol. */
export class WsRpcServer implements RpcServer {
  readonly #options: WsRpcServerOptions;
  readonly #handlers = new Map<string, AnyHandler>();
  readonly #clients = new Map<string, ClientConnection>();
  /**
   * A client id is in this map or in #clients, not in both: #disconnected moves it here and
   * #resume moves it back. Insertion order is order of disconnection, which the eviction of the
   * oldest entry relies on.
   */
  readonly #retained = new Map<string, RetainedClient>();
  readonly #calls = new ClientCalls();
  #http: Server | undefined;
  #sockets: WebSocketServer | undefined;
  #heartbeat: NodeJS.Timeout | undefined;
  #port = 0;

  constructor(options: WsRpcServerOptions = {}) {
    this.#options = options;
  }

  /** The bound port, once listening. */
  get port(): number {
    return this.#port;
  }

  get protocol(): 'ws' | 'wss' {
    return this.#options.tls ? 'wss' : 'ws';
  }

  getConnectedClientCount(): number {
    return this.#clients.size;
  }

  /**
   * Resolves once the port is bound. A failure to bind, such as a port in use, rejects here,
   * because once() rejects on an 'error' event; no socket server or heartbeat exists then, which
   * close() allows for.
   */
  async listen(): Promise<void> {
    const { tls, host = '127.0.0.1', port = 0, httpHandler = refusePlainHttp } = this.#options;
    const http = tls ? createHttpsServer({ ...tls }, httpHandler) : createHttpServer(httpHandler);
    this.#http = http;
    http.listen(port, host);
    await once(http, 'listening');
    const address = http.address();
    // With a requested port of 0 the system picks the number, so it has to be read back from the
    // bound address.
    this.#port = typeof address === 'object' && address ? address.port : port;
    this.#sockets = new WebSocketServer({ server: http, maxPayload: MAX_MESSAGE_BYTES });
    this.#sockets.on('error', (error) => log.error('Listener failed', error));
    this.#sockets.on('connection', (socket, request) => this.#accept(socket, request));
    this.#heartbeat = setInterval(() => this.#beat(), HEARTBEAT_INTERVAL_MS);
  }

  /** Stops at once: connections end without a farewell, waiting calls fail. */
  close(): void {
    clearInterval(this.#heartbeat);
    this.#calls.fail('Server shutting down');
    // Emptied before the sockets are terminated: their close events then find no current client,
    // so #disconnected returns early and starts no new retention timers.
    this.#clients.clear();
    for (const { timer } of this.#retained.values()) clearTimeout(timer);
    this.#retained.clear();
    // The WebSocket server was given an existing HTTP server, so closing it ends neither that
    // server nor the open sockets. closeAllConnections below does not reach upgraded connections
    // either, hence the separate termination.
    for (const socket of this.#sockets?.clients ?? []) socket.terminate();
    this.#sockets?.close();
    this.#http?.close();
    this.#http?.closeAllConnections();
  }

  /**
   * A channel takes one handler; a second registration throws instead of replacing the first. The
   * channel names are copied into each handshake answer, so clients already connected are not told
   * of a channel added later.
   */
  handle<C extends RpcChannel>(channel: C, handler: RpcHandler<C>): void {
    if (this.#handlers.has(channel)) throw new Error(`Handler already registered for channel: ${channel}`);
    // Callers promise these types; a handler checks what it relies on.
    this.#handlers.set(channel, (context, args) => handler(context, ...(args as RequestArgs<C>)));
  }

  /** Bound, so that it can be handed on by itself. */
  readonly push: EventSink = (channel, target, ...args) => {
    // Both groups are collected first, so that an event nobody is to receive costs no
    // serialization. Retained clients are matched by the workspace they had when they left or were
    // last moved to.
    const connected = [...this.#clients.values()].filter((client) => isTarget(client, target));
    const retained = [...this.#retained.values()].map(({ client }) => client).filter((it) => isTarget(it, target));
    if (connected.length + retained.length === 0) return;

    const now = Date.now();
    const shared = { channel, args, serverId: this.#serverId };
    // The arguments are encoded once for all receivers. Cutting off the outer braces turns
    // {"channel":"x","args":[1]} into "channel":"x","args":[1], a fragment that each client's
    // buffer makes into its own frame.
    const body = JSON.stringify(encodeWireValue(shared)).slice(1, -1);
    for (const client of connected) sendText(client.socket, client.events.add(body, now));
    for (const client of retained) client.events.add(body, now);
  };

  /**
   * Affects connected clients only; an unknown or retained id is ignored. The new workspace also
   * counts for resuming: a client that later comes back must name this one, or isSame turns it
   * down.
   */
  updateClientWorkspace(clientId: string, workspaceId: string): void {
    const client = this.#clients.get(clientId);
    if (client) client.workspaceId = workspaceId;
  }

  hasClientCapability(clientId: string, capability: string): boolean {
    return this.#clients.get(clientId)?.capabilities.has(capability) ?? false;
  }

  findClientsWithCapability(capability: string, options: { workspaceId?: string | undefined } = {}): string[] {
    return [...this.#clients.values()]
      .filter((client) => client.capabilities.has(capability))
      .filter((client) => options.workspaceId === undefined || client.workspaceId === options.workspaceId)
      .map((client) => client.id);
  }

  /**
   * The channel must be among the capabilities the client announced. The call waits in #calls
   * until a response from this same client settles it, or until #disconnected or close() fails it.
   */
  async invokeClient(clientId: string, channel: string, ...args: unknown[]): Promise<unknown> {
    const client = this.#clients.get(clientId);
    if (!client) throw new CodedError('CLIENT_DISCONNECTED', `Client not connected: ${clientId}`);
    if (!client.capabilities.has(channel)) {
      throw new CodedError('CAPABILITY_UNAVAILABLE', `Client lacks capability: ${channel}`);
    }
    return this.#calls.call(clientId, channel, args, (request) =>
      send(client.socket, { ...request, serverId: this.#serverId }),
    );
  }

  get #serverId(): string {
    return this.#options.serverId ?? 'local';
  }

  #accept(socket: WebSocket, request: IncomingMessage): void {
    const { maxClients = 50 } = this.#options;
    // The close that follows an error does the cleaning up.
    socket.on('error', () => {});
    const handshakeTimer = setTimeout(() => socket.close(4001, 'Handshake timeout'), HANDSHAKE_TIMEOUT_MS);
    const cookie = isFromOwnPage(request) ? request.headers.cookie : undefined;
    const connection: PendingConnection = { socket, cookie, handshakeTimer, handshaking: false, client: null };
    limitUntilKnown(connection, request);
    // Only connected clients count, not retained ones or handshakes under way. With a limit of 50,
    // a connection is refused when 50 are present, even if it belongs to a client that wants to
    // resume.
    if (maxClients > 0 && this.#clients.size >= maxClients) {
      log.warn('Connection rejected: at capacity', { maxClients, connected: this.#clients.size });
      clearTimeout(handshakeTimer);
      socket.close(4008, 'Server at capacity');
      return;
    }
    socket.on('message', (data) => this.#receive(connection, String(data)));
    socket.on('pong', () => {
      if (connection.client) Object.assign(connection.client, { alive: true, missedPongs: 0 });
    });
    socket.on('close', () => {
      clearTimeout(handshakeTimer);
      if (connection.client) this.#disconnected(connection.client, socket);
    });
  }

  #receive(connection: PendingConnection, text: string): void {
    const { socket } = connection;
    // Frames still arrive while a refused connection closes.
    if (socket.readyState !== socket.OPEN) return;
    let frame: RpcEnvelope;
    try {
      frame = deserializeEnvelope(text);
    } catch {
      socket.close(4002, 'Invalid JSON');
      return;
    }
    // The order matters: once the client is known, frames no longer go through the handshake.
    // Before that, anything but a handshake closes the connection, even while authentication is
    // running, so a client must wait for the acknowledgement before its first request.
    if (connection.client) this.#receiveFromClient(connection.client, socket, frame);
    else if (frame.type !== 'handshake') socket.close(4003, 'Expected handshake');
    else if (!connection.handshaking) void this.#shakeHands(connection, frame);
  }

  #receiveFromClient(client: ClientConnection, socket: WebSocket, frame: RpcEnvelope): void {
    // A socket may speak for a client only while the record names it as the current one. Frames of
    // other types, such as a repeated handshake, pass through the branches below without effect.
    if (this.#clients.get(client.id)?.socket !== socket) socket.close(4006, 'Unknown client');
    else if (frame.type === 'request') void this.#dispatch(client, frame);
    else if (frame.type === 'response') this.#calls.settle(client.id, frame);
    else if (frame.type === 'sequence_ack' && typeof frame.lastSeq === 'number') {
      client.events.acknowledge(frame.lastSeq);
    }
  }

  async #shakeHands(connection: PendingConnection, handshake: RpcHandshake): Promise<void> {
    const { socket } = connection;
    connection.handshaking = true;
    // The timeout covers the wait for the handshake frame only; authentication may take longer.
    clearTimeout(connection.handshakeTimer);
    let webContentsId: number | null;
    try {
      checkVersion(handshake);
      webContentsId = await authenticate(handshake, connection.cookie, this.#options);
    } catch (error) {
      if (!(error instanceof CodedError)) log.error('Authentication test failed', error);
      const refusal = error instanceof CodedError ? error : new CodedError('AUTH_FAILED', 'Authentication failed');
      send(socket, { id: handshake.id, type: 'error', error: toWireError(refusal) });
      if (refusal.code === 'AUTH_FAILED') socket.close(4005, 'Auth failed');
      else socket.close(4004, 'Protocol version unsupported');
      return;
    }
    // The client may have gone while its token was tested.
    if (socket.readyState !== socket.OPEN) return;
    // Nothing is awaited from here until connection.client is set, so no frame can arrive between
    // the acknowledgement and the assignment. A client that cannot be resumed is not refused but
    // welcomed under a new id.
    const client = this.#resume(handshake, socket, webContentsId) ?? this.#welcome(handshake, socket, webContentsId);
    connection.client = client;
    this.#tell(() =>
      this.#options.onClientConnected?.({
        clientId: client.id,
        webContentsId,
        workspaceId: client.workspaceId,
        capabilities: [...client.capabilities],
      }),
    );
  }

  #welcome(handshake: RpcHandshake, socket: WebSocket, webContentsId: number | null): ClientConnection {
    const identity = readIdentity(handshake);
    const client: ClientConnection = {
      id: randomUUID(),
      socket,
      workspaceId: identity.workspaceId,
      webContentsId,
      claimedWebContentsId: identity.webContentsId,
      capabilities: new Set(readCapabilities(handshake)),
      missedPongs: 0,
      alive: true,
      events: new EventBuffer(),
    };
    this.#clients.set(client.id, client);
    this.#acknowledge(handshake, client, {});
    log.info('Client connected', { clientId: client.id, webContentsId, workspaceId: client.workspaceId });
    return client;
  }

  /** Gives a client that comes back its record again, with what was pushed meanwhile. */
  #resume(handshake: RpcHandshake, socket: WebSocket, webContentsId: number | null): ClientConnection | null {
    const { reconnectClientId, lastSeq } = handshake;
    // A lastSeq of 0 is valid, which is why its type is tested and not its truth.
    if (!reconnectClientId || typeof lastSeq !== 'number') return null;
    const retained = this.#retained.get(reconnectClientId);
    if (!retained) return null;
    const { client, timer } = retained;
    // Compares what the client claims, while the window number proved by authentication is taken
    // over afresh below. A mismatch leaves the retained record and its timer alone.
    if (!isSame(client, readIdentity(handshake))) {
      log.warn('Reconnect identity mismatch', { clientId: reconnectClientId });
      return null;
    }
    clearTimeout(timer);
    this.#retained.delete(client.id);
    this.#clients.set(client.id, client);
    Object.assign(client, { socket, webContentsId, alive: true, missedPongs: 0 });

    // An empty list means nothing was missed and counts as a full replay; null means the gap
    // cannot be filled, and the client is told it is stale. The acknowledgement goes out before
    // the missed events, and since all this is synchronous, no new push can slip in between.
    const missed = client.events.replayAfter(lastSeq, Date.now());
    this.#acknowledge(handshake, client, { reconnected: true, stale: missed ? undefined : true });
    for (const frame of missed ?? []) sendText(socket, frame);
    log.info(missed ? 'Client reconnected with replay' : 'Client reconnected as stale', {
      clientId: client.id,
      replayed: missed?.length ?? 0,
      lastSeq,
    });
    return client;
  }

  #acknowledge(
    handshake: RpcHandshake,
    client: ClientConnection,
    resumption: { reconnected?: true; stale?: true | undefined },
  ): void {
    send(client.socket, {
      id: handshake.id,
      type: 'handshake_ack',
      protocolVersion: PROTOCOL_VERSION,
      serverVersion: this.#options.serverVersion || undefined,
      maxMessageBytes: MAX_MESSAGE_BYTES,
      clientId: client.id,
      registeredChannels: [...this.#handlers.keys()],
      ...resumption,
    });
  }

  /**
   * Answers each request once, with a result or an error. Serialization is inside the try, so a
   * result that cannot be encoded also reaches the client as an error.
   */
  async #dispatch(client: ClientConnection, request: RpcRequest): Promise<void> {
    const { id, channel } = request;
    let answer: string;
    try {
      const result = await this.#run(client, request);
      answer = serializeEnvelope({ id, type: 'response', channel, result });
    } catch (error) {
      answer = serializeEnvelope({ id, type: 'response', channel: channel || undefined, error: toWireError(error) });
    }
    // The client may have come back on another connection meanwhile.
    sendText(client.socket, answer);
  }

  async #run(client: ClientConnection, { channel, args = [] }: RpcRequest): Promise<unknown> {
    if (!channel) throw new CodedError('CHANNEL_NOT_FOUND', 'Missing channel');
    const handler = this.#handlers.get(channel);
    if (!handler) throw new CodedError('CHANNEL_NOT_FOUND', `No handler for: ${channel}`);
    if (!Array.isArray(args)) throw new Error('Request arguments are not a list');
    const { id: clientId, workspaceId, webContentsId } = client;
    // A handler that throws synchronously rejects this async method just as a rejected promise
    // does. The context is a snapshot: a later change of workspace does not reach a running
    // handler.
    const running = Promise.resolve(handler({ clientId, workspaceId, webContentsId }, args));
    const limit = callTimeLimit(channel, HANDLER_TIMEOUT_MS);
    if (limit === null) return running;
    // Reaching the limit ends the wait, not the handler, which is given no signal to stop.
    return withTimeLimit(limit, running, () => {
      throw new Error(`Handler timeout: ${channel} (${limit}ms)`);
    });
  }

  #disconnected(client: ClientConnection, socket: WebSocket): void {
    // The close of an old socket can arrive after the client has resumed on a new one; without
    // this test it would retire the live connection.
    if (this.#clients.get(client.id)?.socket !== socket) return;
    log.info('Client disconnected', { clientId: client.id });
    this.#clients.delete(client.id);
    const timer = setTimeout(() => this.#retained.delete(client.id), DISCONNECTED_CLIENT_TTL_MS);
    this.#retained.set(client.id, { client, timer });
    // A Map iterates in insertion order, so the first value is the longest retained. The entry
    // just added makes 51 at most, and dropping one restores the limit of 50.
    const [oldest] = this.#retained.values();
    if (oldest && this.#retained.size > MAX_RETAINED_CLIENTS) {
      clearTimeout(oldest.timer);
      this.#retained.delete(oldest.client.id);
    }
    this.#calls.fail(`Client disconnected: ${client.id}`, client.id);
    this.#tell(() => this.#options.onClientDisconnected?.(client.id));
  }

  /** A listener's failure must not end the process, which serves other clients too. */
  #tell(listener: () => void): void {
    try {
      listener();
    } catch (error) {
      log.error('Connection listener failed', error);
    }
  }

  /**
   * Each beat judges the previous ping and then sends the next; a pong in between resets the
   * count. If the limit were 2, a client that falls silent would be pinged at beats one and two,
   * and terminated at beat three with two pongs missed.
   */
  #beat(): void {
    for (const client of this.#clients.values()) {
      if (client.socket.readyState !== client.socket.OPEN) continue;
      if (!client.alive && ++client.missedPongs >= HEARTBEAT_MAX_MISSED) {
        client.socket.terminate();
        continue;
      }
      client.alive = false;
      client.socket.ping();
    }
  }
}

/** Browsers send cookies with whatever page connects, also one that another server on this machine has delivered. */
function isFromOwnPage({ headers: { origin, host } }: IncomingMessage): boolean {
  return origin === undefined || (URL.canParse(origin) && new URL(origin).host === host);
}

/**
 * Counts raw bytes on the underlying socket, across all frames, because a message event would come
 * only after a whole message had been stored. Exactly 65536 bytes pass, one more ends the
 * connection. The listener removes itself at the first data after the client is known, and larger
 * messages are allowed from then on.
 */
function limitUntilKnown(connection: PendingConnection, { socket }: IncomingMessage): void {
  let received = 0;
  const count = (bytes: Buffer): void => {
    received += bytes.length;
    if (connection.client) socket.off('data', count);
    else if (received > MAX_HANDSHAKE_BYTES) connection.socket.terminate();
  };
  socket.on('data', count);
}

/**
 * Without an exclude the comparison is with undefined, which no id equals, so nobody is left out.
 */
function isTarget(client: ClientConnection, target: PushTarget): boolean {
  switch (target.to) {
    case 'all':
      return client.id !== target.exclude;
    case 'workspace':
      return client.workspaceId === target.workspaceId && client.id !== target.exclude;
    case 'client':
      return client.id === target.clientId;
  }
}

function isSame(client: ClientConnection, identity: ClientIdentity): boolean {
  return client.workspaceId === identity.workspaceId && client.claimedWebContentsId === identity.webContentsId;
}

function send(socket: WebSocket, frame: RpcEnvelope): void {
  sendText(socket, serializeEnvelope(frame));
}

/**
 * Text for a socket that is not open is dropped without an error. Events survive this, since push
 * has put them in the client's buffer first; answers to requests are not kept for a later
 * connection.
 */
function sendText(socket: WebSocket, text: string): void {
  if (socket.readyState === socket.OPEN) socket.send(text);
}

/**
 * Used when no httpHandler is given: a plain request gets status 426, while WebSocket upgrades do
 * not pass through this listener.
 */
const refusePlainHttp: RequestListener = (_request, response) => {
  response.writeHead(426, { 'Content-Type': 'text/plain', Connection: 'close' }).end('Upgrade Required');
};
