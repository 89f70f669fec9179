import { bridge } from './bridge.ts';

export interface ErrorReport {
  /** The part of the window that failed, or "agent". */
  errorSource: string;
  errorCode?: string | undefined;
  /** Facts that help to find the cause; never what the user wrote. */
  extra?: Record<string, unknown> | undefined;
}

/** Reports a failure that is no part of normal work: to the console, and to the application's log. */
export function reportError(error: unknown, { errorSource, errorCode, extra }: ErrorReport): void {
  const details = { ...(errorCode && { errorCode }), ...extra };
  console.error(`[${errorSource}]`, error, details);
  const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
  // Without a connection the console is all there is.
  bridge()
    .debugLog(`[${errorSource}]`, text, details)
    .catch(() => {});
}
