import type { AgentError } from '../agent/errors.ts';
import type { Message } from './messages.ts';

// How a transcript tells that a turn came to no good end. The server stores it, and windows that follow the turn write the
// same by themselves: nothing changes when they load the session again.

/** The notice below an answer that was stopped. */
export const RESPONSE_INTERRUPTED = 'Response interrupted';

/** In the place of a result, for calls whose turn was stopped. */
export const CALL_INTERRUPTED = 'Interrupted';

/** The same for calls whose turn failed. */
export const CALL_FAILED = 'Error occurred';

/** Whether the result of a call says by itself that the call has failed. */
export function tellsOfFailure(result: string): boolean {
  return /^\s*(?:\[ERROR\]|[Ee]rror:)/.test(result);
}

/** Whether a sub-agent has only been started: it works on in the background, and its own calls stay open. */
export function tellsOfBackgroundAgent(result: string): boolean {
  return /async agent launched|working in the background/i.test(result);
}

export function toErrorMessage(error: AgentError): Omit<Message, 'id' | 'timestamp'> {
  const { code, title, message, details, originalError, canRetry, actions } = error;
  return {
    role: 'error',
    content: [title, message].filter(Boolean).join(': ') || 'An error occurred',
    errorCode: code,
    errorTitle: title,
    errorDetails: details,
    errorOriginal: originalError,
    errorCanRetry: canRetry,
    errorActions: actions,
  };
}
