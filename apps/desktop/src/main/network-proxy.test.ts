/*
 * Drives createNetworkProxy with a fake shell and compares what lands in the stored config with
 * the calls the shell received. Every test begins with a new shell and a config saved without
 * proxy settings.
 */
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { getNetworkProxySettings, setNetworkProxySettings } from '@orvik/shared/config/settings';
import { saveConfig } from '@orvik/shared/config/storage';
import { setFetchProxy } from '@orvik/shared/utils/fetch-proxy';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createNetworkProxy } from './network-proxy.ts';

let shell: FakeShell;
beforeEach(() => {
  shell = new FakeShell({ userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' });
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
});
// Both update and apply also set the proxy for this process's own fetch, which would otherwise
// carry over into the next test.
afterEach(() => setFetchProxy(undefined));

test('stores settings and takes the windows through their proxies', async () => {
  const proxy = createNetworkProxy(shell);
  const settings = { enabled: true, httpsProxy: ' http://proxy.test:8080 ', noProxy: ' a.test,, .b.test:81, ä.test ' };
  await proxy.update(settings);
  expect(getNetworkProxySettings()).toEqual({
    enabled: true,
    httpsProxy: 'http://proxy.test:8080',
    noProxy: 'a.test,, .b.test:81, ä.test',
  });
  await proxy.update({ ...settings, enabled: false });
  // The stored list keeps its inner blanks and empty entry; only the shell's copy is split,
  // trimmed, rid of empty entries and turned into ASCII.
  expect(shell.calls).toEqual([
    [
      'setProxy',
      { http: undefined, https: 'http://proxy.test:8080', bypass: ['a.test', '.b.test:81', 'xn--4ca.test'] },
    ],
    ['setProxy', null],
  ]);
});

test('neither stores an unusable address nor fails on one that is stored', async () => {
  const proxy = createNetworkProxy(shell);
  await expect(proxy.update({ enabled: true, httpProxy: 'proxy.test:8080' })).rejects.toThrow('HTTP proxy');
  expect(getNetworkProxySettings()).toBeUndefined();

  // Goes around update, which refuses this address, so that apply meets it in the store and falls
  // back to null.
  setNetworkProxySettings({ enabled: true, httpProxy: 'proxy.test:8080' });
  await proxy.apply();
  expect(shell.calls).toEqual([['setProxy', null]]);
});
