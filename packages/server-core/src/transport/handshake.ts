import { CodedError, PROTOCOL_VERSION, type RpcHandshake } from '@orvik/shared/protocol/envelope';

/** What a token proves: nothing, access, or being a certain window of this process. */
export type TokenVerdict = boolean | { webContentsId: number };

export interface AuthOptions {
  /** When false every client is accepted, and a window's number is taken as the client says. */
  requireAuth?: boolean | undefined;
  validateToken?: ((token: string) => TokenVerdict | Promise<TokenVerdict>) | undefined;
  /** Gets the whole Cookie header of the upgrade request. */
  validateSessionCookie?: ((cookie: string) => boolean | Promise<boolean>) | undefined;
}

/** What a client says about itself. Members of another type than expected count as absent. */
export interface ClientIdentity {
  workspaceId: string | null;
  /** Claimed, not proved. */
  webContentsId: number | null;
}

export function readIdentity(handshake: RpcHandshake): ClientIdentity {
  const { workspaceId, webContentsId } = handshake;
  return {
    workspaceId: typeof workspaceId === 'string' && workspaceId !== '' ? workspaceId : null,
    webContentsId: Number.isInteger(webContentsId) ? (webContentsId ?? null) : null,
  };
}

export function readCapabilities({ clientCapabilities }: RpcHandshake): string[] {
  return Array.isArray(clientCapabilities) ? clientCapabilities.filter((name) => typeof name === 'string') : [];
}

/** Fails unless the client speaks the same major version. */
export function checkVersion({ protocolVersion }: RpcHandshake): void {
  if (typeof protocolVersion !== 'string' || protocolVersion === '') {
    throw new CodedError(
      'PROTOCOL_VERSION_UNSUPPORTED',
      `Missing protocolVersion. Server protocol ${PROTOCOL_VERSION}`,
    );
  }
  if (Number.parseInt(protocolVersion, 10) !== Number.parseInt(PROTOCOL_VERSION, 10)) {
    throw new CodedError(
      'PROTOCOL_VERSION_UNSUPPORTED',
      `Server protocol ${PROTOCOL_VERSION}, client ${protocolVersion}`,
    );
  }
}

/** Fails unless the token or the cookie is good; returns the number of the window that the client proved to be. */
export async function authenticate(
  handshake: RpcHandshake,
  cookie: string | undefined,
  options: AuthOptions,
): Promise<number | null> {
  if (!options.requireAuth) return readIdentity(handshake).webContentsId;
  const token = typeof handshake.token === 'string' ? handshake.token : '';
  const verdict = token !== '' && (await options.validateToken?.(token));
  if (typeof verdict === 'object') return verdict.webContentsId;
  if (verdict || (cookie && (await options.validateSessionCookie?.(cookie)))) return null;
  throw new CodedError('AUTH_FAILED', token ? 'Invalid token' : 'Token required');
}
