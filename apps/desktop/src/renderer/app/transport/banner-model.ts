/*
 * Turns a connection state into the title, description, tone and retry flag of a banner.
 * `describeConnection` picks the frame by `status`, while `explainConnection` supplies the reason,
 * for which the last error ranks above the last close of the socket.
 */
import type { t as translate } from '@orvik/shared/i18n/t';
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';

type Translate = typeof translate;

export interface ConnectionBannerModel {
  title: string;
  description: string;
  showRetry: boolean;
  tone: 'info' | 'warning' | 'error';
}

/** What people read about a connection that is not there. */
export function describeConnection(state: TransportConnectionState, t: Translate): ConnectionBannerModel {
  const { status, url, attempt, nextRetryInMs: ms } = state;
  const reason = explainConnection(state, t);
  switch (status) {
    case 'connecting': {
      const description = t('transport.connectingDesc', { url });
      return { title: t('transport.connecting'), description, showRetry: false, tone: 'info' };
    }
    case 'reconnecting': {
      // Only undefined means that no wait is known; a wait of 0 still reads as a time.
      const retry = ms === undefined ? t('transport.retrying') : t('transport.retryIn', { ms });
      const description = t('transport.reconnectingDesc', { reason, retry, attempt });
      return { title: t('transport.reconnecting'), description, showRetry: true, tone: 'warning' };
    }
    case 'failed':
      return { title: t('transport.failed'), description: reason, showRetry: true, tone: 'error' };
    case 'disconnected':
      return { title: t('transport.disconnected'), description: reason, showRetry: true, tone: 'warning' };
    // Takes in `connected` as well.
    default:
      return { title: t('transport.defaultStatus'), description: reason, showRetry: true, tone: 'info' };
  }
}

function explainConnection({ lastError, lastClose, url }: TransportConnectionState, t: Translate): string {
  switch (lastError?.kind) {
    // Without an error, the close of the socket has to explain the state.
    case undefined:
      break;
    case 'auth':
      return t('transport.authFailed');
    case 'protocol':
      return t('transport.protocolMismatch');
    case 'timeout':
      return t('transport.timeout', { url });
    case 'network':
      return t('transport.networkError', { url });
    // Kinds without a text of their own, such as `server`, show their message as it came.
    default:
      return lastError?.message ?? '';
  }
  if (lastClose?.code === undefined) return t('transport.waitingForConnection');
  // Code 1001 with the reason "bye" ends in "1001 (bye)."; without a reason the empty text drops
  // the brackets.
  const reason = lastClose.reason ? t('transport.wsClosedReason', { reason: lastClose.reason }) : '';
  return t('transport.wsClosedWithCode', { code: lastClose.code, reason });
}
