/*
 * Turns a nested table of channel names into an object of the same shape whose functions call or
 * subscribe through one client.
 */
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import type { ClientApi } from '../shared/desktop-api.ts';

interface MethodTable {
  readonly [name: string]: string | MethodTable;
}

/** Makes a method of every entry of a table like `CHANNEL_MAP`. */
export function buildClientApi<Table extends MethodTable>(
  client: Pick<RpcClient, 'invoke' | 'on'>,
  table: Table,
): ClientApi<Table> {
  const methods = Object.entries(table).map(([name, entry]) => {
    if (typeof entry !== 'string') return [name, buildClientApi(client, entry)];
    // The key decides, not the channel: `onProgress` would subscribe, while `once` lacks the
    // capital and would invoke.
    if (/^on[A-Z]/.test(name)) return [name, (callback: () => void) => client.on(entry, callback)];
    return [name, (...args: unknown[]) => client.invoke(entry, ...args)];
  });
  return Object.fromEntries(methods);
}
