/*
 * Checks that deleting a session leaves nothing of it behind, on disk, in memory or at the viewer.
 * A scripted agent plays the turns, and a local HTTP server plays the viewer, noting requests in
 * revoked without answering them. One test deletes in the middle of a turn, the other deletes an
 * idle session beside a second one that has to keep everything.
 */
import { existsSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { getAllSessionDrafts, setSessionDraft } from '@orvik/shared/config/drafts';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deleteSession } from './delete.ts';
import { loadSessionsFromDisk } from './load.ts';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';

let sessions: TestSessions;
let viewer: Server;
let revoked: string[];

beforeEach(async () => {
  sessions = await createTestSessions();
  revoked = [];
  // Takes requests and never answers.
  viewer = createServer((request) => void revoked.push(`${request.method} ${request.url}`));
  // Port 0 lets the system pick a free port, which address() can tell only once the server
  // listens.
  await new Promise<void>((resolve) => viewer.listen(0, '127.0.0.1', resolve));
  const { port } = viewer.address() as AddressInfo;
  vi.stubEnv('ORVIK_VIEWER_URL', `http://127.0.0.1:${port}`);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // The requests were left unanswered, so their connections may still be open, and close() alone
  // would wait for them.
  viewer.closeAllConnections();
  viewer.close();
  await sessions.dispose();
});

test('a running session with a published copy goes for good, though the viewer is silent', async () => {
  const { core, script, workspace, events } = sessions;
  // The slash in sharedId shows that the id is encoded in the request path: "copy/1" becomes
  // "copy%2F1". The unread mark lets the summary be seen to fall to 0.
  const session = sessions.addSession({ name: 'Gone', sharedId: 'copy/1', hasUnread: true });
  await core.saveNow(session);
  script.turns.push([{ type: 'text_delta', text: 'Half an ans' }, { wait: 60_000 }, { type: 'complete' }]);
  // Catching at once turns a failure into a value, so a turn that rejects during the deletion is
  // not reported as an unhandled rejection before it is awaited below.
  const turn = sendMessage(core, session.id, 'Work').catch((error: unknown) => error);
  // Now the turn surely runs and text waits in a batch, which the deletion has to drop.
  await vi.waitFor(() => expect(core.pendingDeltas.has(session.id)).toBe(true));
  const ends: string[] = [];
  onSessionComplete(core, ({ sessionId, reason }) => ends.push(`${sessionId} ${reason}`));
  events.length = 0;

  const startedAt = Date.now();
  const deletion = deleteSession(core, session.id);
  // The deletion is deliberately not awaited yet: deleteSession sets its deleting mark before its
  // first await, so a message is refused from that moment.
  await expect(sendMessage(core, session.id, 'More')).rejects.toThrow('not found');
  await deletion;
  // The script waits 60 seconds and the viewer has no answer to give, so this limit holds only if
  // the deletion sits out neither.
  expect(Date.now() - startedAt).toBeLessThan(15_000);
  expect(revoked).toEqual(['DELETE /s/api/copy%2F1']);
  expect(sessions.agents[0]?.callsOf('forceAbort')).toEqual([['user_stop']]);
  expect(sessions.agents.every(({ disposed }) => disposed)).toBe(true);
  // The exact list also proves that the waiting "Half an ans" was not sent after all.
  expect(events).toEqual([{ type: 'session_deleted', sessionId: session.id }]);
  expect(sessions.pushes.at(-1)).toMatchObject({
    channel: 'sessions:unreadSummaryChanged',
    args: [{ totalUnreadSessions: 0 }],
  });
  expect(ends).toEqual([`${session.id} interrupted`]);

  await turn;
  // A late save must not bring the files back, nor may a reload find the session again.
  core.persistSession(session);
  await core.flushAllSessions();
  expect(existsSync(getSessionPath(workspace.rootPath, session.id))).toBe(false);
  loadSessionsFromDisk(core);
  expect(core.sessions.has(session.id)).toBe(false);
});

test('an idle session goes at once with all that is kept for it', async () => {
  const { core } = sessions;
  const [session, other] = [sessions.addSession(), sessions.addSession()];
  const destroyForSession = vi.fn();
  // A bare object with this one method: a call of another method of the pane manager would throw.
  core.browserPaneManager = Object.assign(Object.create(null), { destroyForSession });
  for (const { id } of [session, other]) {
    core.browserHostByCanvas.set(id, 'client');
    setSessionDraft(id, { text: 'Not sent yet' });
    core.adminRememberApprovals.set(`${id}:hash`, { createdAt: 0, expiresAt: 0, sourceRequestId: 'r' });
    core.ports.sessionTools.mergeSessionScopedToolCallbacks(id, {});
  }
  await deleteSession(core, session.id);
  // An unknown id ends in a warning, without throwing; the single event expected below shows that
  // it announces nothing.
  await deleteSession(core, 'unknown');
  expect(revoked).toEqual([]);
  expect(destroyForSession.mock.calls).toEqual([[session.id]]);
  for (const kept of [core.sessions, core.browserHostByCanvas]) expect([...kept.keys()]).toEqual([other.id]);
  expect(Object.keys(getAllSessionDrafts())).toEqual([other.id]);
  expect([...core.adminRememberApprovals.keys()]).toEqual([`${other.id}:hash`]);
  expect(core.ports.sessionTools.getSessionScopedToolCallbacks(session.id)).toBeUndefined();
  expect(sessions.events).toEqual([{ type: 'session_deleted', sessionId: session.id }]);
});
