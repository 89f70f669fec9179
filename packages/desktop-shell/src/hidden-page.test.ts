/*
 * Opens a hidden page whose markup tries an image, a fetch and a web socket against a local
 * server, and expects that server to count no request. The same page is then captured and printed,
 * so both outputs are checked on a page that was cut off from the network.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it } from 'vitest';
import { openHiddenPage } from './hidden-page.ts';

it('prints and captures a page that reaches nothing outside itself', async () => {
  let requests = 0;
  const server = createServer((_request, response) => {
    requests++;
    response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const page = await openHiddenPage({ width: 300, height: 200 });
  try {
    await page.setContent(`<!doctype html><title>Plan</title><body style="background: red">
      <img src="http://${address}/image.png"><script>
        const tried = Promise.allSettled([
          fetch('http://${address}/data'),
          new Promise((resolve, reject) => {
            const socket = new WebSocket('ws://${address}/');
            socket.onopen = resolve;
            socket.onerror = reject;
          }),
        ]);
      </script>`);
    const results = await page.evaluate('tried.then((all) => all.map(({ status }) => status))');
    expect(results).toEqual(['rejected', 'rejected']);
    expect(requests).toBe(0);
    // A PNG has 8 bytes of signature, 4 of length and 4 of chunk type before its header data, so
    // width stands at byte 16 and height at 20.
    const picture = Buffer.from(await page.capture());
    expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([300, 200]);
    const pdf = Buffer.from(await page.printPdf({ landscape: true })).toString('latin1');
    expect(pdf.slice(0, 5)).toBe('%PDF-');
    // A4 on its side in points: 297 / 25.4 * 72 is about 841.9, and 210 / 25.4 * 72 about 595.3.
    expect(pdf).toMatch(/\/MediaBox \[0 0 84\d(\.\d+)? 59\d(\.\d+)?\]/);
  } finally {
    await page.dispose();
    server.close();
  }
});
