/*
 * Signs the user in to an account: both functions ask the server for a sign-in address, open it
 * through the host and turn a failure into a result instead of a rejection. For Claude the work
 * ends once the page is open. For ChatGPT a listener on this machine waits for the redirect, whose
 * code goes back to the server to complete the flow.
 */
import type { SignInResult } from '@orvik/shared/protocol/areas/sign-in';
import type { RequestResult } from '@orvik/shared/protocol/channel-types';
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import type { BridgeHost } from '../bridge-host.ts';
import { openExternal } from '../open-external.ts';
import {
  DEFAULT_OAUTH_FLOW_TTL_MS,
  listenForRedirect,
  type RedirectListener,
  readCode,
  SIGN_IN_TIMED_OUT,
  withDeadline,
} from './redirect.ts';

/** The provider redirects to exactly this address. */
const CHATGPT_CALLBACK = { port: 1455, callbackPaths: ['/auth/callback'] };

type Invoke = Pick<RpcClient, 'invoke'>;

/** Opens the Claude sign-in page, which shows the user a code to paste. */
export async function startClaudeOAuth(
  client: Invoke,
  host: BridgeHost,
): Promise<RequestResult<'onboarding:startClaudeOAuth'>> {
  try {
    const started = await client.invoke('onboarding:startClaudeOAuth');
    if (started.success && started.authUrl) await openExternal(host, started.authUrl);
    return started;
  } catch (cause) {
    return { success: false, error: (cause instanceof Error && cause.message) || 'Claude OAuth failed' };
  }
}

/** Signs a connection in to a ChatGPT account through the user's browser. */
export async function startChatGptOAuth(
  client: Invoke,
  host: BridgeHost,
  connectionSlug: string,
): Promise<SignInResult> {
  let listener: RedirectListener | undefined;
  let state: string | undefined;
  try {
    // Listening comes first: if the fixed port can't be had, no flow has begun at the server and
    // state is still unset, so there is nothing to cancel.
    listener = await listenForRedirect(host, CHATGPT_CALLBACK);
    const flow = await client.invoke('chatgpt:startOAuth', connectionSlug);
    state = flow.state;
    await openExternal(host, flow.authUrl);
    const callback = await withDeadline(listener.redirect, DEFAULT_OAUTH_FLOW_TTL_MS);
    if (!callback) throw new Error(SIGN_IN_TIMED_OUT);
    const code = readCode(callback.query, state, (query) => query.error_description || query.error || '');
    const { success, error } = await client.invoke('chatgpt:completeOAuth', { flowId: flow.flowId, code, state });
    return { success, error };
  } catch (cause) {
    // The cancel isn't awaited and its own failure is dropped, so the caller gets the error that
    // ended the sign-in, without delay.
    if (state) void client.invoke('chatgpt:cancelOAuth', { state }).catch(() => {});
    return { success: false, error: (cause instanceof Error && cause.message) || 'ChatGPT OAuth flow failed' };
  } finally {
    listener?.close();
  }
}
