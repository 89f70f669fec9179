/*
 * Checks how metadata changes of a session reach memory, disk and windows: flags, archive, status,
 * read marks, labels and the binding to a task. Every test gets new sessions with a scripted
 * agent, calls the functions on their core, and compares the record in memory with the file read
 * back and with the recorded events. Tests steer the model's judgements by replacing functions on
 * the shared `decisions` object, which is reset before each test.
 */
import { createLabel } from '@orvik/shared/labels/edit';
import { listLabels } from '@orvik/shared/labels/storage';
import { noDecisions } from '@orvik/shared/ports/decisions';
import { changeSessions } from '@orvik/shared/sessions/change-sessions';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applySemanticAutoLabels, applyTurnOutcome } from './auto-metadata.ts';
import { ensureMessagesLoaded, initialize, loadSessionsFromDisk } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import {
  archiveSession,
  flagSession,
  setSessionStatus,
  setSessionThinkingLevel,
  unarchiveSession,
} from './metadata.ts';
import { getUnreadSummary, markAllSessionsRead, markSessionUnread, setActiveViewingSession } from './read-state.ts';
import {
  adoptGeneratedTaskOrchestrator,
  applyTaskLabel,
  bindExistingSessionToTask,
  setSessionLabels,
} from './task-binding.ts';

/**
 * Shared by the whole file, so the assertions look only at its last call.
 */
const updateBadgeCount = vi.fn();
/**
 * A copy, because tests overwrite its functions; `noDecisions` itself has to stay as it is.
 */
const decisions = { ...noDecisions };
let sessions: TestSessions;

beforeEach(async () => {
  // Puts back what the last test replaced while keeping the same object.
  Object.assign(decisions, noDecisions);
  sessions = await createTestSessions({ ports: { decisions }, hooks: { updateBadgeCount } });
});

afterEach(() => sessions.dispose());

const answer = (id: string) => ({ id, role: 'assistant' as const, content: 'Which one?', timestamp: 1 });
/**
 * Reads the record back through storage, so a change that exists only in memory doesn't show here.
 */
const stored = (session: ManagedSession) => loadSession(sessions.workspace.rootPath, session.id);
const types = () => sessions.events.map(({ type }) => type);

test('changes of metadata are on disk before windows hear of them', async () => {
  const session = sessions.addSession();
  const states: unknown[] = [];
  const push = sessions.core.eventSink;
  // Looks at the file at the very moment an event goes out: a save that came after its event would
  // leave the old state in the list. The event is then passed on, since `types()` counts on the
  // original sink.
  sessions.core.eventSink = (channel, target, ...args) => {
    const { isFlagged, isArchived, archivedAt, sessionStatus } = stored(session) ?? {};
    if (channel === 'session:event') states.push({ isFlagged, isArchived, archivedAt, sessionStatus });
    push?.(channel, target, ...args);
  };
  await flagSession(sessions.core, session.id);
  await archiveSession(sessions.core, session.id);
  await unarchiveSession(sessions.core, session.id);
  await setSessionStatus(sessions.core, session.id, 'done');
  const flagged = { isFlagged: true, isArchived: undefined, archivedAt: undefined, sessionStatus: undefined };
  // `toEqual` treats a missing field like an undefined one, so the third entry also demands that
  // unarchiving removes `archivedAt`.
  expect(states).toEqual([
    flagged,
    { ...flagged, isArchived: true, archivedAt: expect.any(Number) },
    { ...flagged, isArchived: false },
    { ...flagged, isArchived: false, sessionStatus: 'done' },
  ]);
  expect(types()).toEqual(['session_flagged', 'session_archived', 'session_unarchived', 'session_status_changed']);

  setSessionThinkingLevel(sessions.core, session.id, 'high');
  await archiveSession(sessions.core, 'unknown');
  expect(types()).toHaveLength(4);
  expect(sessions.logs.at(-1)).toBe('warn: archiveSession: unknown session unknown — no-op');
});

test('reading one session or all of them keeps answers that wait to be saved', async () => {
  const [viewed, other, archived, running] = [1, 2, 3, 4].map(() =>
    sessions.addSession({ hasUnread: true, messages: [answer('m1')] }),
  );
  if (!viewed || !other || !archived || !running) throw new Error('unreachable');
  archived.isArchived = true;
  running.isProcessing = true;
  const { id } = sessions.workspace;
  // One of the four unread sessions is not counted. From here the count goes 3, 2 once `viewed` is
  // read, 1 once `other` is read, and back to 2 when `viewed` is marked unread.
  expect(getUnreadSummary(sessions.core)).toMatchObject({
    byWorkspace: { [id]: 3 },
    hasUnreadByWorkspace: { [id]: true },
  });

  // The save is requested first and the session is read right after, so the file must end up with
  // both the message and the read mark.
  sessions.core.persistSession(viewed);
  setActiveViewingSession(sessions.core, viewed.id, id);
  // Looking at a session that is still processing leaves it unread, so the badge stops at 2.
  setActiveViewingSession(sessions.core, running.id, id);
  await vi.waitFor(() => expect(updateBadgeCount).toHaveBeenLastCalledWith(2));
  expect(stored(viewed)).toMatchObject({ hasUnread: false, lastReadMessageId: 'm1', messages: [{ id: 'm1' }] });

  // Only the first save fails. The caller gets the error, yet `other` stays read in memory and the
  // badge follows.
  vi.spyOn(sessions.core, 'saveNow').mockRejectedValueOnce(new Error('No space left'));
  await expect(markAllSessionsRead(sessions.core, id)).rejects.toThrow('No space left');
  expect(updateBadgeCount).toHaveBeenLastCalledWith(1);
  expect([other.hasUnread, archived.hasUnread, running.hasUnread]).toEqual([false, true, true]);
  await markSessionUnread(sessions.core, viewed.id);
  expect(viewed).toMatchObject({ hasUnread: true, lastReadMessageId: undefined });
  expect(sessions.pushes.at(-1)).toMatchObject({
    channel: 'sessions:unreadSummaryChanged',
    target: { to: 'all' },
    args: [{ totalUnreadSessions: 2 }],
  });
});

test('a session that is marked as read while its transcript is loaded stays read', async () => {
  const { core, workspace } = sessions;
  const saved = sessions.addSession({ hasUnread: true, messages: [answer('m1')] });
  await core.saveNow(saved);
  // Emptying the map makes the loader build a new record from the header, without its transcript.
  core.sessions.clear();
  loadSessionsFromDisk(core);
  const session = core.sessions.get(saved.id);
  if (!session) throw new Error('unreachable');

  setActiveViewingSession(core, saved.id, workspace.id);
  // Loading a transcript lets stored values, `hasUnread` among them, replace those in memory. The
  // read mark lasts only because unsaved state is preferred to the file.
  ensureMessagesLoaded(core, session);
  expect(session).toMatchObject({ hasUnread: false, messages: [{ id: 'm1' }] });
});

test('a semantic label that the user removed meanwhile is not added back', async () => {
  const { rootPath } = sessions.workspace;
  const ids = ['Gone', 'Fresh'].map((name) => createLabel(rootPath, { name }).id);
  const session = sessions.addSession({ labels: ids.slice(0, 1) });
  // The label is taken away while the evaluation is under way. Both labels come back as matches,
  // but only the one that the session didn't have at the start may be added.
  decisions.evaluateSemanticLabelsForMessage = async () => {
    session.labels = [];
    return ids.map((labelId) => ({ labelId, matchedText: '?', via: 'semantic', probability: 1 }));
  };
  await applySemanticAutoLabels(sessions.core, session, 'Text', listLabels(rootPath));
  expect(session.labels).toEqual(ids.slice(1));
});

test.each([
  ['an open session whose agent asks', {}, 'needs-review'],
  ['a closed one', { sessionStatus: 'done' }, 'done'],
  ['one that works again', { isProcessing: true }, undefined],
  ['one with a newer answer', { messages: [answer('m1'), answer('m2')] }, undefined],
])('the outcome of a turn moves %s to the right status', async (_, fields, status) => {
  decisions.classifyTurnOutcome = async () => ({ outcome: 'needs_input', confidence: 0.9 });
  // `fields` comes last, so the fourth row replaces the message list; the outcome for `m1` is then
  // out of date.
  const session = sessions.addSession({ messages: [answer('m1')], ...fields });
  await applyTurnOutcome(sessions.core, session, 'm1');
  expect(session.sessionStatus).toBe(status);
});

test('a task and its children carry one label', async () => {
  const parent = sessions.addSession({ name: 'Fix the login', labels: ['x'] });
  const child = sessions.addSession();
  const label = await applyTaskLabel(sessions.core, child.id, { parentSessionId: parent.id });
  expect(label?.labelId).toMatch(/login/);
  expect([parent.labels, child.labels]).toEqual([['x', label?.labelId], [label?.labelId]]);
  const count = sessions.events.length;
  // Asking again, this time for the parent, finds the same label and sends no event.
  expect(await applyTaskLabel(sessions.core, parent.id)).toEqual(label);
  expect(sessions.events).toHaveLength(count);
});

test('a session is bound to one task for good', async () => {
  const session = sessions.addSession({ name: 'Old', llmConnection: 'a', connectionLocked: true });
  await sessions.core.saveNow(session);
  // As after a restart: the transcript is on disk alone.
  session.messagesLoaded = false;
  const bind = (slug: string) =>
    bindExistingSessionToTask(sessions.core, session.id, slug, { name: slug, llmConnection: 'b', model: 'm' });
  expect(await adoptGeneratedTaskOrchestrator(sessions.core, session.id, 't1', {})).toBe(false);
  // The calls run one after another: repeating the same task succeeds, another task is refused.
  expect([await bind('t1'), await bind('t1'), await bind('t2')]).toEqual([true, true, false]);
  // The locked connection stays `a` although the binding asks for `b`. The name must be `t1`, not
  // the `Old` that loading the transcript copies from the file.
  expect(session).toMatchObject({ name: 't1', taskSlug: 't1', taskDraft: false, llmConnection: 'a' });
  expect(types()).toEqual(['session_model_changed', 'session_metadata_changed', 'name_changed']);
});

test('deleting a label, a status or a project changes sessions in memory', async () => {
  // Registers the editor through which `changeSessions` reaches sessions in memory.
  await initialize(sessions.core);
  const session = sessions.addSession({ labels: ['a', 'b'], projectId: 'p', sessionStatus: 'old' });
  await setSessionLabels(sessions.core, session.id, ['a', 'b']);
  const updates = { labels: ['b'], projectId: undefined, sessionStatus: 'todo' };
  expect(await changeSessions(sessions.workspace.rootPath, () => updates)).toBe(1);
  expect(session).toMatchObject(updates);
  expect(stored(session)).toMatchObject({ labels: ['b'], sessionStatus: 'todo' });
  // `initialize` set these up; they must not go on watching after the test.
  for (const watcher of sessions.core.configWatchers.values()) watcher.stop();
});
