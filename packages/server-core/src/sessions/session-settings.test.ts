/*
 * Runs the session settings against a test core with a workspace on disk, and compares what three
 * places hold after each change: the session in memory, its stored file and the events sent. Each
 * test gets a new set of sessions, with one session and two connections, and disposes of it
 * afterwards. An agent is created midway where a test needs the state that forbids a change.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addLlmConnection, updateWorkspaceDefaults } from '@orvik/shared/config/llm-storage';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getOrCreateAgent } from './agent-creation.ts';
import type { ManagedSession } from './managed-session.ts';
import { setSessionConnection, updateSessionModel, updateWorkingDirectory } from './session-settings.ts';

let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession();
  // Both connections have the same default model, so the fallback to a connection's default gives
  // one answer whichever of them the session uses.
  for (const slug of ['first', 'second']) {
    const defaultModel = 'claude-opus-5-5';
    addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', defaultModel });
  }
});
afterEach(() => sessions.dispose());

/**
 * Reads the session's file afresh, so an expectation on it fails if a change was made in memory
 * alone.
 */
const stored = () => loadSession(sessions.workspace.rootPath, session.id);

test('a session chooses its connection before its first message', async () => {
  const { core, events } = sessions;
  await setSessionConnection(core, session.id, 'second');
  expect(stored()?.llmConnection).toBe('second');
  expect(events).toMatchObject([{ type: 'connection_changed', connectionSlug: 'second' }]);
  await expect(setSessionConnection(core, session.id, 'x')).rejects.toThrow('LLM connection "x" not found');

  session.messages.push({ id: 'm', role: 'user', content: 'Hello', timestamp: 1 });
  await core.saveNow(session);
  // As after a restart: the transcript is on disk alone.
  Object.assign(session, { messages: [], messagesLoaded: false });
  // The list in memory is empty here, so the refusal shows that the transcript is loaded before
  // its messages are counted.
  const change = setSessionConnection(core, session.id, 'first');
  await expect(change).rejects.toThrow('Cannot change connection after session has started');
  expect(session.llmConnection).toBe('second');
});

test('the model can change at any time, the connection until it is settled', async () => {
  const { core, events, workspace } = sessions;
  await updateSessionModel(core, session.id, 'claude-haiku-4-5', 'second');
  expect(stored()).toMatchObject({ model: 'claude-haiku-4-5', llmConnection: 'second' });
  // Creating the agent settles the connection. The next call asks for the first one and still
  // changes the model, while the second stays.
  const agent = await getOrCreateAgent(core, session);
  await updateSessionModel(core, session.id, 'claude-sonnet-5', 'first');
  expect(stored()).toMatchObject({ model: 'claude-sonnet-5', llmConnection: 'second' });
  expect(agent.getModel()).toBe('claude-sonnet-5');

  // With no model of its own and no workspace default, the session falls back to its connection's
  // default model. The agent must get that at once, though the event carries null.
  await updateSessionModel(core, session.id, null);
  expect(stored()?.model).toBeUndefined();
  expect(agent.getModel()).toBe('claude-opus-5-5');
  expect(events.at(-1)).toEqual({ type: 'session_model_changed', sessionId: session.id, model: null });
  // A workspace default goes before the connection's, so the same call with null now gives another
  // model.
  updateWorkspaceDefaults([workspace], (defaults) => {
    defaults.model = 'claude-haiku-4-5';
    return true;
  });
  await updateSessionModel(core, session.id, null);
  expect(agent.getModel()).toBe('claude-haiku-4-5');
});

test('the working directory moves, and the place of the conversation only before it begins', async () => {
  const { core, events, workspace, agents } = sessions;
  const folders = ['one', 'two'].map((name) => join(workspace.rootPath, name));
  const [one = '', two = ''] = folders;
  for (const folder of folders) mkdirSync(folder);
  updateWorkingDirectory(core, session.id, one);
  expect(session).toMatchObject({ workingDirectory: one, sdkCwd: one });
  // From here the session has an agent: the second move reaches the agent and the working
  // directory, while the place of the conversation stays at the first folder.
  await getOrCreateAgent(core, session);
  updateWorkingDirectory(core, session.id, two);
  expect(session).toMatchObject({ workingDirectory: two, sdkCwd: one });
  expect(agents[0]?.callsOf('updateWorkingDirectory')).toEqual([[two]]);

  writeFileSync(join(one, 'file'), '');
  // Emptied in place, as the core goes on adding to this same array.
  events.length = 0;
  // One path for each way to be refused, in the order of the messages below; the last is blank
  // once trimmed.
  for (const path of ['relative', join(one, 'missing'), join(one, 'file'), 'C:\\x', ' ']) {
    updateWorkingDirectory(core, session.id, path);
  }
  expect(events.map((event) => (event.type === 'working_directory_error' ? event.error : event.type))).toEqual([
    'Path must be absolute (start with /).',
    `Directory not found: ${join(one, 'missing')}`,
    `Not a directory: ${join(one, 'file')}`,
    'Windows drive path is not valid on this server. Use a server-side path.',
    'Path is required.',
  ]);
  // Five refusals have left the directory of the last good move.
  expect(session.workingDirectory).toBe(two);
});
