import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { createCallbackServer } from './callback-server.ts';

test('takes the first redirect, shows how it ended, and frees the port', async () => {
  const { url, promise } = await createCallbackServer();
  expect((await fetch(`${url}/favicon.ico`)).status).toBe(404);
  const page = await fetch(`${url}/callback?error=denied&error_description=%3Cb%3Eno&code=1&code=2`);
  expect(await page.text()).toContain('Authorization failed: &#60;b&#62;no');
  expect(await promise).toEqual({ query: { error: 'denied', error_description: '<b>no', code: '2' } });
  await expect(fetch(url)).rejects.toThrow();
});

test('takes the next port when one is in use, unless it must be that one', async () => {
  const first = await createCallbackServer();
  const second = await createCallbackServer();
  const port = Number(new URL(first.url).port);
  expect(new URL(second.url).port).not.toBe(String(port));
  await expect(createCallbackServer({ port })).rejects.toThrow(`Port ${port} is already in use`);
  first.close();
  const again = await createCallbackServer({ port, callbackPaths: ['/auth/callback'] });
  expect((await fetch(`${again.url}/callback`)).status).toBe(404);
  again.close();
  second.close();
  await new Promise<void>((resolve) => {
    const free = createServer().listen(port, 'localhost', () => free.close(() => resolve()));
  });
});
