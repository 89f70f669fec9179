/*
 * Pins how raw failures become coded errors: which code a text, an Error or undefined gets, how
 * two of the messages are reworded, when provider details are attached and which codes carry a
 * retry delay. Several texts meet more than one rule on purpose, so the tables fix the order of
 * the rules in classify as well as the words it looks for.
 */
import { expect, test } from 'vitest';
import { canAutoRetry, createAgentError, ERROR_DEFINITIONS, parseError, parseSDKErrorText } from './errors.ts';

const PAGE_502 = '<!DOCTYPE html><title>502 Bad Gateway</title>';

// The first row holds 401 but must stop at the privacy rule, and the lost MCP connection must stop
// at the network rule although it also speaks of authentication. The HTML page without hints shows
// that markup alone does not make a proxy error.
test.each([
  ['Your privacy settings forbid this (401)', 'data_policy_error'],
  ['No endpoints found that support tool use', 'model_no_tool_support'],
  ['model not found: x', 'invalid_model'],
  [PAGE_502, 'proxy_error'],
  ['<html><body>no hints</body></html>', 'unknown_error'],
  ['402 payment required', 'billing_error'],
  ['401 Unauthorized', 'invalid_api_key'],
  ['401 Unauthorized for this session', 'expired_oauth_token'],
  ['The token expired', 'expired_oauth_token'],
  [new Error('Request failed', { cause: new Error('status 429') }), 'rate_limited'],
  ['529 overloaded', 'service_error'],
  ['connection to MCP lost, authentication needed', 'network_error'],
  ['MCP needs auth', 'mcp_auth_required'],
  ['image dimension too large', 'image_too_large'],
  ['process exited with code 1', 'service_error'],
  [Object.assign(new Error('process exited with code 1'), { stderr: 'bad credential' }), 'invalid_api_key'],
  ['400 {"type":"x"}', 'invalid_request'],
  [undefined, 'unknown_error'],
])('%s is %s', (error, code) => {
  expect(parseError(error).code).toBe(code);
});

// Without the set of visited errors, the walk along the causes would not end here.
test('an error that is its own cause is classified', () => {
  const error = new Error('overloaded');
  error.cause = error;
  expect(parseError(error)).toMatchObject({ code: 'service_error', originalError: 'overloaded' });
});

test.each([
  [PAGE_502, /HTML error page \(HTTP 502\) instead/],
  ['<html>403 cloudflare</html>', /HTML error page \(HTTP 403, Cloudflare\) instead/],
  ['A network proxy answered', /^A network proxy answered$/],
  ['Model: acme/chat-1 does not support tools', /^Model "acme\/chat-1" does not/],
  ["'llama' does not support tools", /^Model "llama" does not/],
  ['This model does not support tools', /^The selected model does not/],
])('the message of %s tells what happened', (text, message) => {
  expect(parseError(text).message).toMatch(message);
});

// An empty context counts as Anthropic, while an omni connection without its provider leaves the
// key out altogether.
test('the provider stands on the error when it is known', () => {
  expect(createAgentError('rate_limited', 'x', {}).providerInfo?.name).toBe('Anthropic');
  const groq = { providerType: 'omni', omniAuthProvider: 'groq' };
  expect(createAgentError('rate_limited', 'x', groq).providerInfo?.name).toBe('Groq');
  expect(createAgentError('rate_limited', 'x', { providerType: 'omni' })).not.toHaveProperty('providerInfo');
});

// The two padded rows sit on either side of the limit: 200 characters are an ordinary answer, 199
// are a failure.
test.each([
  ['API Error: 400 {"type":"error"}', 'invalid_request'],
  ['API Error: overloaded', 'service_error'],
  ['API Error: 400 {\n}', undefined],
  ['Invalid API key · Please run /login', 'invalid_api_key'],
  [`${'x'.repeat(196)} · `.padEnd(200, 'x'), undefined],
  [`${'x'.repeat(190)} · `.padEnd(199, 'x'), 'unknown_error'],
  ['An ordinary answer.', undefined],
])('the printed text %s is %s', (text, code) => {
  expect(parseSDKErrorText(text)?.code).toBe(code);
});

// The order is that of the definitions. invalid_request, queued_message_replay_failed and
// unknown_error are missing because they can be retried but have no delay.
test('only errors with a delay are retried without the user', () => {
  const codes = Object.keys(ERROR_DEFINITIONS) as (keyof typeof ERROR_DEFINITIONS)[];
  expect(codes.filter((code) => canAutoRetry(createAgentError(code)))).toEqual([
    'rate_limited',
    'service_error',
    'service_unavailable',
    'network_error',
    'proxy_error',
    'mcp_unreachable',
    'provider_error',
    'sdk_binary_missing',
    'sdk_cwd_missing',
  ]);
});
