/*
 * Turns a state query and a stream of state changes into one promise. It returns at once if the
 * connection already stands; otherwise the first of three things decides: a connected state, a
 * failed state or the timer.
 */
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import { t } from '../../ui/i18n.ts';
import { describeConnection } from '../transport/banner-model.ts';

const WAIT_LIMIT_MS = 15_000;

type Connection = Pick<DesktopApi, 'getTransportConnectionState' | 'onTransportConnectionStateChanged'>;

/** Waits until the server of the workspace that the window has changed to answers. */
export async function waitForWorkspaceConnection(api: Connection): Promise<TransportConnectionState> {
  const current = await api.getTransportConnectionState();
  if (current.status === 'connected') return current;
  const settled = Promise.withResolvers<TransportConnectionState>();
  const timer = setTimeout(
    () => settled.reject(new Error(`Timed out waiting for workspace connection after ${WAIT_LIMIT_MS}ms`)),
    WAIT_LIMIT_MS,
  );
  // Other states, such as connecting or reconnecting, leave the wait open.
  const stop = api.onTransportConnectionStateChanged((state) => {
    if (state.status === 'connected') settled.resolve(state);
    else if (state.status === 'failed') settled.reject(new Error(describeConnection(state, t).description));
  });
  // Timer and subscription are released however the wait ends.
  try {
    return await settled.promise;
  } finally {
    clearTimeout(timer);
    stop();
  }
}
