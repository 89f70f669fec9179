/*
 * Publishes the saved form of a session at the viewer service, updates that copy and takes it
 * back. The operations run inside withViewer, which finds the session, announces the start and end
 * of the work and turns whatever is thrown into a failed result. Updating and revoking first go
 * through withSharedCopy, which insists on a published copy. The link and the id of the copy live
 * on the session as sharedUrl and sharedId and are changed only after the viewer has agreed.
 * Deletion has its own path, revokeForDeletion, which sends no events and only logs failures.
 */
import { appSettings } from '@orvik/shared/config/app-settings';
import { loadSession } from '@orvik/shared/sessions/storage';
import type { StoredSession } from '@orvik/shared/sessions/types';
import { z } from 'zod';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

export interface ShareResult {
  success: boolean;
  /** The public link. */
  url?: string | undefined;
  /**
   * Set when success is false; callers get this text instead of a rejected promise.
   */
  error?: string | undefined;
}

/** How long the deletion of a session waits for the viewer. */
const REVOKE_ON_DELETE_TIMEOUT_MS = 5000;

/**
 * What the viewer must answer to a new upload: an http or https link and an id that isn't empty.
 * Anything else makes parse throw, which withViewer reports as a failure before the session is
 * changed.
 */
const publishedCopy = z.object({ url: z.url({ protocol: /^https?$/ }), id: z.string().min(1) });

/** Publishes a copy of the session. One that was published before stays where it is, under its old link. */
export function shareToViewer(core: SessionCore, sessionId: string): Promise<ShareResult> {
  return withViewer(core, sessionId, 'Share', async (session) => {
    const stored = await readSavedSession(core, session);
    if (!stored) return failure('Session file not found');
    const response = await upload('POST', '', stored);
    if (!response.ok) return uploadFailure(core, 'Share', response, 'Failed to upload session');
    const { url: sharedUrl, id: sharedId } = publishedCopy.parse(await response.json());
    // Asked only after the answer has been read, because the session can be deleted during any of
    // the waits before this.
    if (!core.isLive(session)) {
      // Deleted meanwhile: nobody could take the copy back later.
      await revokeForDeletion(core, { id: sessionId, sharedId });
      return failure('Session not found');
    }
    // Written before the event goes out, so windows hear of the link only once the fields are
    // written.
    await core.writeFields(session, { sharedUrl, sharedId });
    core.log.info(`Session ${sessionId} shared at ${sharedUrl}`);
    core.sendEvent({ type: 'session_shared', sessionId, sharedUrl }, session.workspace.id);
    return { success: true, url: sharedUrl };
  });
}

/** Brings the published copy up to date. */
export function updateShare(core: SessionCore, sessionId: string): Promise<ShareResult> {
  return withSharedCopy(core, sessionId, 'Update share', async (session, sharedId) => {
    const stored = await readSavedSession(core, session);
    if (!stored) return failure('Session file not found');
    const response = await upload('PUT', sharedId, stored);
    if (!response.ok) return uploadFailure(core, 'Update share', response, 'Failed to update shared session');
    // The link is the one kept on the session; the body of the viewer's answer isn't read.
    return { success: true, url: session.sharedUrl };
  });
}

/** Takes the published copy back. */
export function revokeShare(core: SessionCore, sessionId: string): Promise<ShareResult> {
  return withSharedCopy(core, sessionId, 'Revoke', async (session, sharedId) => {
    const response = await fetch(viewerAddress(sharedId), { method: 'DELETE' });
    // The fields stay as they are after a refusal, so the same id can be used to try again.
    if (!response.ok) {
      core.log.error(`Revoke failed with status ${response.status}`);
      return failure('Failed to revoke share');
    }
    await core.writeFields(session, { sharedUrl: undefined, sharedId: undefined });
    core.log.info(`Session ${sessionId} share revoked`);
    core.sendEvent({ type: 'session_unshared', sessionId }, session.workspace.id);
    return { success: true };
  });
}

/** Takes back the copy of a session that is about to be gone. Never rejects, and gives up after five seconds. */
export async function revokeForDeletion(
  core: SessionCore,
  { id, sharedId }: Pick<ManagedSession, 'id' | 'sharedId'>,
): Promise<void> {
  // Nothing was published, or there is no viewer to ask.
  if (!sharedId || !appSettings.viewerUrl) return;
  try {
    // When the time is up the signal aborts the request; fetch then rejects and the catch below
    // logs it.
    const signal = AbortSignal.timeout(REVOKE_ON_DELETE_TIMEOUT_MS);
    const { ok, status } = await fetch(viewerAddress(sharedId), { method: 'DELETE', signal });
    if (ok) core.log.info(`Revoked share for deleted session ${id}`);
    else core.log.warn(`Failed to revoke share for ${id}: HTTP ${status}`);
  } catch (error) {
    core.log.warn(`Failed to revoke share for ${id}:`, error);
  }
}

type ViewerWork = (session: ManagedSession) => Promise<ShareResult>;

/** Windows see that something is under way. Whatever goes wrong is told in the result. */
async function withViewer(
  core: SessionCore,
  sessionId: string,
  action: string,
  work: ViewerWork,
): Promise<ShareResult> {
  const session = core.sessions.get(sessionId);
  if (!session) return failure('Session not found');
  // This check and the one before it come ahead of the start event, so a call that fails here
  // sends no events.
  if (!appSettings.viewerUrl) return failure('Sharing is not available: no viewer service is set up');
  // The flag on the session and the event change together, so a later reader of the session sees
  // the same state as the windows.
  const setOngoing = (isOngoing: boolean) => {
    session.isAsyncOperationOngoing = isOngoing;
    core.sendEvent({ type: 'async_operation', sessionId, isOngoing }, session.workspace.id);
  };
  setOngoing(true);
  try {
    // The await is needed: without it a rejection would bypass the catch, and the end would be
    // announced while the work is still running.
    return await work(session);
  } catch (error) {
    core.log.error(`${action} error:`, error);
    return failure(error instanceof Error ? error.message : 'Unknown error');
  } finally {
    setOngoing(false);
  }
}

/**
 * Reads the id once and hands it to the work. An unknown session is passed on, so that withViewer
 * gives its usual "Session not found"; the work therefore never runs without an id.
 */
function withSharedCopy(
  core: SessionCore,
  sessionId: string,
  action: string,
  work: (session: ManagedSession, sharedId: string) => Promise<ShareResult>,
): Promise<ShareResult> {
  const session = core.sessions.get(sessionId);
  const sharedId = session?.sharedId;
  if (session && !sharedId) return Promise.resolve(failure('Session not shared'));
  return withViewer(core, sessionId, action, (found) => work(found, sharedId ?? ''));
}

/** With the answer that has just been given, which may still wait to be saved. */
async function readSavedSession(core: SessionCore, session: ManagedSession): Promise<StoredSession | null> {
  // The upload is read from disk, so anything still waiting to be saved has to be written first.
  await core.flushSession(session.id);
  return loadSession(session.workspace.rootPath, session.id);
}

function upload(method: 'POST' | 'PUT', sharedId: string, session: StoredSession): Promise<Response> {
  const headers = { 'Content-Type': 'application/json' };
  return fetch(viewerAddress(sharedId), { method, headers, body: JSON.stringify(session) });
}

function viewerAddress(sharedId: string): string {
  // The id is added as one escaped path segment: "copy" gives /s/api/copy and "a/b" gives
  // /s/api/a%2Fb. A new upload has no id yet and goes to /s/api.
  return `${appSettings.viewerUrl}/s/api${sharedId && `/${encodeURIComponent(sharedId)}`}`;
}

function uploadFailure(core: SessionCore, action: string, { status }: Response, error: string): ShareResult {
  core.log.error(`${action} failed with status ${status}`);
  // HTTP 413 means that the body is too large, which gets the same text for sharing and updating.
  // Other statuses get the caller's text.
  return failure(status === 413 ? 'Session file is too large to share' : error);
}

function failure(error: string): ShareResult {
  return { success: false, error };
}
