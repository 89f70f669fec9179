/*
 * Tests how a session leaves one workspace and arrives in another, either as a bundle with its
 * transcript and files or as a summary that an agent is told once. Each test starts with new test
 * sessions and a second workspace as the target. The bundle tests take the same path:
 * addConversation builds a session with two messages and a real file, bundleOf exports it, an
 * import puts it into the target, and the result is checked in memory or on disk. Refused exports
 * have a test of their own at the end.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getPermissionMode } from '@orvik/shared/agent/mode-manager';
import { addLlmConnection, deleteLlmConnection, getLlmConnections } from '@orvik/shared/config/llm-storage';
import { addWorkspace } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { Message } from '@orvik/shared/protocol/messages';
import type { SessionBundle } from '@orvik/shared/sessions/bundle';
import { getExistingSessionIds, getSessionAttachmentsPath, getSessionPath } from '@orvik/shared/sessions/paths';
import { loadSession } from '@orvik/shared/sessions/storage';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { sendMessage } from './send.ts';
import { exportRemoteSessionTransfer, exportSession, importRemoteSessionTransfer, importSession } from './transfer.ts';

let sessions: TestSessions;
let target: Workspace;

beforeEach(async () => {
  sessions = await createTestSessions();
  target = await addWorkspace({ name: 'Target', rootPath: `${sessions.workspace.rootPath}-target` });
});
afterEach(async () => {
  for (const { slug } of getLlmConnections()) deleteLlmConnection(slug);
  await sessions.dispose();
  rmSync(target.rootPath, { recursive: true, force: true });
});

/**
 * The content is the id, which is why the summary test can look for "User: q" and "Assistant: a"
 * in the prompt.
 */
const message = (id: string, role: Message['role'], fields: Partial<Message> = {}): Message => {
  return { id, role, content: id, timestamp: 1, ...fields };
};

/** A session with a question about a file, and its answer. */
function addConversation(fields: Partial<ManagedSession> = {}): ManagedSession {
  const session = sessions.addSession({ name: 'Trip', permissionMode: 'allow-all', ...fields });
  const folder = getSessionAttachmentsPath(sessions.workspace.rootPath, session.id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'map.txt'), 'Here');
  const attachment = { id: 'a', type: 'text' as const, name: 'map.txt', mimeType: 'text/plain', size: 4 };
  // The stored path is absolute and points into the first workspace, so an import has to rewrite
  // it for the copy to find its own file.
  const attachments = [{ ...attachment, storedPath: join(folder, 'map.txt') }];
  session.messages = [message('q', 'user', { attachments }), message('a', 'assistant')];
  return session;
}

async function bundleOf(session: ManagedSession): Promise<SessionBundle> {
  const bundle = await exportSession(sessions.core, session.id, sessions.workspace.id);
  if (!bundle) throw new Error('No bundle');
  return bundle;
}

function get(id: string): ManagedSession {
  const session = sessions.core.sessions.get(id);
  if (!session) throw new Error(`No session ${id}`);
  return session;
}

test('a copy in another workspace is a session of its own, with its files', async () => {
  const { core, events } = sessions;
  // Shows what a fork keeps and drops: the two source slugs stay, with a warning, although the
  // target lacks them, and the other five fields are expected to be gone.
  const source = addConversation({
    thinkingLevel: 'max',
    workingDirectory: '/tmp',
    enabledSourceSlugs: ['a', 'b'],
    sharedId: 'copy',
    parentSessionId: 'parent',
    triggeredBy: { depth: 1 },
  });
  const { sessionId, warnings } = importSession(core, target.id, await bundleOf(source), 'fork');
  expect(warnings).toEqual(['Sources not available in target workspace: a, b']);
  expect(events).toEqual([{ type: 'session_created', sessionId }]);
  expect(getPermissionMode(sessionId)).toBe('allow-all');

  const stored = loadSession(target.rootPath, sessionId);
  const folder = getSessionPath(target.rootPath, sessionId);
  expect(stored).toMatchObject({ name: 'Trip', enabledSourceSlugs: ['a', 'b'], sdkCwd: folder });
  for (const field of ['thinkingLevel', 'workingDirectory', 'sharedId', 'parentSessionId', 'triggeredBy'] as const) {
    // The field's name is compared with itself only so that a failure says which field it was. The
    // value must be missing on disk and in memory alike.
    expect([field, stored?.[field], get(sessionId)[field]]).toEqual([field, undefined, undefined]);
  }
  const storedPath = join(folder, 'attachments', 'map.txt');
  // The expected messages are the source's own, with nothing changed but the path of the
  // attachment.
  const moved = source.messages.map((entry) =>
    entry.attachments ? { ...entry, attachments: entry.attachments.map((file) => ({ ...file, storedPath })) } : entry,
  );
  expect(get(sessionId).messages).toEqual(moved);
  expect(readFileSync(storedPath, 'utf8')).toBe('Here');
});

test('a moved session keeps its id and its settings, and can be there only once', async () => {
  const { core } = sessions;
  const source = addConversation({ thinkingLevel: 'max', workingDirectory: '/tmp', llmConnection: 'gone' });
  const bundle = await bundleOf(source);
  // The source itself still holds the id in memory, and a move wants to use the same one.
  expect(() => importSession(core, target.id, bundle, 'move')).toThrow(`Session ${source.id} already exists`);
  core.sessions.delete(source.id);
  const { sessionId, warnings } = importSession(core, target.id, bundle, 'move');
  expect(sessionId).toBe(source.id);
  expect(warnings).toEqual(['LLM connection "gone" not found in target — session will use default']);
  expect(get(sessionId)).toMatchObject({ thinkingLevel: 'max', workingDirectory: '/tmp' });
  expect(get(sessionId).llmConnection).toBeUndefined();

  // Not in memory, but on disk: it must survive the attempt.
  core.sessions.delete(source.id);
  expect(() => importSession(core, target.id, bundle, 'move')).toThrow('already exists');
  expect(loadSession(target.rootPath, sessionId)?.messages).toHaveLength(2);
});

/**
 * The size counts characters, which equals the number of bytes only for plain ASCII such as the
 * contents used here.
 */
const file = (relativePath: string, content = 'x') => {
  return { relativePath, contentBase64: Buffer.from(content).toString('base64'), size: content.length };
};

test('no file of a bundle takes the place of the transcript, and a bad one leaves nothing behind', async () => {
  const { core } = sessions;
  const bundle = await bundleOf(addConversation());
  // A file under the transcript's own name must lose against the messages of the bundle: the
  // session is still called Trip and has its two messages.
  const forged = { ...bundle, files: [file('session.jsonl', '{"id":"x","sharedId":"forged"}\n')] };
  const { sessionId } = importSession(core, target.id, forged, 'fork');
  expect(loadSession(target.rootPath, sessionId)).toMatchObject({ name: 'Trip', messages: [{}, {}] });

  // The good file stands before the bad one, so something may already be written when the second
  // is refused. Afterwards only the fork made above may exist.
  const bad = { ...bundle, files: [file('data/a'), file('../../outside')] };
  expect(() => importSession(core, target.id, bad, 'fork')).toThrow('Path traversal detected');
  expect([...getExistingSessionIds(target.rootPath)]).toEqual([sessionId]);
  for (const value of [
    null,
    { ...bundle, version: 2 },
    { ...bundle, session: { header: { id: '../x' }, messages: [] } },
  ]) {
    expect(() => importSession(core, target.id, value, 'fork')).toThrow('Invalid session bundle');
  }
});

test.each<[string, Partial<ManagedSession>, (string | undefined)[]]>([
  ['the default connection of its kind', { sdkSessionId: 's' }, ['second', 's']],
  ['none without a conversation', {}, [undefined, undefined]],
  ['none for an unknown kind', { sdkSessionId: 's', llmConnection: 'gone' }, [undefined, undefined]],
])('a copy continues on %s', async (_case, fields, expected) => {
  // Both connections have the same provider type, so the target's default, "second", fits a
  // conversation begun on "source" and is expected for the copy, although "source" exists too.
  for (const slug of ['source', 'second']) {
    addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key' });
  }
  const config = loadWorkspaceConfig(target.rootPath);
  if (config) saveWorkspaceConfig(target.rootPath, { ...config, defaults: { defaultLlmConnection: 'second' } });
  const source = addConversation({ llmConnection: 'source', connectionLocked: true, ...fields });
  const { sessionId } = importSession(sessions.core, target.id, await bundleOf(source), 'fork');
  const { llmConnection, sdkSessionId, connectionLocked } = get(sessionId);
  // The source was locked to its connection; the copy is expected to be unlocked in all three
  // cases.
  expect([llmConnection, sdkSessionId, connectionLocked]).toEqual([...expected, false]);
});

test('a summary goes to another server, whose agent hears it once', async () => {
  const { core, script, agents, workspace } = sessions;
  const source = addConversation({ labels: ['bug'], sessionStatus: 'done' });
  // Answers the one small completion by which the export gets its summary. The agent made for it
  // is agents[0], which is disposed of right after.
  script.miniAnswers.push('We planned a trip.');
  const payload = await exportRemoteSessionTransfer(core, source.id, workspace.id);
  expect(payload).toMatchObject({ sourceSessionId: source.id, summary: 'We planned a trip.', labels: ['bug'] });
  expect(agents[0]?.calls.map(({ method }) => method)).toEqual(['postInit', 'runMiniCompletion', 'dispose']);
  expect(agents[0]?.callsOf('runMiniCompletion')[0]?.[0]).toContain('User: q\n\nAssistant: a');

  const { sessionId } = await importRemoteSessionTransfer(core, target.id, payload);
  expect(get(sessionId)).toMatchObject({ name: 'Trip', permissionMode: 'allow-all', sessionStatus: 'done' });
  await sendMessage(core, sessionId, 'Go on');
  // The first agent wrote the summary, so the one that answers in the target is the second. It
  // gets the summary as two functions: one reads it, the other marks it as told, after which the
  // first gives undefined.
  const { getTransferredSessionSummary: getSummary, markTransferredSessionSummaryApplied: applied } =
    agents[1]?.config ?? {};
  expect(getSummary?.()).toBe('We planned a trip.');
  applied?.();
  expect(getSummary?.()).toBeUndefined();
  // The mark must reach the disk too, or the summary would be told again once the session is
  // loaded from there.
  await core.flushSession(sessionId);
  expect(loadSession(target.rootPath, sessionId)).toMatchObject({ transferredSessionSummaryApplied: true });

  await expect(importRemoteSessionTransfer(core, target.id, { summary: ' ' })).rejects.toThrow(
    'Invalid remote session',
  );
});

// Only the second row names a workspace. For the others the missing argument takes the default,
// which is read when the test runs and sessions is already set.
test.each<[string, (session: ManagedSession) => void, string?]>([
  ['at work', (session) => Object.assign(session, { isProcessing: true })],
  ['of another workspace', () => {}, 'other'],
  ['that is unknown', ({ id }) => sessions.core.sessions.delete(id)],
])('a session %s is not exported', async (_case, prepare, workspaceId = sessions.workspace.id) => {
  const session = addConversation();
  prepare(session);
  expect(await exportSession(sessions.core, session.id, workspaceId)).toBeNull();
  expect(await exportRemoteSessionTransfer(sessions.core, session.id, workspaceId)).toBeNull();
  // A refused export must not leave a transcript on disk either.
  expect(existsSync(join(getSessionPath(sessions.workspace.rootPath, session.id), 'session.jsonl'))).toBe(false);
});
