/*
 * Turns state changes of a remote connection into one readable line, which goes to the page's
 * console at its level and to the host together with the raw fields. A connection in another mode,
 * or a state that has no line, reaches neither.
 */
import type { RpcClient, TransportConnectionState } from '@orvik/shared/protocol/rpc';
import type { TransportStatus } from '../shared/host-channels.ts';
import type { BridgeHost } from './bridge-host.ts';

/** Writes to the page's console and the host's log how the connection to another machine fares. */
export function logTransportStatus(client: RpcClient, host: BridgeHost): void {
  client.onConnectionStateChanged((state) => {
    const line = state.mode === 'remote' ? describe(state) : null;
    if (!line) return;
    console[line.level](line.message);
    const { status, attempt, nextRetryInMs, lastError, lastClose, url } = state;
    host.notify('__transport:status', {
      ...line,
      status,
      attempt,
      nextRetryInMs,
      error: lastError,
      close: lastClose,
      url,
    });
  });
}

function describe(state: TransportConnectionState): Pick<TransportStatus, 'level' | 'message'> | null {
  const { status, url, attempt, nextRetryInMs } = state;
  switch (status) {
    case 'connected':
      return { level: 'info', message: `[transport] connected to ${url}` };
    case 'reconnecting': {
      // Compared with undefined so that a delay of 0 still shows as 'retry in 0ms'.
      const retry = nextRetryInMs === undefined ? '' : ` retry in ${nextRetryInMs}ms`;
      return { level: 'warn', message: `[transport] reconnecting (attempt ${attempt})${retry} — ${reasonOf(state)}` };
    }
    case 'failed':
    case 'disconnected':
      return { level: 'error', message: `[transport] ${status} — ${reasonOf(state)}` };
    // Null makes the caller skip the console and the host alike.
    default:
      return null;
  }
}

function reasonOf({ lastError, lastClose }: TransportConnectionState): string {
  // An error outranks a close code. Kind 'auth' with code 401 and message 'denied' reads 'auth
  // [401]: denied'; without a code the brackets go too.
  if (lastError) return `${lastError.kind}${lastError.code ? ` [${lastError.code}]` : ''}: ${lastError.message}`;
  if (lastClose?.code !== undefined)
    return `close ${lastClose.code}${lastClose.reason ? ` (${lastClose.reason})` : ''}`;
  return 'no additional details';
}
