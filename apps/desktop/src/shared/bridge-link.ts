import { decodeWireValue, encodeWireValue } from '@orvik/server-core/transport/codec';
import { toWireError, type WireError } from '@orvik/shared/protocol/envelope';
import type { BridgeSettings, HostEvents, HostNotices, HostRequests } from './host-channels.ts';

/** Global function of the page that takes its messages to the host; the browser's binding. */
export const HOST_BINDING = '__orvikHost';
/** Global function of the page that takes the host's messages. */
export const PAGE_RECEIVER = '__orvikPage';
/** Global under which the built bridge offers its start function, inside the script that holds it. */
export const BRIDGE_GLOBAL = 'orvikBridge';

/** A request of the page, or a notice when it has no id. */
export interface PageMessage {
  /** Never used again, not even by the page after a reload. */
  id?: string | undefined;
  channel: string;
  args: unknown[];
}

/** The answer to a request of the page, or an event. */
export type HostMessage =
  { id: string; result?: unknown; error?: WireError | undefined } | { channel: string; args: unknown[] };

/** What the host does for a window; handlers check what comes from the page. */
export type HostHandlers = {
  [C in keyof HostRequests]?: (
    ...args: Parameters<HostRequests[C]>
  ) => ReturnType<HostRequests[C]> | Promise<ReturnType<HostRequests[C]>>;
} & { [C in keyof HostNotices]?: (...args: HostNotices[C]) => void };

/** The script to install before a window's page: the built bridge with its settings, out of the page's reach. */
export function composeBridgeScript(bundle: string, settings: BridgeSettings): string {
  return `(() => {\n${bundle}\n${BRIDGE_GLOBAL}.start(${JSON.stringify(settings)});\n})();`;
}

/** The host's end of the line to one window's bridge. */
export class BridgeLink {
  readonly #evaluate: (expression: string) => Promise<unknown>;
  readonly #handlers: HostHandlers;

  /** `evaluate` runs an expression in the window's page. */
  constructor(evaluate: (expression: string) => Promise<unknown>, handlers: HostHandlers) {
    this.#evaluate = evaluate;
    this.#handlers = handlers;
  }

  /** Takes what the page gave to {@link HOST_BINDING}; the caller makes sure that it was the window's own page. */
  async receive(text: string): Promise<void> {
    const { id, channel, args } = parsePageMessage(text);
    try {
      const handler: unknown = Object.hasOwn(this.#handlers, channel) && Reflect.get(this.#handlers, channel);
      if (typeof handler !== 'function') throw new Error(`No handler for: ${channel}`);
      const result: unknown = await handler(...args);
      if (id) await this.#deliver({ id, result });
    } catch (error) {
      if (!id) throw error;
      await this.#deliver({ id, error: toWireError(error) });
    }
  }

  async send<C extends keyof HostEvents>(channel: C, ...args: HostEvents[C]): Promise<void> {
    await this.#deliver({ channel, args });
  }

  async #deliver(message: HostMessage): Promise<void> {
    await this.#evaluate(`${PAGE_RECEIVER}(${JSON.stringify(writeMessage(message))})`);
  }
}

export function writeMessage(message: PageMessage | HostMessage): string {
  return JSON.stringify(encodeWireValue(message));
}

export function readMessage(text: string): unknown {
  return decodeWireValue(JSON.parse(text));
}

function parsePageMessage(text: string): PageMessage {
  const message = readMessage(text);
  if (typeof message !== 'object' || message === null) throw new Error('Page message is no record');
  const { id, channel, args } = message as Partial<Record<keyof PageMessage, unknown>>;
  if (typeof channel !== 'string' || !Array.isArray(args)) throw new Error('Page message has no channel or arguments');
  return { id: typeof id === 'string' ? id : undefined, channel, args };
}
