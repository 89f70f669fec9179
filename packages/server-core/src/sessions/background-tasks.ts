import type { BackgroundTaskOutput, BackgroundTaskStopResult } from '@orvik/shared/protocol/background-tasks';
import { messageOf } from '@orvik/shared/utils/errors';
import { findLaunchOutputFile, readBackgroundTaskOutput } from './background-task-output.ts';
import type { SessionCore } from './core.ts';
import type { BackgroundTaskInfo, ManagedSession } from './managed-session.ts';

/** How long ended tasks are remembered. */
const EVICTION_AGE_MS = 60 * 60 * 1000;

/** What backends say of a task that has ended already. */
const ENDED_TASK_ERROR = /no task found|query closed|not running/i;

/** Asks the agent to stop a task; that it has stopped is reported later by an event of the agent. */
export async function stopBackgroundTask(
  core: SessionCore,
  sessionId: string,
  taskId: string,
): Promise<BackgroundTaskStopResult> {
  const session = core.sessions.get(sessionId);
  if (!session) return { success: false, error: 'Session not found' };
  const task = session.backgroundTaskRegistry.get(taskId);
  if (task && task.status !== 'running') return { success: false, error: 'not-running' };

  // Set before the wait: the agent may report the end while it is still being asked.
  if (task && session.agent?.stopBackgroundTask) task.stopRequestedAt = Date.now();
  try {
    const delivered = (await session.agent?.stopBackgroundTask?.(taskId)) ?? false;
    core.log.info(`[bg-lifecycle] stop of ${taskId} requested in ${sessionId}, delivered: ${delivered}`);
    if (delivered) return { success: true };
  } catch (error) {
    if (!ENDED_TASK_ERROR.test(messageOf(error))) {
      if (task) task.stopRequestedAt = undefined;
      core.log.warn(`[bg-lifecycle] failed to stop ${taskId} in ${sessionId}:`, error);
      return { success: false, error: 'failed' };
    }
  }
  // A task cannot outlive the agent process that ran it.
  if (task?.status === 'running') endTask(task, 'stopped');
  return { success: false, error: 'not-running' };
}

/** Null when there is nothing to read. */
export async function getBackgroundTaskOutput(
  core: SessionCore,
  sessionId: string,
  taskId: string,
  kind: string,
): Promise<BackgroundTaskOutput | null> {
  const session = core.sessions.get(sessionId);
  const path = session && findOutputFile(session, taskId);
  if (!path) return null;
  try {
    return await readBackgroundTaskOutput(path, kind);
  } catch (error) {
    core.log.debug(`No output of background task ${taskId}:`, error);
    return null;
  }
}

/** Copies, newest first. */
export function listBackgroundTasks(core: SessionCore, sessionId: string): BackgroundTaskInfo[] {
  const tasks = [...(core.sessions.get(sessionId)?.backgroundTaskRegistry.values() ?? [])];
  return tasks.map((task) => ({ ...task })).sort((a, b) => b.startTime - a.startTime);
}

export function evictStaleBackgroundTasks(session: ManagedSession): void {
  const oldest = Date.now() - EVICTION_AGE_MS;
  for (const [id, output] of session.backgroundTaskOutputs) {
    if (output.completedAt < oldest) session.backgroundTaskOutputs.delete(id);
  }
  for (const [id, task] of session.backgroundTaskRegistry) {
    if (task.status !== 'running' && task.completedAt !== undefined && task.completedAt < oldest) {
      session.backgroundTaskRegistry.delete(id);
    }
  }
}

/** At the end of a turn: unless background work outlives turns, it has ended with the turn's process. */
export function markOrphanedBackgroundTasks(core: SessionCore, sessionId: string): void {
  if (core.keepBackgroundTasksAlive) return;
  const tasks = [...(core.sessions.get(sessionId)?.backgroundTaskRegistry.values() ?? [])];
  const running = tasks.filter((task) => task.status === 'running');
  for (const task of running) endTask(task, 'orphaned');
  if (running.length > 0) core.log.info(`[bg-lifecycle] ${running.length} task(s) orphaned in ${sessionId}`);
}

/** The session's own agents and workflows. Shells don't count: a server or a watcher may never end. */
export function countRunningBackgroundWork(core: SessionCore, session: ManagedSession): number {
  if (!core.keepBackgroundTasksAlive) return 0;
  return [...session.backgroundTaskRegistry.values()].filter(
    ({ status, untracked, kind }) => status === 'running' && !untracked && (kind === 'agent' || kind === 'workflow'),
  ).length;
}

function endTask(task: BackgroundTaskInfo, status: BackgroundTaskInfo['status']): void {
  task.status = status;
  task.completedAt = Date.now();
}

function findOutputFile(session: ManagedSession, taskId: string): string | undefined {
  const reported = session.backgroundTaskOutputs.get(taskId)?.outputFile;
  if (reported) return reported;
  const toolUseId = session.backgroundTaskRegistry.get(taskId)?.toolUseId;
  if (!toolUseId) return undefined;
  const launch = session.messages.find((message) => message.toolUseId === toolUseId && message.toolResult);
  return findLaunchOutputFile(launch?.toolResult ?? '', taskId);
}
