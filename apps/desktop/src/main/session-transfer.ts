import type { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import { getWorkspaceByNameOrId, getWorkspaceRemoteServer } from '@orvik/shared/config/storage';
import type { Workspace, WorkspaceRemoteServer } from '@orvik/shared/config/stored-config';
import type { ImportSessionResult } from '@orvik/shared/protocol/session-records';
import type { SessionBundle } from '@orvik/shared/sessions/bundle';
import { invokeLarge } from '../transport/chunked-upload.ts';
import { mainLog } from './logger.ts';
import { withRemoteServer } from './remote-server.ts';

const REQUEST_LIMIT_MS = 120_000;

export interface SessionTransfer {
  sessionId: string;
  /** Null for a window that shows none. */
  sourceWorkspaceId: string | null;
  /** Id or name. */
  targetWorkspace: string;
  /** Chunks that the target has, and how many there are. */
  onProgress(sent: number, total: number): void;
}

/** Copies a session to another workspace; each of the two lies on this machine or on a remote server. */
export async function transferSession(
  sessionManager: SessionManager,
  { sessionId, sourceWorkspaceId, targetWorkspace, onProgress }: SessionTransfer,
): Promise<ImportSessionResult> {
  const target = getWorkspaceByNameOrId(targetWorkspace);
  if (!target) throw new Error(`Workspace ${targetWorkspace} not found`);
  if (!sourceWorkspaceId) throw new Error('Unable to resolve source workspace for transfer');
  const source = getWorkspaceByNameOrId(sourceWorkspaceId);
  if (!source) throw new Error(`Source workspace ${sourceWorkspaceId} not found`);

  const bundle = await exportSession(sessionManager, sessionId, source);
  const remote = await getWorkspaceRemoteServer(target.id);
  if (!remote) {
    onProgress(0, 1);
    const imported = sessionManager.importSession(target.id, bundle, 'fork');
    onProgress(1, 1);
    return imported;
  }
  return withRemoteServer(addressOf(remote), async (client) => {
    const args = [remote.remoteWorkspaceId, bundle, 'fork'];
    const result = await invokeLarge(client, { channel: 'sessions:import', args, largeArgIndex: 1, onProgress });
    // The server's handler promises this type.
    return result as ImportSessionResult;
  });
}

async function exportSession(
  sessionManager: SessionManager,
  sessionId: string,
  workspace: Workspace,
): Promise<SessionBundle> {
  const remote = await getWorkspaceRemoteServer(workspace.id);
  if (!remote) {
    return withSummary(sessionId, await sessionManager.exportSession(sessionId, workspace.id), () =>
      sessionManager.exportRemoteSessionTransfer(sessionId, workspace.id),
    );
  }
  return withRemoteServer(addressOf(remote), async (client) =>
    withSummary(sessionId, await client.invoke('sessions:export', sessionId), () =>
      client.invoke('sessions:exportRemoteTransfer', sessionId),
    ),
  );
}

/** The summary gives a copy its context where the conversation itself can't be resumed; it does without one as well. */
async function withSummary(
  sessionId: string,
  bundle: SessionBundle | null,
  summarize: () => Promise<{ summary: string } | null>,
): Promise<SessionBundle> {
  if (!bundle) throw new Error(`Failed to export session ${sessionId}`);
  try {
    const summary = (await summarize())?.summary;
    if (summary) {
      Object.assign(bundle.session.header, {
        transferredSessionSummary: summary,
        transferredSessionSummaryApplied: false,
      });
    }
  } catch (error) {
    mainLog.warn('[Transfer] Summary generation failed:', error);
  }
  return bundle;
}

function addressOf({ url, token, remoteWorkspaceId }: WorkspaceRemoteServer) {
  return { url, token, workspaceId: remoteWorkspaceId, requestTimeout: REQUEST_LIMIT_MS };
}
