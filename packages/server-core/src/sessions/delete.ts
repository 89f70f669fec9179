import { setTimeout as delay } from 'node:timers/promises';
import { deleteSessionDraft } from '@orvik/shared/config/drafts';
import { deleteSession as deleteStoredSession } from '@orvik/shared/sessions/storage';
import { cancelSourceRetry } from './background-events.ts';
import { getBrowserPaneManagerForSession } from './browser-control.ts';
import type { SessionCore } from './core.ts';
import { dropDeltas } from './delta-batcher.ts';
import type { ManagedSession } from './managed-session.ts';
import { clearAdminRememberApprovalsForSession, clearPendingPermissionRequestsForSession } from './permissions.ts';
import { emitUnreadSummaryChanged } from './read-state.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { emitSessionComplete } from './session-listeners.ts';
import { revokeForDeletion } from './share.ts';

/** What a stopped turn gets to end by itself before its agent is taken away. */
const ABORT_GRACE_MS = 100;

/** Removes a session with its files, its published copy and all that works for it. */
export async function deleteSession(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session || session.deleting) {
    core.log.warn(`Cannot delete session: ${sessionId} not found`);
    return;
  }
  // From here on it takes no message, gets no agent and is not saved.
  session.deleting = true;
  const { rootPath, id: workspaceId } = session.workspace;
  await Promise.all([revokeForDeletion(core, session), endWork(core, session, 'session deleted')]);

  core.sessions.delete(sessionId);
  core.automationSystems.get(rootPath)?.removeSessionMetadata(sessionId);
  const isDeleted = await deleteStoredSession(rootPath, sessionId);
  forgetDraft(core, sessionId);
  core.sendEvent({ type: 'session_deleted', sessionId }, workspaceId);
  emitUnreadSummaryChanged(core);
  if (!isDeleted) throw new Error(`The files of session ${sessionId} could not be deleted`);
  core.log.info(`Deleted session ${sessionId}`);
}

/** A file of drafts that can't be written must not keep the session. */
function forgetDraft(core: SessionCore, sessionId: string): void {
  try {
    deleteSessionDraft(sessionId);
  } catch (error) {
    core.log.warn(`Failed to remove the draft of session ${sessionId}:`, error);
  }
}

/** Ends all that works for a session which is about to go. */
export async function endWork(core: SessionCore, session: ManagedSession, reason: string): Promise<void> {
  const { id: sessionId, isProcessing, agent, workspace, tokenUsage } = session;
  dropDeltas(core, sessionId);
  clearAdminRememberApprovalsForSession(core, sessionId);
  clearPendingPermissionRequestsForSession(core, sessionId);
  cancelSourceRetry(session);
  if (isProcessing && agent) {
    agent.forceAbort('user_stop');
    await delay(ABORT_GRACE_MS);
  }
  try {
    getBrowserPaneManagerForSession(core, sessionId)?.destroyForSession(sessionId);
  } catch (error) {
    core.log.warn(`Failed to close the browser of session ${sessionId}:`, error);
  }
  core.remoteBpms.delete(sessionId);
  core.browserHostByCanvas.delete(sessionId);
  await disposeManagedAgentRuntime(core, session, reason);
  if (!isProcessing) return;
  core.setProcessing(session, false);
  // Whoever waits for the turn must not wait for ever.
  emitSessionComplete(core, {
    sessionId,
    workspaceId: workspace.id,
    reason: 'interrupted',
    backgroundWorkRunning: 0,
    fromUser: session.turnFromUser !== false,
    tokenUsage,
  });
}
