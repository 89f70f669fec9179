/*
 * Calls a window's host handlers directly on a fake shell, without a bridge between them. One test
 * gives two sign-ins the same port, the other feeds the language handler both supported and
 * unsupported codes. The shell, the window manager and the language callback are shared by the
 * tests, while `createHandlers` makes a new window each time.
 */
import { join } from 'node:path';
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { createCallbackServer } from '@orvik/shared/auth/callback-server';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { ensureConfigDir, getPersistedUiLanguage } from '@orvik/shared/config/storage';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { expect, test, vi } from 'vitest';
import { createHostHandlers } from './channels.ts';
import { WindowManager } from './window-manager.ts';

const folder = join(CONFIG_DIR, '../app');
const [userData, sessionData, cache, logs, crashDumps, documents] = Array(6).fill(folder);
const shell = new FakeShell({ userData, sessionData, cache, logs, crashDumps, documents });
const windows = new WindowManager({ shell, appName: 'Quenlow', files: { page: '', bridge: '' } });
const onLanguageChanged = vi.fn();

function createHandlers() {
  const window = shell.createWindow({ width: 800, height: 600, backgroundColor: '#ffffff', isOwnUrl: () => true });
  return {
    window,
    handlers: createHostHandlers(window, { shell, windows, relaunch: async () => {}, onLanguageChanged }),
  };
}

test('a sign-in that was given up leaves its port to the next one', async () => {
  const { window, handlers } = createHandlers();
  // This server is opened only to learn a port that is free, and closed so that both sign-ins can
  // ask for it.
  const free = await createCallbackServer();
  free.close();
  const port = Number(new URL(free.url).port);
  const first = await handlers['__callback:listen']?.({ port });
  // Not awaited yet: it settles only when the second `listen` closes this listener.
  const waiting = handlers['__callback:wait']?.(first?.id ?? '');
  const second = await handlers['__callback:listen']?.({ port });
  expect(await waiting).toBeNull();
  const redirect = handlers['__callback:wait']?.(second?.id ?? '');
  await fetch(`${second?.url}/callback?code=1`);
  expect(await redirect).toEqual({ query: { code: '1' } });
  window.close();
});

test('windows choose only a language that there is', async () => {
  ensureConfigDir();
  const { handlers } = createHandlers();
  // Only the first code is supported. The others come after it, so a wrongly accepted one would
  // replace 'ja' or call the callback again.
  for (const language of ['ja', 'fr', 'zh', '']) await handlers['i18n:changeLanguage']?.(language);
  expect([setupI18n().resolvedLanguage, getPersistedUiLanguage()]).toEqual(['ja', 'ja']);
  expect(onLanguageChanged).toHaveBeenCalledOnce();
});
