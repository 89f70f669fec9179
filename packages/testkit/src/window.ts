import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BridgeLink, composeBridgeScript, HOST_BINDING, type HostHandlers } from '@orvik/desktop/shared/bridge-link';
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import { isLanguageCode, type LanguageCode } from '@orvik/shared/i18n/languages';
import type { Browser, Page } from 'playwright-core';
import { build, type Plugin } from 'vite';
import { launchBrowser } from './browser.ts';
import { type HeadlessServer, type HeadlessServerOptions, startHeadlessServer } from './headless-server.ts';

const APP = resolve(import.meta.dirname, '../../../apps/desktop/src');

export interface TestWindowOptions extends WindowLook {
  /** A module whose default export is a component: the page shows it alone, not the application. */
  scene?: string | undefined;
  /** Of the page's address, such as `{ route: 'flagged' }`. */
  query?: Record<string, string> | undefined;
  server?: HeadlessServerOptions | undefined;
  /** Begins with the set-up of a model, as for a new user; by default that has been put off. */
  isFirstStart?: boolean | undefined;
  /** What the page asks of the desktop; by default nothing answers. */
  host?: HostHandlers | undefined;
}

export interface WindowLook {
  /** English when absent: a new user's Chinese only when it is asked for. */
  language?: LanguageCode | undefined;
  theme?: 'light' | 'dark' | undefined;
  size?: { width: number; height: number } | undefined;
}

/** The window's real page in a browser without windows, over its real connection to a server in this process. */
export interface TestWindow {
  page: Page;
  server: HeadlessServer;
  /** What the page logged as an error or threw, so far. */
  errors: string[];
  /** Changes the page as it stands. */
  setLook(look: WindowLook): Promise<void>;
  /** Another page of the same server, as after "New window". */
  openPage(look?: WindowLook & Pick<TestWindowOptions, 'query'>): Promise<Page>;
  dispose(): Promise<void>;
}

const SCRIPTED_CONNECTION: LlmConnection = {
  slug: 'test',
  name: 'Test',
  providerType: 'anthropic',
  authType: 'none',
  models: ['claude-opus-5-5', 'claude-haiku-5-5'],
  defaultModel: 'claude-opus-5-5',
  createdAt: 1,
};

export async function openTestWindow(options: TestWindowOptions = {}): Promise<TestWindow> {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-window-'));
  let server: HeadlessServer | undefined;
  let browser: Browser | undefined;
  const dispose = async () => {
    await browser?.close();
    await server?.dispose();
    rmSync(folder, { recursive: true, force: true });
  };
  try {
    const [bridge] = await Promise.all([buildBridge(), buildPage(folder, options.scene)]);
    server = await startHeadlessServer(options.server);
    if (!options.isFirstStart) await server.client.invoke('onboarding:deferSetup');
    // Scripted answers stand for those of a model.
    if (options.server?.script && !options.isFirstStart)
      await server.client.invoke('LLM_Connection:save', SCRIPTED_CONNECTION);
    browser = await launchBrowser();
    const errors: string[] = [];
    const openPage = createPageOpener({ browser, server, bridge, folder, errors, host: options.host ?? {} });
    const page = await openPage(options);
    return { page, server, errors, openPage, dispose, setLook: (look) => applyLook(page, look) };
  } catch (error) {
    await dispose();
    throw error;
  }
}

interface PageSetup {
  browser: Browser;
  server: HeadlessServer;
  bridge: string;
  folder: string;
  errors: string[];
  host: HostHandlers;
}

function createPageOpener({ browser, server, bridge, folder, errors, host }: PageSetup): TestWindow['openPage'] {
  const context = browser.newContext();
  let pages = 0;
  return async ({ query = {}, ...look } = {}) => {
    pages += 1;
    const page = await (await context).newPage();
    page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
    page.on('console', (message) => {
      if (message.type() === 'error') errors.push(message.text());
    });
    const link = new BridgeLink((expression) => page.evaluate(expression), host);
    await page.exposeFunction(HOST_BINDING, (text: string) => link.receive(text));
    const entryUrl = pathToFileURL(join(folder, 'index.html')).href;
    const settings = {
      entryUrl,
      webContentsId: pages,
      workspaceId: server.workspace.id,
      port: server.server.port,
      token: server.server.token,
      remoteServer: null,
      environment: {},
    };
    await page.addInitScript(composeBridgeScript(bridge, settings));
    const language = look.language ?? 'en';
    await page.addInitScript(`localStorage.i18nextLng ??= '${language}'`);
    await applyLook(page, { theme: 'light', size: { width: 1400, height: 900 }, ...look, language: undefined });
    await page.goto(`${entryUrl}?${new URLSearchParams({ workspaceId: server.workspace.id, ...query })}`);
    await page.evaluate('document.fonts.ready.then(() => undefined)');
    return page;
  };
}

async function applyLook(page: Page, { language, theme, size }: WindowLook): Promise<void> {
  if (theme) await page.emulateMedia({ colorScheme: theme });
  if (size) await page.setViewportSize(size);
  if (!isLanguageCode(language)) return;
  // As when another window changes it.
  await page.evaluate(`
    localStorage.i18nextLng = '${language}';
    dispatchEvent(new StorageEvent('storage', { key: 'i18nextLng', newValue: '${language}' }));
  `);
}

async function buildPage(outDir: string, scene: string | undefined): Promise<void> {
  await build({
    configFile: join(APP, 'renderer/vite.config.ts'),
    logLevel: 'error',
    build: { outDir, minify: false },
    ...(scene && {
      plugins: [sceneEntry],
      resolve: { alias: { 'virtual:scene': resolve(scene) } },
    }),
  });
}

const sceneEntry: Plugin = {
  name: 'scene-entry',
  transformIndexHtml: { order: 'pre', handler: (html) => html.replace('./main.tsx', './scene.tsx') },
};

/** The script that gives a window its API. */
export async function buildBridge(): Promise<string> {
  const built = await build({
    configFile: join(APP, 'bridge/vite.config.ts'),
    logLevel: 'error',
    build: { write: false },
  });
  const [result] = Array.isArray(built) ? built : [];
  if (!result) throw new Error('The bridge was not built');
  return result.output[0].code;
}
