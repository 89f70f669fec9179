/*
 * Checks how sessions come back from disk: at a start, at a reload, after a forced end and after
 * their workspace was released. Most tests save a session through the core, drop it from memory or
 * change its file, and load again. They hold the loader to reading headers first and transcripts
 * on demand, and to keeping stored messages whatever goes wrong.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getPermissionMode } from '@orvik/shared/agent/mode-manager';
import { loadStoredConfig, saveConfig } from '@orvik/shared/config/storage';
import type { Message } from '@orvik/shared/protocol/messages';
import { ensureSessionDir, getSessionFilePath } from '@orvik/shared/sessions/paths';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded, initialize, loadSessionsFromDisk } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import { getUnreadSummary } from './read-state.ts';
import { releaseWorkspace } from './release-workspace.ts';
import { sendMessage } from './send.ts';

let sessions: TestSessions;

beforeEach(async () => {
  sessions = await createTestSessions();
});

afterEach(async () => {
  // initialize starts watchers on the workspace folders; they are stopped before the sessions are
  // disposed of.
  for (const watcher of sessions.core.configWatchers.values()) watcher.stop();
  await sessions.dispose();
});

const message = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  role: 'user',
  content: id,
  timestamp: 1,
  ...fields,
});

/** Saves a session and forgets it, as a restart does. */
async function store(fields: Partial<ManagedSession>): Promise<string> {
  // One message by default, so that a test can tell a transcript that was kept from one that was
  // lost.
  const session = sessions.addSession({ messages: [message('m1')], ...fields });
  await sessions.core.saveNow(session);
  sessions.core.sessions.delete(session.id);
  return session.id;
}

/**
 * Throws instead of returning undefined, so a session that was not loaded fails the test with its
 * id.
 */
function get(core: SessionCore, id: string): ManagedSession {
  const session = core.sessions.get(id);
  if (!session) throw new Error(`No session ${id}`);
  return session;
}

test('a start knows all sessions by their headers and reads a transcript once', async () => {
  // The connection "gone" doesn't exist in the configuration. Loading has to drop it and lift the
  // lock, or the session would be tied to a connection it can't use.
  const id = await store({ name: 'Kept', permissionMode: 'allow-all', llmConnection: 'gone', connectionLocked: true });
  await initialize(sessions.core);
  await sessions.core.initGate.promise;
  const session = get(sessions.core, id);
  // The count comes from the header, while the messages themselves are still unread.
  expect(session).toMatchObject({ name: 'Kept', messageCount: 1, messagesLoaded: false, messages: [] });
  expect(session).toMatchObject({ llmConnection: undefined, connectionLocked: false });
  expect(getPermissionMode(id)).toBe('allow-all');

  ensureMessagesLoaded(sessions.core, session);
  // The second call must find the messages loaded and leave the file alone, which the single log
  // line below confirms.
  ensureMessagesLoaded(sessions.core, session);
  expect(session.messages).toEqual([message('m1')]);
  expect(sessions.logs.filter((line) => line.includes('Lazy-loaded'))).toHaveLength(1);
});

test('a workspace that cannot be reached keeps nobody from starting', async () => {
  const id = await store({});
  const config = loadStoredConfig();
  if (!config) throw new Error('No configuration');
  const gone = { id: 'gone', name: 'Gone', slug: 'gone', rootPath: '/proc/gone', createdAt: 1 };
  // The unreachable workspace is put first, so a failure that ended the loop would also keep the
  // good one from loading.
  saveConfig({ ...config, workspaces: [gone, ...config.workspaces] });
  await initialize(sessions.core);
  expect([...sessions.core.sessions.keys()]).toContain(id);
  expect([...sessions.core.configWatchers.keys()]).toContain(sessions.workspace.rootPath);
  saveConfig(config);
});

test('a header cannot speak for the running server', async () => {
  const id = await store({});
  const file = getSessionFilePath(sessions.workspace.rootPath, id);
  const foreign = { agentReady: true, deleting: true, messageQueue: [{}], mcpPool: {} };
  // Puts the foreign fields at the start of the first object in the file, the header: the closing
  // brace of their JSON is cut off and a comma joins them to the fields that were there.
  writeFileSync(file, readFileSync(file, 'utf8').replace('{', `${JSON.stringify(foreign).slice(0, -1)},`));
  loadSessionsFromDisk(sessions.core);
  const session = get(sessions.core, id);
  expect(session).toMatchObject({ messageCount: 1, messageQueue: [] });
  // These fields belong to the running process. If a file could set deleting, for example, the
  // session would refuse messages and deleteSession would pass it over.
  expect([session.agentReady, session.deleting, session.mcpPool]).toEqual([undefined, undefined, undefined]);
});

test('saving a session that was never opened keeps its transcript and its new name', async () => {
  const id = await store({ name: 'Old', sharedId: 's1' });
  loadSessionsFromDisk(sessions.core);
  const session = get(sessions.core, id);
  // Changed while the messages are still unread, so the save has to take them from the file and
  // not from the empty list in memory.
  session.name = 'New';
  session.sharedId = undefined;
  await sessions.core.saveNow(session);
  // The new name is written, but a field that is merely undefined in memory doesn't erase the
  // stored one: sharedId is still "s1".
  expect(loadSession(sessions.workspace.rootPath, id)).toMatchObject({
    name: 'New',
    sharedId: 's1',
    messages: [{ id: 'm1' }],
  });
});

test('a transcript that cannot be read is never replaced by an empty one', async () => {
  const id = await store({});
  loadSessionsFromDisk(sessions.core);
  const session = get(sessions.core, id);
  const file = getSessionFilePath(sessions.workspace.rootPath, id);
  const text = readFileSync(file, 'utf8');
  // The prefix makes the first line invalid JSON while the rest of the text stays as it was.
  writeFileSync(file, `damaged${text}`);

  ensureMessagesLoaded(sessions.core, session);
  expect(session.transcriptUnreadable).toBe(true);
  // The messages in memory are empty now, so a save that went through would wipe out text that may
  // still be recovered.
  await expect(sessions.core.saveNow(session)).rejects.toThrow("can't be read");
  expect(readFileSync(file, 'utf8')).toBe(`damaged${text}`);

  writeFileSync(file, text);
  // The failure is not final: once the file is readable again, another call loads it and takes the
  // mark back.
  ensureMessagesLoaded(sessions.core, session);
  expect(session).toMatchObject({ transcriptUnreadable: false, messages: [{ id: 'm1' }] });
});

test('after the server was ended by force, messages wait again with their files, and calls that ran have failed', async () => {
  const { rootPath } = sessions.workspace;
  const session = sessions.addSession();
  const storedPath = join(ensureSessionDir(rootPath, session.id), 'attachments', 'a_notes.txt');
  writeFileSync(storedPath, 'Some notes');
  const file = { id: 'a', type: 'text' as const, name: 'notes.txt', mimeType: 'text/plain', size: 10, storedPath };
  // What a killed server leaves behind: a tool call still marked as running and two messages still
  // marked as waiting. The second attachment names a file that doesn't exist.
  session.messages = [
    message('m1', { role: 'tool', toolStatus: 'executing' }),
    message('m2', { isQueued: true, attachments: [file, { ...file, storedPath: `${storedPath}.gone` }] }),
    message('m3', { isQueued: true, hidden: true }),
  ];
  // A turn runs: nothing is sent by itself.
  session.isProcessing = true;
  await sessions.core.saveNow(session);
  // Makes the next call read the file again, as if the session had just been found on disk.
  session.messagesLoaded = false;
  ensureMessagesLoaded(sessions.core, session);
  expect(session.messageQueue).toMatchObject([
    { message: 'm2', messageId: 'm2', attachments: [{ name: 'notes.txt', text: 'Some notes', storedPath }] },
    { message: 'm3', messageId: 'm3', options: { hidden: true } },
  ]);
  // The attachment whose file is gone was left out; the message itself still waits.
  expect(session.messageQueue[0]?.attachments).toHaveLength(1);
  // No process is left that could finish the call, so it may not stay "executing".
  expect(session.messages[0]).toMatchObject({ toolStatus: 'error', toolResult: 'Interrupted' });
});

test('a reload takes over what changed on disk, but not under a working session', async () => {
  const [idle, working] = [await store({ name: 'a' }), await store({ name: 'b' })];
  loadSessionsFromDisk(sessions.core);
  // References taken before the reload. The names read through them at the end show that the idle
  // session was updated in place, so whoever holds it sees the change.
  const records = [get(sessions.core, idle), get(sessions.core, working)];
  for (const id of [idle, working]) {
    const file = getSessionFilePath(sessions.workspace.rootPath, id);
    // The pattern fits a name of one character, which is why the two are called "a" and "b".
    writeFileSync(file, readFileSync(file, 'utf8').replace(/"name":"."/, '"name":"changed"'));
  }
  // Set after the files were changed, so the mark in memory is all that tells the two sessions
  // apart.
  get(sessions.core, working).isProcessing = true;
  loadSessionsFromDisk(sessions.core);
  expect([get(sessions.core, idle), get(sessions.core, working)]).toEqual(records);
  expect(records.map(({ name }) => name)).toEqual(['changed', 'b']);
});

test('a start that fails says so to everyone who waits for it', async () => {
  sessions.core.ports.decisions = {
    ...sessions.core.ports.decisions,
    // Stands for a failure in the middle of a start; the other decisions are kept as they were.
    buildLargeResultFilter: () => {
      throw new Error('broken');
    },
  };
  // Taken before the start, as by a caller who came early. It has to reject with the same error,
  // or that caller would wait for ever.
  const waiting = sessions.core.initGate.promise;
  await expect(initialize(sessions.core)).rejects.toThrow('broken');
  await expect(waiting).rejects.toThrow('broken');
  // A failed start leaves no watcher running.
  expect(sessions.core.configWatchers.size).toBe(0);
});

test('a workspace that is taken off the list comes back as it was left', async () => {
  const { core, script, workspace } = sessions;
  await initialize(core);
  const session = sessions.addSession({ name: 'Busy', hasUnread: true });
  // The wait of 60 seconds holds the turn open after its first text, so the workspace is released
  // in the middle of an answer.
  script.turns.push([{ type: 'text_delta', text: 'Half an answer' }, { wait: 60_000 }, { type: 'complete' }]);
  const turn = sendMessage(core, session.id, 'Work');
  await vi.waitFor(() => expect(core.pendingDeltas.has(session.id)).toBe(true));

  await releaseWorkspace(core, workspace);
  await turn;
  expect(sessions.agents.every(({ disposed }) => disposed)).toBe(true);
  // Both the sessions and their share in the unread summary are gone from memory, though hasUnread
  // was set.
  expect([core.sessions.size, getUnreadSummary(core).totalUnreadSessions]).toEqual([0, 0]);
  expect(core.configWatchers.has(workspace.rootPath)).toBe(false);

  loadSessionsFromDisk(core);
  const again = get(core, session.id);
  ensureMessagesLoaded(core, again);
  expect([again.name, again.isProcessing, again.hasUnread]).toEqual(['Busy', false, true]);
  // The half answer was still waiting in a batch when the release began. It was saved all the
  // same, followed by the note that it was interrupted.
  expect(again.messages.map(({ content }) => content)).toEqual(['Work', 'Half an answer', 'Response interrupted']);
});
