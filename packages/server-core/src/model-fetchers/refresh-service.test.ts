import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { CONFIG_FILE } from '@orvik/shared/config/config-write';
import { type LlmConnection, modelIdOf } from '@orvik/shared/config/llm-connections';
import { getLlmConnection, updateLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { noSignIns } from '@orvik/shared/ports/sign-ins';
import { createLogger } from '@orvik/shared/utils/debug';
import { type ModelEndpoint, type ModelInfo, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ModelRefreshService } from './refresh-service.ts';

let endpoint: ModelEndpoint;
let service: ModelRefreshService;

beforeEach(async () => {
  endpoint = await startModelEndpoint();
  vi.stubEnv('ORVIK_ANTHROPIC_API_URL', endpoint.url);
  service = new ModelRefreshService({ signIns: noSignIns, log: createLogger('test') });
  await getCredentialManager().setLlmApiKey('c', 'sk-ant-test');
});

afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  service.dispose();
  await endpoint.close();
});

function store(fields: Partial<LlmConnection>): void {
  mkdirSync(dirname(CONFIG_FILE), { recursive: true });
  const connection = { slug: 'c', name: 'C', providerType: 'anthropic', authType: 'api_key', createdAt: 1, ...fields };
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], llmConnections: [connection] }));
}

const setPages = (...pages: ModelInfo[][]) => endpoint.models.splice(0, endpoint.models.length, ...pages);
const storedIds = () => getLlmConnection('c')?.models?.map(modelIdOf);

test('stores what the provider offers, page by page', async () => {
  setPages(
    [{ id: 'claude-opus-4-7' }, { id: 'claude-2.1' }],
    [{ id: 'claude-opus-4-7' }, { id: 'claude-opus-4-5-20251101' }, { id: 'claude-new-9', display_name: 'New 9' }],
  );
  store({ defaultModel: 'gone' });
  await Promise.all([service.refreshNow('c'), service.refreshNow('c')]);

  expect(endpoint.requests.map(({ path }) => path)).toEqual([
    '/v1/models?limit=100',
    '/v1/models?limit=100&after_id=claude-2.1',
  ]);
  expect(endpoint.requests[0]?.headers).toMatchObject({
    'x-api-key': 'sk-ant-test',
    'anthropic-version': '2023-06-01',
  });
  expect(getLlmConnection('c')).toMatchObject({
    defaultModel: 'claude-opus-4-7',
    models: [
      { id: 'claude-opus-4-7', name: 'Opus 4.7', contextWindow: 1_000_000 },
      { id: 'claude-new-9', name: 'New 9', shortName: 'New', contextWindow: 200_000 },
    ],
  });
});

test('an endpoint that repeats its cursor is asked no further', async () => {
  setPages(...Array.from({ length: 5 }, () => [{ id: 'claude-new-9' }]));
  store({});
  await service.refreshNow('c');
  expect(endpoint.requests).toHaveLength(2);
  expect(storedIds()).toEqual(['claude-new-9']);
});

test('a failed fetch keeps the stored list, or fills an empty one from the table', async () => {
  vi.stubEnv('ORVIK_ANTHROPIC_API_URL', `${endpoint.url}/wrong`);
  store({ models: ['mine'], defaultModel: 'mine' });
  await service.refreshNow('c');
  expect(storedIds()).toEqual(['mine']);
  store({});
  await service.refreshNow('c');
  expect(storedIds()?.[0]).toBe('claude-opus-5-5');
  expect(getLlmConnection('c')?.defaultModel).toBe('claude-opus-5-5');
});

test("the list of a custom endpoint is filled once and then the user's", async () => {
  const baseUrl = `${endpoint.url}/`;
  store({ baseUrl, authType: 'bearer_token' });
  await service.refreshNow('c');
  expect(endpoint.requests[0]).toMatchObject({
    path: '/v1/models?limit=100',
    headers: { authorization: 'Bearer sk-ant-test' },
  });
  expect(storedIds()).toEqual(['claude-opus-4-8']);
  store({ baseUrl, models: ['mine'] });
  await service.refreshNow('c');
  expect(storedIds()).toEqual(['mine']);
});

test('what the user saves during a fetch stays', async () => {
  store({ baseUrl: endpoint.url });
  const refresh = service.refreshNow('c');
  updateLlmConnection('c', { models: ['mine'], defaultModel: 'mine' });
  await refresh;
  expect(storedIds()).toEqual(['mine']);
});

test('asks again every hour until the connection is stopped', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  store({});
  service.startAll();
  await service.refreshNow('c');
  expect(endpoint.requests).toHaveLength(1);
  vi.advanceTimersByTime(60 * 60_000);
  await service.refreshNow('c');
  expect(endpoint.requests).toHaveLength(2);
  service.stopConnection('c');
  vi.advanceTimersByTime(5 * 60 * 60_000);
  expect(vi.getTimerCount()).toBe(0);
  expect(endpoint.requests).toHaveLength(2);
});
