/*
 * Sorts connection failures into kinds with two tables, one for named codes and one for socket
 * close numbers. An error derives its kind from its code unless the caller passes one, and what
 * neither table knows becomes `unknown`.
 */
import type { TransportConnectionState, TransportErrorKind } from '@orvik/shared/protocol/rpc';

/** Why a connection could not be made or was lost. */
export class ConnectionError extends Error {
  override readonly name = 'ConnectionError';
  readonly kind: TransportErrorKind;
  readonly code: string | undefined;

  constructor(message: string, code?: string, kind = classifyErrorKindFromCode(code)) {
    super(message);
    this.code = code;
    this.kind = kind;
  }
}

export function toLastError({ kind, message, code }: ConnectionError): TransportConnectionState['lastError'] {
  return { kind, message, code };
}

export function classifyErrorKindFromCode(code: unknown): TransportErrorKind {
  const name = typeof code === 'string' ? code.toUpperCase() : '';
  // A close number travels inside the name: `WS_CLOSE_4005` yields 4005 and so `auth`. Other names
  // miss the pattern and go to the table of names.
  const closeCode = /^WS_CLOSE_(\d+)$/.exec(name)?.[1];
  return closeCode ? classifyErrorKindFromCloseCode(Number(closeCode)) : (KIND_BY_CODE.get(name) ?? 'unknown');
}

export function classifyErrorKindFromCloseCode(code: number | undefined): TransportErrorKind {
  // Without a code the lookup uses 0, which has no entry.
  return KIND_BY_CLOSE_CODE.get(code ?? 0) ?? 'unknown';
}

const KIND_BY_CODE: ReadonlyMap<string, TransportErrorKind> = new Map([
  ['AUTH_FAILED', 'auth'],
  ['PROTOCOL_VERSION_UNSUPPORTED', 'protocol'],
  ['HANDSHAKE_TIMEOUT', 'timeout'],
  ['REQUEST_TIMEOUT', 'timeout'],
  ['CLIENT_REQUEST_TIMEOUT', 'timeout'],
  ['WS_ERROR', 'network'],
  ['CHANNEL_NOT_FOUND', 'server'],
  ['HANDLER_ERROR', 'server'],
]);

const KIND_BY_CLOSE_CODE: ReadonlyMap<number, TransportErrorKind> = new Map([
  [4005, 'auth'],
  [4004, 'protocol'],
  [4001, 'timeout'],
  [1006, 'network'],
  [1001, 'network'],
]);
