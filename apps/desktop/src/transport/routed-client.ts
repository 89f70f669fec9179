import type { WsRpcClient } from '@orvik/server-core/transport/client';
import type { WorkspaceRemoteServer } from '@orvik/shared/config/stored-config';
import type { WorkspaceSwitchResult } from '@orvik/shared/protocol/areas/workspaces';
import type { PushArgs, RequestArgs, RequestResult } from '@orvik/shared/protocol/channel-types';
import { RPC_CHANNELS } from '@orvik/shared/protocol/channels';
import { isLocalOnly } from '@orvik/shared/protocol/routing';
import type { RpcClient, TransportConnectionState } from '@orvik/shared/protocol/rpc';

export interface RoutedClientOptions {
  /** Connection to the server of this machine's own process; outlives this client. */
  local: WsRpcClient;
  /** Connection to the server of the shown workspace; the local one for a local workspace. */
  workspace: WsRpcClient;
  /** Set exactly while `workspace` is a remote connection that calls the workspace by another id. */
  ids?: WorkspaceIds | undefined;
  /** Makes the connection to another workspace's server, not yet connecting. Absent where the window stays. */
  createRemote?: ((server: WorkspaceRemoteServer) => WsRpcClient) | undefined;
  /** Which channels the local connection serves. */
  staysLocal?: ((channel: string) => boolean) | undefined;
}

/** What one workspace is called here and on its own server. */
interface WorkspaceIds {
  local: string;
  remote: string;
}

/** A subscription that moves along when the window changes to another server. */
interface Subscription {
  channel: string;
  deliver: (...args: unknown[]) => void;
  stop: () => void;
}

/** The connections of one window behind one face: each channel goes to the server that it belongs to. */
export class RoutedClient implements RpcClient {
  readonly #options: RoutedClientOptions;
  readonly #local: WsRpcClient;
  readonly #subscriptions = new Set<Subscription>();
  readonly #capabilities = new Map<string, (...args: unknown[]) => unknown>();
  readonly #stateListeners = new Set<(state: TransportConnectionState) => void>();
  #workspace: WsRpcClient;
  #ids: WorkspaceIds | undefined;
  #stopWatchingState: () => void = () => {};

  constructor(options: RoutedClientOptions) {
    this.#options = options;
    this.#local = options.local;
    this.#workspace = options.workspace;
    this.#ids = options.ids;
    this.#watchState();
  }

  async invoke<C extends string>(channel: C, ...args: RequestArgs<C>): Promise<RequestResult<C>> {
    const target = this.#target(channel);
    const result = await target.invoke(channel, ...(target === this.#local ? args : this.#toRemote(args)));
    // Before the caller goes on, so that its next call already reaches the new server.
    if (channel === RPC_CHANNELS.window.SWITCH_WORKSPACE) {
      if (target === this.#local) this.#switchWorkspace(result as WorkspaceSwitchResult | undefined);
      // The process of the window has to know as well.
      else await this.#local.invoke<string>(channel, ...args);
    }
    return result;
  }

  on<C extends string>(channel: C, callback: (...args: PushArgs<C>) => void): () => void {
    if (this.#staysLocal(channel)) return this.#local.on(channel, callback);
    const deliver = (...args: unknown[]) => callback(...(this.#toLocal(args) as PushArgs<C>));
    const subscription = { channel, deliver, stop: this.#workspace.on<string>(channel, deliver) };
    this.#subscriptions.add(subscription);
    return () => {
      subscription.stop();
      this.#subscriptions.delete(subscription);
    };
  }

  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    this.#capabilities.set(channel, handler);
    this.#local.handleCapability(channel, handler);
    this.#workspace.handleCapability(channel, handler);
  }

  isChannelAvailable(channel: string): boolean {
    return this.#target(channel).isChannelAvailable(channel);
  }

  /** Of the connection to the workspace's server, as the other operations on the connection. */
  getConnectionState(): TransportConnectionState {
    return this.#workspace.getConnectionState();
  }

  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void {
    this.#stateListeners.add(callback);
    callback(this.getConnectionState());
    return () => this.#stateListeners.delete(callback);
  }

  reconnectNow(): void {
    this.#workspace.reconnectNow();
  }

  #staysLocal(channel: string): boolean {
    return (this.#options.staysLocal ?? isLocalOnly)(channel);
  }

  #target(channel: string): WsRpcClient {
    return this.#staysLocal(channel) ? this.#local : this.#workspace;
  }

  #toRemote<A extends unknown[]>(args: A): A {
    const ids = this.#ids;
    return ids ? (args.map((arg) => renameWorkspace(arg, ids.local, ids.remote)) as A) : args;
  }

  #toLocal(args: unknown[]): unknown[] {
    const ids = this.#ids;
    return ids ? args.map((arg) => renameWorkspace(arg, ids.remote, ids.local)) : args;
  }

  #switchWorkspace(result: WorkspaceSwitchResult | undefined): void {
    if (!result) return;
    const { workspaceId, remoteServer } = result;
    if (remoteServer) {
      const remote = this.#options.createRemote?.(remoteServer);
      if (!remote) return;
      remote.connect();
      this.#replaceWorkspace(remote, { local: workspaceId, remote: remoteServer.remoteWorkspaceId });
      // The page must load everything anew from the server that it has changed to.
      whenConnected(remote, () => remote.emitReconnected(true));
    } else if (this.#workspace !== this.#local) {
      this.#replaceWorkspace(this.#local, undefined);
    }
  }

  #replaceWorkspace(next: WsRpcClient, ids: WorkspaceIds | undefined): void {
    const previous = this.#workspace;
    this.#workspace = next;
    this.#ids = ids;
    for (const [channel, handler] of this.#capabilities) next.handleCapability(channel, handler);
    for (const subscription of this.#subscriptions) {
      const stopPrevious = subscription.stop;
      subscription.stop = next.on<string>(subscription.channel, subscription.deliver);
      stopPrevious();
    }
    this.#watchState();
    if (previous !== this.#local) previous.destroy();
  }

  #watchState(): void {
    this.#stopWatchingState();
    this.#stopWatchingState = this.#workspace.onConnectionStateChanged((state) => {
      for (const listener of [...this.#stateListeners]) {
        try {
          listener({ ...state });
        } catch (error) {
          console.error('Connection listener failed', error);
        }
      }
    });
  }
}

/** Replaces the workspace's id where it is the value itself or its `workspaceId`; nothing deeper is looked at. */
function renameWorkspace(value: unknown, from: string, to: string): unknown {
  if (value === from) return to;
  const isNamed = typeof value === 'object' && value !== null && 'workspaceId' in value && value.workspaceId === from;
  return isNamed ? { ...value, workspaceId: to } : value;
}

/** For a client that has just begun to connect. */
function whenConnected(client: WsRpcClient, react: () => void): void {
  const stop = client.onConnectionStateChanged(({ status }) => {
    if (status !== 'connected') return;
    stop();
    react();
  });
}
