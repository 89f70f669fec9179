/*
 * Handles two settings requests by passing the new value straight to the object in this process
 * that applies it.
 */
import { setKeepAwakeWhileRunning } from '@orvik/shared/config/settings';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { NetworkProxy } from '../network-proxy.ts';
import type { PowerManager } from '../power.ts';

/** Settings that take effect in this process at once. */
export function registerSettingsGuiHandlers(
  server: Pick<RpcServer, 'handle'>,
  { power, networkProxy }: { power: Pick<PowerManager, 'setKeepAwake'>; networkProxy: Pick<NetworkProxy, 'update'> },
): void {
  // Anything but `true` counts as off, for the stored value and the running one alike, so the two
  // agree.
  server.handle('power:setKeepAwake', (_context, enabled) => {
    setKeepAwakeWhileRunning(enabled === true);
    power.setKeepAwake(enabled === true);
  });
  server.handle('settings:setNetworkProxy', (_context, settings) => networkProxy.update(settings));
}
