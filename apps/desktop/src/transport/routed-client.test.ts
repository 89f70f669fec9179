/*
 * Runs `RoutedClient` against two real WebSocket servers in this process, `home` for the local
 * side and `away` for the remote one. Each answers with its own name and the workspace of the
 * calling connection, so a result such as `away R` shows both where a call went and under which
 * id. Switching goes through `home`, whose reply makes the client open or drop its connection to
 * `away`.
 */
import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import { WsRpcServer } from '@orvik/server-core/transport/server';
import type { RpcChannel } from '@orvik/shared/protocol/channels';
import type { RpcRequestContext } from '@orvik/shared/protocol/rpc';
import { afterEach, expect, it, vi } from 'vitest';
import { RoutedClient } from './routed-client.ts';

const cleanUp: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list as well, so the next test does not end the same things again.
  for (const end of cleanUp.splice(0)) end();
});

/** A server that tells what reaches it, and from which workspace. */
async function serve(name: string) {
  const server = new WsRpcServer();
  cleanUp.push(() => server.close());
  await server.listen();
  const calls: unknown[][] = [];
  const record = (channel: RpcChannel) =>
    server.handle(channel, (context: RpcRequestContext, ...args: unknown[]) => {
      calls.push([channel, ...args]);
      // `JSON.parse` returns `any`, which fits the result type of whichever channel is recorded.
      return JSON.parse(JSON.stringify(`${name} ${context.workspaceId}`));
    });
  record('sessions:get');
  record('pages:get');
  record('theme:getColorTheme');
  return { server, calls, url: `ws://127.0.0.1:${server.port}` };
}

async function setUp() {
  const home = await serve('home');
  const away = await serve('away');
  // Only `L` lies on the other server, where it is called `R`; any other id leads back to `home`.
  // The connection's workspace is updated in both cases, so channels that stay local see the new
  // id.
  home.server.handle('window:switchWorkspace', ({ clientId }, workspaceId) => {
    home.server.updateClientWorkspace(clientId, workspaceId);
    const isRemote = workspaceId === 'L';
    return { workspaceId, remoteServer: isRemote ? { url: away.url, remoteWorkspaceId: 'R' } : null };
  });
  const create = (url: string, workspaceId: string) => {
    const client = new WsRpcClient(url, { workspaceId, openSocket: openNodeSocket });
    cleanUp.push(() => client.destroy());
    return client;
  };
  const local = create(home.url, 'first');
  local.connect();
  // Both roles start on the same connection and without `ids`, so arguments pass unchanged until
  // the first switch.
  const client = new RoutedClient({
    local,
    workspace: local,
    createRemote: (server) => create(server.url, server.remoteWorkspaceId),
  });
  return { home, away, client, local };
}

it('follows the window to a workspace on another server and back', async () => {
  const { home, away, client, local } = await setUp();
  const reconnected = vi.fn();
  const heard = vi.fn();
  const themes = vi.fn();
  const states: string[] = [];
  client.on('__transport:reconnected', reconnected);
  const stop = client.on('labels:changed', heard);
  client.on('theme:preferencesChanged', themes);
  client.handleCapability('client:openPath', () => 'opened');
  client.onConnectionStateChanged(({ mode, url, status }) => states.push(`${mode} ${url} ${status}`));
  await expect(client.invoke('sessions:get')).resolves.toBe('home first');

  await client.invoke('window:switchWorkspace', 'L');
  const request = { workspaceId: 'L', a: 1 };
  // The bare id and the `workspaceId` property are renamed to `R`, but the `L` inside the array
  // stays, because renaming does not look into arrays.
  await expect(client.invoke('pages:get', 'L', request, ['L'])).resolves.toBe('away R');
  expect(away.calls).toEqual([['pages:get', 'R', { workspaceId: 'R', a: 1 }, ['L']]]);
  // Renaming copies the object, so the caller's own request keeps the local id.
  expect(request).toEqual({ workspaceId: 'L', a: 1 });
  await expect(client.invoke('theme:getColorTheme')).resolves.toBe('home L');
  expect(reconnected.mock.calls).toEqual([[true]]);
  expect(states.at(-1)).toBe(`local ${away.url} connected`);

  // The subscription to labels has moved to `away`, so this push must not be heard. The theme push
  // follows it on the same connection; once `dark` has arrived, a stray label event would have
  // shown up too.
  home.server.push('labels:changed', { to: 'all' }, 'old server');
  home.server.push('theme:preferencesChanged', { to: 'all' }, 'dark');
  away.server.push('labels:changed', { to: 'all' }, 'R');
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith('L'));
  await vi.waitFor(() => expect(themes).toHaveBeenCalledWith('dark'));
  expect(heard).toHaveBeenCalledOnce();

  await client.invoke('window:switchWorkspace', 'M');
  // Going back to a local workspace destroys the remote connection.
  await vi.waitFor(() => expect(away.server.getConnectedClientCount()).toBe(0));
  // The way back reuses the open local connection and emits no reconnect event, unlike a switch to
  // a remote workspace.
  expect(reconnected).toHaveBeenCalledOnce();
  expect(client.getConnectionState().url).toBe(home.url);
  home.server.push('labels:changed', { to: 'all' }, 'M');
  await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith('M'));
  stop();
  home.server.push('labels:changed', { to: 'all' }, 'unheard');

  // The connection that comes back belongs to the workspace that is shown now.
  local.reconnectNow();
  await vi.waitFor(() => expect(reconnected).toHaveBeenCalledTimes(2));
  await expect(client.invoke('sessions:get')).resolves.toBe('home M');
  // The two are `L` and `M`; the push after `stop()` added none.
  expect(heard).toHaveBeenCalledTimes(2);
});

it('replaces the connection on every change to a remote workspace, and keeps all as it is when one fails', async () => {
  const { home, away, client } = await setUp();
  await client.invoke('window:switchWorkspace', 'L');
  await expect(client.invoke('sessions:get')).resolves.toBe('away R');
  const reconnected = vi.fn();
  client.on('__transport:reconnected', reconnected);
  // The same workspace again still gets a new connection; the count of 1 below shows that the
  // former one was closed.
  await client.invoke('window:switchWorkspace', 'L');
  await vi.waitFor(() => expect(reconnected).toHaveBeenCalledOnce());
  await vi.waitFor(() => expect(away.server.getConnectedClientCount()).toBe(1));

  // The switch is asked of `home` first, so its failure rejects before any connection or id is
  // replaced.
  home.server.close();
  await expect(client.invoke('window:switchWorkspace', 'M')).rejects.toThrow();
  await expect(client.invoke('sessions:get')).resolves.toBe('away R');
});
