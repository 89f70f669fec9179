/*
 * Starts a headless browser with a throwaway profile and hands out one page of it that can be
 * filled, queried, printed and captured. Commands go over the browser's pipe to a session attached
 * to a single blank tab. The proxy flags and the request interception both have to be in place
 * before the caller sets content. Whoever gets the page must dispose of it, which ends the browser
 * and deletes the profile.
 */
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startBrowser } from './browser-process.ts';
import type { HiddenPage } from './shell-host.ts';

/** A page in a browser of its own: one that has windows can neither print nor capture what it does not show. */
export async function openHiddenPage(size: { width: number; height: number }): Promise<HiddenPage> {
  const profile = mkdtempSync(join(tmpdir(), 'orvik-page-'));
  const browser = await startBrowser(profile, [
    '--headless',
    '--hide-scrollbars',
    '--force-color-profile=srgb',
    // Nothing listens there, so neither requests nor sockets of the page get out.
    '--proxy-server=http://127.0.0.1:1',
    '--proxy-bypass-list=<-loopback>',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  ]);
  // The browser goes first, since it may still write to its profile while it runs.
  const dispose = async () => {
    await browser.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const root = browser.pipe.browser;
    const { targetId } = await root.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const session = browser.pipe.session(sessionId);
    // Listens before interception is enabled below, because a paused request hangs until somebody
    // answers it. A failure to answer is ignored, as the page may be gone by then.
    session.on('Fetch.requestPaused', ({ requestId }) => {
      session.send('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' }).catch(() => {});
    });
    await session.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false });
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    return {
      async setContent(html) {
        // The listener is added after document.open(), which removes the listeners a window had.
        // The promise resolves on load, so a caller can print or capture straight afterwards.
        await session.evaluate(`new Promise((resolve) => {
          document.open();
          addEventListener('load', () => resolve(), { once: true });
          document.write(${JSON.stringify(html)});
          document.close();
        })`);
      },
      evaluate: (expression) => session.evaluate(expression),
      async printPdf({ landscape }) {
        // Paper sizes are in inches here, hence A4's millimetres divided by 25.4.
        const { data } = await session.send('Page.printToPDF', {
          landscape,
          printBackground: true,
          paperWidth: 210 / 25.4,
          paperHeight: 297 / 25.4,
          marginTop: 0,
          marginBottom: 0,
          marginLeft: 0,
          marginRight: 0,
        });
        return Buffer.from(data, 'base64');
      },
      async capture() {
        const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
        return Buffer.from(data, 'base64');
      },
      dispose,
    };
  } catch (error) {
    await dispose();
    throw error;
  }
}
