import { setLiveSessionEditor } from '@orvik/shared/sessions/change-sessions';
import { cancelSourceRetry } from './background-events.ts';
import type { SessionCore } from './core.ts';
import { dropDeltas } from './delta-batcher.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { saveCutTurn } from './turn-end.ts';
import { stopConfigWatcher } from './workspace-watch.ts';

/**
 * Ends everything that runs for sessions. Their records stay, and what waits to be saved is the caller's to flush: turns
 * that end now may still add to it.
 */
export async function performCleanup(core: SessionCore): Promise<void> {
  core.log.info('Cleaning up resources...');
  core.shuttingDown = true;
  setLiveSessionEditor(undefined);
  for (const rootPath of core.configWatchers.keys()) stopConfigWatcher(core, rootPath);
  const sessions = [...core.sessions.values()];
  for (const session of sessions) if (session.isProcessing) saveCutTurn(core, session);
  for (const sessionId of [...core.deltaFlushTimers.keys(), ...core.pendingDeltas.keys()]) dropDeltas(core, sessionId);
  core.pendingPermissionRequests.clear();
  core.adminRememberApprovals.clear();

  for (const session of sessions) cancelSourceRetry(session);
  await Promise.all(sessions.map((session) => disposeManagedAgentRuntime(core, session, 'session manager cleanup')));
  core.log.info('Cleanup complete');
}
