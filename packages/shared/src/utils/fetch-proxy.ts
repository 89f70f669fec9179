import { Agent, EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';
import type { NetworkProxySettings } from '../config/stored-config.ts';

const PROXY_PROTOCOLS = ['http:', 'https:', 'socks5:'];

/**
 * Takes the requests that this process makes with `fetch` through the proxies of the settings from now on; without
 * settings that are switched on, they go direct. HTTPS uses the HTTP proxy when it has none of its own.
 */
export function setFetchProxy(settings: NetworkProxySettings | undefined): void {
  // The dispatcher in force is not closed: requests on their way still need it, for redirects too. Its idle
  // connections time out.
  setGlobalDispatcher(createDispatcher(settings));
}

function createDispatcher(settings: NetworkProxySettings | undefined): Agent | EnvHttpProxyAgent {
  if (!settings?.enabled) return new Agent();
  checkProxyAddresses(settings);
  // An empty text keeps the agent from looking into the environment.
  const { httpProxy = '', httpsProxy = '', noProxy = '' } = settings;
  return new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy });
}

/** Throws for settings that are switched on and name something that can't be a proxy. */
export function checkProxyAddresses({ enabled, httpProxy, httpsProxy }: NetworkProxySettings): void {
  if (!enabled) return;
  for (const [name, address] of Object.entries({ HTTP: httpProxy, HTTPS: httpsProxy })) {
    if (!address) continue;
    const url = URL.parse(address);
    if (url?.hostname && PROXY_PROTOCOLS.includes(url.protocol)) continue;
    throw new Error(`The address of the ${name} proxy can't be used. Write it as http://host:port`);
  }
}
