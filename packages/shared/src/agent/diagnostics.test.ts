import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import type { LastApiError } from '../ports/interceptor.ts';
import { type DiagnosticsInput, runErrorDiagnostics } from './diagnostics.ts';

// A busy machine may take longer to start the agent's program than a user should wait.
vi.mock('../utils/waiting.ts', async (load) => ({
  ...(await load<typeof import('../utils/waiting.ts')>()),
  withTimeLimit: (_limitMs: number, work: unknown) => work,
}));

let server: Server;
let baseUrl: string;
let status: number;
const requests: string[] = [];

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url}`);
    response.writeHead(status).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await getCredentialManager().setLlmApiKey('own', 'secret-key');
});
afterAll(() => server.close());
afterEach(() => vi.unstubAllEnvs());
beforeEach(() => {
  status = 401;
});

function diagnose(input: Partial<DiagnosticsInput>, captured?: Partial<LastApiError>) {
  const lastError = captured ? { status: 0, statusText: '', message: '', timestamp: 0, ...captured } : null;
  return runErrorDiagnostics({
    rawError: 'exit code 1',
    providerType: 'anthropic',
    baseUrl,
    getLastApiError: () => lastError,
    ...input,
  });
}

test("the session's own bearer token is tested as one", async () => {
  const endpoint = await startModelEndpoint({ everyRequest: true });
  const input: Partial<DiagnosticsInput> = { connectionSlug: 'own', authType: 'bearer_token', baseUrl: endpoint.url };
  endpoint.script({ reply: [{ text: 'OK' }] });
  expect((await diagnose(input)).details).toContain('✓ API key: Valid');
  expect(endpoint.turns()[0]?.headers.authorization).toBe('Bearer secret-key');

  const refusal = { status: 401, errorType: 'authentication_error', message: 'no' };
  endpoint.script(refusal, refusal, refusal);
  expect(await diagnose(input)).toMatchObject({ code: 'invalid_credentials', title: 'Invalid API Key' });
  await endpoint.close();
});

test('the captured error decides before a missing credential', async () => {
  const diagnosis = await diagnose({ connectionSlug: 'other', authType: 'oauth' }, { status: 402 });
  expect(diagnosis).toMatchObject({
    code: 'billing_error',
    message: 'Your Anthropic account has a billing issue.',
  });
  expect(diagnosis.details).toContain('✗ OAuth token: Not found');
});

test('a refusal of the endpoint shows that it runs; only a failure is one', async () => {
  const input: Partial<DiagnosticsInput> = { connectionSlug: 'own', authType: 'none' };
  expect(await diagnose({ ...input, rawError: 'x'.repeat(250) })).toMatchObject({
    title: 'Service Unavailable',
    details: ['✓ API error: None captured', '✓ API endpoint: Reachable (401)', `Raw error: ${'x'.repeat(200)}...`],
  });
  expect(requests).toContain('HEAD /v1/models');
  status = 503;
  expect(await diagnose(input)).toMatchObject({ title: 'API endpoint Service Error' });
  expect(await diagnose({ baseUrl: 'http://127.0.0.1:1' })).toMatchObject({ title: 'API endpoint Unreachable' });
  vi.stubEnv('ANTHROPIC_BASE_URL', 'http://127.0.0.1:1');
  vi.stubEnv('ORVIK_ANTHROPIC_API_URL', baseUrl);
  expect(await diagnose({ baseUrl: undefined })).toMatchObject({ title: 'API endpoint Service Error' });
});

test('of other providers only the captured error is known', async () => {
  const diagnosis = await diagnose({ providerType: 'omni', authType: 'api_key', connectionSlug: 'own' });
  expect(diagnosis.details).toHaveLength(2);
  expect(diagnosis.message).toContain('Orvik Agents Backend');
});
