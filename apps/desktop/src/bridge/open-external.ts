import { classifyExternalUrl, formatBlockedUrlError } from '@orvik/shared/utils/url-safety';
import type { BridgeHost } from './bridge-host.ts';

/** Opens a URL that a server sent with the system's handler, unless it could do harm there. */
export async function openExternal(host: BridgeHost, url: string): Promise<void> {
  const classification = classifyExternalUrl(url);
  if (classification.kind === 'dangerous') throw new Error(formatBlockedUrlError(classification));
  await host.request('__shell:openExternal', url);
}
