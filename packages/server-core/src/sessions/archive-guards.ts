import type { ManagedSession } from './managed-session.ts';

/** Whether an agent may archive a session, or bring it back. Fails with a text for the agent. */
export function validateArchiveTarget(
  target: Pick<ManagedSession, 'workspace' | 'isProcessing'> | undefined,
  request: { callerWorkspaceId: string; sessionId: string; archived: boolean },
): void {
  const { callerWorkspaceId, sessionId, archived } = request;
  if (target?.workspace.id !== callerWorkspaceId) {
    throw new Error(`Session ${sessionId} not found in this workspace`);
  }
  if (archived && target.isProcessing) {
    throw new Error(`Session ${sessionId} is currently processing a turn — try again once it is idle`);
  }
}
