/*
 * Runs session storage on real files, with a new workspace folder for each call of `workspace`, so
 * fixed ids such as "mine" cannot meet those of another test. Sessions are made through the
 * storage functions; some files are then altered directly, to stand for other programs, before the
 * result is read back. The persistence queue and the live session editor are shared by the whole
 * process, so only the folders keep the tests apart.
 */
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { changeSessions, setLiveSessionEditor } from './change-sessions.ts';
import { getSessionFilePath, getSessionPath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import {
  archiveSession,
  createSession,
  deleteOldArchivedSessions,
  deleteSession,
  getOrCreateLatestSession,
  getOrCreateSessionById,
  getPendingPlanExecution,
  listInboxSessions,
  listSessions,
  loadSession,
  markCompactionComplete,
  markPendingPlanExecutionDispatched,
  saveSession,
  setPendingPlanExecution,
  setSessionProjectId,
  updateSessionMetadata,
} from './storage.ts';
import type { SessionHeader } from './types.ts';

const DAY = 86_400_000;

function workspace(): string {
  return mkdtempSync(join(homedir(), 'store-'));
}

/** Changes the first line of a session file as another program would. */
function editHeader(root: string, id: string, change: Partial<SessionHeader>): void {
  // Only the first line is parsed; the message lines go back unchanged. A field set to undefined
  // disappears from the header, because `JSON.stringify` leaves it out.
  const file = getSessionFilePath(root, id);
  const [header = '', ...rest] = readFileSync(file, 'utf8').split('\n');
  writeFileSync(file, [JSON.stringify({ ...JSON.parse(header), ...change }), ...rest].join('\n'));
}

// The editor outlives a test, and one left in place would be asked about sessions of the next.
afterEach(() => setLiveSessionEditor(undefined));

test('an empty workspace lists nothing and stays empty', () => {
  const root = workspace();
  expect(listSessions(root)).toEqual([]);
  // Listing must not create the sessions folder as a side effect.
  expect(readdirSync(root)).toEqual([]);
});

test('lists sessions with paths and statuses that hold here', async () => {
  const root = workspace();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const older = await createSession(root, { name: 'Old', workingDirectory: join(homedir(), 'code') });
  const gone = await createSession(root, { sessionStatus: 'no-such-status' });
  const legacy = await createSession(root);
  // The times 1, 2 and 3 fix the expected order, which is the most recently used first.
  editHeader(root, older.id, { lastUsedAt: 1 });
  editHeader(root, gone.id, { lastUsedAt: 2 });
  editHeader(root, legacy.id, { lastUsedAt: 3, todoState: 'done' });
  writeFileSync(join(getSessionPath(root, older.id), 'plans/a.md'), '# A');
  // A folder without a session file, which the listing has to pass over.
  mkdirSync(join(root, 'sessions/not a session'));

  const sessions = listSessions(root);
  expect(sessions.map((session) => [session.id, session.sessionStatus])).toEqual([
    [legacy.id, 'done'],
    [gone.id, 'todo'],
    [older.id, 'todo'],
  ]);
  // The queue stores the working directory in portable form, so this checks that the listing turns
  // it back into a full path. The one plan is the file written above.
  expect(sessions[2]).toMatchObject({
    name: 'Old',
    workspaceRootPath: root,
    workingDirectory: join(homedir(), 'code'),
    planCount: 1,
    messageCount: 0,
  });
  // The session that is done stays out of the inbox.
  expect(listInboxSessions(root).map((session) => session.id)).toEqual([gone.id, older.id]);
  warn.mockRestore();
});

test('a copied session is one of its own', async () => {
  const root = workspace();
  const { id } = await createSession(root);
  // The copied header still holds the first session's id. The folder name has to decide, or the
  // list would show one id twice.
  cpSync(getSessionPath(root, id), getSessionPath(root, 'copy'), { recursive: true });
  expect(new Set(listSessions(root).map((session) => session.id))).toEqual(new Set([id, 'copy']));
  // If the id in the header were used, this would rename the original, and the deletion below
  // would remove it.
  await updateSessionMetadata(root, 'copy', { name: 'Copy' });
  expect(loadSession(root, id)?.name).toBeUndefined();
  expect(await deleteSession(root, 'copy')).toBe(true);
  expect(existsSync(getSessionPath(root, id))).toBe(true);
});

test('sessions of a moved workspace are saved at the new place', async () => {
  const before = workspace();
  const { id } = await createSession(before);
  const after = workspace();
  cpSync(before, after, { recursive: true });
  // Both workspaces now hold a session of this id, and the change must land only under the root
  // that is passed in.
  await updateSessionMetadata(after, id, { name: 'Moved' });
  expect([loadSession(before, id)?.name, loadSession(after, id)?.name]).toEqual([undefined, 'Moved']);
});

test('updates without a value clear some fields and leave others', async () => {
  const root = workspace();
  const { id } = await createSession(root, { name: 'Name', projectId: 'proj_1' });
  await updateSessionMetadata(root, id, { sharedUrl: 'https://example.test/s', isFlagged: true });
  // An undefined value clears `sharedUrl` but leaves `name` alone, while the project is cleared
  // with null. `isFlagged` is not mentioned here and must survive.
  await updateSessionMetadata(root, id, { name: undefined, sharedUrl: undefined });
  await setSessionProjectId(root, id, null);
  const session = loadSession(root, id);
  expect(session).toMatchObject({ name: 'Name', isFlagged: true });
  expect([session?.sharedUrl, session?.projectId]).toEqual([undefined, undefined]);
  // An update of an unknown session must not create a folder for it.
  await updateSessionMetadata(root, 'missing', { name: 'x' });
  expect(existsSync(join(root, 'sessions/missing'))).toBe(false);
});

test('marking a session read keeps the answer that waits to be written', async () => {
  const root = workspace();
  const { id } = await createSession(root);
  const session = loadSession(root, id);
  if (!session) throw new Error('not saved');
  // The queue holds this snapshot back for its pause, so the file has no answer yet. An update
  // that started from the file would replace the waiting snapshot and lose the message.
  sessionPersistenceQueue.enqueue({ ...session, messages: [{ id: 'm1', type: 'assistant', content: 'Answer' }] });
  await updateSessionMetadata(root, id, { hasUnread: false });
  expect(loadSession(root, id)?.messages).toHaveLength(1);
});

test('a file that cannot be read is never replaced by an empty session', async () => {
  const root = workspace();
  const created = await getOrCreateSessionById(root, 'mine');
  expect(created.sdkCwd).toBe(getSessionPath(root, 'mine'));
  // JSON that breaks off, as after an interrupted write. The call must fail rather than take the
  // session for a missing one, since creating it anew would overwrite what is left.
  writeFileSync(getSessionFilePath(root, 'mine'), '{"id":"mi');
  await expect(getOrCreateSessionById(root, 'mine')).rejects.toThrow('cannot be read');
  expect(readFileSync(getSessionFilePath(root, 'mine'), 'utf8')).toBe('{"id":"mi');
});

test('an approved plan is dispatched once, after the compaction', async () => {
  const root = workspace();
  const { id } = await createSession(root);
  const dispatch = () => markPendingPlanExecutionDispatched(root, id);
  // False at first because no plan is pending, and false again below because the compaction is
  // still awaited.
  expect(await dispatch()).toBe(false);
  await setPendingPlanExecution(root, id, '/plan.md', 'draft');
  expect(await dispatch()).toBe(false);
  await markCompactionComplete(root, id);
  // Both calls start before either has settled, so the first must have marked the plan by the time
  // the second looks at it. The record itself stays, with its flag set.
  expect(await Promise.all([dispatch(), dispatch()])).toEqual([true, false]);
  expect(getPendingPlanExecution(root, id)).toEqual({
    planPath: '/plan.md',
    draftInputSnapshot: 'draft',
    awaitingCompaction: false,
    executionDispatched: true,
  });
});

test('archived sessions are deleted after their time', async () => {
  const root = workspace();
  const ids: string[] = [];
  // With a limit of 30 days, the first is past it and the second is not. The third has no archive
  // time and goes by its last use, 40 days ago. The second has that same last use and is kept, so
  // the archive time counts first.
  for (const archivedAt of [Date.now() - 31 * DAY, Date.now() - 29 * DAY, undefined]) {
    const { id } = await createSession(root);
    await archiveSession(root, id);
    editHeader(root, id, { archivedAt, lastUsedAt: Date.now() - 40 * DAY });
    ids.push(id);
  }
  // With only archived sessions present, a new one has to be made.
  const active = await getOrCreateLatestSession(root);
  expect(ids).not.toContain(active.id);
  expect(await deleteOldArchivedSessions(root, 30)).toBe(2);
  expect(new Set(listSessions(root).map((session) => session.id))).toEqual(new Set([ids[1], active.id]));
});

test('bulk changes reach sessions in memory through their owner, and the rest on disk', async () => {
  const root = workspace();
  const [live, stored, other] = [
    await createSession(root, { labels: ['bug'] }),
    await createSession(root, { labels: ['bug'] }),
    await createSession(root, { labels: ['code'] }),
  ];
  // The label "new" exists only in memory, which shows whether the change started from there or
  // from the file.
  const memory = { ...live, labels: ['bug', 'new'] };
  setLiveSessionEditor((_root, id, change) => {
    // Undefined says that the session is not held in memory, which sends the change to the file.
    // Otherwise the promise tells whether anything changed.
    if (id !== live.id) return undefined;
    const updates = change(memory);
    Object.assign(memory, updates);
    return Promise.resolve(updates !== undefined);
  });
  const count = await changeSessions(root, ({ labels = [] }) =>
    labels.includes('bug') ? { labels: labels.filter((label) => label !== 'bug') } : undefined,
  );
  // The third session's callback returns undefined, so it is neither changed nor counted.
  expect(count).toBe(2);
  expect(memory.labels).toEqual(['new']);
  expect([loadSession(root, stored.id)?.labels, loadSession(root, other.id)?.labels]).toEqual([[], ['code']]);
  // Its owner saves it.
  expect(loadSession(root, live.id)?.labels).toEqual(['bug']);
});

test('a failed save is the caller’s to know', async () => {
  const root = workspace();
  const session = await createSession(root);
  await deleteSession(root, session.id);
  // A plain file where the session folder belongs makes the write fail. The queue refuses
  // snapshots of a removed session only until something exists at this path, so the save is
  // attempted instead of being dropped quietly.
  writeFileSync(getSessionPath(root, session.id), 'in the way');
  // The queue logs a failed write before it passes the error on.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Borrowed from a second session, because saving needs a complete one and the created session is
  // already deleted.
  const usage = loadSession(root, (await createSession(root)).id)?.tokenUsage;
  if (!usage) throw new Error('not saved');
  await expect(saveSession({ ...session, messages: [], tokenUsage: usage })).rejects.toThrow();
  log.mockRestore();
});
