import { createClient, type MessageBus } from '@homebridge/dbus-native';
import type { BusObject } from './session-bus.ts';

declare module '@homebridge/dbus-native' {
  interface MessageBus {
    requestName(name: string, flags: number, callback: (error: unknown) => void): void;
    setMethodCallHandler(
      path: string,
      busInterface: string,
      member: string,
      handler: [answer: (...args: unknown[]) => unknown, resultSignature: string],
    ): void;
  }
}

/** Stands in for a service of the desktop on a private bus, for tests. */
export class FakeService {
  /** Members that were called, with their arguments. */
  readonly calls: unknown[][] = [];
  readonly #bus: MessageBus;
  readonly #object: BusObject;

  /** `answers` holds the signature and value of each member's answer. */
  static async start(
    busAddress: string,
    object: BusObject,
    answers: Record<string, [signature: string, value: unknown]>,
  ): Promise<FakeService> {
    const bus = createClient({ busAddress });
    const service = new FakeService(bus, object);
    for (const [member, [signature, value]] of Object.entries(answers)) {
      const answer = (...args: unknown[]) => {
        // The last argument is the message itself.
        service.calls.push([member, ...args.slice(0, -1)]);
        return value;
      };
      bus.setMethodCallHandler(object.path, object.interface, member, [answer, signature]);
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    bus.requestName(object.destination, 0, (error) => (error ? reject(error) : resolve()));
    await promise;
    return service;
  }

  private constructor(bus: MessageBus, object: BusObject) {
    this.#bus = bus;
    this.#object = object;
  }

  /** Tells everybody on the bus; from another object of the service when a path is given. */
  signal(member: string, signature: string, body: unknown[], { path, interface: name } = this.#object): void {
    this.#bus.sendSignal(path, name, member, signature, body);
  }

  stop(): void {
    this.#bus.connection.stream.destroy();
  }
}
