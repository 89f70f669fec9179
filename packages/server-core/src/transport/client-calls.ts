import { randomUUID } from 'node:crypto';
import { CodedError, RemoteError, type RpcRequest, type RpcResponse } from '@orvik/shared/protocol/envelope';
import { callTimeLimit } from '@orvik/shared/protocol/time-limits';

const CLIENT_CALL_TIMEOUT_MS = 30_000;

interface PendingCall {
  clientId: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout | undefined;
}

/** The server's own requests to its clients, while they wait for an answer. */
export class ClientCalls {
  readonly #pending = new Map<string, PendingCall>();

  call(clientId: string, channel: string, args: unknown[], send: (request: RpcRequest) => void): Promise<unknown> {
    const id = randomUUID();
    return new Promise((resolve, reject) => {
      const limit = callTimeLimit(channel, CLIENT_CALL_TIMEOUT_MS);
      const timer =
        limit === null
          ? undefined
          : setTimeout(() => {
              this.#take(id);
              reject(new CodedError('CLIENT_REQUEST_TIMEOUT', `Client request timeout: ${channel} (${limit}ms)`));
            }, limit);
      this.#pending.set(id, { clientId, resolve, reject, timer });
      send({ id, type: 'request', channel, args });
    });
  }

  /** Takes a client's answer; one that belongs to no call of that client is ignored. */
  settle(clientId: string, response: RpcResponse): void {
    if (this.#pending.get(response.id)?.clientId !== clientId) return;
    const call = this.#take(response.id);
    if (response.error) call?.reject(new RemoteError(response.error));
    else call?.resolve(response.result);
  }

  /** Ends the calls of one client, or all of them. */
  fail(message: string, clientId?: string): void {
    for (const [id, call] of this.#pending) {
      if (clientId !== undefined && call.clientId !== clientId) continue;
      this.#take(id);
      call.reject(new CodedError('CLIENT_DISCONNECTED', message));
    }
  }

  #take(id: string): PendingCall | undefined {
    const call = this.#pending.get(id);
    this.#pending.delete(id);
    clearTimeout(call?.timer);
    return call;
  }
}
