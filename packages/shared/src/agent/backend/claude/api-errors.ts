/*
 * Builds the typed event for a failed request from a bare code and whatever detail can be found.
 * The conversation's debug log comes first, then what the process said during the turn; the
 * interceptor's captured error is passed along separately. Log lines that hold no usable error are
 * skipped, so the mapper still gets the code when no detail turns up.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { resolveQuenlowHome } from '../../../config/paths.ts';
import type { LastApiError } from '../../../ports/interceptor.ts';
import { getSessionPath } from '../../../sessions/paths.ts';
import { mapClaudeSdkAssistantError, type SdkErrorContext } from '../../sdk-error-mapper.ts';
import type { AgentEvent } from '../events.ts';
import type { ClaudeHost, ClaudeState } from './agent-state.ts';

/** The log may arrive shortly after the error that it explains. */
const DEBUG_LOG_ATTEMPTS = 3;
/**
 * Three attempts have two waits between them, so a log that never appears delays the event by
 * about 100 ms.
 */
const DEBUG_LOG_WAIT_MS = 50;
/**
 * Errors further up in the log are not considered.
 */
const DEBUG_LOG_LINES = 50;

/**
 * Only the message is required. A missing type becomes `error`, and a malformed request id is
 * dropped without rejecting the rest.
 */
const loggedError = z.object({
  error: z.object({ message: z.string().min(1), type: z.string().default('error') }),
  request_id: z.string().optional().catch(undefined),
});

/** The event for a failed request, of which the SDK gives only a code. */
export async function mapSDKErrorToTypedError(state: ClaudeState, code: string): Promise<AgentEvent> {
  // Taken before the log is awaited, so the details stay those of this turn even if `state.turn`
  // changes meanwhile.
  const { turn, host, conversationId } = state;
  const logged = conversationId ? await parseApiErrorFromDebugLog(conversationId) : undefined;
  const actualError = logged ?? (turn?.requestError ? { message: turn.requestError } : undefined);
  const error = mapClaudeSdkAssistantError(code, {
    ...(actualError && { actualError }),
    capturedApiError: getCapturedApiError(host),
    userTurnHadAttachments: turn?.hadMedia,
  });
  return { type: 'typed_error', error };
}

/** The session's last failed request, as the network interceptor noted it. */
export function getCapturedApiError({ config, sessionId }: ClaudeHost): LastApiError | null {
  const { interceptor } = config.ports;
  // Without an id in the config there is no session folder to ask for, so the interceptor's
  // general last error is used. It also stands in when the session has none of its own.
  if (!config.session?.id) return interceptor.getLastApiError();
  return (
    interceptor.getLastApiError(getSessionPath(config.workspace.rootPath, sessionId)) ?? interceptor.getLastApiError()
  );
}

/** The executable keeps a log of a conversation when it runs in debug mode. */
async function parseApiErrorFromDebugLog(conversationId: string): Promise<SdkErrorContext['actualError']> {
  const file = join(resolveQuenlowHome(), '.claude', 'debug', `${conversationId}.txt`);
  for (let attempt = 1; ; attempt++) {
    const error = existsSync(file) ? findLastApiError(readFileSync(file, 'utf8')) : undefined;
    if (error || attempt === DEBUG_LOG_ATTEMPTS) return error;
    await wait(DEBUG_LOG_WAIT_MS);
  }
}

function findLastApiError(log: string): SdkErrorContext['actualError'] {
  // Trimmed first, so that a final line break doesn't use up one of the 50 lines; reversed, so
  // that the newest error wins.
  const lines = log.trimEnd().split('\n').slice(-DEBUG_LOG_LINES).reverse();
  for (const line of lines) {
    // Runs from the first opening brace to the last closing one, which keeps nested objects whole:
    // `[ERROR] x {"error":{"message":"m"}}` yields all of the JSON.
    const json = /\[ERROR\].*?(\{.*\})/.exec(line)?.[1];
    const error = json && readApiError(json);
    if (error) return error;
  }
  return undefined;
}

/**
 * Broken JSON and a wrong shape both end in the catch, and the caller goes on to the next older
 * line.
 */
function readApiError(json: string): SdkErrorContext['actualError'] {
  try {
    const { error, request_id: requestId } = loggedError.parse(JSON.parse(json));
    return { message: error.message, errorType: error.type, requestId };
  } catch {
    return undefined;
  }
}
