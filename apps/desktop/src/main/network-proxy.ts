import { domainToASCII } from 'node:url';
import type { ShellHost, ShellProxy } from '@orvik/desktop-shell/shell-host';
import {
  getNetworkProxySettings,
  normalizeNetworkProxySettings,
  setNetworkProxySettings,
} from '@orvik/shared/config/settings';
import type { NetworkProxySettings } from '@orvik/shared/config/stored-config';
import { messageOf } from '@orvik/shared/utils/errors';
import { checkProxyAddresses, setFetchProxy } from '@orvik/shared/utils/fetch-proxy';
import { mainLog } from './logger.ts';

/** Takes the requests of this process and of its windows through the proxies of the settings. */
export interface NetworkProxy {
  /** Applies what is stored. Settings that can't be used are ignored with a warning. */
  apply(): Promise<void>;
  /** Stores settings and applies them; refuses addresses that no proxy can have. */
  update(settings: NetworkProxySettings): Promise<void>;
}

/** Without a shell only the requests of this process are concerned. */
export function createNetworkProxy(shell: Pick<ShellHost, 'setProxy'> | null): NetworkProxy {
  const use = async (settings: NetworkProxySettings | undefined) => {
    setFetchProxy(settings);
    await shell?.setProxy(toShellProxy(settings));
  };
  return {
    async apply() {
      try {
        await use(getNetworkProxySettings());
      } catch (error) {
        mainLog.warn(`[proxy] Ignoring the stored proxy settings: ${messageOf(error)}`);
        await use(undefined);
      }
    },
    async update(settings) {
      const normalized = normalizeNetworkProxySettings(settings);
      checkProxyAddresses(normalized);
      setNetworkProxySettings(normalized);
      await use(normalized);
    },
  };
}

function toShellProxy(settings: NetworkProxySettings | undefined): ShellProxy | null {
  if (!settings?.enabled || !(settings.httpProxy || settings.httpsProxy)) return null;
  const { httpProxy: http, httpsProxy: https, noProxy = '' } = settings;
  const bypass = noProxy.split(',').flatMap((entry) => toAscii(entry.trim()) || []);
  return { http, https, bypass };
}

/** The browser refuses all settings for one other letter. */
function toAscii(host: string): string {
  return /[^ -~]/.test(host) ? domainToASCII(host) : host;
}
