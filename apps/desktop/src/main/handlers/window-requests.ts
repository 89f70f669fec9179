import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { WindowManager } from '../window-manager.ts';

/**
 * Registers handlers of requests that act on this machine's desktop: only windows of this process may make them, not the
 * other clients of the server.
 */
export type HandleWindowRequest = RpcServer['handle'];

export function restrictToWindows(server: RpcServer, windows: WindowManager): HandleWindowRequest {
  return (channel, handler) => {
    server.handle(channel, (context, ...args) => {
      windows.getCaller(context);
      return handler(context, ...args);
    });
  };
}
