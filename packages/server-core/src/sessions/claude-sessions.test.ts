/*
 * Checks with real Claude agents that sessions in one process keep to the account of their own
 * connection, and that a message stopped early still reaches the model once. Each session gets its
 * own endpoint and a key made from its slug, so a request with the wrong account shows up in the
 * recorded headers. The environment holds yet another key, which no request may use and which has
 * to stay as it is.
 */
import { ClaudeAgent } from '@orvik/shared/agent/claude-agent';
import { addLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { enterCleanEnvironment } from '@orvik/testkit/clean-env';
import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { reinitializeAuth } from './auth-requests.ts';
import { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { sendMessage } from './send.ts';
import { updateSessionModel } from './session-settings.ts';
import { cancelProcessing } from './turn-end.ts';

let sessions: TestSessions;
let core: SessionCore;
let endpoints: ModelEndpoint[];

beforeEach(async () => {
  enterCleanEnvironment();
  process.env.ANTHROPIC_API_KEY = 'key-of-this-machine';
  sessions = await createTestSessions();
  const { ports, log, eventSink } = sessions.core;
  core = new SessionCore({ ports, log, createClaudeAgent: (config) => new ClaudeAgent(config) });
  core.eventSink = eventSink;
  endpoints = [];
});
afterEach(async () => {
  // Agents are disposed before their endpoints close, since an agent may still have a request
  // open.
  for (const session of core.sessions.values()) await disposeManagedAgentRuntime(core, session, 'test');
  for (const endpoint of endpoints) await endpoint.close();
  await sessions.dispose();
});

/** A session with a connection and an endpoint of its own, which answers every turn. */
async function startSession(slug: string): Promise<{ session: ManagedSession; endpoint: ModelEndpoint }> {
  const endpoint = await startModelEndpoint();
  // Registered before anything else can fail, so that `afterEach` closes it in every case.
  endpoints.push(endpoint);
  // Replies are used in this order, so the second turn of a session is answered with 'two'.
  endpoint.script(...['one', 'two', 'three'].map((text) => ({ reply: [{ text }] })));
  const connection = { slug, name: slug, baseUrl: endpoint.url, defaultModel: 'claude-opus-4-8' };
  addLlmConnection({ ...connection, providerType: 'anthropic', authType: 'api_key_with_endpoint' });
  await getCredentialManager().setLlmApiKey(slug, `key-of-${slug}`);
  // A named session asks for no title, which would be a request beside its turns.
  const session = sessions.addSession({
    name: slug,
    llmConnection: slug,
    // Of a connection that is gone.
    model: 'omni/gpt-5',
    permissionMode: 'safe',
  });
  // `core` is not the core that the test sessions were made with, so the record is put into its
  // map by hand; `sendMessage` is given only the id.
  core.sessions.set(session.id, session);
  return { session, endpoint };
}

test('sessions that run at once use the account of their own connection, also after it changed', async () => {
  const [a, b] = await Promise.all([startSession('a'), startSession('b')]);
  await Promise.all([a, b].map(({ session }) => sendMessage(core, session.id, 'Hello')));
  // One entry means that all requests had the same key. A request without the header would add
  // `undefined` and fail the comparison.
  const keysOf = ({ endpoint }: typeof a) => [...new Set(endpoint.requests.map(({ headers }) => headers['x-api-key']))];
  expect([keysOf(a), keysOf(b)]).toEqual([['key-of-a'], ['key-of-b']]);
  // The session names a model that its connection doesn't have, so the default model of the
  // connection is used instead.
  expect(b.endpoint.turns()[0]?.body?.model).toBe('claude-opus-4-8');

  // Without this the old key would still be among those that `keysOf` collects.
  a.endpoint.requests.length = 0;
  // The new key is stored before `reinitializeAuth` runs, and the model changes before the next
  // message, so that one request has to show both changes.
  await getCredentialManager().setLlmApiKey('a', 'new-key-of-a');
  await reinitializeAuth(core, 'a');
  await updateSessionModel(core, a.session.id, 'claude-sonnet-4-6');
  await sendMessage(core, a.session.id, 'And now?');
  expect(keysOf(a)).toEqual(['new-key-of-a']);
  const request = a.endpoint.turns().at(-1)?.body;
  expect(request?.model).toBe('claude-sonnet-4-6');
  // The new agent goes on with the conversation of the old one.
  expect(JSON.stringify(request?.messages)).toContain('Hello');
  const answers = a.session.messages.filter(({ role }) => role === 'assistant').map(({ content }) => content);
  expect(answers).toEqual(['one', 'two']);
  expect(process.env.ANTHROPIC_API_KEY).toBe('key-of-this-machine');
});

test('a message that was stopped before the agent was asked is told once', async () => {
  const { session, endpoint } = await startSession('c');
  // Not awaited yet: the cancellation has to arrive while the message is still being sent. Waiting
  // for it afterwards makes sure that the turn is over before the requests are counted.
  const stopped = sendMessage(core, session.id, 'number one');
  await cancelProcessing(core, session.id);
  await stopped;
  expect(endpoint.turns()).toEqual([]);
  await sendMessage(core, session.id, 'number two');
  // The pattern finds every occurrence, so a stopped message that was sent both as history and
  // again with the next one would give three entries instead of two.
  expect(JSON.stringify(endpoint.turns().at(-1)?.body?.messages).match(/number \w+/g)).toEqual([
    'number one',
    'number two',
  ]);
});
