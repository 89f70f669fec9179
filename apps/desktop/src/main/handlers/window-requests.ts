import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { WindowManager } from '../window-manager.ts';

/**
 * The server as handlers see it whose requests act on this machine's desktop: only windows of this process may make
 * them, not its other clients.
 */
export function restrictToWindows(server: RpcServer, windows: WindowManager): Pick<RpcServer, 'handle'> {
  return {
    handle: (channel, handler) =>
      server.handle(channel, (context, ...args) => {
        windows.getCaller(context);
        return handler(context, ...args);
      }),
  };
}
