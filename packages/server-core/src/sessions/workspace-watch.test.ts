/*
 * Checks against real session files how edits by another program reach a session in memory. Each
 * test starts with a saved session and a running watcher, rewrites the file's header and waits for
 * the report. The stubbed automations serve as the signal: they are told of each report after the
 * session was dealt with, so a new snapshot means that the session can be inspected.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { noAutomations } from '@orvik/shared/ports/automations';
import { readSessionHeader } from '@orvik/shared/sessions/jsonl';
import { getSessionFilePath } from '@orvik/shared/sessions/paths';
import type { SessionHeader } from '@orvik/shared/sessions/types';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { setSessionStatus } from './metadata.ts';
import { renameSession } from './titles.ts';
import { applyExternalSessionMetadata, setupConfigWatcher } from './workspace-watch.ts';

const snapshots: { id: string; metadata: object }[] = [];
const automations = {
  ...noAutomations,
  create: (...options: Parameters<typeof noAutomations.create>) => ({
    ...noAutomations.create(...options),
    updateSessionMetadata: async (id: string, metadata: object) => {
      snapshots.push({ id, metadata });
      return [];
    },
  }),
};

let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  snapshots.length = 0;
  sessions = await createTestSessions({ ports: { automations } });
  session = sessions.addSession({ name: 'Old', sessionStatus: 'todo', labels: ['a'] });
  await sessions.core.saveNow(session);
  setupConfigWatcher(sessions.core, sessions.workspace.rootPath, sessions.workspace.id);
  // The second call for the same folder must change nothing: the watcher of the first call stays,
  // along with its workspace id.
  setupConfigWatcher(sessions.core, sessions.workspace.rootPath, 'other');
});

afterEach(async () => {
  for (const watcher of sessions.core.configWatchers.values()) watcher.stop();
  await sessions.dispose();
});

const file = () => getSessionFilePath(sessions.workspace.rootPath, session.id);
/** Changes the header as another program would, and waits until the watcher has reported it. */
async function editOutside(fields: Partial<SessionHeader>): Promise<void> {
  const [first = '', ...rest] = readFileSync(file(), 'utf8').split('\n');
  // Only the first line, the header, is replaced; the messages after it stay as they are.
  writeFileSync(file(), [JSON.stringify({ ...JSON.parse(first), ...fields }), ...rest].join('\n'));
  const reports = snapshots.length;
  await vi.waitFor(() => expect(snapshots.length).toBeGreaterThan(reports), 3000);
}

test('an outside edit reaches the session, its windows and its automations', async () => {
  await editOutside({ name: 'New', sessionStatus: 'done', labels: ['b', 'a'], isFlagged: true, projectId: 'p1' });
  expect(session).toMatchObject({ name: 'New', sessionStatus: 'done', labels: ['b', 'a'], projectId: 'p1' });
  const types = ['labels_changed', 'session_flagged', 'session_status_changed', 'name_changed'];
  // Events follow the order of the watcher's field list, not that of the edit, and the project
  // sends none.
  expect(sessions.events.map(({ type }) => type)).toEqual(types);
  expect(snapshots.at(-1)).toMatchObject({ id: session.id, metadata: { sessionName: 'New', isFlagged: true } });

  // The edit above made the session save itself. While that save is pending, a new kanbanColumn in
  // the file would not count as foreign.
  await sessions.core.flushSession(session.id);
  await editOutside({ kanbanColumn: 'done' });
  expect(session.kanbanColumn).toBe('done');
  expect(sessions.events).toHaveLength(types.length);
});

test('an edit during a turn waits, and what the user sets meanwhile stays', async () => {
  sessions.core.setProcessing(session, true);
  await editOutside({ name: 'From outside', isFlagged: true });
  expect(session.name).toBe('Old');
  await renameSession(sessions.core, session.id, 'The user’s');
  // The rename drops the held name but leaves the held flag, which nobody set here.
  expect(session.pendingExternalMetadata).toEqual({ isFlagged: true });

  // Stands in for the end of the turn; this call itself doesn't look at whether the session is
  // processing.
  applyExternalSessionMetadata(sessions.core, session, session.pendingExternalMetadata ?? {});
  await sessions.core.flushSession(session.id);
  expect(readSessionHeader(file())).toMatchObject({ name: 'The user’s', isFlagged: true });
});

test('an edit right after a change of ours waits too', async () => {
  await setSessionStatus(sessions.core, session.id, 'in-progress');
  await editOutside({ name: 'From outside' });
  // No turn is running, so it is the guard after the status change that holds the edit back.
  expect(session).toMatchObject({ name: 'Old', pendingExternalMetadata: { name: 'From outside' } });
});

test('a report of the state before a save undoes nothing', async () => {
  await editOutside({ name: 'Seen' });
  await sessions.core.flushSession(session.id);
  const reports = snapshots.length;
  // The report comes before the name is saved.
  await renameSession(sessions.core, session.id, 'Fresh');
  // The file still says Seen, which was known from the last report, so it is no edit although
  // memory says Fresh.
  await vi.waitFor(() => expect(snapshots.length).toBeGreaterThan(reports), 3000);
  expect(session.name).toBe('Fresh');
});
