/*
 * Runs two local servers, one answering "direct" and one "proxied", so the body of a response
 * tells which way a request went. Name lookup is replaced to lead every host to this machine, and
 * the proxy records tunnel requests in `tunnels`. The dispatcher is global to the process, so each
 * test ends by setting it back to direct.
 */
import dns from 'node:dns';
import { once } from 'node:events';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { setFetchProxy } from './fetch-proxy.ts';

const servers: Server[] = [];
async function listen(answer: RequestListener): Promise<number> {
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  const server = createServer(answer).listen(0, '127.0.0.1');
  servers.push(server);
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

let origin: number;
let proxy: number;
const tunnels: string[] = [];
beforeAll(async () => {
  // Every name is this machine.
  vi.spyOn(dns, 'lookup').mockImplementation(((_name: string, _options: object, answer: (...args: unknown[]) => void) =>
    answer(null, [{ address: '127.0.0.1', family: 4 }])) as never);
  origin = await listen((_request, response) => response.end('direct'));
  proxy = await listen((_request, response) => response.end('proxied'));
  // The proxy is the second server started, hence index 1. Refusing the tunnel is enough to show
  // that HTTPS came this way, without a certificate.
  servers[1]?.on('connect', (request, socket) => {
    tunnels.push(request.url ?? '');
    socket.end('HTTP/1.1 502 Refused\r\n\r\n');
  });
});
afterEach(() => setFetchProxy(undefined));
afterAll(() => {
  for (const server of servers) {
    server.close();
    // Connections kept alive by fetch would otherwise hold the servers open.
    server.closeAllConnections();
  }
});

async function get(url: string): Promise<string> {
  return (await fetch(url)).text();
}

test('takes requests through the proxy, except to hosts that are excluded', async () => {
  const httpProxy = `http://127.0.0.1:${proxy}`;
  setFetchProxy({ enabled: true, httpProxy, noProxy: ` .Example.COM , ,localhost:${origin}` });
  expect(await get(`http://api.example.com:${origin}/`)).toBe('direct');
  expect(await get(`http://localhost:${origin}/`)).toBe('direct');
  // The exclusion of localhost names a port, so the same host on port 80 goes through the proxy.
  expect(await get('http://localhost/')).toBe('proxied');
  // The name ends in "example.com" but lacks the dot before it, so it is no subdomain.
  expect(await get(`http://badexample.com:${origin}/`)).toBe('proxied');
  await expect(get('https://model.test/')).rejects.toThrow();
  expect(tunnels).toEqual(['model.test:443']);

  // A proxy for HTTPS alone leaves plain HTTP direct.
  setFetchProxy({ enabled: true, httpsProxy: httpProxy });
  expect(await get(`http://model.test:${origin}/`)).toBe('direct');
  setFetchProxy({ enabled: false, httpProxy });
  expect(await get(`http://model.test:${origin}/`)).toBe('direct');
});

test('lets requests end that were on their way when the settings changed', async () => {
  const arrived = Promise.withResolvers<void>();
  const changed = Promise.withResolvers<void>();
  const slow = await listen(async (_request, response) => {
    arrived.resolve();
    await changed.promise;
    // The redirect is followed after the switch, yet by the dispatcher the request began with;
    // closing that one on a change would break this second hop.
    response.writeHead(302, { Location: `http://127.0.0.1:${origin}/` }).end();
  });
  const answer = get(`http://127.0.0.1:${slow}/`);
  await arrived.promise;
  setFetchProxy({ enabled: true, httpProxy: `http://127.0.0.1:${proxy}` });
  changed.resolve();
  expect(await answer).toBe('direct');
});

// The first address parses, but with "proxy.corp:" as its protocol; the second and the last don't
// parse at all, and "ftp:" is not an accepted protocol.
test.each(['proxy.corp:8080', '127.0.0.1:8080', 'ftp://proxy', 'http://'])('refuses the address %s', (httpProxy) => {
  expect(() => setFetchProxy({ enabled: true, httpProxy })).toThrow('Write it as http://host:port');
});
