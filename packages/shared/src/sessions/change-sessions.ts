import { existsSync } from 'node:fs';
import { readSessionHeader } from './jsonl.ts';
import { getExistingSessionIds, getSessionFilePath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import { applyMetadataUpdates } from './storage.ts';
import type { LiveSessionEditor, SessionChange } from './types.ts';

let liveSessionEditor: LiveSessionEditor | undefined;

/** Installs the owner of the sessions in memory; undefined when it goes. */
export function setLiveSessionEditor(editor: LiveSessionEditor | undefined): void {
  liveSessionEditor = editor;
}

/** Goes through all sessions of a workspace, archived ones too, and says how many were changed. */
export async function changeSessions(workspaceRootPath: string, change: SessionChange): Promise<number> {
  let count = 0;
  for (const sessionId of getExistingSessionIds(workspaceRootPath)) {
    const changed =
      (await liveSessionEditor?.(workspaceRootPath, sessionId, change)) ??
      (await changeStoredSession(workspaceRootPath, sessionId, change));
    if (changed) count++;
  }
  return count;
}

export function unbindProjectFromSessions(workspaceRootPath: string, projectId: string): Promise<number> {
  return changeSessions(workspaceRootPath, (session) =>
    session.projectId === projectId ? { projectId: undefined } : undefined,
  );
}

async function changeStoredSession(
  workspaceRootPath: string,
  sessionId: string,
  change: SessionChange,
): Promise<boolean> {
  if (!sessionPersistenceQueue.hasPending(sessionId)) {
    // Most sessions are not concerned, and the first line tells: their transcripts need not be read.
    const file = getSessionFilePath(workspaceRootPath, sessionId);
    const header = existsSync(file) ? readSessionHeader(file) : null;
    if (!header || !change({ ...header, sessionStatus: header.sessionStatus ?? header.todoState })) return false;
  }
  const changed = sessionPersistenceQueue.change(workspaceRootPath, sessionId, (session) => {
    const updates = change(session);
    return updates && applyMetadataUpdates(session, updates);
  });
  if (changed) await sessionPersistenceQueue.flush(sessionId);
  return changed;
}
