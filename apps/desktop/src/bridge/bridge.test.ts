/*
 * Runs the built bridge script in a browser page, between WebSocket servers on one side and a host
 * made of test handlers on the other. The hooks build the script and launch the browser once, then
 * close pages and servers after each test. A test starts its servers with serve, opens a page with
 * openWindow, and drives the page through evaluate and the servers through invokeClient or push.
 * What the servers and the host's handlers record shows where each request ended up.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { WsRpcServer } from '@orvik/server-core/transport/server';
import { RPC_CHANNELS, type RpcChannel } from '@orvik/shared/protocol/channels';
import { launchBrowser } from '@orvik/testkit/browser';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { BridgeLink, composeBridgeScript, HOST_BINDING, type HostHandlers } from '../shared/bridge-link.ts';
import type { BridgeSettings } from '../shared/host-channels.ts';
import { CHANNEL_MAP } from '../transport/channel-map.ts';

type Browser = Awaited<ReturnType<typeof launchBrowser>>;
type Page = Awaited<ReturnType<Browser['newPage']>>;

let browser: Browser;
let bundle: string;
let pagePath: string;
const servers: WsRpcServer[] = [];

beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-bridge-'));
  pagePath = join(folder, 'index.html');
  // The frame loads the same file, so its address without the query equals entryUrl. Only the
  // check for the top window can keep the API out of it.
  writeFileSync(pagePath, '<!doctype html><input type="file"><iframe src="index.html?frame"></iframe>');
  const configFile = join(import.meta.dirname, 'vite.config.ts');
  const built = await build({ configFile, logLevel: 'error', build: { write: false } });
  // With write off the code comes back in memory. It is read from an array of outputs; for a
  // result of another shape the bundle stays empty.
  const [result] = Array.isArray(built) ? built : [];
  bundle = result?.output[0].code ?? '';
  browser = await launchBrowser();
});
afterEach(async () => {
  // Pages close first, so none is still connected when its server goes. splice(0) empties the
  // shared list, so the next test doesn't close these servers again.
  for (const context of browser.contexts()) await context.close();
  for (const server of servers.splice(0)) server.close();
});
afterAll(async () => {
  await browser?.close();
  rmSync(dirname(pagePath), { recursive: true });
});

const allChannels = Object.values(RPC_CHANNELS).flatMap((area): RpcChannel[] => Object.values(area));

/**
 * Starts a server that answers every known channel with the same object and records channel names
 * in the order of the calls. Its token must match the one in openWindow's basics. The server joins
 * the list before it listens, so afterEach closes it even when listening fails.
 */
async function serve(): Promise<{ server: WsRpcServer; calls: string[] }> {
  const server = new WsRpcServer({ requireAuth: true, validateToken: (token) => token === 'secret' });
  servers.push(server);
  const calls: string[] = [];
  for (const channel of allChannels) {
    server.handle(channel, () => {
      calls.push(channel);
      return JSON.parse('{"setupNeeds":"needs"}');
    });
  }
  await server.listen();
  return { server, calls };
}

/**
 * Opens the test page with the bridge in it. The binding and the script must be in place before
 * goto, because PageHost looks for the binding when the script runs and throws without it. The
 * given settings win over the basics, port 1 included.
 */
async function openWindow(settings: Partial<BridgeSettings>, handlers: HostHandlers = {}): Promise<Page> {
  const page = await browser.newPage();
  const link = new BridgeLink((expression) => page.evaluate(expression), handlers);
  await page.exposeFunction(HOST_BINDING, (text: string) => link.receive(text));
  const entryUrl = pathToFileURL(pagePath).href;
  const basics = { entryUrl, webContentsId: 1, workspaceId: 'w', token: 'secret', remoteServer: null, environment: {} };
  await page.addInitScript(composeBridgeScript(bundle, { ...basics, port: 1, ...settings }));
  await page.goto(`${entryUrl}?workspaceId=w`);
  return page;
}

it('gives the page a method for every call and every event', async () => {
  const { server, calls } = await serve();
  const page = await openWindow({ port: server.port });
  const { browserPane, ...flat } = CHANNEL_MAP;
  const names = [...Object.keys(flat), ...Object.keys(browserPane).map((name) => `browserPane.${name}`)];
  const listeners = names.filter((name) => /(^|\.)on[A-Z]/.test(name));
  expect([names.length, listeners.length]).toEqual([397, 42]);
  // These two open a sign-in page besides.
  const wrapped = ['startClaudeOAuth', 'startChatGptOAuth'];
  const callers = names.filter((name) => !listeners.includes(name) && !wrapped.includes(name));

  await page.evaluate(
    async ({ callers, listeners }) => {
      const api = Reflect.get(window, 'desktopAPI');
      // Walks a dotted name, so 'browserPane.goBack' gives api.browserPane.goBack. The function is
      // then called without its object, so these API methods can't depend on `this`.
      const method = (name: string) => name.split('.').reduce((found, part) => found[part], api);
      const heard: string[] = [];
      Object.assign(window, { heard });
      for (const name of listeners) method(name)(() => heard.push(name));
      for (const name of callers) await method(name)();
    },
    { callers, listeners },
  );
  // The set counts channels, so a method that calls none, or shares one with another method, makes
  // the number too small.
  expect(new Set(calls).size).toBe(callers.length);

  // An event on every channel that no method calls reaches the listeners, each once.
  for (const channel of allChannels) if (!calls.includes(channel)) server.push(channel, { to: 'all' });
  // Pushed events arrive in their own time, so this asks again until 41 are in. As many different
  // names then mean that no listener ran twice.
  await vi.waitFor(async () => expect(await page.evaluate('heard.length')).toBe(41));
  expect(new Set(await page.evaluate<string[]>('heard')).size).toBe(41);

  expect(await page.evaluate('desktopAPI.getSetupNeeds()')).toBe('needs');
  expect(await page.evaluate('desktopAPI.browserPane.goBack().then(() => desktopAPI.goBack)')).toBeUndefined();
  expect(calls.at(-1)).toBe('browser-pane:go-back');
});

it('serves the window’s own page alone, and does there what servers and page ask of the host', async () => {
  const { server } = await serve();
  const opened: string[] = [];
  const page = await openWindow(
    { port: server.port, vibrancy: 'acrylic', environment: { ORVIK_VCREDIST_MISSING: '1' } },
    {
      '__shell:openExternal': (url) => void opened.push(url),
      '__shell:openPath': (path) => (path === '/ok' ? '' : 'no application'),
      '__window:open': (url) => void opened.push(`window ${url}`),
      '__file:getPath': async (name) => {
        // Evaluating the global name yields the page's File object, and the browser knows the path
        // behind it. That is why getFilePath keeps the name defined until the answer is in.
        const devtools = await page.context().newCDPSession(page);
        const { result } = await devtools.send('Runtime.evaluate', { expression: name });
        return (await devtools.send('DOM.getFileInfo', { objectId: result.objectId ?? '' })).path;
      },
      'workspace:remove': (id) => {
        if (id !== 'w') throw new Error(`Unknown workspace: ${id}`);
        return true;
      },
    },
  );
  const [top, ...frames] = await Promise.all(page.frames().map((frame) => frame.evaluate('typeof desktopAPI')));
  expect([top, new Set(frames)]).toEqual(['object', new Set(['undefined'])]);
  // The page gets null for 'acrylic', and window.open returns null while the host receives the
  // URL.
  expect(await page.evaluate('[desktopAPI.getWindowVibrancy(), window.open("https://b.example")]')).toEqual([
    null,
    null,
  ]);
  expect(await page.evaluate('desktopAPI.getSystemWarnings()')).toEqual({ vcredistMissing: true });
  expect(await page.evaluate('desktopAPI.removeWorkspace("w")')).toBe(true);
  await expect(page.evaluate('desktopAPI.removeWorkspace("x")')).rejects.toThrow('Unknown workspace: x');
  await expect(page.evaluate('desktopAPI.relaunchApp()')).rejects.toThrow('No handler for: app:relaunch');
  await page.setInputFiles('input', pagePath);
  expect(await page.evaluate('desktopAPI.getFilePath(document.querySelector("input").files[0])')).toBe(pagePath);
  expect(await page.evaluate('desktopAPI.getFilePath(new File([], "made up"))')).toBeNull();

  // The window connects in the background, so the server may not know its client yet; throwing
  // makes waitFor try again.
  const client = await vi.waitFor(() => {
    const [id] = server.findClientsWithCapability('client:openExternal', { workspaceId: 'w' });
    if (!id) throw new Error('Not connected yet');
    return id;
  });
  await server.invokeClient(client, 'client:openExternal', 'https://a.example');
  await expect(server.invokeClient(client, 'client:openExternal', 'file:///etc/passwd')).rejects.toThrow('URL blocked');
  expect(await server.invokeClient(client, 'client:openPath', '/ok')).toEqual({});
  expect(await server.invokeClient(client, 'client:openPath', '/no')).toEqual({ error: 'no application' });
  // The blocked file URL is absent because openExternal threw before it asked the host.
  expect(opened).toEqual(['window https://b.example', 'https://a.example']);
});

it('opens web pages for the server of a remote workspace, but no files of this machine', async () => {
  const [own, remote] = [await serve(), await serve()];
  const opened: string[] = [];
  const open = (target: string) => {
    opened.push(target);
    return '';
  };
  const remoteServer = { url: `ws://localhost:${remote.server.port}`, token: 'secret', remoteWorkspaceId: 'r' };
  await openWindow(
    { port: own.server.port, remoteServer },
    { '__shell:openExternal': (url) => void open(url), '__shell:openPath': open, '__transport:status': () => {} },
  );
  const [client = ''] = await vi.waitUntil(() => {
    const found = remote.server.findClientsWithCapability('client:openExternal');
    return found.length > 0 && found;
  });
  await remote.server.invokeClient(client, 'client:openExternal', 'https://a.example');
  await expect(remote.server.invokeClient(client, 'client:openExternal', 'game://run')).rejects.toThrow(
    'web pages only',
  );
  // The client for a remote workspace doesn't offer these two capabilities, so the call fails
  // without reaching a handler of the host.
  for (const channel of ['client:openPath', 'client:showItemInFolder']) {
    await expect(remote.server.invokeClient(client, channel, '/tool.jar')).rejects.toThrow('Client lacks capability');
  }
  // Both handlers write to this list, so its single entry shows that neither the game address nor
  // a file got through.
  expect(opened).toEqual(['https://a.example']);
});

it('works on one given server alone, but leaves the window to its own process', async () => {
  const [own, given] = [await serve(), await serve()];
  const environment = { ORVIK_SERVER_URL: `ws://localhost:${given.server.port}`, ORVIK_SERVER_TOKEN: 'secret' };
  const page = await openWindow({ port: own.server.port, environment });
  await page.evaluate('desktopAPI.closeWindow().then(() => desktopAPI.getWorkspaces())');
  // Both go by the workspace that the window shows.
  await page.evaluate(`desktopAPI.switchWorkspace('other')`);
  // Closing the window goes only to its own server and the list of workspaces only to the given
  // one, while a switch goes to both.
  expect([own.calls, given.calls]).toEqual([
    ['window:close', 'window:switchWorkspace'],
    ['workspaces:get', 'window:switchWorkspace'],
  ]);

  const unsafe = await openWindow({ environment: { ORVIK_SERVER_URL: 'ws://192.0.2.1:9100' } });
  expect(await unsafe.evaluate('typeof desktopAPI')).toBe('undefined');
});
