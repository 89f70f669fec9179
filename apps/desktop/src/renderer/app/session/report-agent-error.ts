/*
 * Reports the two event types that carry an agent's failure, and ignores the others; a typed error
 * also passes on its code and whether a retry is possible.
 */
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { reportError } from '../../ui/report-error.ts';

export function reportAgentError(event: SessionEvent): void {
  const { sessionId } = event;
  if (event.type === 'error') {
    reportError(new Error(event.error), { errorSource: 'agent', extra: { sessionId } });
  } else if (event.type === 'typed_error') {
    const { title, message, code, canRetry } = event.error;
    reportError(new Error(`${title || 'Agent Error'}: ${message}`), {
      errorSource: 'agent',
      errorCode: code || 'unknown',
      extra: { sessionId, canRetry },
    });
  }
}
