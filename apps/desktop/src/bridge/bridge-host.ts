import type { BridgeSettings, HostEvents, HostNotices, HostRequests } from '../shared/host-channels.ts';

/** What the bridge needs of the process behind its window. */
export interface BridgeHost {
  readonly settings: BridgeSettings;
  request<C extends keyof HostRequests>(
    channel: C,
    ...args: Parameters<HostRequests[C]>
  ): Promise<ReturnType<HostRequests[C]>>;
  notify<C extends keyof HostNotices>(channel: C, ...args: HostNotices[C]): void;
  /** Returns the function that stops listening. */
  on<C extends keyof HostEvents>(channel: C, listener: (...args: HostEvents[C]) => void): () => void;
}
