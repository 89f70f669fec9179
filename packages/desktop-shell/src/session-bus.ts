import type { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createClient, type MessageBus } from '@homebridge/dbus-native';

declare module '@homebridge/dbus-native' {
  interface MessageBus {
    /** Given by the bus once it has answered the first message. */
    name?: string;
    signals: EventEmitter;
    mangle(path: string, busInterface: string, member: string): string;
    sendSignal(path: string, busInterface: string, member: string, signature: string, body: unknown[]): void;
    addMatch(rule: string, callback: (error: BusError | null) => void): void;
  }
  interface BusError {
    name: string;
    message: string;
  }
  function createClient(options: { socket?: string; busAddress?: string }): MessageBus;
}

/** A service of the desktop: its name on the bus, and the object and interface that are called. */
export interface BusObject {
  destination: string;
  path: string;
  interface: string;
}

/** A value whose type travels with it: the type's signature and the value. */
export type Variant = [signature: string, value: unknown];

const DAEMON: BusObject = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** The bus on which the user's desktop offers its services. */
export class SessionBus {
  readonly #bus: MessageBus;
  readonly #waiting = new Set<(error: Error) => void>();
  #isClosed = false;

  /** Null where there is no bus. */
  static async connect(env: NodeJS.ProcessEnv = process.env): Promise<SessionBus | null> {
    const address = findAddress(env);
    if (!address) return null;
    const bus = new SessionBus(createClient(address));
    try {
      await bus.call(DAEMON, 'GetId');
      return bus;
    } catch {
      bus.close();
      return null;
    }
  }

  private constructor(bus: MessageBus) {
    this.#bus = bus;
    for (const event of ['error', 'end']) bus.connection.on(event, () => this.#end());
  }

  /** This connection's own name. */
  get name(): string {
    return this.#bus.name ?? '';
  }

  /** Resolves with the values of the answer. */
  call(object: BusObject, member: string, signature = '', body: unknown[] = []): Promise<unknown[]> {
    if (this.#isClosed) return Promise.reject(new Error('The session bus is gone'));
    const { promise, resolve, reject } = Promise.withResolvers<unknown[]>();
    this.#waiting.add(reject);
    const message = { ...object, member, ...(signature && { signature, body }) };
    this.#bus.invoke(message, (error, ...values) => {
      this.#waiting.delete(reject);
      if (error) reject(new Error(`${object.interface}.${member}: ${error.message || error.name}`));
      else resolve(values);
    });
    return promise;
  }

  /** Whether a service runs, or would be started by a call. */
  async hasService(name: string): Promise<boolean> {
    const lists = await Promise.all([this.call(DAEMON, 'ListNames'), this.call(DAEMON, 'ListActivatableNames')]);
    return lists.some(([names]) => Array.isArray(names) && names.includes(name));
  }

  /** Resolves once signals arrive, with the function that stops listening. */
  async onSignal(object: BusObject, member: string, listener: (...values: unknown[]) => void): Promise<() => void> {
    const key = this.#bus.mangle(object.path, object.interface, member);
    const deliver = (body: unknown[]) => listener(...(body ?? []));
    this.#bus.signals.on(key, deliver);
    const rule = `type='signal',sender='${object.destination}',path='${object.path}',interface='${object.interface}',member='${member}'`;
    await this.call(DAEMON, 'AddMatch', 's', [rule]);
    return () => {
      this.#bus.signals.off(key, deliver);
      this.call(DAEMON, 'RemoveMatch', 's', [rule]).catch(() => {});
    };
  }

  sendSignal(path: string, busInterface: string, member: string, signature: string, body: unknown[]): void {
    if (!this.#isClosed) this.#bus.sendSignal(path, busInterface, member, signature, body);
  }

  close(): void {
    this.#end();
    this.#bus.connection.stream.destroy();
  }

  #end(): void {
    this.#isClosed = true;
    for (const reject of this.#waiting) reject(new Error('The session bus is gone'));
    this.#waiting.clear();
  }
}

/** The value inside a variant as the library reads it: `[type, [value]]`. */
export function unwrap(variant: unknown): unknown {
  return Array.isArray(variant) && Array.isArray(variant[1]) ? variant[1][0] : undefined;
}

function findAddress(env: NodeJS.ProcessEnv): { socket: string } | { busAddress: string } | null {
  const address = env.DBUS_SESSION_BUS_ADDRESS;
  // The library has no way of its own to the kernel's nameless sockets.
  const abstract = address?.match(/^unix:abstract=([^,;]+)/)?.[1];
  if (abstract) return { socket: `\0${abstract}` };
  if (address && /^(unix|tcp):/.test(address)) return { busAddress: address };
  const socket = env.XDG_RUNTIME_DIR && join(env.XDG_RUNTIME_DIR, 'bus');
  return socket && existsSync(socket) ? { socket } : null;
}
