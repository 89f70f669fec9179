import { getLlmConnection, getLlmConnections } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { LlmConnectionSetup } from '@orvik/shared/protocol/areas/connections';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
let endpoint: ModelEndpoint;
beforeAll(async () => {
  endpoint = await startModelEndpoint();
  host = await startHeadlessServer();
});
afterAll(async () => {
  await host.dispose();
  await endpoint.close();
});

const setUp = (setup: LlmConnectionSetup) => host.client.invoke('settings:setupLlmConnection', setup);
const SUCCESS = { success: true };

test('a key is tested, stored and shown masked', async () => {
  const { client } = host;
  const slug = 'anthropic-api';
  const key = 'sk-ant-test-0123456789';
  const params = { provider: 'anthropic' as const, baseUrl: endpoint.url, model: 'claude-opus-4-8' };
  expect(await client.invoke('settings:testLlmConnectionSetup', { ...params, apiKey: ` ${key} ` })).toEqual(SUCCESS);
  expect(endpoint.requests.at(-1)?.headers['x-api-key']).toBe(key);
  expect(getLlmConnections()).toEqual([]);

  expect(await setUp({ slug, baseUrl: endpoint.url, credential: ` ${key}\n` })).toEqual(SUCCESS);
  expect(await client.invoke('LLM_Connection:listWithStatus')).toMatchObject([
    { slug, baseUrl: endpoint.url, authType: 'api_key_with_endpoint', isAuthenticated: true, isDefault: true },
  ]);
  const masked = await client.invoke('LLM_Connection:getApiKey', slug);
  expect(masked).toBe('sk-ant-••••••••6789');

  // The form comes back with the mask in it.
  const again = { ...params, apiKey: masked ?? '', connectionSlug: slug };
  expect(await client.invoke('settings:testLlmConnectionSetup', again)).toEqual(SUCCESS);
  expect(await client.invoke('LLM_Connection:test', slug)).toEqual(SUCCESS);
  expect(getLlmConnection(slug)?.lastUsedAt).toBeGreaterThan(0);
  await setUp({ slug, baseUrl: null, credential: masked ?? '' });
  expect(await getCredentialManager().getLlmApiKey(slug)).toBe(key);
  // Else the next key would go to the endpoint that was given up.
  expect(getLlmConnection(slug)).not.toHaveProperty('baseUrl');
  expect(getLlmConnection(slug)).toMatchObject({
    authType: 'api_key',
    defaultModel: expect.stringMatching(/^claude-/),
  });
});

test('tells why a set-up does not work', async () => {
  const { client } = host;
  const failing = async (params: object) => {
    const base = { provider: 'anthropic' as const, model: 'claude-opus-4-8' };
    return (await client.invoke('settings:testLlmConnectionSetup', { ...base, ...params })).error;
  };
  expect(await failing({ apiKey: ' ' })).toBe('API key is required');
  expect(await failing({ apiKey: 'sk-••••••••' })).toBe('Re-enter the API key to test this connection.');
  expect(await failing({ apiKey: 'k', baseUrl: 'http://127.0.0.1:1' })).toMatch(/^Cannot connect to API server/);
  expect(await failing({ apiKey: 'k', provider: 'omni', omniAuthProvider: 'openai' })).toMatch(/^Quenlow disables/);
});

test.each<[string, LlmConnectionSetup, RegExp]>([
  ['another provider', { slug: 'omni-api-key', omniAuthProvider: 'openai', credential: 'k' }, /^Quenlow disables/],
  ['GitHub Copilot', { slug: 'github-copilot' }, /^Quenlow disables/],
  [
    'a local OpenAI endpoint',
    { slug: 'omni-api-key-2', baseUrl: 'http://localhost:1', customEndpoint: { api: 'openai-completions' } },
    /^Quenlow disables/,
  ],
  ['an unknown template', { slug: 'mine', credential: 'k' }, /^Unknown built-in connection slug: mine/],
  ['a key of two lines', { slug: 'anthropic-api-3', credential: 'sk-ant-1\n23' }, /^The key holds a line break/],
  ['a missing connection', { slug: 'anthropic-api-9', updateOnly: true, credential: 'k' }, /^Connection not found/],
  [
    'a default model that is not offered',
    { slug: 'anthropic-api-3', models: ['a'], defaultModel: 'b', credential: 'k' },
    /^Default model "b" is not in the provided model list/,
  ],
])('nothing is saved for %s', async (_case, setup, reason) => {
  const before = getLlmConnections();
  expect(await setUp(setup)).toEqual({ success: false, error: expect.stringMatching(reason) });
  expect(getLlmConnections()).toEqual(before);
  expect(await getCredentialManager().getLlmApiKey(setup.slug)).toBeUndefined();
});

test('defaults follow a connection that is deleted', async () => {
  const { client, workspace } = host;
  await setUp({ slug: 'anthropic-api', credential: 'k' });
  await setUp({ slug: 'anthropic-api-2', credential: 'k2' });
  expect(await client.invoke('LLM_Connection:setDefault', 'anthropic-api-2')).toEqual(SUCCESS);
  expect(await client.invoke('LLM_Connection:setWorkspaceDefault', workspace.name, 'anthropic-api-2')).toEqual(SUCCESS);
  expect(await client.invoke('workspaceSettings:get', workspace.id)).toMatchObject({
    defaultLlmConnection: 'anthropic-api-2',
  });
  expect(await client.invoke('LLM_Connection:setDefault', 'none')).toMatchObject({ error: 'Connection not found' });

  expect(await client.invoke('LLM_Connection:delete', 'anthropic-api-2')).toEqual(SUCCESS);
  const left = await client.invoke('LLM_Connection:listWithStatus');
  expect(left.map(({ slug, isDefault }) => [slug, isDefault])).toEqual([['anthropic-api', true]]);
  expect(await getCredentialManager().getLlmApiKey('anthropic-api-2')).toBeUndefined();
  expect(await client.invoke('workspaceSettings:get', workspace.id)).not.toHaveProperty('defaultLlmConnection');
  expect(await client.invoke('LLM_Connection:delete', 'anthropic-api-2')).toMatchObject({ success: false });
});

test('saves a whole record from the settings', async () => {
  const { client } = host;
  const [listed] = await client.invoke('LLM_Connection:listWithStatus');
  if (!listed) throw new Error('No connection');
  expect(await client.invoke('LLM_Connection:save', { ...listed, name: 'Renamed' })).toEqual(SUCCESS);
  expect(await client.invoke('LLM_Connection:save', { ...listed, slug: 'copy' })).toEqual(SUCCESS);
  expect(await client.invoke('LLM_Connection:get', listed.slug)).toMatchObject({ name: 'Renamed' });
  expect(await client.invoke('LLM_Connection:get', 'copy')).not.toHaveProperty('isDefault');
  const refused = { ...listed, slug: 'other', providerType: 'omni' as const };
  expect(await client.invoke('LLM_Connection:save', refused)).toMatchObject({ success: false });
});
