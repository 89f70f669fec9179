import { type ModelEndpoint, type ModelStep, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseTestConnectionError, parseValidationError, testClaudeConnection } from './connection-test.ts';

let endpoint: ModelEndpoint;

beforeEach(async () => {
  endpoint = await startModelEndpoint({ everyRequest: true });
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await endpoint.close();
});

const run = (timeoutMs?: number, path = '') =>
  testClaudeConnection({
    model: 'claude-haiku-5-5',
    envVars: { ANTHROPIC_API_KEY: 'sk-ant-this', ANTHROPIC_BASE_URL: endpoint.url + path },
    timeoutMs,
  });

test('the tested key goes alone to the tested endpoint', async () => {
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'of-another-connection');
  vi.stubEnv('ANTHROPIC_DEFAULT_HAIKU_MODEL', 'of-another-connection');
  endpoint.script({ reply: [{ text: 'OK' }] });
  expect(await run()).toEqual({ success: true });
  const [turn] = endpoint.turns();
  expect(turn?.headers['x-api-key']).toBe('sk-ant-this');
  expect(JSON.stringify(endpoint.requests)).not.toContain('of-another-connection');
});

test.each<[ModelStep, setup: string, stored: string]>([
  [
    { status: 401, errorType: 'authentication_error', message: 'invalid x-api-key' },
    'Invalid API key',
    'Authentication failed. Check your API key or OAuth token.',
  ],
  [
    { status: 404, errorType: 'not_found_error', message: 'model: x' },
    'Model not found. Check the model name and try again.',
    'Model not found. Check the connection configuration.',
  ],
  [
    { status: 403, errorType: 'permission_error', message: 'no' },
    'API key does not have permission to access this resource',
    'Access denied. Check your API key permissions.',
  ],
])('a refusal %j is explained', async (step, setup, stored) => {
  // The agent asks once more, without a stream.
  endpoint.script(step, step);
  const result = await run();
  const error = result.success ? '' : result.error;
  expect(parseTestConnectionError(error)).toBe(setup);
  expect(parseValidationError(error)).toBe(stored);
});

test('an address without the API is told from a missing model', async () => {
  const result = await run(undefined, '/v1');
  const error = result.success ? '' : result.error;
  expect(parseTestConnectionError(error)).toBe('API endpoint not found. Check the URL.');
  expect(parseValidationError(error)).toMatch(/^Endpoint not found/);
});

test('an endpoint that never answers ends the test', async () => {
  endpoint.script({ hang: true });
  expect(await run(1500)).toEqual({
    success: false,
    error: expect.stringMatching(/^Connection test timed out after 1500ms/),
  });
});

test.each([
  ['connect ECONNREFUSED', /^Cannot connect/, /^Cannot connect/],
  ['no api key found for x: 401', /^Provider mismatch/, /^Authentication failed/],
  ['404 for this model', /^Model not found\. Check the model name/, /^404 for this model$/],
  ['404 page', /^API endpoint not found/, /^Endpoint not found/],
  ['quota reached', /^quota reached$/, /^Rate limited/],
  ['x'.repeat(400), /^x{300}$/, /^x{200}$/],
])('explains "%.30s"', (text, setup, stored) => {
  expect(parseTestConnectionError(text)).toMatch(setup);
  expect(parseValidationError(text)).toMatch(stored);
});
