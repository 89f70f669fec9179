/*
 * Runs the start-up migrations against a real configuration file and compares what they leave on
 * disk with what each case expects. A case first writes a complete old configuration; by then
 * `beforeEach` has registered a small fixed catalogue, so results don't depend on what a provider
 * offers. One table holds the conversions of connections, and separate tests cover one-time steps,
 * workspaces and stored secrets. For the rows of the table a second start must also leave the same
 * text.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import { createWorkspaceAtPath, loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/storage.ts';
import { CONFIG_FILE } from './config-write.ts';
import { modelIdOf, registerOmniModelResolver } from './llm-connections.ts';
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from './llm-migrations.ts';
import { getDefaultLlmConnection, getLlmConnections } from './llm-storage.ts';
import { ANTHROPIC_MODELS } from './models.ts';

// `spy: true` keeps the real functions and only wraps them, so workspaces are read and written as
// usual until a test replaces `saveWorkspaceConfig` to make it fail.
vi.mock('../workspaces/storage.ts', { spy: true });

/**
 * The gaps matter. `openai` lacks `gpt-3`, so a user's choice of it has to be dropped, and
 * `amazon-bedrock` ends at Opus 4.7, so a retired Opus must not become 4.8 there. The list for
 * `github-copilot` differs from the one stored in its row, which has to survive nonetheless.
 */
const CATALOGUE: Record<string, string[]> = {
  openai: ['gpt-5.5', 'gpt-5'],
  'openai-codex': ['gpt-5.5'],
  'github-copilot': ['gpt-5', 'claude-opus-4-8'],
  'amazon-bedrock': ['us.anthropic.claude-opus-4-7', 'us.anthropic.claude-haiku-4-5-20251001-v1:0'],
};

beforeEach(() => {
  // A provider that isn't listed yields an empty list, which `syncWithCatalogue` takes as no
  // catalogue and leaves the models alone.
  registerOmniModelResolver((provider = '') =>
    (CATALOGUE[provider] ?? []).map((id) => ({
      id: `omni/${id}`,
      name: id,
      shortName: id,
      description: '',
      provider: 'omni',
      contextWindow: 1,
    })),
  );
});

// The resolver is state of the module and outlives a test, so it is reset to an empty offer.
afterEach(() => registerOmniModelResolver(() => []));

/**
 * Replaces the whole file, so whatever a case wants to keep from an earlier run, such as
 * `migrationsApplied`, has to be passed in again.
 */
function store(config: object): void {
  mkdirSync(dirname(CONFIG_FILE), { recursive: true });
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], ...config }));
}

/**
 * Orphaned defaults can only be judged once the connection list has its present form, hence the
 * order. The raw text is returned so that two runs can be compared down to the order of keys.
 */
function start(): string {
  migrateLegacyLlmConnectionsConfig();
  migrateOrphanedDefaultConnections();
  return readFileSync(CONFIG_FILE, 'utf8');
}

const base = { slug: 'c', name: 'C', createdAt: 1 };
const anthropicIds = ANTHROPIC_MODELS.map((model) => model.id);
const endpoint = 'https://llm.example';

test.each<[name: string, config: object, expected: object, ids?: string[]]>([
  [
    'a retired Opus makes way for its successor, and Opus 4.6 comes back',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'anthropic',
          authType: 'api_key',
          models: ['claude-opus-4-5-20251101', 'claude-opus-4-8'],
          defaultModel: 'claude-opus-4-5-20251101',
        },
      ],
    },
    { defaultModel: 'claude-opus-4-8' },
    ['claude-opus-4-8', 'claude-opus-4-6'],
  ],
  [
    'Opus 4.7 as default is raised once and stays on offer',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'anthropic',
          authType: 'api_key',
          models: ['claude-opus-4-7', 'claude-sonnet-4-5-20250929'],
          defaultModel: 'claude-opus-4-7',
        },
      ],
    },
    { defaultModel: 'claude-opus-4-8' },
    ['claude-opus-4-8', 'claude-opus-4-7', 'claude-sonnet-4-6', 'claude-opus-4-6'],
  ],
  [
    "Anthropic's own endpoint gets no ids of Bedrock",
    {
      llmConnections: [{ ...base, providerType: 'anthropic', authType: 'api_key', models: ['claude-opus-4-6', ''] }],
      model: 'eu.anthropic.claude-opus-4-6-v1',
    },
    { defaultModel: 'claude-opus-4-6' },
    ['claude-opus-4-6', ''],
  ],
  [
    'a default that was not on the list is there once',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'anthropic',
          authType: 'api_key',
          models: ['claude-opus-4-7'],
          defaultModel: 'claude-opus-4-6',
        },
      ],
    },
    { defaultModel: 'claude-opus-4-6' },
    ['claude-opus-4-6', 'claude-opus-4-7'],
  ],
  [
    'a custom endpoint keeps its models',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'anthropic_compat',
          authType: 'api_key',
          baseUrl: endpoint,
          models: ['claude-opus-4-7', 'claude-sonnet-4-5-20250929'],
          defaultModel: 'claude-opus-4-7',
        },
      ],
    },
    { providerType: 'anthropic', authType: 'api_key_with_endpoint', defaultModel: 'claude-opus-4-7' },
    ['claude-opus-4-7', 'claude-sonnet-4-5-20250929'],
  ],
  [
    'a single account with its own endpoint',
    { authType: 'api_key', anthropicBaseUrl: endpoint, customModel: 'my-model', model: 'claude-opus-4-8' },
    {
      slug: 'anthropic-api',
      name: 'Custom Anthropic-Compatible',
      providerType: 'anthropic',
      authType: 'api_key_with_endpoint',
      baseUrl: endpoint,
      defaultModel: 'my-model',
    },
    ['my-model'],
  ],
  [
    'a single Claude account with a chosen model',
    { authType: 'oauth_token', model: 'claude-sonnet-4-6' },
    { slug: 'claude-max', providerType: 'anthropic', authType: 'oauth', defaultModel: 'claude-sonnet-4-6' },
    anthropicIds,
  ],
  [
    'a ChatGPT sign-in follows the catalogue',
    { llmConnections: [{ ...base, providerType: 'openai', authType: 'oauth', codexPath: '/x', models: ['o1'] }] },
    {
      name: 'ChatGPT Plus (via Omni)',
      providerType: 'omni',
      omniAuthProvider: 'openai-codex',
      modelSelectionMode: 'automaticallySyncedFromProvider',
      defaultModel: 'omni/gpt-5.5',
    },
    ['omni/gpt-5.5'],
  ],
  [
    'an OpenAI-compatible endpoint keeps its models',
    {
      llmConnections: [
        { ...base, providerType: 'openai_compat', authType: 'api_key', baseUrl: endpoint, models: ['mine', 'other'] },
      ],
    },
    {
      name: 'C',
      providerType: 'omni_compat',
      authType: 'api_key_with_endpoint',
      customEndpoint: { api: 'openai-completions' },
      defaultModel: 'mine',
    },
    ['mine', 'other'],
  ],
  [
    'the oldest form of a record',
    { llmConnections: [{ ...base, type: 'openai-compat', authType: 'none', baseUrl: endpoint, models: ['m'] }] },
    { providerType: 'omni_compat', authType: 'none', type: 'openai-compat' },
    ['m'],
  ],
  [
    'fields that an older version cleared count as absent',
    {
      llmConnections: [
        { ...base, providerType: 'anthropic', authType: 'api_key', baseUrl: null, models: null, defaultModel: null },
      ],
    },
    { defaultModel: anthropicIds[0] },
    anthropicIds,
  ],
  [
    'the live list of GitHub Copilot stays',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'omni',
          authType: 'oauth',
          omniAuthProvider: 'github-copilot',
          models: ['live-1', 'claude-opus-4-8'],
          defaultModel: 'claude-opus-4-8',
        },
      ],
    },
    { defaultModel: 'claude-opus-4-8', modelSelectionMode: 'automaticallySyncedFromProvider' },
    ['live-1', 'claude-opus-4-8'],
  ],
  [
    "the user's own choice keeps what the catalogue still has",
    {
      llmConnections: [
        {
          ...base,
          providerType: 'omni',
          authType: 'api_key',
          omniAuthProvider: 'openai',
          modelSelectionMode: 'userDefined3Tier',
          models: ['gpt-5', 'gpt-3'],
          defaultModel: 'gpt-3',
        },
      ],
    },
    { defaultModel: 'omni/gpt-5' },
    ['omni/gpt-5'],
  ],
  [
    'Bedrock models get the ids of a region, no newer than the catalogue',
    {
      llmConnections: [
        {
          ...base,
          providerType: 'bedrock',
          authType: 'environment',
          modelSelectionMode: 'userDefined3Tier',
          models: ['claude-haiku-4-5-20251001', 'anthropic.claude-opus-4-5-20251101-v1:0'],
          defaultModel: 'anthropic.claude-opus-4-5-20251101-v1:0',
        },
      ],
    },
    { providerType: 'omni', omniAuthProvider: 'amazon-bedrock', defaultModel: 'omni/us.anthropic.claude-opus-4-7' },
    ['omni/us.anthropic.claude-haiku-4-5-20251001-v1:0', 'omni/us.anthropic.claude-opus-4-7'],
  ],
])('%s', (_name, config, expected, ids) => {
  store(config);
  const first = start();
  const [connection] = getLlmConnections();
  expect(connection).toMatchObject(expected);
  // `toPresentProvider` removes it for every provider type, not just for the row that stores it.
  expect(connection).not.toHaveProperty('codexPath');
  expect(connection?.models?.map(modelIdOf)).toEqual(ids);
  // No row stores a default connection: it comes from the legacy account or, failing that, from
  // `migrateOrphanedDefaultConnections`, which takes the first.
  expect(getDefaultLlmConnection()).toBe(connection?.slug);
  expect(JSON.parse(first).migrationsApplied).toContain('opus-4-6-restored-2');
  // The second run starts from the migrated file. The text would differ if a step applied twice,
  // for example if `createdAt` were set anew.
  expect(start()).toBe(first);
});

test('what the user changes after a one-time step stays changed', () => {
  const connection = { ...base, providerType: 'anthropic', authType: 'api_key' };
  store({ llmConnections: [{ ...connection, models: ['claude-opus-4-7'], defaultModel: 'claude-opus-4-7' }] });
  const { migrationsApplied } = JSON.parse(start());
  const models = ['claude-opus-4-7', 'claude-opus-4-8'];
  // The user now goes back to 4.7 as default, on a list without 4.6. With the marks carried over
  // neither step may run again; without them the default would rise to 4.8 and 4.6 would come
  // back.
  store({ migrationsApplied, llmConnections: [{ ...connection, models, defaultModel: 'claude-opus-4-7' }] });
  start();
  expect(getLlmConnections()[0]).toMatchObject({ models, defaultModel: 'claude-opus-4-7' });
});

test('workspaces follow, and one that cannot be written stops nothing', async () => {
  // The replacement below still has to write for the good workspace. Calling the spied function
  // from within it would only call the replacement again.
  const original = await vi.importActual<typeof import('../workspaces/storage.ts')>('../workspaces/storage.ts');
  const [broken = '', good = ''] = ['broken', 'good'].map((name) => {
    const rootPath = join(mkdtempSync(join(tmpdir(), 'workspace-')), name);
    const workspace = createWorkspaceAtPath(rootPath, name);
    const defaults = { ...workspace.defaults, model: 'claude-opus-4-7', defaultLlmConnection: 'gone' };
    saveWorkspaceConfig(rootPath, { ...workspace, defaults });
    return rootPath;
  });
  store({
    workspaces: [broken, good].map((rootPath, i) => ({ id: `w${i}`, name: 'W', slug: 'w', rootPath, createdAt: 1 })),
    llmConnections: [{ ...base, providerType: 'anthropic', authType: 'api_key' }],
    defaultLlmConnection: 'gone',
  });
  // Set after both workspaces have been written, or the broken one would have no contents. It
  // stands first in the list, so an error that escaped could keep the good one from being reached.
  vi.mocked(saveWorkspaceConfig).mockImplementation((rootPath, config) => {
    if (rootPath === broken) throw new Error('read-only');
    original.saveWorkspaceConfig(rootPath, config);
  });
  start();
  expect(loadWorkspaceConfig(broken)?.defaults?.model).toBe('claude-opus-4-7');
  expect(getDefaultLlmConnection()).toBe('c');
  // `gone` matches no connection, and `updateWorkspaceModels` then applies the rules for Claude's
  // own endpoint, hence the raise from 4.7 to 4.8.
  expect(loadWorkspaceConfig(good)?.defaults?.model).toBe('claude-opus-4-8');
  expect(loadWorkspaceConfig(good)?.defaults?.defaultLlmConnection).toBeUndefined();
});

test('a connection gets its own copy of the old global secret', async () => {
  const credentials = getCredentialManager();
  await credentials.setClaudeOAuthCredentials({ accessToken: 'a', refreshToken: 'r', expiresAt: 5, source: 'native' });
  await credentials.set({ type: 'anthropic_api_key' }, { value: 'key' });
  // Copying goes by the exact slugs `claude-max` and `anthropic-api`; a similar one such as
  // `claude-max-2` gets nothing, and the global entries stay.
  store({ llmConnections: [{ ...base, slug: 'claude-max-2', providerType: 'anthropic', authType: 'oauth' }] });
  await migrateLegacyCredentials();
  expect(await credentials.list({ type: 'llm_oauth' })).toEqual([]);
  expect(await credentials.getApiKey()).toBe('key');

  store({
    llmConnections: ['claude-max', 'anthropic-api'].map((slug) => ({
      ...base,
      slug,
      providerType: 'anthropic',
      authType: slug === 'claude-max' ? 'oauth' : 'api_key',
    })),
  });
  await migrateLegacyCredentials();
  // The copy lacks `source`, which the global entry was stored with; `toEqual` would fail if it
  // came along.
  expect(await credentials.getLlmOAuth('claude-max')).toEqual({ accessToken: 'a', refreshToken: 'r', expiresAt: 5 });
  expect(await credentials.getClaudeOAuthCredentials()).toMatchObject({ accessToken: 'a' });
  expect(await credentials.getLlmApiKey('anthropic-api')).toBe('key');
});
