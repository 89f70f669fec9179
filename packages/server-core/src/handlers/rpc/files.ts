import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { HandlerDeps } from '../deps.ts';

export function registerFilesHandlers(_server: RpcServer, _deps: HandlerDeps): void {}
