/*
 * Runs turns of real Claude agents against a local model endpoint and checks what a branch, or the
 * summary of a transfer, sends there. Each test gets a fresh core with the single connection
 * 'claude', whose stored key differs from the one in the process environment, so the `x-api-key`
 * header of a request tells which account it used. Replies are scripted before the turns run, and
 * the requests that the endpoint recorded are read afterwards.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ClaudeAgent } from '@orvik/shared/agent/claude-agent';
import { addLlmConnection, deleteLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { getSessionAttachmentsPath } from '@orvik/shared/sessions/paths';
import { enterCleanEnvironment } from '@orvik/testkit/clean-env';
import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SessionCore } from './core.ts';
import { createSession } from './create.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { sendMessage } from './send.ts';
import { exportRemoteSessionTransfer } from './transfer.ts';

let sessions: TestSessions;
let core: SessionCore;
let endpoint: ModelEndpoint;

beforeEach(async () => {
  enterCleanEnvironment();
  process.env.ANTHROPIC_API_KEY = 'key-of-this-machine';
  sessions = await createTestSessions();
  const { ports, log, eventSink } = sessions.core;
  // Ports, log and event sink come from the scripted test core, but this second core makes real
  // agents. Sessions must therefore be looked up in `core.sessions`, not in
  // `sessions.core.sessions`.
  core = new SessionCore({ ports, log, createClaudeAgent: (config) => new ClaudeAgent(config) });
  core.eventSink = eventSink;
  endpoint = await startModelEndpoint();
  const connection = { slug: 'claude', name: 'Claude', baseUrl: endpoint.url, defaultModel: 'claude-opus-4-8' };
  addLlmConnection({ ...connection, providerType: 'anthropic', authType: 'api_key_with_endpoint' });
  await getCredentialManager().setLlmApiKey('claude', 'key-of-the-connection');
});
afterEach(async () => {
  // Agents end first, while the endpoint that they may still be talking to is open.
  for (const session of core.sessions.values()) await disposeManagedAgentRuntime(core, session, 'test');
  deleteLlmConnection('claude');
  await endpoint.close();
  await sessions.dispose();
});

test('a branch remembers what was said up to its point and nothing later', async () => {
  const { workspace } = sessions;
  // The first three replies answer the source session and the fourth answers the branch, so the
  // order of the turns below matters.
  endpoint.script(...['First', 'Second', 'Third', 'Fourth'].map((text) => ({ reply: [{ text }] })));
  const { id } = await createSession(core, workspace.id, { permissionMode: 'safe' });
  const folder = getSessionAttachmentsPath(workspace.rootPath, id);
  mkdirSync(folder, { recursive: true });
  const storedPath = join(folder, 'words.txt');
  writeFileSync(storedPath, 'amber');
  const attachment = { id: 'a', type: 'text' as const, name: 'words.txt', mimeType: 'text/plain', size: 5, storedPath };
  await sendMessage(core, id, 'The word is amber', { storedAttachments: [attachment] });
  await sendMessage(core, id, 'Now it is basalt');
  await sendMessage(core, id, 'Now it is cobalt');

  const source = core.sessions.get(id);
  // The transcript is amber, First, basalt, Second, cobalt, Third. A branch at 'Second' therefore
  // has to keep two questions and lose the third.
  const point = source?.messages.find(({ content }) => content === 'Second');
  const branch = await createSession(core, workspace.id, { branchFromSessionId: id, branchFromMessageId: point?.id });
  expect(branch.messages.at(-1)?.content).toBe('Second');
  // The stored path has to contain the id of the branch: the file was copied and the message
  // points to the copy, not to the folder of the source.
  const copy = branch.messages[0]?.attachments?.[0]?.storedPath ?? '';
  expect([copy.includes(branch.id), readFileSync(copy, 'utf8')]).toEqual([true, 'amber']);

  await sendMessage(core, branch.id, 'Which words were there?');
  const request = JSON.stringify(endpoint.turns().at(-1)?.body?.messages);
  // `filter` keeps the order of the word list, so this checks only which words occur anywhere in
  // the request. 'cobalt' drops out because it was said after the point.
  expect(['amber', 'basalt', 'cobalt', 'Which words'].filter((word) => request.includes(word))).toEqual([
    'amber',
    'basalt',
    'Which words',
  ]);
  expect(core.sessions.get(branch.id)?.messages.at(-1)?.content).toBe('Fourth');
  // The branch goes on in an SDK conversation of its own, so its turns are not added to that of
  // the source.
  expect(core.sessions.get(branch.id)?.sdkSessionId).not.toBe(source?.sdkSessionId);
});

test('the summary of a transfer is written on the account of the session', async () => {
  endpoint.script({ reply: [{ text: 'Fine' }] });
  const { id } = await createSession(core, sessions.workspace.id);
  await sendMessage(core, id, 'Hello');
  // Forgets the requests of the chat turn, so that the keys collected below come from the export
  // alone.
  endpoint.requests.length = 0;
  expect(await exportRemoteSessionTransfer(core, id, sessions.workspace.id)).toMatchObject({ summary: 'ok' });
  const keys = endpoint.requests.flatMap(({ headers }) => headers['x-api-key'] ?? []);
  // Requests without the header are skipped and equal keys fold into one, so a single other key in
  // any request would make the list longer.
  expect([...new Set(keys)]).toEqual(['key-of-the-connection']);
  expect(process.env.ANTHROPIC_API_KEY).toBe('key-of-this-machine');
});
