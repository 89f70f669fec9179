/*
 * Runs sharing, updating and revoking against a small HTTP server on the local machine that plays
 * the viewer. The server records each request and replies with whatever the test has put into
 * answer, after running the beforeAnswer hook. The tests compare what the operation returns, what
 * is saved on disk, which events windows get and which requests arrived.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deleteSession } from './delete.ts';
import type { ManagedSession } from './managed-session.ts';
import { revokeShare, shareToViewer, updateShare } from './share.ts';

const LINK = 'https://viewer.example/s/1';

let sessions: TestSessions;
let session: ManagedSession;
let viewer: Server;
let requests: { request: string; body: string }[];
/**
 * Read when the reply is written, so a test can change it after the server has started.
 */
let answer: { status: number; body?: unknown };
/**
 * Runs once a request is recorded and before it is answered, which lets a test change the session
 * in the middle of an upload.
 */
let beforeAnswer: () => Promise<void>;

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession({ messages: [{ id: 'm', role: 'user', content: 'Hi', timestamp: 1 }] });
  requests = [];
  answer = { status: 200, body: { id: 'copy', url: LINK } };
  beforeAnswer = async () => {};
  viewer = createServer(async (request, response) => {
    requests.push({ request: `${request.method} ${request.url}`, body: await text(request) });
    await beforeAnswer();
    // Without a body, JSON.stringify gives undefined and the reply has only a status, as in the
    // tests where the viewer refuses.
    response.writeHead(answer.status).end(JSON.stringify(answer.body));
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens. The
  // address must therefore be read after this wait.
  await new Promise<void>((resolve) => viewer.listen(0, '127.0.0.1', resolve));
  const { port } = viewer.address() as AddressInfo;
  vi.stubEnv('ORVIK_VIEWER_URL', `http://127.0.0.1:${port}`);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  viewer.close();
  await sessions.dispose();
});

/**
 * Reads the session from disk, so that a check doesn't just see the change in memory.
 */
const stored = () => loadSession(sessions.workspace.rootPath, session.id);

test('a session is published as it is now, brought up to date and taken back', async () => {
  const { core, events } = sessions;
  // Not awaited: the sharing itself flushes what is still waiting to be saved, so the upload has
  // to contain the message.
  core.persistSession(session);
  expect(await shareToViewer(core, session.id)).toEqual({ success: true, url: LINK });
  expect(stored()).toMatchObject({ sharedUrl: LINK, sharedId: 'copy', messages: [{ content: 'Hi' }] });
  expect(await updateShare(core, session.id)).toEqual({ success: true, url: LINK });
  expect(await revokeShare(core, session.id)).toEqual({ success: true });
  // The link has to be gone from the file, and the id from both the file and memory.
  expect([stored()?.sharedUrl, stored()?.sharedId, session.sharedId]).toEqual([undefined, undefined, undefined]);
  // The update and the revocation use the id "copy" that the viewer gave in its first answer.
  expect(requests.map(({ request }) => request)).toEqual(['POST /s/api', 'PUT /s/api/copy', 'DELETE /s/api/copy']);
  expect(JSON.parse(requests[0]?.body ?? '')).toMatchObject({ id: session.id, messages: [{ content: 'Hi' }] });

  const { id: sessionId } = session;
  // Each of the three operations sends one start and one end, hence the same pair three times.
  const ongoing = [true, false].map((isOngoing) => ({ type: 'async_operation', sessionId, isOngoing }));
  expect(events.filter(({ type }) => type === 'async_operation')).toEqual([...ongoing, ...ongoing, ...ongoing]);
  const news = events.filter(({ type }) => type !== 'async_operation');
  // The update sends no event of its own, since the link stays the same.
  expect(news).toEqual([
    { type: 'session_shared', sessionId, sharedUrl: LINK },
    { type: 'session_unshared', sessionId },
  ]);
});

test.each([
  ['share', shareToViewer, 413, 'Session file is too large to share'],
  ['share', shareToViewer, 500, 'Failed to upload session'],
  ['update', updateShare, 413, 'Session file is too large to share'],
  ['update', updateShare, 500, 'Failed to update shared session'],
  ['revoke', revokeShare, 500, 'Failed to revoke share'],
] as const)('a viewer that refuses to %s changes nothing (%#)', async (_case, operate, status, error) => {
  // The session counts as shared already. Updating and revoking thus get as far as the viewer, and
  // a refused new share must leave the old id in place.
  Object.assign(session, { sharedId: 'old', sharedUrl: LINK });
  await sessions.core.saveNow(session);
  answer = { status };
  expect(await operate(sessions.core, session.id)).toEqual({ success: false, error });
  expect([session.sharedId, stored()?.sharedId]).toEqual(['old', 'old']);
  // The end is announced after a failure too, or windows would go on showing the operation as
  // under way.
  expect(sessions.events.at(-1)).toMatchObject({ type: 'async_operation', isOngoing: false });
});

test('nothing is asked of the viewer where there is nothing to do', async () => {
  const { core, events } = sessions;
  expect(await revokeShare(core, session.id)).toEqual({ success: false, error: 'Session not shared' });
  // An unknown session is reported as not found, not as not shared.
  expect(await updateShare(core, 'unknown')).toEqual({ success: false, error: 'Session not found' });
  vi.stubEnv('ORVIK_VIEWER_URL', '');
  expect(await shareToViewer(core, session.id)).toMatchObject({
    success: false,
    error: expect.stringContaining('viewer'),
  });
  // All three calls fail before the operation is announced, so there are neither requests nor
  // events.
  expect([requests, events]).toEqual([[], []]);
});

test('the copy of a session that was deleted during the upload is taken back', async () => {
  const { core } = sessions;
  await core.saveNow(session);
  beforeAnswer = async () => {
    // Only the first request deletes the session. The DELETE that follows runs through the same
    // hook and must not do it again.
    if (requests.length === 1) await deleteSession(core, session.id);
  };
  expect(await shareToViewer(core, session.id)).toEqual({ success: false, error: 'Session not found' });
  expect(requests.map(({ request }) => request)).toEqual(['POST /s/api', 'DELETE /s/api/copy']);
});
