/*
 * Checks how stored connections become a backend choice, a model and an agent configuration. Each
 * case writes its connections to the config file, and the factory reads them back from storage. No
 * agent is ever built: a recorder stands in for both constructors, keeps the configuration it is
 * handed and throws.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { CONFIG_FILE } from '../../config/config-write.ts';
import type { LlmConnection } from '../../config/llm-connections.ts';
import { createAbsentPorts } from '../../ports/ports.ts';
import { createBackendFromConnection, resolveBackendContext } from './factory.ts';
import type { BackendConfig } from './types.ts';

// A stub left in place would keep the multi-provider backend open for later tests.
afterEach(() => vi.unstubAllEnvs());

/**
 * Overwrites the whole config, so connections of an earlier call are gone; without arguments the
 * list is empty. Given fields win over the defaults.
 */
function store(...connections: Partial<LlmConnection>[]): void {
  mkdirSync(dirname(CONFIG_FILE), { recursive: true });
  const llmConnections = connections.map((fields) => ({
    name: 'C',
    providerType: 'anthropic',
    authType: 'api_key',
    createdAt: 1,
    ...fields,
  }));
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], llmConnections }));
}

test('takes the first connection that still exists', () => {
  store({ slug: 'first' }, { slug: 'workspace', authType: 'none' });
  const slugFor = (session?: string, workspace?: string) =>
    resolveBackendContext({ sessionConnectionSlug: session, workspaceDefaultConnectionSlug: workspace }).connection
      ?.slug;
  expect(slugFor('gone', 'workspace')).toBe('workspace');
  // With both slugs gone the application's default decides; the config names none, and the first
  // connection is expected.
  expect(slugFor('gone', 'gone')).toBe('first');
  store();
  expect(resolveBackendContext({})).toEqual({
    connection: null,
    provider: 'anthropic',
    authType: undefined,
    resolvedModel: 'claude-opus-5-5',
  });
});

// Columns: connection fields, session model, expected model. In the first row 'x' is not in the
// list and neither is the default 'c', so the first offered model 'a' wins. For an Anthropic
// connection the list is ignored and an outdated default is replaced by its successor.
test.each<[Partial<LlmConnection>, string | undefined, string]>([
  [{ providerType: 'omni', models: ['a', 'b'], defaultModel: 'c' }, 'x', 'a'],
  [{ providerType: 'omni', models: ['a', 'b'], defaultModel: 'c' }, 'b', 'b'],
  [
    { providerType: 'omni', models: ['a', 'us.anthropic.claude-opus-5'] },
    'us.anthropic.claude-opus-5',
    'us.anthropic.claude-opus-5',
  ],
  [{ providerType: 'omni' }, undefined, ''],
  [{ providerType: 'omni' }, 'claude-opus-5', ''],
  [{ defaultModel: 'claude-opus-4-5-20251101', models: ['other'] }, undefined, 'claude-opus-4-8'],
  [{ defaultModel: 'claude-opus-5' }, 'claude-sonnet-5', 'claude-sonnet-5'],
  [{ defaultModel: 'claude-opus-5' }, 'omni/gpt-5', 'claude-opus-5'],
])('model of %j for a session with %s', (fields, managedModel, expected) => {
  store({ slug: 'c', ...fields });
  expect(resolveBackendContext({ managedModel }).resolvedModel).toBe(expected);
});

const chatGpt: Partial<LlmConnection> = { providerType: 'omni', authType: 'oauth', omniAuthProvider: 'openai-codex' };

/**
 * Returns the configuration the factory passes to an agent constructor, whichever backend it
 * picks.
 */
function create(fields: Partial<LlmConnection>): BackendConfig {
  store({ slug: 'c', ...fields });
  const ports = createAbsentPorts();
  const created: BackendConfig[] = [];
  const record = (config: BackendConfig): never => {
    created.push(config);
    throw new Error('created');
  };
  ports.omni = { ...ports.omni, createOmniAgent: record };
  const workspace = { id: 'w', name: 'W', slug: 'w', rootPath: '/w', createdAt: 1 };
  try {
    createBackendFromConnection('c', { workspace, ports }, record);
  } catch (error) {
    // Nothing recorded means that the factory itself refused; its error must reach the caller's
    // `toThrow`. The recorder's own error is dropped.
    if (!created[0]) throw error;
  }
  if (!created[0]) throw new Error('No agent was created');
  return created[0];
}

test('configures the backend of the connection', () => {
  expect(create({ defaultModel: 'claude-opus-5' })).toMatchObject({
    provider: 'anthropic',
    providerType: 'anthropic',
    authType: 'api_key',
    connectionSlug: 'c',
    model: 'claude-opus-5',
  });
  const model = { id: 'm', name: 'M', shortName: 'M', description: '', provider: 'omni', contextWindow: 5 } as const;
  // A context window of 0 counts as none, so that model shrinks to its bare id.
  expect(create({ ...chatGpt, models: ['a', model, { ...model, contextWindow: 0 }] })).toMatchObject({
    provider: 'omni',
    runtime: { omniAuthProvider: 'openai-codex', customModels: ['a', { id: 'm', contextWindow: 5 }, 'm'] },
  });
});

test('only a ChatGPT sign-in reaches the multi-provider backend outside development', () => {
  const copilot = { ...chatGpt, omniAuthProvider: 'github-copilot' };
  expect(() => create(copilot)).toThrow('Quenlow disables the Omni agent backend by default.');
  vi.stubEnv('QUENLOW_ENABLE_OMNI_DEV', '1');
  // The first variable alone opens nothing; the debug variable must be set too.
  expect(() => create(copilot)).toThrow('Quenlow disables');
  vi.stubEnv('ORVIK_DEBUG', '1');
  expect(create(copilot).provider).toBe('omni');
});

test('refuses what it cannot serve', () => {
  // The sign-in check runs before the access check, so this message comes first.
  expect(() => create({ providerType: 'omni_compat', authType: 'oauth', name: 'Mine' })).toThrow(
    "provider 'omni_compat' does not support auth type 'oauth'. Please update the connection settings for 'Mine'.",
  );
  // The given slug replaces 'c' in the store, while the lookup still asks for 'c'.
  expect(() => create({ slug: 'other' })).toThrow('LLM connection not found: c');
});
