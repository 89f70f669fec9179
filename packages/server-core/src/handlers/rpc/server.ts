import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { HandlerDeps } from '../deps.ts';

/** The running server, as it describes itself to clients. */
export interface ServerHandlerContext {
  serverId: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  getConnectedClientCount: () => number;
}

export function registerServerHandlers(_server: RpcServer, _deps: HandlerDeps, _context: ServerHandlerContext): void {}
