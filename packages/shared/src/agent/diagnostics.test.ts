import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import type { LastApiError } from '../ports/interceptor.ts';
import { type DiagnosticsInput, runErrorDiagnostics } from './diagnostics.ts';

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
beforeEach(() => {
  status = 401;
});

function diagnose(
  input: Partial<DiagnosticsInput>,
  { captured = null, answer = { success: true } }: { captured?: Partial<LastApiError> | null; answer?: Answer } = {},
) {
  const validations: unknown[] = [];
  const lastError = captured && { status: 0, statusText: '', message: '', timestamp: 0, ...captured };
  const diagnosis = runErrorDiagnostics(
    { rawError: 'exit code 1', providerType: 'anthropic', baseUrl, ...input },
    {
      getLastApiError: () => lastError,
      validateConnection: async (request) => {
        validations.push(request);
        if (answer instanceof Error) throw answer;
        return answer;
      },
    },
  );
  return diagnosis.then((result) => ({ ...result, validations }));
}
type Answer = { success: boolean; error?: string } | Error;

test('a bearer token of the session is tested as one, and a refusal of the endpoint means that it runs', async () => {
  const diagnosis = await diagnose({ connectionSlug: 'own', authType: 'bearer_token', rawError: 'x'.repeat(250) });
  expect(diagnosis).toMatchObject({
    code: 'service_unavailable',
    title: 'Service Unavailable',
    details: [
      '✓ API error: None captured',
      '✓ API endpoint: Reachable (401)',
      '✓ API key: Valid',
      `Raw error: ${'x'.repeat(200)}...`,
    ],
    validations: [{ authToken: 'secret-key', baseUrl }],
  });
  expect(requests).toContain('HEAD /v1/models');
});

test('the captured error decides before a missing key', async () => {
  const diagnosis = await diagnose({ connectionSlug: 'other', authType: 'api_key' }, { captured: { status: 402 } });
  expect(diagnosis).toMatchObject({
    code: 'billing_error',
    message: 'Your Anthropic account has a billing issue.',
    validations: [],
  });
  expect(diagnosis.details).toContain('✗ API key: Not found');
});

test.each([
  [{ success: false, error: 'HTTP 401' }, 'Invalid API Key'],
  [{ success: false, error: 'Forbidden' }, 'API Key Permission Error'],
  [{ success: false, error: 'Rate limited' }, 'Service Unavailable'],
  [new Error('no program'), 'Service Unavailable'],
] satisfies [Answer, string][])('the key test answer %o means %s', async (answer, title) => {
  expect(await diagnose({ connectionSlug: 'own', authType: 'api_key' }, { answer })).toMatchObject({ title });
});

test('a failing endpoint is named; one without credentials is not asked for any', async () => {
  status = 503;
  const diagnosis = await diagnose({ connectionSlug: 'own', authType: 'none' });
  expect(diagnosis).toMatchObject({ title: 'API endpoint Service Error', validations: [] });
  expect(await diagnose({ baseUrl: 'http://127.0.0.1:1' })).toMatchObject({ title: 'API endpoint Unreachable' });
});

test('of other providers only the captured error is known', async () => {
  const diagnosis = await diagnose({ providerType: 'omni', authType: 'api_key', connectionSlug: 'own' });
  expect(diagnosis.details).toHaveLength(2);
  expect(diagnosis.message).toContain('Orvik Agents Backend');
});
