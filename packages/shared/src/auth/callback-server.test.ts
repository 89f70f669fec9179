import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { createCallbackServer } from './callback-server.ts';

/** A server on a port that nobody else tries: the usual ones belong to every sign-in of this machine. */
async function occupyPort() {
  const server = createServer().listen(0, 'localhost');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { port, free: () => new Promise((resolve) => server.close(resolve)) };
}

test('takes the first redirect, shows how it ended, and frees the port', async () => {
  const { port, free } = await occupyPort();
  await free();
  const { url, promise } = await createCallbackServer({ port });
  expect((await fetch(`${url}/favicon.ico`)).status).toBe(404);
  const page = await fetch(`${url}/callback?error=denied&error_description=%3Cb%3Eno&code=1&code=2`);
  expect(await page.text()).toContain('Authorization failed: &#60;b&#62;no');
  expect(await promise).toEqual({ query: { error: 'denied', error_description: '<b>no', code: '2' } });
  await expect(fetch(url)).rejects.toThrow();
});

test('takes the next port when one is in use, unless it must be that one', async () => {
  const [first, second] = [await createCallbackServer(), await createCallbackServer()];
  expect(second.url).not.toBe(first.url);
  first.close();
  second.close();

  const { port, free } = await occupyPort();
  await expect(createCallbackServer({ port })).rejects.toThrow(`Port ${port} is already in use`);
  await free();
  const server = await createCallbackServer({ port, callbackPaths: ['/auth/callback'] });
  expect((await fetch(`${server.url}/callback`)).status).toBe(404);
  server.close();
  (await createCallbackServer({ port })).close();
});
