import type { BridgeSettings } from '../shared/host-channels.ts';
import { serveCapabilities } from './capabilities.ts';
import { connectWindow } from './connect.ts';
import { createDesktopApi } from './desktop-api.ts';
import { PageHost } from './page-host.ts';
import { logTransportStatus } from './transport-status.ts';

/**
 * Gives the window's page its API. The script also runs in every frame and document that the window loads.
 * @contract
 */
export function start(settings: BridgeSettings): void {
  if (window !== window.top || location.href.replace(/[?#].*$/, '') !== settings.entryUrl) return;
  const host = new PageHost(settings);
  const client = connectWindow(settings);
  serveCapabilities(client, host);
  const api = createDesktopApi(client, host);
  logTransportStatus(client, host);
  // The application decides what opens, and where.
  window.open = (url = '') => {
    host.notify('__window:open', String(url));
    return null;
  };
  Object.defineProperty(window, 'desktopAPI', { value: api, enumerable: true });
}
