import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { hasErrorCode, messageOf } from '../utils/errors.ts';
import { generateCallbackPage } from './callback-page.ts';

const START_PORT = 6477;
const MAX_PORT_ATTEMPTS = 100;

export interface CallbackServerOptions {
  /** This port alone; otherwise the first free one from 6477 to 6576. */
  port?: number | undefined;
  /** Paths of the redirect; "/", "/callback" and "/oauth/callback" unless given. */
  callbackPaths?: readonly string[] | undefined;
}

export interface OAuthCallbackServer {
  /** Without a path and without a slash at its end. */
  url: string;
  /** Settles with the first redirect, whatever that says. Closing the server leaves it waiting. */
  promise: Promise<{ query: Record<string, string> }>;
  close(): void;
}

/** Listens on this machine for the one redirect that ends a sign-in in the browser. */
export async function createCallbackServer(options: CallbackServerOptions = {}): Promise<OAuthCallbackServer> {
  const { callbackPaths = ['/', '/callback', '/oauth/callback'] } = options;
  const redirect = Promise.withResolvers<{ query: Record<string, string> }>();
  // Whoever only closes the server doesn't wait for it.
  redirect.promise.catch(() => {});
  const server = createServer((request, response) => {
    try {
      const url = new URL(request.url ?? '/', 'http://localhost');
      if (!callbackPaths.includes(url.pathname)) return answer(response, 404, 'Not found');
      const query = Object.fromEntries(url.searchParams);
      answer(response, 200, describeOutcome(query));
      redirect.resolve({ query });
    } catch (error) {
      answer(response, 500, generateCallbackPage({ title: 'Error', isSuccess: false, errorDetail: messageOf(error) }));
      redirect.reject(error);
    }
    server.close();
  });
  const port = await listenOnFreePort(server, options.port);
  server.on('error', redirect.reject);
  return { url: `http://localhost:${port}`, promise: redirect.promise, close: () => server.close() };
}

function describeOutcome({ code, error, error_description }: Record<string, string>): string {
  return generateCallbackPage({
    title: error ? 'Authorization Failed' : 'Authorization Complete',
    isSuccess: Boolean(code) && !error,
    errorDetail: error_description || error,
  });
}

function answer(response: ServerResponse<IncomingMessage>, status: number, body: string): void {
  // A browser would otherwise keep the connection, and with it the port.
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' }).end(body);
}

async function listenOnFreePort(server: Server, fixedPort: number | undefined): Promise<number> {
  const last = START_PORT + MAX_PORT_ATTEMPTS - 1;
  for (let port = fixedPort ?? START_PORT; port <= (fixedPort ?? last); port++) {
    try {
      server.listen(port, 'localhost');
      await once(server, 'listening');
      return port;
    } catch (error) {
      if (!hasErrorCode(error, 'EADDRINUSE')) throw error;
    }
  }
  throw new Error(
    fixedPort === undefined
      ? `No available port found in range ${START_PORT}-${last}`
      : `Port ${fixedPort} is already in use`,
  );
}
