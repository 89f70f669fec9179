/*
 * Registers a handler for each kind of request that a server may make of this machine and passes
 * the request on to the host process. URLs take a detour through openExternal, which throws for a
 * dangerous one before the host hears of it.
 */
import {
  type BrowserInvokeRequest,
  CLIENT_BROWSER_INVOKE,
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_FILE_DIALOG,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  type ConfirmDialogSpec,
  type OpenFileDialogSpec,
} from '@orvik/shared/protocol/capabilities';
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import type { BridgeHost } from './bridge-host.ts';
import { openExternal } from './open-external.ts';

/** Answers what servers ask of the user's own machine. The host checks each request's form again. */
export function serveCapabilities(client: RpcClient, host: BridgeHost): void {
  client.handleCapability(CLIENT_OPEN_EXTERNAL, (url) => openExternal(host, String(url)));
  client.handleCapability(CLIENT_OPEN_PATH, async (path) => {
    const error = await host.request('__shell:openPath', String(path));
    // An empty answer from the host becomes undefined, so the server sees an error only when there
    // is a text, such as 'no application'.
    return { error: error || undefined };
  });
  client.handleCapability(CLIENT_SHOW_IN_FOLDER, (path) => host.request('__shell:showItemInFolder', String(path)));
  client.handleCapability(CLIENT_CONFIRM_DIALOG, (spec) =>
    host.request('__dialog:showMessageBox', spec as ConfirmDialogSpec),
  );
  client.handleCapability(CLIENT_OPEN_FILE_DIALOG, (spec) =>
    host.request('__dialog:showOpenDialog', spec as OpenFileDialogSpec),
  );
  client.handleCapability(CLIENT_BROWSER_INVOKE, (request) =>
    host.request('__browser:invoke', request as BrowserInvokeRequest),
  );
}
