import type { Workspace } from '@orvik/shared/config/stored-config';
import type { SessionCore } from './core.ts';
import { endWork } from './delete.ts';
import { emitUnreadSummaryChanged } from './read-state.ts';
import { cancelProcessing } from './turn-end.ts';
import { stopConfigWatcher } from './workspace-watch.ts';

/** Ends what runs for a workspace that was taken off the list and forgets its sessions. Their files stay. */
export async function releaseWorkspace(core: SessionCore, workspace: Workspace): Promise<void> {
  stopConfigWatcher(core, workspace.rootPath);
  const sessions = [...core.sessions.values()].filter((session) => session.workspace.id === workspace.id);
  await Promise.all(
    sessions.map(async (session) => {
      await cancelProcessing(core, session.id);
      await endWork(core, session, 'workspace removed');
      await core.flushSession(session.id);
      core.sessions.delete(session.id);
    }),
  );
  emitUnreadSummaryChanged(core);
}
