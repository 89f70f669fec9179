import type { PushArgs, RequestArgs, RequestResult } from './channel-types.ts';
import type { RpcChannel } from './channels.ts';

/** Who makes a request, as of the moment it arrived. */
export interface RpcRequestContext {
  clientId: string;
  workspaceId: string | null;
  /** Number of this process's window that the client proved to be; null for every other client. */
  webContentsId: number | null;
}

/** Who receives a pushed event. */
export type PushTarget =
  | { to: 'all'; exclude?: string | undefined }
  | { to: 'workspace'; workspaceId: string; exclude?: string | undefined }
  | { to: 'client'; clientId: string };

/** Sends an event to clients; the server's bound `push`, handed to whatever has something to tell. */
export type EventSink = <C extends string>(channel: C, target: PushTarget, ...args: PushArgs<C>) => void;

export type RpcHandler<C extends string> = (
  context: RpcRequestContext,
  ...args: RequestArgs<C>
) => RequestResult<C> | Promise<RequestResult<C>>;

/** What handler families and the session manager use of the RPC server. */
export interface RpcServer {
  /** Registers the one handler of a channel. Arguments come from outside: check what you rely on. */
  handle<C extends RpcChannel>(channel: C, handler: RpcHandler<C>): void;
  push: EventSink;
  /** Binds a connected client to another workspace, whose pushes it then receives. */
  updateClientWorkspace(clientId: string, workspaceId: string): void;
  hasClientCapability(clientId: string, capability: string): boolean;
  /** Ids of the connected clients that declared the capability, in the order in which they connected. */
  findClientsWithCapability(capability: string, options?: { workspaceId?: string | undefined }): string[];
  /** Asks a client for one of its capabilities; fails with a `CodedError` when it is gone or lacks it. */
  invokeClient(clientId: string, channel: string, ...args: unknown[]): Promise<unknown>;
}

export type TransportErrorKind = 'auth' | 'protocol' | 'timeout' | 'network' | 'server' | 'unknown';

export type TransportMode = 'local' | 'remote';

/** Where a client's connection stands, as windows show it. */
export interface TransportConnectionState {
  mode: TransportMode;
  status: 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'failed' | 'disconnected';
  url: string;
  /** Attempts since a connection last held; 0 once connected. */
  attempt: number;
  /** Present only while the client waits for the next attempt. */
  nextRetryInMs?: number | undefined;
  lastError?: { kind: TransportErrorKind; message: string; code?: string | undefined } | undefined;
  lastClose?: { code?: number | undefined; reason?: string | undefined; wasClean: boolean } | undefined;
  /** Largest message that the connected server accepts. */
  maxMessageBytes?: number | undefined;
  /** Milliseconds since the epoch. */
  updatedAt: number;
}

/** One connection to a server, or several behind one face. */
export interface RpcClient {
  invoke<C extends string>(channel: C, ...args: RequestArgs<C>): Promise<RequestResult<C>>;
  /** Listens for pushed events; returns the function that stops it. */
  on<C extends string>(channel: C, callback: (...args: PushArgs<C>) => void): () => void;
  /** Answers the server's requests on a capability channel; a later handler replaces the earlier one. */
  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void;
  /** Whether the server that serves the channel has a handler for it; true until it has said so. */
  isChannelAvailable(channel: string): boolean;
  getConnectionState(): TransportConnectionState;
  /** Calls back at once with the current state, then on every change; returns the function that stops it. */
  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void;
  /** Connects again now, without waiting for the next attempt. */
  reconnectNow(): void;
}
