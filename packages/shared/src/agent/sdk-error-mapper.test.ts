/*
 * Runs mapClaudeSdkAssistantError on hand-made contexts and compares the title, details, actions
 * and retry flag that come back. A small builder for each source of error text, the captured HTTP
 * response and the logged error, supplies just the fields a case needs, and spreading both into
 * one object tests which source wins.
 */
import { expect, test } from 'vitest';
import { mapClaudeSdkAssistantError, type SdkErrorContext } from './sdk-error-mapper.ts';

const captured = (status: number, statusText = '', message = '') => ({
  capturedApiError: { status, statusText, message, timestamp: 1 },
});
const logged = (message: string) => ({ actualError: { message } });

// Each row holds the code, the context, the expected title and the expected first detail. The 529
// row carries a network message as well, and the status must outweigh it. The something_new row
// shows that a code the switch does not know stays unknown even when its text says "overloaded".
test.each<[string, SdkErrorContext, string, string]>([
  ['server_error', captured(503, 'Service Unavailable'), 'AI Provider Issue', 'Status: 503 Service Unavailable'],
  ['server_error', captured(503, ' '), 'AI Provider Issue', 'Status: 503'],
  ['server_error', logged('fetch failed'), 'Connection Error', 'Error: fetch failed'],
  ['server_error', { ...logged('fetch failed'), ...captured(529) }, 'AI Provider Issue', 'Status: 529'],
  ['overloaded', {}, 'AI Provider Issue', 'Your credentials and local setup may still be correct.'],
  ['unknown', {}, 'Unknown Error', 'This may be a temporary issue'],
  ['unknown', { actualError: { errorType: 'overloaded_error' } }, 'AI Provider Issue', 'Type: overloaded_error'],
  ['unknown', logged('ECONNREFUSED'), 'Connection Error', 'Error: ECONNREFUSED'],
  ['model_not_found', logged('No model x'), 'Invalid Model', 'Error: No model x'],
  ['something_new', logged('overloaded'), 'Unknown Error', 'Error: overloaded'],
  [
    'invalid_request',
    captured(400, 'Bad Request', 'context-1m beta'),
    '1M Context Not Available',
    'Status: 400 Bad Request',
  ],
  [
    'invalid_request',
    logged('Your tier has no extended window'),
    '1M Context Not Available',
    'Error: Your tier has no extended window',
  ],
  ['invalid_request', logged('Prompt is too long'), 'Context Window Exceeded', 'Error: Prompt is too long'],
  [
    'invalid_request',
    { userTurnHadAttachments: true },
    'Invalid Request',
    'Try removing any attachments and resending',
  ],
  ['authentication_failed', captured(401, 'Unauthorized'), 'Authentication Failed', 'Check your API key in settings'],
])('%s with %j is "%s"', (code, context, title, firstDetail) => {
  const error = mapClaudeSdkAssistantError(code, context);
  expect([error.title, error.details?.[0]]).toEqual([title, firstDetail]);
  // No row sets providerType, so this also checks that the fallback provider has metadata with a
  // name.
  expect(error.providerInfo).toMatchObject({ name: expect.any(String) });
});

// Status text and message are both "Bad", so no "API message" line may appear between the status
// and the error. Without a context, the closing hint has to admit that nothing was reported.
test('details are told once, and their lack is told too', () => {
  const context = { ...captured(400, 'Bad', 'Bad'), actualError: { message: 'x', errorType: 'y', requestId: 'z' } };
  expect(mapClaudeSdkAssistantError('unknown', context).details?.slice(0, 4)).toEqual([
    'Status: 400 Bad',
    'Error: x',
    'Type: y',
    'Request ID: z',
  ]);
  expect(mapClaudeSdkAssistantError('invalid_request').details).toEqual([
    expect.stringContaining('/compact'),
    expect.stringContaining('No detailed error info available'),
  ]);
});

test('a conversation that is too long can only be compacted', () => {
  const { actions, canRetry } = mapClaudeSdkAssistantError('invalid_request', logged('prompt is too long'));
  expect([actions, canRetry]).toEqual([[{ key: 'c', label: 'Compact', command: '/compact' }], false]);
});
