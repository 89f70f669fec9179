import type { CallbackOptions } from '../../shared/host-channels.ts';
import type { BridgeHost } from '../bridge-host.ts';

/** How long a sign-in in the browser may take when its server gives no limit. */
export const DEFAULT_OAUTH_FLOW_TTL_MS = 300_000;

export const SIGN_IN_TIMED_OUT = 'The sign-in timed out. Try again.';

export type RedirectQuery = Readonly<Record<string, string>>;

/** A server on this machine that takes the one redirect of a sign-in. */
export interface RedirectListener {
  url: string;
  redirect: Promise<{ query: RedirectQuery } | null>;
  close(): void;
}

export async function listenForRedirect(host: BridgeHost, options: CallbackOptions = {}): Promise<RedirectListener> {
  const { id, url } = await host.request('__callback:listen', options);
  return {
    url,
    redirect: host.request('__callback:wait', id),
    // Closing one that has closed itself after the redirect does nothing.
    close: () => void host.request('__callback:close', id).catch(() => {}),
  };
}

/** The authorization code of a redirect; fails with what went wrong for the user. */
export function readCode(query: RedirectQuery, state: string, describeError: (query: RedirectQuery) => string): string {
  if (query.error) throw new Error(describeError(query));
  if (!query.code) throw new Error('No authorization code received');
  // Any page can call the listener, with a code of another account.
  if (query.state !== state) throw new Error('The answer from the browser belongs to another sign-in. Try again.');
  return query.code;
}

/** Resolves to the promise's value, or to undefined once the time is up or the signal aborts. */
export function withDeadline<T>(promise: Promise<T>, ms: number, signal?: AbortSignal): Promise<T | undefined> {
  const deadline = sleep(ms, signal);
  return Promise.race([promise, deadline.done]).finally(deadline.cancel);
}

/** Resolves after the time or as soon as the signal aborts. */
export function sleep(ms: number, signal?: AbortSignal): { done: Promise<undefined>; cancel: () => void } {
  const { promise, resolve } = Promise.withResolvers<undefined>();
  const finish = () => resolve(undefined);
  const timer = setTimeout(finish, ms);
  signal?.addEventListener('abort', finish);
  if (signal?.aborted) finish();
  const cancel = () => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', finish);
  };
  return { done: promise.finally(cancel), cancel };
}
