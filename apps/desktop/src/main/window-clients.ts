import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { RpcClientInfo } from '@orvik/server-core/transport/server';
import { withTimeLimit } from '@orvik/shared/utils/waiting';

/** Which client of this process's server is the page of which window. */
export class WindowClients {
  /** A page that connects with one of these proves whose it is. */
  readonly #windows = new Map<string, number>();
  readonly #clients = new Map<number, string>();
  /** Also those of pages that are about to go. */
  readonly #connected = new Set<string>();
  readonly #waiting = new Map<number, PromiseWithResolvers<string | undefined>>();

  /** The token with which the window's page connects, also after a reload. */
  issueToken(windowId: number): string {
    for (const [token, owner] of this.#windows) if (owner === windowId) return token;
    const token = randomUUID();
    this.#windows.set(token, windowId);
    return token;
  }

  /** For the server that the pages connect to. */
  readonly validateToken = (token: string): false | { webContentsId: number } => {
    const webContentsId = this.#windows.get(token);
    return webContentsId !== undefined && { webContentsId };
  };

  readonly connected = ({ clientId, webContentsId }: RpcClientInfo): void => {
    if (webContentsId === null) return;
    this.#clients.set(webContentsId, clientId);
    this.#connected.add(clientId);
    this.#waiting.get(webContentsId)?.resolve(clientId);
    this.#waiting.delete(webContentsId);
  };

  readonly disconnected = (clientId: string): void => {
    this.#connected.delete(clientId);
    for (const [windowId, current] of this.#clients) if (current === clientId) this.#clients.delete(windowId);
  };

  get(windowId: number): string | undefined {
    return this.#clients.get(windowId);
  }

  /** Undefined when the page doesn't connect in time, or its window closes. */
  async waitFor(windowId: number, timeoutMs: number): Promise<string | undefined> {
    const current = this.#clients.get(windowId);
    if (current) return current;
    const waiting = this.#waiting.get(windowId) ?? Promise.withResolvers<string | undefined>();
    this.#waiting.set(windowId, waiting);
    return withTimeLimit(timeoutMs, waiting.promise, () => undefined);
  }

  /** Resolves when no page is connected any more, or the time is up. */
  async allGone(timeoutMs: number): Promise<void> {
    const deadline = Date.now() + timeoutMs;
    while (this.#connected.size > 0 && Date.now() < deadline) await delay(10);
  }

  /** The window is gone, and its token worth nothing. */
  forget(windowId: number): void {
    for (const [token, owner] of this.#windows) if (owner === windowId) this.#windows.delete(token);
    this.#clients.delete(windowId);
    this.#waiting.get(windowId)?.resolve(undefined);
    this.#waiting.delete(windowId);
  }
}
