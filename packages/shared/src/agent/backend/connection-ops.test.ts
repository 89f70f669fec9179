/*
 * Runs the connection checks against local endpoints, stubbed agents and a stubbed fetch. Stored
 * connections are written straight into the config file, while keys go through the real credential
 * manager, so the tests can also see what is left in the store. The Omni backend is refused until
 * two environment variables are set; tests rely on that state to check the refusal first and then
 * switch it on. Stubs of the environment and of globals are undone after each test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { dirname } from 'node:path';
import { startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterEach, expect, test, vi } from 'vitest';
import { CONFIG_FILE } from '../../config/config-write.ts';
import type { LlmConnection } from '../../config/llm-connections.ts';
import { installModelCatalogue } from '../../config/omni-catalogue.ts';
import { getCredentialManager } from '../../credentials/manager.ts';
import { createAbsentPorts } from '../../ports/ports.ts';
import { noSignIns } from '../../ports/sign-ins.ts';
import {
  fetchBackendModels,
  removeAbandonedTestKeys,
  resolveSetupTestConnectionHint,
  testBackendConnection,
  validateStoredBackendConnection,
} from './connection-ops.ts';
import type { BackendConfig } from './types.ts';

// Without this the Omni switches and the fake fetch would leak into later tests, and the refusal
// could no longer be seen.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

const ports = createAbsentPorts();
const connection: LlmConnection = {
  slug: 'c',
  name: 'C',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
};

/**
 * Replaces the whole config file, so there is one connection at a time, under the slug `c` unless
 * the fields say otherwise.
 */
function store(fields: Partial<LlmConnection>): void {
  mkdirSync(dirname(CONFIG_FILE), { recursive: true });
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], llmConnections: [{ ...connection, ...fields }] }));
}

function allowOmni(): void {
  vi.stubEnv('ORVIK_DEBUG', '1');
  vi.stubEnv('QUENLOW_ENABLE_OMNI_DEV', '1');
}

test('validates a stored connection with its own credential', async () => {
  const endpoint = await startModelEndpoint({ everyRequest: true });
  try {
    // No key is stored for this connection. Its own endpoint lets it through the credential check
    // all the same.
    store({ authType: 'api_key_with_endpoint', baseUrl: endpoint.url, defaultModel: 'local-model' });
    expect(await validateStoredBackendConnection('gone', noSignIns)).toEqual({
      success: false,
      error: 'Connection not found',
    });
    endpoint.script({ reply: [{ text: 'OK' }] });
    expect(await validateStoredBackendConnection('c', noSignIns)).toEqual({ success: true });
    // The placeholder shows that a keyless connection still sends a key header.
    expect(endpoint.turns()[0]).toMatchObject({
      headers: { 'x-api-key': 'not-needed' },
      body: { model: 'local-model' },
    });
  } finally {
    await endpoint.close();
  }

  // Without a base URL the same kind of sign-in does need a stored key.
  store({});
  const missing = { success: false, error: 'No credentials configured' };
  expect(await validateStoredBackendConnection('c', noSignIns)).toEqual(missing);
  store({ authType: 'oauth' });
  // The stored token gets the connection past the credential check, so that the answer of the
  // sign-in port decides the result.
  await getCredentialManager().setLlmOAuth('c', { accessToken: 'a' });
  const signIns = { getValidClaudeOAuthToken: async () => ({ migrationRequired: { message: 'Sign in again.' } }) };
  expect(await validateStoredBackendConnection('c', signIns)).toEqual({ success: false, error: 'Sign in again.' });
  // `allowOmni` has not been called in this test, so the backend's refusal comes back as the
  // error.
  store({ providerType: 'omni', authType: 'none' });
  expect(await validateStoredBackendConnection('c', noSignIns)).toMatchObject({
    error: expect.stringMatching(/^Quenlow disables the Omni agent backend/),
  });
});

test('tries out Anthropic settings without leaving a key behind', async () => {
  const endpoint = await startModelEndpoint({ everyRequest: true });
  // Blanks and a trailing slash around the address must do no harm.
  const test = { provider: 'anthropic', model: 'glm-x', baseUrl: ` ${endpoint.url}/ ` } as const;
  try {
    // A key of blanks counts as empty after trimming and is refused before any request.
    expect(await testBackendConnection({ ...test, apiKey: ' ' }, ports)).toMatchObject({
      error: 'API key is required',
    });
    // Replies are used up in order: the keyless test gets the OK, the one with a key gets the 401.
    endpoint.script({ reply: [{ text: 'OK' }] }, { status: 401, message: 'no' });
    expect(await testBackendConnection({ ...test, apiKey: '', allowEmptyApiKey: true }, ports)).toEqual({
      success: true,
    });
    expect(await testBackendConnection({ ...test, apiKey: 'key' }, ports)).toMatchObject({
      error: expect.stringMatching(/^401/),
    });
    // Two requests for three tests: the refused one never reached the endpoint.
    expect(endpoint.turns().map(({ headers }) => headers['x-api-key'])).toEqual(['not-needed', 'key']);
  } finally {
    await endpoint.close();
  }
  expect(await getCredentialManager().list({ type: 'llm_api_key' })).toEqual([]);
});

test('tries out other settings with a whole agent, whose key lives as long as the test', async () => {
  const credentials = getCredentialManager();
  // Reassigned below, so that each run meets another behaviour of the same fake agent.
  let answer = async (_config: BackendConfig): Promise<string | null> => 'ok';
  const destroy = vi.fn();
  // The fake has just the three methods that the test run calls on an agent.
  const createOmniAgent = (config: BackendConfig) =>
    Object.assign(Object.create(null), {
      runMiniCompletion: () => answer(config),
      getRecentStderr: () => 'no such model',
      destroy,
    });
  const omniPorts = { ...ports, omni: { ...ports.omni, createOmniAgent } };
  const hint = resolveSetupTestConnectionHint({
    provider: 'omni',
    baseUrl: 'https://llm.example',
    customEndpoint: { api: 'openai-completions' },
  });
  const run = (limit: { timeoutMs?: number } = {}) =>
    testBackendConnection({ provider: 'omni', apiKey: 'key', model: 'm', hint, ...limit }, omniPorts);

  // Refused before an agent exists, which is why the count of `destroy` calls below is 3 and not
  // 4.
  expect(await run()).toMatchObject({ error: expect.stringMatching(/^Quenlow disables/) });
  allowOmni();
  // Runs while the test is under way, the only time at which the key may be found in the store. A
  // failed expectation rejects the answer and so turns the result into a failure.
  answer = async ({ connectionSlug = '', providerType }) => {
    expect(providerType).toBe('omni_compat');
    expect(await credentials.getLlmApiKey(connectionSlug)).toBe('key');
    return 'ok';
  };
  expect(await run()).toEqual({ success: true });
  answer = async () => '';
  expect(await run()).toEqual({ success: false, error: 'No response from provider. Check your API key.' });
  // Never settles, so only the time limit can end the run; the agent's stderr is then added to the
  // message.
  answer = () => new Promise(() => {});
  expect(await run({ timeoutMs: 50 })).toEqual({
    success: false,
    error: 'Connection test timed out after 50ms\n--- subprocess stderr (last ~8KB) ---\nno such model',
  });
  // Success, empty answer and timeout each destroyed their agent and removed their key.
  expect(destroy).toHaveBeenCalledTimes(3);
  expect(await credentials.list({ type: 'llm_api_key' })).toEqual([]);

  // Only the slug with the test prefix may go; the user's own key has to survive.
  await credentials.setLlmApiKey('__test-1-abcd', 'left behind');
  await credentials.setLlmApiKey('mine', 'key');
  await removeAbandonedTestKeys();
  expect(await credentials.list({ type: 'llm_api_key' })).toEqual([{ type: 'llm_api_key', connectionSlug: 'mine' }]);
});

const catalogueModel = {
  provider: 'p',
  contextWindow: 1,
  reasoning: false,
  api: 'anthropic-messages',
  cost: { input: 0, output: 0 },
};

test("a provider with Anthropic's protocol is tested by one small request", async () => {
  allowOmni();
  // Each entry is the path and the body of one request, so its length also tells how many have
  // come in.
  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    bodies.push(`${request.url} ${Buffer.concat(await request.toArray())}`);
    // The first request succeeds, and later ones are told that the account has no credit.
    response.writeHead(bodies.length === 1 ? 200 : 402).end('no credit');
  });
  // Port 0 lets the system pick a free one, which is read back for the base URL.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();
  const baseUrl = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}/v/`;
  installModelCatalogue({
    getProviders: () => ['minimax-cn'],
    getModels: () => [{ ...catalogueModel, id: 'MiniMax-M2', name: 'M2', baseUrl }],
  });
  try {
    const hint = { providerType: 'omni', omniAuthProvider: 'minimax-cn' } as const;
    const settings = { provider: 'omni', apiKey: 'key', model: 'omni/MiniMax-M2', hint } as const;
    expect(await testBackendConnection(settings, ports)).toEqual({ success: true });
    // The path is appended to the base URL's own `/v/`, and the model goes out as `M2`, not under
    // the id that was asked for.
    expect(bodies[0]).toMatch(/^\/v\/v1\/messages \{"model":"M2"/);
    expect(await testBackendConnection(settings, ports)).toEqual({ success: false, error: '402 no credit' });
    // The error goes into the log.
    expect(await testBackendConnection({ ...settings, apiKey: 'my\nkey' }, ports)).toEqual({
      success: false,
      error: expect.not.stringContaining('my'),
    });
  } finally {
    server.close();
  }
});

test('lists what a GitHub Copilot account may use, else the catalogue', async () => {
  allowOmni();
  installModelCatalogue({
    getProviders: () => [],
    getModels: () => [{ ...catalogueModel, id: 'known', name: 'Known' }],
  });
  // Of these three only `gpt-5` is expected in the result; the second is enabled but names no
  // reasoning efforts, and the third is disabled.
  const live = [
    { id: 'gpt-5', name: 'GPT-5', policy: { state: 'enabled' }, supported_reasoning_efforts: ['low'] },
    { id: 'gpt-4o', policy: { state: 'enabled' } },
    { id: 'hidden', policy: { state: 'disabled' } },
  ];
  // Reads `live` at each call, so the removal further down changes the next response.
  const fetch = vi.fn(async (_url: string, _options: RequestInit) => Response.json({ data: live }));
  vi.stubGlobal('fetch', fetch);
  const copilot: LlmConnection = {
    ...connection,
    providerType: 'omni',
    authType: 'oauth',
    omniAuthProvider: 'github-copilot',
  };
  const request = {
    connection: copilot,
    credentials: { oauthAccessToken: 'old', oauthRefreshToken: 'gh' },
    signIns: {
      // The refreshed token carries the account's proxy host, from which the address of the model
      // list is derived.
      refreshGitHubCopilotToken: async (refresh: string) => ({
        access: 'tid=1;proxy-ep=proxy.individual.example;exp=2',
        refresh,
        expires: 1,
      }),
    },
  };
  expect((await fetchBackendModels(request)).models).toEqual([
    expect.objectContaining({ id: 'gpt-5', name: 'GPT-5', contextWindow: 200_000, supportsThinking: true }),
  ]);
  // `proxy.individual.example` in the token becomes `api.individual.example`.
  expect(fetch.mock.calls[0]?.[0]).toBe('https://api.individual.example/models');
  // Takes out `gpt-5`. Nothing usable remains, and the catalogue's model is listed instead.
  live.splice(0, 1);
  expect((await fetchBackendModels(request)).models).toMatchObject([{ id: 'omni/known' }]);
});

test('a name and password in the address go as a header', async () => {
  const endpoint = await startModelEndpoint();
  // The password is percent-encoded in the address, `p%40ss`, and has to be decoded to `p@ss`
  // before it goes into the header.
  const baseUrl = `${endpoint.url.replace('//', '//me:p%40ss@')}/`;
  const request = { connection: { ...connection, baseUrl }, credentials: { apiKey: 'k' }, signIns: noSignIns };
  expect((await fetchBackendModels(request)).models).toHaveLength(1);
  // The key header stays next to the Basic one; neither replaces the other.
  expect(endpoint.requests[0]).toMatchObject({
    path: '/v1/models?limit=100',
    headers: { 'x-api-key': 'k', authorization: `Basic ${btoa('me:p@ss')}` },
  });
  await endpoint.close();
});
