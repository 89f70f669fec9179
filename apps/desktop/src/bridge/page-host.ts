/*
 * Carries requests, notices and events between the page and its host as text messages. A request
 * is kept under a random id, posted through the binding, and settled when a message with that id
 * comes in through the page's receiver function. An incoming message with a channel is an event
 * instead and goes to that channel's listeners.
 */
import { RemoteError } from '@orvik/shared/protocol/envelope';
import { HOST_BINDING, type HostMessage, PAGE_RECEIVER, readMessage, writeMessage } from '../shared/bridge-link.ts';
import type { BridgeSettings, HostEvents, HostNotices, HostRequests } from '../shared/host-channels.ts';
import type { BridgeHost } from './bridge-host.ts';

/** Reaches the host from a page of the installed browser, through the binding that the host has put there. */
export class PageHost implements BridgeHost {
  readonly settings: BridgeSettings;
  readonly #post: (text: string) => void;
  readonly #waiting = new Map<string, PromiseWithResolvers<unknown>>();
  readonly #listeners = new Map<string, Set<(args: unknown[]) => void>>();

  constructor(settings: BridgeSettings) {
    this.settings = settings;
    const binding: unknown = Reflect.get(window, HOST_BINDING);
    if (typeof binding !== 'function') throw new Error('This page has no line to its host');
    this.#post = (text) => binding(text);
    Object.defineProperty(window, PAGE_RECEIVER, { value: (text: string) => this.#receive(text) });
  }

  async request<C extends keyof HostRequests>(
    channel: C,
    ...args: Parameters<HostRequests[C]>
  ): Promise<ReturnType<HostRequests[C]>> {
    const id = crypto.randomUUID();
    const answer = Promise.withResolvers<unknown>();
    // Stored before posting, so that the answer finds its promise however soon it comes.
    this.#waiting.set(id, answer);
    this.#post(writeMessage({ id, channel, args }));
    // The host's handler promises this type.
    return (await answer.promise) as ReturnType<HostRequests[C]>;
  }

  notify<C extends keyof HostNotices>(channel: C, ...args: HostNotices[C]): void {
    this.#post(writeMessage({ channel, args }));
  }

  on<C extends keyof HostEvents>(channel: C, listener: (...args: HostEvents[C]) => void): () => void {
    // Each call gets its own wrapper, so a listener added twice is called twice, and each returned
    // function removes just its own entry.
    const deliver = (args: unknown[]) => listener(...(args as HostEvents[C]));
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(deliver));
    return () => listeners.delete(deliver);
  }

  #receive(text: string): void {
    const message = readMessage(text) as HostMessage;
    if ('channel' in message) {
      // Goes over a copy, so listeners added or removed during delivery don't change this round.
      for (const deliver of [...(this.#listeners.get(message.channel) ?? [])]) deliver(message.args);
      return;
    }
    // The entry goes with its first answer; a message with an unknown id finds nothing and is
    // dropped.
    const answer = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) answer?.reject(new RemoteError(message.error));
    else answer?.resolve(message.result);
  }
}
