import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { HandlerDeps } from '../deps.ts';

export function registerLlmConnectionsHandlers(_server: RpcServer, _deps: HandlerDeps): void {}
