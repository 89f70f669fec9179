import {
  type BrowserInvokeRequest,
  CLIENT_BROWSER_INVOKE,
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_FILE_DIALOG,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  type ConfirmDialogSpec,
  type OpenFileDialogResult,
  type OpenFileDialogSpec,
} from '@orvik/shared/protocol/capabilities';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { z } from 'zod';

type Client = Pick<RpcServer, 'invokeClient'>;

const openPathAnswer = z.object({ error: z.string().optional() }).nullish();
const confirmAnswer = z.object({ response: z.number() });
const fileDialogAnswer = z.object({ canceled: z.boolean(), filePaths: z.array(z.string()) });

/** Opens a URL in the browser of the client's user. Never fails. */
export async function requestClientOpenExternal(
  server: Client,
  clientId: string,
  url: string,
): Promise<{ opened: true } | { opened: false; error: string; authUrl: string }> {
  try {
    await server.invokeClient(clientId, CLIENT_OPEN_EXTERNAL, url);
    return { opened: true };
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? error.code : 'UNKNOWN';
    return { opened: false, error: `${code}: ${messageOf(error)}`, authUrl: url };
  }
}

/** Opens a path with its default application on the client's machine. Never fails. */
export async function requestClientOpenPath(
  server: Client,
  clientId: string,
  path: string,
): Promise<{ error?: string | undefined }> {
  try {
    return openPathAnswer.parse(await server.invokeClient(clientId, CLIENT_OPEN_PATH, path)) ?? {};
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export async function requestClientShowInFolder(server: Client, clientId: string, path: string): Promise<void> {
  await server.invokeClient(clientId, CLIENT_SHOW_IN_FOLDER, path);
}

/** Shows a question; `response` is the index of the chosen button. Waits as long as the user takes. */
export async function requestClientConfirmDialog(
  server: Client,
  clientId: string,
  spec: ConfirmDialogSpec,
): Promise<{ response: number }> {
  return confirmAnswer.parse(await server.invokeClient(clientId, CLIENT_CONFIRM_DIALOG, spec));
}

/** Lets the user pick files or folders. Waits as long as the user takes. */
export async function requestClientOpenFileDialog(
  server: Client,
  clientId: string,
  spec: OpenFileDialogSpec,
): Promise<OpenFileDialogResult> {
  return fileDialogAnswer.parse(await server.invokeClient(clientId, CLIENT_OPEN_FILE_DIALOG, spec));
}

/** @contract */
export function requestClientBrowserInvoke(
  server: Client,
  clientId: string,
  request: BrowserInvokeRequest,
): Promise<unknown> {
  return server.invokeClient(clientId, CLIENT_BROWSER_INVOKE, request);
}
