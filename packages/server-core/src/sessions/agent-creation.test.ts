import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import { getPermissionModeDiagnostics } from '@orvik/shared/agent/mode-manager';
import { addLlmConnection, deleteLlmConnection, updateLlmConnection } from '@orvik/shared/config/llm-storage';
import type { LastApiError } from '@orvik/shared/ports/interceptor';
import { type McpClientPool, noSources } from '@orvik/shared/ports/sources';
import type { Message } from '@orvik/shared/protocol/messages';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { createTestSessions, type ScriptedAgent, type TestSessions } from '@orvik/testkit/scripted-agent';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getOrCreateAgent } from './agent-creation.ts';
import { disposeManagedAgentRuntime, expireAgentsOfConnection, refreshConnectionRuntime } from './runtime-config.ts';
import { sendMessage } from './send.ts';
import { updateSessionModel } from './session-settings.ts';

const OPEN_POOL = noSources.createPool({});
const apiErrors = new Map<string, LastApiError>();
let closedPools: number;
let sessions: TestSessions;

beforeEach(async () => {
  closedPools = 0;
  const createPool = (): McpClientPool => ({
    ...OPEN_POOL,
    disconnectAll: async () => {
      closedPools++;
    },
  });
  const toolMetadataStore = { get: () => undefined, setSessionDir: () => {} };
  const getLastApiError = (sessionPath = '') => apiErrors.get(sessionPath) ?? null;
  sessions = await createTestSessions({
    ports: { sources: { ...noSources, createPool }, interceptor: { toolMetadataStore, getLastApiError } },
  });
  const shared = { providerType: 'anthropic', authType: 'api_key', defaultModel: 'claude-opus-5-5' } as const;
  addLlmConnection({ slug: 'first', name: 'First', ...shared });
  addLlmConnection({ slug: 'second', name: 'Second', ...shared });
});
afterEach(async () => {
  await sessions.dispose();
  for (const slug of ['first', 'second']) deleteLlmConnection(slug);
});

const message = (role: Message['role'], content: string, fields: Partial<Message> = {}): Message => {
  return { id: content, role, content, timestamp: 1, ...fields };
};

test('the first agent settles the connection and gets an environment of its own', async () => {
  const before = { ...process.env };
  const { core, workspace, events, agents } = sessions;
  const session = sessions.addSession({ permissionMode: 'allow-all', previousPermissionMode: 'safe' });
  const [agent, again] = await Promise.all([getOrCreateAgent(core, session), getOrCreateAgent(core, session)]);

  expect(again).toBe(agent);
  expect(agents).toHaveLength(1);
  expect(events).toEqual([
    { type: 'connection_changed', sessionId: session.id, connectionSlug: 'first', supportsBranching: true },
  ]);
  expect(session).toMatchObject({ llmConnection: 'first', connectionLocked: true });
  expect(getPermissionModeDiagnostics(session.id)).toMatchObject({
    permissionMode: 'allow-all',
    previousPermissionMode: 'safe',
    lastChangedBy: 'restore',
  });
  expect(process.env).toEqual(before);
  expect(agents[0]?.config.envOverrides).toEqual({
    ANTHROPIC_API_KEY: '',
    ANTHROPIC_AUTH_TOKEN: '',
    CLAUDE_CODE_OAUTH_TOKEN: '',
    ANTHROPIC_BASE_URL: '',
    ANTHROPIC_DEFAULT_OPUS_MODEL: '',
    ANTHROPIC_DEFAULT_SONNET_MODEL: '',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'claude-opus-5-5',
    CLAUDE_CODE_SUBAGENT_MODEL: '',
    ORVIK_WORKSPACE_PATH: workspace.rootPath,
    ORVIK_SESSION_DIR: getSessionPath(workspace.rootPath, session.id),
  });
});

test('a half-built agent is released, and the next call makes a whole one', async () => {
  const { core, script, agents } = sessions;
  const session = sessions.addSession();
  script.prepare = (agent) => {
    agent.postInit = async () => {
      throw new Error('no account');
    };
  };
  await expect(getOrCreateAgent(core, session)).rejects.toThrow('no account');
  expect([session.agent, session.agentReady, session.mcpPool]).toEqual([null, undefined, undefined]);
  expect([agents[0]?.disposed, closedPools]).toEqual([true, 1]);

  // Deleted while its agent is on the way.
  script.prepare = (agent) => {
    agent.postInit = async () => {
      session.deleting = true;
      return { authInjected: true };
    };
  };
  await expect(getOrCreateAgent(core, session)).rejects.toThrow('is being deleted');
  expect([agents[1]?.disposed, session.agent]).toEqual([true, null]);

  session.deleting = false;
  script.prepare = undefined;
  script.postInit = { authInjected: false, authWarning: 'No API key found for: first' };
  expect(await getOrCreateAgent(core, session)).toBe(agents[2]);
  const event = { type: 'info', sessionId: session.id, message: 'No API key found for: first', level: 'error' };
  expect(sessions.events.at(-1)).toMatchObject(event);
});

test('the agent reads and keeps the conversation through the session', async () => {
  const texts = ['1', '2', '3', '4', '5', '6', '7', '8'];
  const session = sessions.addSession({
    messages: [
      ...texts.map((text, index) => message(index % 2 ? 'assistant' : 'user', text)),
      message('assistant', 'on the way', { isIntermediate: true }),
      message('tool', 'result'),
      message('user', 'asked now', { id: 'now' }),
      message('user', 'waits', { isQueued: true }),
    ],
    isProcessing: true,
    lastSent: { message: 'asked now', messageIds: ['now'] },
    branchFromMessageId: 'parent-message',
    branchContextStrategy: 'seeded-fresh-session',
    branchFromSdkSessionId: 'parent',
    branchFromSdkCwd: '/parent',
    transferredSessionSummary: 'Summary',
  });
  await getOrCreateAgent(sessions.core, session);
  const config = sessions.agents[0]?.config;
  const contents = (messages: { content: string }[] | undefined) => messages?.map(({ content }) => content);

  expect(contents(config?.getRecoveryMessages?.())).toEqual(texts.slice(-6));
  expect(contents(config?.getBranchFallbackMessages?.())).toEqual(texts);
  expect(contents(config?.getBranchSeedMessages?.())).toEqual(texts);
  expect(config?.getUnheardMessages?.()).toEqual([]);
  session.messages.push(message('user', 'stopped at once'), message('info', 'Response interrupted'));
  expect(config?.getUnheardMessages?.()).toEqual(['stopped at once']);
  expect(config?.session?.branchFromSdkSessionId).toBeUndefined();
  config?.markBranchSeedApplied?.();
  expect(config?.getBranchSeedMessages?.()).toEqual([]);

  expect(config?.getTransferredSessionSummary?.()).toBe('Summary');
  config?.markTransferredSessionSummaryApplied?.();
  expect(config?.getTransferredSessionSummary?.()).toBeUndefined();

  config?.onSdkSessionIdUpdate?.('own');
  expect(session).toMatchObject({ sdkSessionId: 'own', branchFromSdkSessionId: undefined });
  expect(session.branchFromMessageId).toBe('parent-message');
  config?.onSdkSessionIdCleared?.();
  expect(session.sdkSessionId).toBeUndefined();
});

test('an image that is too large for the model is shrunk into the session folder', async () => {
  const session = sessions.addSession();
  await getOrCreateAgent(sessions.core, session);
  const shrink = sessions.agents[0]?.config.onImageResize;
  const original = join(sessions.workspace.rootPath, 'noise.png');
  const [width, height] = [2000, 1000];
  const noise = Buffer.from(Array.from({ length: width * height * 3 }, (_, index) => (index * 7919) % 251));
  writeFileSync(
    original,
    await sharp(noise, { raw: { width, height, channels: 3 } })
      .png()
      .toBuffer(),
  );

  const path = (await shrink?.(original, 1_500_000)) ?? '';
  expect(path.startsWith(join(getSessionPath(sessions.workspace.rootPath, session.id), 'tmp', 'resized-'))).toBe(true);
  expect(readFileSync(path).length).toBeLessThanOrEqual(1_500_000);
  expect(await sharp(path).metadata()).toMatchObject({ width: 1568, height: 784 });
  expect(await shrink?.(original, 100)).toBeUndefined();
  expect(await shrink?.(join(sessions.workspace.rootPath, 'missing.png'), 100)).toBeUndefined();
});

test('sessions that run at once keep their failures apart', async () => {
  const { core, script } = sessions;
  const [failing, answering] = [sessions.addSession(), sessions.addSession()];
  const failure = { status: 400, statusText: '', message: 'image exceeds 5 MB', timestamp: Date.now() };
  script.prepare = (agent: ScriptedAgent) => {
    if (agent.config.session?.id !== failing.id) return;
    agent.chat = async function* (): AsyncGenerator<AgentEvent> {
      // As the agent's process does, which knows its session by its environment alone.
      apiErrors.set(agent.config.envOverrides?.ORVIK_SESSION_DIR ?? '', failure);
      yield { type: 'complete' };
    };
  };
  await getOrCreateAgent(core, failing);
  await getOrCreateAgent(core, answering);
  script.turns.push([{ wait: 20 }, { type: 'complete' }]);
  await Promise.all([sendMessage(core, failing.id, 'look'), sendMessage(core, answering.id, 'look')]);
  expect(failing.messages.at(-1)).toMatchObject({ role: 'error', errorTitle: 'Image Too Large' });
  expect(answering.messages.map(({ role }) => role)).toEqual(['user']);
});

test('background events take effect one after another', async () => {
  const session = sessions.addSession();
  await getOrCreateAgent(sessions.core, session);
  const [agent] = sessions.agents;
  agent?.emitInBackground({ type: 'task_backgrounded', taskId: 't', toolUseId: 'call' });
  agent?.emitInBackground({ type: 'task_completed', taskId: 't', status: 'completed', launchedHere: true });
  await vi.waitFor(() => expect(session.backgroundTaskRegistry.get('t')?.status).toBe('completed'));
});

interface Change {
  change: (session: ReturnType<TestSessions['addSession']>) => unknown;
  prepare?: (agent: ScriptedAgent, session: ReturnType<TestSessions['addSession']>) => void;
  /** Whether the next turn gets another agent, or the first one that finds the old agent idle. */
  renewed: boolean | 'once idle';
  /** Model that the live agent was told through its runtime update. */
  updatedTo?: string;
}
const takesUpdates = (agent: ScriptedAgent) => {
  agent.updateRuntimeConfig = async ({ model = '' }) => {
    agent.setModel(model);
    return true;
  };
};
const runsWork = (_agent: ScriptedAgent, { backgroundTaskRegistry }: ReturnType<TestSessions['addSession']>) => {
  backgroundTaskRegistry.set('t', { taskId: 't', startTime: 1, status: 'running', kind: 'agent' });
};
const chooseModel: Change['change'] = ({ id }) => updateSessionModel(sessions.core, id, 'claude-haiku-4-5');

test.each<[string, Change]>([
  ['nothing', { change: () => {}, renewed: false }],
  ['another name', { change: () => updateLlmConnection('first', { name: 'Renamed' }), renewed: false }],
  ['another model', { change: chooseModel, renewed: true }],
  [
    'a model that it can take',
    { change: chooseModel, prepare: takesUpdates, renewed: false, updatedTo: 'claude-haiku-4-5' },
  ],
  ['another model while its helpers work', { change: chooseModel, prepare: runsWork, renewed: 'once idle' }],
  ['a connection that is gone', { change: () => deleteLlmConnection('first'), prepare: takesUpdates, renewed: true }],
  ['another way to sign in', { change: () => updateLlmConnection('first', { authType: 'oauth' }), renewed: true }],
  ['new credentials', { change: () => expireAgentsOfConnection(sessions.core, 'first'), renewed: true }],
  ['new credentials elsewhere', { change: () => expireAgentsOfConnection(sessions.core, 'second'), renewed: false }],
  [
    'a running turn',
    {
      change: chooseModel,
      prepare: (agent) => {
        agent.isProcessing = () => true;
      },
      renewed: 'once idle',
    },
  ],
])('an agent meets %s', async (_name, { change, prepare, renewed, updatedTo }) => {
  const { core, agents } = sessions;
  const session = sessions.addSession();
  await getOrCreateAgent(core, session);
  const [first] = agents;
  if (first) prepare?.(first, session);
  await change(session);
  const next = await getOrCreateAgent(core, session);
  expect(next !== first).toBe(renewed === true);
  expect([first?.disposed, closedPools]).toEqual([renewed === true, renewed === true ? 1 : 0]);
  if (updatedTo) expect(first?.getModel()).toBe(updatedTo);

  if (first) first.isProcessing = () => false;
  session.backgroundTaskRegistry.clear();
  expect((await getOrCreateAgent(core, session)) !== next).toBe(renewed === 'once idle');
});

test('a saved connection reaches idle sessions; a turn that is being prepared keeps its agent', async () => {
  const { core } = sessions;
  const [idle, busy] = [sessions.addSession(), sessions.addSession()];
  await getOrCreateAgent(core, idle);
  await getOrCreateAgent(core, busy);
  busy.isProcessing = true;
  updateLlmConnection('first', { defaultModel: 'claude-haiku-4-5' });
  await refreshConnectionRuntime(core, 'first');
  expect([idle.agent, busy.agent]).toEqual([null, expect.anything()]);
});

test('an agent that ends gives back what it has not told the model, whatever else fails', async () => {
  const { core, script } = sessions;
  script.steering = 'hand-back';
  const session = sessions.addSession();
  const agent = await getOrCreateAgent(core, session);
  agent.takePendingSteers = () => [{ message: 'also this' }];
  agent.disposeForRestart = async () => {
    throw new Error('stuck');
  };
  await disposeManagedAgentRuntime(core, session, 'test');
  expect(session.messageQueue).toEqual([{ message: 'also this' }]);
  expect(session).toMatchObject({ agent: null, envOverrides: undefined, backendRuntimeSignature: undefined });
  expect(closedPools).toBe(1);
  expect(core.ports.sessionTools.getSessionScopedToolCallbacks(session.id)).toBeUndefined();
});
