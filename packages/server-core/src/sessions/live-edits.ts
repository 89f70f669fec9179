/*
 * Applies changes from outside to a session in memory. The change function sees the live session
 * and returns the new fields; status, labels and project go through their own setters, the rest
 * through writeFields.
 */
import type { LiveSessionEditor, SessionChange } from '@orvik/shared/sessions/types';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { setSessionStatus } from './metadata.ts';
import { setSessionLabels, setSessionProjectId } from './task-binding.ts';

/** Lets the workspace's stores change sessions that are in memory, when a status, a label or a project is deleted. */
export function createLiveSessionEditor(core: SessionCore): LiveSessionEditor {
  return (workspaceRootPath, sessionId, change) => {
    const session = core.sessions.get(sessionId);
    // Undefined means that no session of this workspace is held here under that id.
    return session?.workspace.rootPath === workspaceRootPath ? edit(core, session, change) : undefined;
  };
}

async function edit(core: SessionCore, session: ManagedSession, change: SessionChange): Promise<boolean> {
  const updates = change(session);
  if (!updates) return false;
  const { sessionStatus, labels, ...others } = updates;
  if (sessionStatus !== undefined) await setSessionStatus(core, session.id, sessionStatus);
  if (labels) await setSessionLabels(core, session.id, labels);
  // The key counts, not its value: a projectId that is present but undefined clears the project.
  // It is then removed, so writeFields doesn't get it again.
  if ('projectId' in others) {
    await setSessionProjectId(core, session.id, others.projectId ?? null);
    delete others.projectId;
  }
  if (Object.keys(others).length > 0) await core.writeFields(session, others);
  return true;
}
