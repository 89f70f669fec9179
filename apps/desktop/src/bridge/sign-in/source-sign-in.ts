/*
 * Runs a source's OAuth sign-in through the browser while the server holds the flow. The runner
 * gives each new run an abort signal and keeps it in a map until it settles. A run opens a local
 * listener, has the server start a flow that redirects there, then waits for the redirect under a
 * deadline and hands the code over. If the server joins it to a live flow, the run polls for that
 * flow's outcome instead. A run reports failure as a result with success false, not as a
 * rejection.
 */
import type { SignInResult } from '@orvik/shared/protocol/areas/sign-in';
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import type { SourceSignInRequest } from '../../shared/desktop-api.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { openExternal } from '../open-external.ts';
import {
  DEFAULT_OAUTH_FLOW_TTL_MS,
  listenForRedirect,
  type RedirectListener,
  type RedirectQuery,
  readCode,
  SIGN_IN_TIMED_OUT,
  sleep,
  withDeadline,
} from './redirect.ts';

const POLL_INTERVAL_MS = 2_000;
const SIGN_IN_RESTARTED = 'A new sign-in replaced this one.';

type Invoke = Pick<RpcClient, 'invoke'>;
type Run = (request: SourceSignInRequest, signal: AbortSignal) => Promise<SignInResult>;

/** Shares one run among equal requests; a restart ends every run of its source. */
export function createSignInRunner(run: Run): (request: SourceSignInRequest) => Promise<SignInResult> {
  const running = new Map<string, { sourceSlug: string; result: Promise<SignInResult>; abort: () => void }>();
  return (request) => {
    const { sourceSlug, sessionId = '', authRequestId = '', restart } = request;
    // The NUL separator keeps the parts apart: without it, 'ab' with 'c' and 'a' with 'bc' would
    // share one key. A missing id counts the same as an empty one.
    const key = [sourceSlug, sessionId, authRequestId].join('\0');
    const same = running.get(key);
    if (same && !restart) return same.result;
    if (restart) {
      // Matching by source alone also reaches runs for other sessions. Aborting only signals: each
      // old run settles later by itself, and its callers then get the restart message.
      for (const other of running.values()) if (other.sourceSlug === sourceSlug) other.abort();
    }
    const controller = new AbortController();
    const result = run(request, controller.signal).finally(() => {
      // An aborted run may settle after its successor has taken the same key, and must not delete
      // that entry. Reading `entry` before its declaration works because this callback runs in a
      // later microtask.
      if (running.get(key) === entry) running.delete(key);
    });
    const entry = { sourceSlug, result, abort: () => controller.abort() };
    running.set(key, entry);
    return result;
  };
}

/** Signs in to a source through the user's browser; the server gets the code and keeps the credentials. */
export async function runSourceOAuth(
  client: Invoke,
  host: BridgeHost,
  request: SourceSignInRequest,
  signal: AbortSignal,
): Promise<SignInResult> {
  let listener: RedirectListener | undefined;
  let flow: { flowId: string; state: string } | undefined;
  try {
    // The listener comes first because the server needs its address for the callback.
    listener = await listenForRedirect(host);
    const { sourceSlug, sessionId, authRequestId, restart } = request;
    const callbackUrl = `${listener.url}/callback`;
    const start = { sourceSlug, callbackUrl, sessionId, authRequestId, joinLive: true, restart };
    const started = await client.invoke('oauth:start', start);
    const limit = started.expiresInMs ?? DEFAULT_OAUTH_FLOW_TTL_MS;
    // The redirect belongs to whoever started the flow, so this listener is of no use. `flow`
    // stays undefined here, which keeps a failure or restart of this waiter from cancelling the
    // other's sign-in.
    if (started.joined) {
      listener.close();
      return await waitForJoinedOAuthFlow(client, started.flowId, { timeoutMs: limit, signal });
    }

    // Set before the abort check, so that a restart during 'oauth:start' still cancels the new
    // flow in the catch block.
    flow = { flowId: started.flowId, state: started.state };
    if (signal.aborted) throw new Error(SIGN_IN_RESTARTED);
    await openExternal(host, started.authUrl);
    const callback = await withDeadline(listener.redirect, limit, signal);
    if (!callback) throw new Error(signal.aborted ? SIGN_IN_RESTARTED : SIGN_IN_TIMED_OUT);
    const code = readCode(callback.query, flow.state, formatOAuthCallbackError);
    const { success, error, email } = await client.invoke('oauth:complete', { ...flow, code });
    return { success, error, email };
  } catch (cause) {
    const error = (cause instanceof Error && cause.message) || 'OAuth flow failed';
    // The server ends the flow and tells whoever waits for it; the result here is the same if it can't.
    if (flow) void client.invoke('oauth:cancel', { ...flow, error }).catch(() => {});
    return { success: false, error };
  } finally {
    listener?.close();
  }
}

/** Waits for a sign-in that another window or session has started. */
export async function waitForJoinedOAuthFlow(
  client: Invoke,
  flowId: string,
  { timeoutMs, signal }: { timeoutMs: number; signal: AbortSignal },
): Promise<SignInResult> {
  // A fixed end makes slow polls count against the limit. With 5000 ms and instant answers the
  // waits are 2000, 2000 and 1000, each followed by a poll. A limit of zero polls nothing and
  // reports a timeout.
  const deadline = Date.now() + timeoutMs;
  for (let left = timeoutMs; left > 0; left = deadline - Date.now()) {
    await sleep(Math.min(left, POLL_INTERVAL_MS), signal).done;
    if (signal.aborted) return { success: false, error: SIGN_IN_RESTARTED };
    // The next poll may reach the server again.
    const status = await client.invoke('oauth:status', { flowId }).catch(() => null);
    // A failed poll gives null and counts as still live, so only the deadline or an abort ends a
    // wait on an unreachable server.
    if (status && !status.live) {
      return status.outcome ?? { success: false, error: 'The sign-in ended without completing.' };
    }
  }
  return { success: false, error: SIGN_IN_TIMED_OUT };
}

/** What a provider says of a failed sign-in, each thing once. */
export function formatOAuthCallbackError(query: RedirectQuery): string {
  const value = (name: string) => query[name]?.trim() ?? '';
  // The set drops a description that merely repeats the error code.
  const parts = [...new Set([value('error'), value('error_description')])].filter((part) => part !== '');
  const details = [
    ['error_subcode', 'Subcode'],
    ['error_codes', 'Error codes'],
    ['trace_id', 'Trace ID'],
    ['correlation_id', 'Correlation ID'],
    ['timestamp', 'Timestamp'],
  ] as const;
  // A detail already quoted in an earlier part is left out: after the description 'Denied, trace
  // 7f', a trace_id of '7f' adds nothing, while a correlation_id of '9c' adds 'Correlation ID:
  // 9c'.
  for (const [name, label] of details) {
    const detail = value(name);
    if (detail && !parts.some((part) => part.includes(detail))) parts.push(`${label}: ${detail}`);
  }
  return parts.join(' | ') || 'OAuth authorization failed';
}
