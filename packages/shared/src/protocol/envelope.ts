import { messageOf } from '../utils/errors.ts';
export const PROTOCOL_VERSION = '1.0';
export const HEARTBEAT_INTERVAL_MS = 30_000;
export const HEARTBEAT_MAX_MISSED = 2;
export const REQUEST_TIMEOUT_MS = 30_000;
export const EVENT_BUFFER_MAX_SIZE = 500;
export const EVENT_BUFFER_TTL_MS = 30_000;
export const DISCONNECTED_CLIENT_TTL_MS = 60_000;
export const SEQUENCE_ACK_INTERVAL_MS = 5_000;

/** Largest WebSocket message that a server accepts. */
export const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;

/** Codes that pass through the RPC boundary unchanged; every other code becomes HANDLER_ERROR. */
export const KNOWN_ERROR_CODES = [
  'HANDLER_ERROR',
  'CHANNEL_NOT_FOUND',
  'AUTH_FAILED',
  'PROTOCOL_VERSION_UNSUPPORTED',
  'SESSION_NOT_IDLE',
  'SESSION_ID_CONFLICT',
  'ARTIFACT_NOT_PORTABLE',
  'TRANSFER_TOO_LARGE',
  'TRANSFER_TIMEOUT',
  'TRANSFER_VERIFICATION_FAILED',
  'REQUEST_TIMEOUT',
  'CAPABILITY_UNAVAILABLE',
  'CLIENT_DISCONNECTED',
  'CLIENT_REQUEST_TIMEOUT',
  'BROWSER_NO_CAPABLE_CLIENT',
  'BROWSER_INSTANCE_NOT_OWNED',
  'BROWSER_REMOTE_UPLOAD_NOT_SUPPORTED',
  'BROWSER_REMOTE_EVALUATE_BLOCKED',
] as const;

export type ErrorCode = (typeof KNOWN_ERROR_CODES)[number];

export function isErrorCode(value: unknown): value is ErrorCode {
  return KNOWN_ERROR_CODES.some((code) => code === value);
}

/** A failure whose code reaches the other side of the connection. */
export class CodedError extends Error {
  override readonly name = 'CodedError';
  readonly code: ErrorCode;

  constructor(code: ErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** How a failure travels in a frame. */
export interface WireError {
  /** A text of {@link KNOWN_ERROR_CODES} from this system; other peers may send anything but null. */
  code: unknown;
  message: string;
  data?: unknown;
}

export function isWireError(value: unknown): value is WireError {
  if (typeof value !== 'object' || value === null) return false;
  const { code, message } = value as Partial<WireError>;
  return code !== undefined && code !== null && typeof message === 'string';
}

/** The error member for a frame: known codes stay, everything else counts as a failed handler. */
export function toWireError(error: unknown): WireError {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return {
    code: isErrorCode(code) ? code : 'HANDLER_ERROR',
    message: messageOf(error),
  };
}

/** A failure that the other side of the connection reported. */
export class RemoteError extends Error {
  override readonly name = 'RemoteError';
  readonly code: unknown;
  readonly data: unknown;

  constructor(error: WireError) {
    super(error.message);
    this.code = error.code;
    this.data = error.data;
  }
}

/** First frame of a connection. */
export interface RpcHandshake {
  id: string;
  type: 'handshake';
  protocolVersion?: string | undefined;
  /** Workspace that the client's window shows. */
  workspaceId?: string | undefined;
  webContentsId?: number | undefined;
  token?: string | undefined;
  /** Capability channels that the client answers. */
  clientCapabilities?: string[] | undefined;
  /** Client id of the connection to resume; counts only together with `lastSeq`. */
  reconnectClientId?: string | undefined;
  lastSeq?: number | undefined;
}

/** The server's answer to a handshake; repeats its id. */
export interface RpcHandshakeAck {
  id: string;
  type: 'handshake_ack';
  clientId: string;
  protocolVersion?: string | undefined;
  serverVersion?: string | undefined;
  maxMessageBytes?: number | undefined;
  /** Every channel with a handler, in order of registration. */
  registeredChannels?: string[] | undefined;
  /** True when the server resumed the client named in the handshake. */
  reconnected?: boolean | undefined;
  /** True, beside `reconnected`, when missed events can't all be replayed. */
  stale?: boolean | undefined;
}

/** A channel call of a client, or a capability call of the server. */
export interface RpcRequest {
  id: string;
  type: 'request';
  channel: string;
  args?: unknown[] | undefined;
  serverId?: string | undefined;
}

/** The answer to a request; repeats its id. */
export interface RpcResponse {
  id: string;
  type: 'response';
  channel?: string | undefined;
  result?: unknown;
  error?: WireError | undefined;
}

/** An event pushed by the server. */
export interface RpcEvent {
  id: string;
  type: 'event';
  channel: string;
  args?: unknown[] | undefined;
  serverId?: string | undefined;
  /** Number of the event for this client, from 1. */
  seq?: number | undefined;
}

/** Why the server refuses a handshake; repeats its id. */
export interface RpcErrorFrame {
  id: string;
  type: 'error';
  error: WireError;
}

/** The highest event number that the client has seen. */
export interface RpcSequenceAck {
  id: string;
  type: 'sequence_ack';
  lastSeq?: number | undefined;
}

/** One frame: one WebSocket message that holds this record as JSON text. */
export type RpcEnvelope =
  RpcHandshake | RpcHandshakeAck | RpcRequest | RpcResponse | RpcEvent | RpcErrorFrame | RpcSequenceAck;

export const MESSAGE_TYPES = [
  'handshake',
  'handshake_ack',
  'request',
  'response',
  'event',
  'error',
  'sequence_ack',
] as const satisfies RpcEnvelope['type'][];
