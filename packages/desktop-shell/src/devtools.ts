import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

interface PipeMessage {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface WaitingCommand extends PromiseWithResolvers<unknown> {
  method: string;
  sessionId: string | undefined;
}

/** The browser's DevTools protocol over its pipe: JSON texts that end with a zero byte. */
export class DevToolsPipe {
  /** Speaks to the browser itself. */
  readonly browser = new DevToolsSession(this, undefined);
  readonly #sessions = new Map<string | undefined, DevToolsSession>([[undefined, this.browser]]);
  readonly #waiting = new Map<number, WaitingCommand>();
  readonly #input: Writable;
  #lastId = 0;
  #isClosed = false;

  /** `input` is written to, `output` is read. */
  constructor(input: Writable, output: Readable) {
    this.#input = input;
    let chunks: Buffer[] = [];
    output.on('data', (data: Buffer) => {
      let start = 0;
      for (let end = data.indexOf(0); end !== -1; end = data.indexOf(0, start)) {
        chunks.push(data.subarray(start, end));
        this.#receive(JSON.parse(Buffer.concat(chunks).toString()));
        chunks = [];
        start = end + 1;
      }
      chunks.push(data.subarray(start));
    });
    output.on('close', () => this.#close());
    // The browser may go while something is being written; the close above tells.
    input.on('error', () => this.#close());
  }

  /** The session with an attached target. */
  session(sessionId: string): DevToolsSession {
    const session = this.#sessions.get(sessionId) ?? new DevToolsSession(this, sessionId);
    this.#sessions.set(sessionId, session);
    return session;
  }

  /** The browser never answers what it was still asked in the session. */
  endSession(sessionId: string): void {
    this.#sessions.delete(sessionId);
    for (const [id, command] of this.#waiting) {
      if (command.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      command.reject(new DevToolsError(`${command.method}: The page is gone`));
    }
  }

  request(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new BrowserGoneError(method));
    const id = ++this.#lastId;
    const answer = { ...Promise.withResolvers<unknown>(), method, sessionId };
    this.#waiting.set(id, answer);
    this.#input.write(`${JSON.stringify({ id, sessionId, method, params })}\0`);
    return answer.promise;
  }

  #receive(message: PipeMessage): void {
    if (message.id === undefined) {
      if (message.method) this.#sessions.get(message.sessionId)?.deliver(message.method, message.params);
      return;
    }
    const answer = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) answer?.reject(new DevToolsError(`${answer.method}: ${message.error.message}`));
    else answer?.resolve(message.result);
  }

  #close(): void {
    this.#isClosed = true;
    for (const { method, reject } of this.#waiting.values()) reject(new BrowserGoneError(method));
    this.#waiting.clear();
  }
}

/** Commands and events of one target. */
export class DevToolsSession {
  readonly #pipe: DevToolsPipe;
  readonly #id: string | undefined;
  readonly #listeners = new Map<string, (params: never) => void>();

  constructor(pipe: DevToolsPipe, id: string | undefined) {
    this.#pipe = pipe;
    this.#id = id;
  }

  async send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    // The protocol's own declaration promises this type.
    return this.#pipe.request(this.#id, method, params[0]) as Promise<Commands[M]['returnType']>;
  }

  /** One listener for each event. */
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): void {
    this.#listeners.set(event, listener);
  }

  deliver(event: string, params: unknown): void {
    this.#listeners.get(event)?.(params as never);
  }

  /** Runs an expression and waits for its promise; fails as the expression does. */
  async evaluate(expression: string, contextId?: number): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      ...(contextId === undefined ? {} : { contextId }),
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
}

/** The browser could not do what it was told; mostly because the page is gone. */
export class DevToolsError extends Error {}

/** The browser itself ended before the answer. */
export class BrowserGoneError extends DevToolsError {
  constructor(method: string) {
    super(`The browser is gone: ${method}`);
  }
}
