/*
 * Keeps an RPC connection to a server over a socket and makes it again after a loss. `connect`
 * opens a socket and starts a time limit; the open socket sends a handshake, and the
 * acknowledgement alone marks the client as connected and releases the calls that wait on
 * `#readiness`. Calls then sit in `#requests` by id until an answer, their limit or the loss of
 * the connection takes them out. The end of the current socket leads to `#closed`, which settles
 * what waits and decides about the next attempt. What the server should resume is carried over
 * from one handshake to the next until one is acknowledged.
 */
import type { PushArgs, RequestArgs, RequestResult } from '@orvik/shared/protocol/channel-types';
import { RPC_CHANNELS } from '@orvik/shared/protocol/channels';
import {
  PROTOCOL_VERSION,
  REQUEST_TIMEOUT_MS,
  RemoteError,
  type RpcEnvelope,
  type RpcErrorFrame,
  type RpcEvent,
  type RpcHandshakeAck,
  type RpcRequest,
  type RpcResponse,
  SEQUENCE_ACK_INTERVAL_MS,
  toWireError,
} from '@orvik/shared/protocol/envelope';
import type { RpcClient, TransportConnectionState, TransportMode } from '@orvik/shared/protocol/rpc';
import { callTimeLimit } from '@orvik/shared/protocol/time-limits';
import { isRecord } from '@orvik/shared/utils/records';
import { type ClientSocket, type OpenSocket, openWebSocket, type SocketClose } from './client-socket.ts';
import { deserializeEnvelope, serializeEnvelope } from './codec.ts';
import { ConnectionError, classifyErrorKindFromCloseCode, toLastError } from './connection-error.ts';

const FIRST_RETRY_MS = 1_000;
/** A connection that held this long counts as good: the next loss is retried quickly again. */
const STABLE_AFTER_MS = 10_000;
/**
 * Raised by the client itself through `#emit`, so it reaches listeners registered with `on` but
 * not those of `onAnyEvent`.
 */
const RECONNECTED = '__transport:reconnected';

export interface WsRpcClientOptions {
  /** Workspace that the connection belongs to; follows `window:switchWorkspace`. */
  workspaceId?: string | undefined;
  /** Number of the window that owns the connection. */
  webContentsId?: number | undefined;
  token?: string | undefined;
  /** Capability channels that the client answers. */
  clientCapabilities?: readonly string[] | undefined;
  /** Milliseconds for a request whose channel has no longer limit. */
  requestTimeout?: number | undefined;
  /**
   * Upper bound of the doubling waits in milliseconds, 30000 unless given.
   */
  maxReconnectDelay?: number | undefined;
  /** Connect again after a loss; on by default. Without it the client still connects when it is used. */
  autoReconnect?: boolean | undefined;
  /** Milliseconds from the start of an attempt to the server's acknowledgement. */
  connectTimeout?: number | undefined;
  /** Told by the URL unless given. */
  mode?: TransportMode | undefined;
  /** The platform's own WebSocket unless given. */
  openSocket?: OpenSocket | undefined;
}

/**
 * A call that waits for its response. Whoever removes it with `#take` settles it, so answer, limit
 * and loss cannot settle it twice. The channel is kept to recognise a workspace switch in the
 * answer.
 */
interface PendingRequest {
  channel: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  timer: Timer;
}

type Timer = ReturnType<typeof setTimeout> | undefined;
type Listener = (args: unknown[]) => void;

/** The client end of the RPC protocol: one connection to one server, made again whenever it is lost. */
export class WsRpcClient implements RpcClient {
  readonly #url: string;
  readonly #options: WsRpcClientOptions;
  readonly #requests = new Map<string, PendingRequest>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #anyListeners = new Set<(channel: string, ...args: unknown[]) => void>();
  readonly #capabilities = new Map<string, (...args: unknown[]) => unknown>();
  readonly #stateListeners = new Set<(state: TransportConnectionState) => void>();

  #state: TransportConnectionState;
  /**
   * Starts as the option and changes after a switch, so the option itself may be out of date.
   */
  #workspaceId: string | undefined;
  /**
   * The socket whose events count. It is unset before a deliberate replacement closes, which
   * silences the old one.
   */
  #socket: ClientSocket | undefined;
  /**
   * True from the acknowledgement on, not from the opening of the socket.
   */
  #connected = false;
  #destroyed = false;
  /** The server has said that it stops: no attempt starts by itself until a connection succeeds again. */
  #serverStopped = false;
  /**
   * Set by `reconnectNow` for `#closed`, which then connects without a wait.
   */
  #reconnectRequested = false;
  /**
   * Given by the server with each acknowledgement and cleared on a close, after `#rememberClient`
   * has saved it.
   */
  #clientId: string | undefined;
  #serverVersion: string | undefined;
  /**
   * Undefined means that the server has not listed its channels; an empty set means that it has
   * none.
   */
  #serverChannels: ReadonlySet<string> | undefined;
  /**
   * Number of the last event received; 0 means none yet, which also switches off the gap check and
   * the acknowledgements.
   */
  #lastSeq = 0;
  /** Failed attempts since a connection last held; the exponent of the waits. */
  #attempts = 0;
  /** What the next handshake asks the server to resume. */
  #resumption: { reconnectClientId: string; lastSeq: number } | undefined;
  /**
   * Whether the handshake of this attempt carried a resumption, which tells a return from a first
   * connection.
   */
  #resumptionSent = false;
  /**
   * The first known cause of a failure. Later signs of the same failure do not replace it, and
   * calls made between attempts are rejected with it.
   */
  #error: ConnectionError | undefined;
  /** Settles with the running attempt; gone once it has. */
  #readiness: PromiseWithResolvers<void> | undefined;

  #connectTimer: Timer;
  #reconnectTimer: Timer;
  #stableTimer: Timer;
  #ackTimer: ReturnType<typeof setInterval> | undefined;

  constructor(url: string, options: WsRpcClientOptions = {}) {
    this.#url = url;
    this.#options = options;
    this.#workspaceId = options.workspaceId;
    // Fills the `mode` shown in the state; nothing else in the class depends on it.
    const isLocal = url.startsWith('ws://127.0.0.1') || url.startsWith('ws://localhost');
    const mode = options.mode ?? (isLocal ? 'local' : 'remote');
    this.#state = { mode, status: 'idle', url, attempt: 0, updatedAt: Date.now() };
  }

  get isConnected(): boolean {
    return this.#connected;
  }

  /** Starts an attempt; its outcome shows in the connection state. */
  connect(): void {
    // A running attempt does not stop this method: its socket is replaced and the attempt starts
    // over.
    if (this.#destroyed || this.#connected) return;
    this.#error = undefined;
    // An existing promise is kept, so calls that waited for the replaced attempt go on waiting for
    // this one.
    this.#readiness ??= Promise.withResolvers();
    // Whoever waits for the attempt hears of its failure; nobody has to.
    this.#readiness.promise.catch(() => {});
    this.#setState({
      status: this.#attempts > 0 || this.#resumption ? 'reconnecting' : 'connecting',
      attempt: this.#attempts,
      nextRetryInMs: undefined,
      lastError: undefined,
    });
    this.#stopTimers();
    // Must come before the new socket is stored; the late close event of the old one would
    // otherwise end the new attempt.
    this.#dropSocket();

    const { connectTimeout = 10_000, openSocket = openWebSocket } = this.#options;
    this.#connectTimer = setTimeout(() => {
      // Records the cause before closing, so that the close event reports the timeout and not its
      // own code. The socket stays current, because its close is what plans the next attempt.
      this.#failAttempt(new ConnectionError(`Connection timeout after ${connectTimeout}ms`, 'HANDSHAKE_TIMEOUT'));
      this.#socket?.close();
    }, connectTimeout);
    // A socket that was replaced meanwhile has nothing more to say.
    const ifCurrent =
      <A extends unknown[]>(react: (...args: A) => void) =>
      (...args: A) => {
        if (this.#socket === socket) react(...args);
      };
    let socket: ClientSocket | undefined;
    try {
      socket = openSocket(this.#url, {
        open: ifCurrent(() => this.#shakeHands()),
        message: ifCurrent((text: string) => this.#receive(text)),
        error: ifCurrent((detail: string | undefined) => this.#socketFailed(detail)),
        close: ifCurrent((event: SocketClose) => this.#closed(event)),
      });
      this.#socket = socket;
    } catch (error) {
      // An address that no socket can be made for.
      this.#socketFailed(error instanceof Error ? error.message : undefined);
      // No close event comes from a socket that was never made, so the same cleanup and retry are
      // started by hand.
      this.#closed({ wasClean: false });
    }
  }

  async invoke<C extends string>(channel: C, ...args: RequestArgs<C>): Promise<RequestResult<C>> {
    // Connecting comes first, so the time limit below starts when the request is sent.
    await this.#ensureConnected(channel);
    const id = crypto.randomUUID();
    // Done before the request is registered: a failure here rejects the call and leaves no entry
    // or timer behind.
    const text = serializeEnvelope({ id, type: 'request', channel, args });
    const result = await new Promise<unknown>((resolve, reject) => {
      const limit = callTimeLimit(channel, this.#options.requestTimeout ?? REQUEST_TIMEOUT_MS);
      const expire = () => this.#take(id)?.reject(new Error(`Request timeout: ${channel} (${limit}ms)`));
      const timer = limit === null ? undefined : setTimeout(expire, limit);
      this.#requests.set(id, { channel, resolve, reject, timer });
      // The connection can go between the end of the wait above and this line. Rejecting at once
      // spares the caller the whole time limit.
      if (!this.#connected || !this.#sendText(text)) this.#take(id)?.reject(notConnected(channel));
    });
    // The server's handler promises this type.
    return result as RequestResult<C>;
  }

  on<C extends string>(channel: C, callback: (...args: PushArgs<C>) => void): () => void {
    // A wrapper per registration: the same callback registered twice runs twice, and each returned
    // function removes its own.
    const listener: Listener = (args) => callback(...(args as PushArgs<C>));
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      // A removal may be called again after the channel has got a new set. Comparing the sets
      // keeps that late call from throwing out the new listeners.
      if (listeners.size === 0 && this.#listeners.get(channel) === listeners) this.#listeners.delete(channel);
    };
  }

  /** Listens for every pushed event; the callback gets the channel first. */
  onAnyEvent(callback: (channel: string, ...args: unknown[]) => void): () => void {
    this.#anyListeners.add(callback);
    return () => this.#anyListeners.delete(callback);
  }

  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    // A server can also ask for what it was not offered.
    if (this.#options.clientCapabilities?.includes(channel)) this.#capabilities.set(channel, handler);
  }

  isChannelAvailable(channel: string): boolean {
    return this.#serverChannels?.has(channel) ?? true;
  }

  getServerVersion(): string | null {
    return this.#serverVersion ?? null;
  }

  getConnectionState(): TransportConnectionState {
    // A copy, so that a caller cannot change the client's own state.
    return structuredClone(this.#state);
  }

  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void {
    this.#stateListeners.add(callback);
    report(() => callback(this.getConnectionState()));
    return () => this.#stateListeners.delete(callback);
  }

  /** Tells listeners to load what they show again, as after a reconnection. */
  emitReconnected(isStale: boolean): void {
    this.#emit(RECONNECTED, [isStale]);
  }

  reconnectNow(): void {
    if (this.#destroyed) return;
    // Taken now for the path without a socket as well; `#closed` refreshes it with events that
    // still arrive before the close.
    this.#rememberClient();
    clearTimeout(this.#reconnectTimer);
    this.#reconnectTimer = undefined;
    this.#error = undefined;
    if (this.#socket) {
      // The close that follows starts the attempt.
      this.#reconnectRequested = true;
      this.#socket.close();
      return;
    }
    this.#setState({ status: 'reconnecting', attempt: this.#attempts, nextRetryInMs: undefined });
    this.connect();
  }

  /** Ends the client for good. */
  destroy(): void {
    // Comes first, since listeners called below may use the client again and must find `connect`
    // closed.
    this.#destroyed = true;
    this.#stopTimers();
    this.#resumption = undefined;
    const error = new ConnectionError('Client destroyed', 'CLIENT_DESTROYED');
    this.#settleReadiness(error);
    this.#rejectRequests('Client destroyed');
    this.#anyListeners.clear();
    // The close event of a dropped socket is ignored, so `#closed` does not run and this method
    // does its work itself. State listeners remain and hear the last change.
    this.#dropSocket();
    this.#connected = false;
    this.#setState({ status: 'disconnected', lastError: toLastError(error), nextRetryInMs: undefined });
  }

  /** Waits for a running attempt or starts one; between two attempts a call fails at once. */
  async #ensureConnected(channel: string): Promise<void> {
    if (this.#destroyed) throw new Error(`Client destroyed (channel: ${channel})`);
    if (this.#connected) return;
    // A socket without an attempt belongs to one that has failed and still closes.
    const betweenAttempts = this.#reconnectTimer !== undefined || this.#socket !== undefined;
    if (!this.#readiness && !betweenAttempts) this.connect();
    // Reached between attempts, and also when `connect` has failed before it returned, as with an
    // unusable address.
    if (!this.#readiness) throw this.#error ?? notConnected(channel);
    await this.#readiness.promise;
  }

  #shakeHands(): void {
    const { clientCapabilities = [], webContentsId, token } = this.#options;
    // Noted here because the acknowledgement has to know what was asked. `#resumption` itself
    // stays until then, so a handshake that fails is repeated with the same values.
    this.#resumptionSent = this.#resumption !== undefined;
    this.#send({
      id: crypto.randomUUID(),
      type: 'handshake',
      protocolVersion: PROTOCOL_VERSION,
      workspaceId: this.#workspaceId,
      webContentsId,
      token,
      clientCapabilities: clientCapabilities.length > 0 ? [...clientCapabilities] : undefined,
      ...this.#resumption,
    });
  }

  #receive(text: string): void {
    let frame: RpcEnvelope;
    try {
      frame = deserializeEnvelope(text);
    } catch {
      // Text that is no readable frame is dropped and the connection goes on.
      return;
    }
    if (frame.type === 'handshake_ack') this.#acknowledged(frame);
    else if (frame.type === 'response') this.#answered(frame);
    else if (frame.type === 'error') this.#refused(frame);
    else if (frame.type === 'request') void this.#serve(frame);
    else if (frame.type === 'event') this.#pushed(frame);
  }

  #acknowledged(frame: RpcHandshakeAck): void {
    const cameBack = this.#resumptionSent;
    // Needs both sides: the client asked to resume and the server agreed.
    const recognised = cameBack && frame.reconnected === true;
    this.#resumptionSent = false;
    this.#resumption = undefined;
    this.#clientId = frame.clientId;
    this.#serverVersion = frame.serverVersion;
    this.#serverChannels = Array.isArray(frame.registeredChannels) ? new Set(frame.registeredChannels) : undefined;
    this.#connected = true;
    this.#serverStopped = false;
    this.#error = undefined;
    // Without a resumed session the old count means nothing; the next event sets a new start
    // without a gap warning.
    if (!recognised) this.#lastSeq = 0;

    // Ends the limit of the attempt, which would otherwise close a working connection.
    this.#stopTimers();
    // The count survives a short connection. A server that accepts and soon drops its clients thus
    // still meets growing waits, although the state shows attempt 0 at once.
    this.#stableTimer = setTimeout(() => {
      this.#attempts = 0;
    }, STABLE_AFTER_MS);
    this.#ackTimer = setInterval(() => {
      const lastSeq = this.#lastSeq;
      if (lastSeq > 0) this.#send({ id: crypto.randomUUID(), type: 'sequence_ack', lastSeq });
    }, SEQUENCE_ACK_INTERVAL_MS);

    this.#setState({
      status: 'connected',
      attempt: 0,
      maxMessageBytes: frame.maxMessageBytes,
      nextRetryInMs: undefined,
      lastError: undefined,
      lastClose: undefined,
    });
    // Waiting calls go on after this method has returned, so the listeners told on the next line
    // run before those calls are sent.
    this.#settleReadiness();
    // True tells listeners that events may be lost: the server did not know the client, or knew it
    // and called its data stale.
    if (cameBack) this.emitReconnected(!recognised || frame.stale === true);
  }

  #answered(frame: RpcResponse): void {
    const request = this.#take(frame.id);
    // An answer that comes after the limit or a loss finds no entry and is ignored.
    if (!request) return;
    if (frame.error) {
      request.reject(new RemoteError(frame.error));
      return;
    }
    // The server now counts this client to the new workspace; the next handshake must name it too.
    if (request.channel === RPC_CHANNELS.window.SWITCH_WORKSPACE) {
      this.#workspaceId = switchedWorkspace(frame.result) ?? this.#workspaceId;
    }
    request.resolve(frame.result);
  }

  #refused({ error }: RpcErrorFrame): void {
    this.#failAttempt(new ConnectionError(error.message, typeof error.code === 'string' ? error.code : undefined));
  }

  /**
   * Answers in any case, also without a handler, so the server need not wait for its own limit to
   * learn that.
   */
  async #serve({ id, channel, args = [] }: RpcRequest): Promise<void> {
    const handler = this.#capabilities.get(channel);
    if (!handler) {
      const error = { code: 'CHANNEL_NOT_FOUND', message: `No handler for: ${channel}` };
      this.#send({ id, type: 'response', channel, error });
      return;
    }
    try {
      // The `await` inside the `try` brings rejected promises to the same place as thrown errors.
      this.#send({ id, type: 'response', channel, result: await handler(...args) });
    } catch (error) {
      this.#send({ id, type: 'response', channel, error: toWireError(error) });
    }
  }

  #pushed({ channel, args = [], seq }: RpcEvent): void {
    if (typeof seq === 'number') {
      const expected = this.#lastSeq + 1;
      // A gap is reported but not filled: after 5, event 9 warns that 6 was expected, and counting
      // goes on from 9.
      if (this.#lastSeq > 0 && seq > expected) console.warn(`[WsRpc] Sequence gap: expected ${expected}, got ${seq}`);
      this.#lastSeq = seq;
    }
    if (channel === RPC_CHANNELS.server.SHUTTING_DOWN) {
      // Checked when the socket closes. Until then the connection stays usable, and a later
      // `connect` or call may still start an attempt.
      this.#serverStopped = true;
      const lastError = toLastError(new ConnectionError('Server is shutting down', 'SERVER_SHUTDOWN', 'server'));
      this.#setState({ status: 'disconnected', lastError });
    }
    this.#emit(channel, args);
    for (const listener of [...this.#anyListeners]) report(() => listener(channel, ...args));
  }

  #socketFailed(detail: string | undefined): void {
    // On a working connection the close event tells enough, and during an attempt the first cause
    // stays. Waiting calls are released by the close that follows.
    if (this.#connected || this.#error) return;
    const message = detail ? `WebSocket error: ${detail}` : 'WebSocket error during connection setup';
    this.#error = new ConnectionError(message, 'WS_ERROR');
    this.#setState({ status: 'failed', lastError: toLastError(this.#error), attempt: this.#attempts });
  }

  #closed(event: SocketClose): void {
    // Before the id is cleared below, or the next handshake would have nothing to resume.
    this.#rememberClient();
    const reconnectRequested = this.#reconnectRequested;
    const wasConnected = this.#connected;
    this.#reconnectRequested = false;
    this.#connected = false;
    this.#clientId = undefined;
    this.#socket = undefined;
    this.#stopTimers();

    const code = Number.isFinite(event.code) ? event.code : undefined;
    const lastClose = { code, reason: event.reason || undefined, wasClean: event.wasClean };
    // A cause already known wins over the code. Otherwise 4001 becomes `WS_CLOSE_4001`, while a
    // code of unknown kind such as 4008 leads to the general message below.
    if (!this.#error && classifyErrorKindFromCloseCode(code) !== 'unknown') {
      this.#error = new ConnectionError(event.reason || `Connection closed (${code})`, `WS_CLOSE_${code}`);
    }
    if (wasConnected) {
      this.#rejectRequests('Connection lost');
      this.#setState({ status: 'disconnected', lastClose, attempt: this.#attempts });
    } else {
      const error = this.#error ?? new ConnectionError('Connection lost before handshake');
      // Does nothing if the attempt was failed earlier by its limit or a refusal, because the
      // promise is gone by then.
      this.#settleReadiness(error);
      this.#setState({ status: 'failed', lastError: toLastError(error), lastClose, attempt: this.#attempts });
    }

    // A listener told of the state just above may have destroyed the client.
    if (this.#destroyed) return;
    // An explicit request counts even if `autoReconnect` is off or the server has said that it
    // stops.
    if (reconnectRequested) this.connect();
    else if (!this.#serverStopped && (this.#options.autoReconnect ?? true)) this.#scheduleReconnect();
  }

  #scheduleReconnect(): void {
    // Uses the count before it grows: 0 failures give 1000 ms, 4 give 16000, and 5 would give
    // 32000 but are held at 30000.
    const delay = Math.min(FIRST_RETRY_MS * 2 ** this.#attempts, this.#options.maxReconnectDelay ?? 30_000);
    this.#attempts += 1;
    this.#setState({ status: 'reconnecting', attempt: this.#attempts, nextRetryInMs: delay });
    this.#reconnectTimer = setTimeout(() => this.connect(), delay);
  }

  /**
   * Tells state listeners and waiting calls at once. It neither closes the socket nor plans a
   * retry; both belong to the close.
   */
  #failAttempt(error: ConnectionError): void {
    this.#error = error;
    this.#setState({ status: 'failed', lastError: toLastError(error), attempt: this.#attempts });
    this.#settleReadiness(error);
  }

  #settleReadiness(error?: Error): void {
    const readiness = this.#readiness;
    // Removed before settling, so the next attempt makes a fresh promise and a second call has no
    // effect.
    this.#readiness = undefined;
    if (error) readiness?.reject(error);
    else readiness?.resolve();
  }

  #rememberClient(): void {
    // Without an id the earlier values stay, which carries them through several failed attempts in
    // a row.
    if (this.#clientId) this.#resumption = { reconnectClientId: this.#clientId, lastSeq: this.#lastSeq };
  }

  #dropSocket(): void {
    const socket = this.#socket;
    // Unset before closing, so the handlers made in `connect` no longer take its events for
    // current ones.
    this.#socket = undefined;
    socket?.close();
  }

  /**
   * Removes a request and stops its timer. Of several takers the first gets it and the others get
   * undefined.
   */
  #take(requestId: string): PendingRequest | undefined {
    const request = this.#requests.get(requestId);
    this.#requests.delete(requestId);
    clearTimeout(request?.timer);
    return request;
  }

  #rejectRequests(message: string): void {
    for (const id of [...this.#requests.keys()]) this.#take(id)?.reject(new Error(message));
  }

  /**
   * Frames sent this way are lost without notice if the socket is not open; `invoke` uses
   * `#sendText` to learn of that.
   */
  #send(frame: RpcEnvelope): void {
    this.#sendText(serializeEnvelope(frame));
  }

  #sendText(text: string): boolean {
    return this.#socket?.send(text) ?? false;
  }

  #emit(channel: string, args: unknown[]): void {
    // Iterates over a copy, so listeners may add or remove others during the event.
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) report(() => listener(args));
  }

  #setState(change: Partial<TransportConnectionState>): void {
    // A key given as undefined clears its field, while a key left out keeps the old value. That is
    // how the shutdown error survives the close that follows it.
    this.#state = { ...this.#state, ...change, updatedAt: Date.now() };
    for (const listener of [...this.#stateListeners]) report(() => listener(this.getConnectionState()));
  }

  #stopTimers(): void {
    clearTimeout(this.#connectTimer);
    clearTimeout(this.#reconnectTimer);
    clearTimeout(this.#stableTimer);
    clearInterval(this.#ackTimer);
    // `#ensureConnected` reads this field as the sign of a pending retry, so clearing the timer is
    // not enough. The other timers are not read that way.
    this.#reconnectTimer = undefined;
  }
}

function notConnected(channel: string): Error {
  return new Error(`Not connected (channel: ${channel})`);
}

function switchedWorkspace(result: unknown): string | undefined {
  const id = isRecord(result) ? result.workspaceId : undefined;
  // Undefined for an answer without a usable id, and the caller then keeps the workspace it had.
  return typeof id === 'string' ? id : undefined;
}

/** Runs a listener: its failure is the page's to see, not the connection's to suffer. */
function report(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('Connection listener failed', error);
  }
}
