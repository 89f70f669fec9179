/*
 * Applies an agent's events about background work to the session's task registry and passes them
 * on to the workspace, except where a handler drops one. Starts and progress change registry
 * entries; an end also stores the output, settles open work and may wake the idle agent with a
 * hidden message. A newly active source takes another path: a timer kept on the session sends the
 * user's message again after a short delay. Both paths end in sendMessage, and the order in which
 * session fields are read and set around it matters.
 */
import type {
  AgentEvent,
  ShellBackgroundedEvent,
  SourceActivatedEvent,
  TaskBackgroundedEvent,
  TaskCompletedEvent,
} from '@orvik/shared/agent/backend/events';
import type { Message } from '@orvik/shared/protocol/messages';
import { cutText } from '@orvik/shared/utils/text';
import { evictStaleBackgroundTasks } from './background-tasks.ts';
import type { SessionCore } from './core.ts';
import type { BackgroundTaskInfo, ManagedSession } from './managed-session.ts';
import { settleOpenWork } from './open-work.ts';
import { sendMessage } from './send.ts';
import { noteSuggestionUse } from './turn-decisions.ts';
import { buildActivationRetryMessage, labelSystemNotice, lastUserMessageContent } from './turn-rules.ts';

/**
 * A type added here without a case in the switch below would skip all bookkeeping and simply be
 * forwarded.
 */
type BackgroundEvent = Extract<
  AgentEvent,
  {
    type:
      | 'task_backgrounded'
      | 'workflow_agent_completed'
      | 'task_activity'
      | 'task_progress'
      | 'task_completed'
      | 'shell_backgrounded'
      | 'source_activated';
  }
>;

const MAX_COMMAND_INTENT_CHARS = 120;
/** Time for the turn to wind down before it starts again with the new source. */
const ACTIVATION_RETRY_DELAY_MS = 100;
/** How long the same message from a client counts as a copy of the retry. */
const ACTIVATION_RETRY_WINDOW_MS = 2000;

/** Events about work that goes on after the call that started it, and about a source that became active. */
export async function processBackgroundEvent(
  core: SessionCore,
  session: ManagedSession,
  event: BackgroundEvent,
): Promise<void> {
  const tasks = session.backgroundTaskRegistry;
  switch (event.type) {
    case 'task_backgrounded':
      tasks.set(event.taskId, toRunningTask(event));
      core.log.info('[bg-lifecycle] task backgrounded', {
        sessionId: session.id,
        taskId: event.taskId,
        intent: event.intent,
        turnId: event.turnId,
      });
      break;
    case 'workflow_agent_completed': {
      // The registry is keyed by task id while this event names the workflow, so the entry has to
      // be searched for.
      const workflow = findTask(session, (task) => task.workflowId === event.workflowId);
      if (workflow) workflow.agentsCompleted = (workflow.agentsCompleted ?? 0) + 1;
      break;
    }
    case 'task_activity': {
      const task = tasks.get(event.taskId);
      // Returning instead of breaking keeps activity of unknown or untracked tasks from being
      // forwarded. Progress differs: it is forwarded even when no entry matches.
      if (!task || task.untracked) return;
      task.lastProgressAt = Date.now();
      break;
    }
    case 'task_progress': {
      const task = findTask(session, ({ toolUseId }) => toolUseId === event.toolUseId);
      if (task) Object.assign(task, { elapsedSeconds: event.elapsedSeconds, lastProgressAt: Date.now() });
      break;
    }
    case 'shell_backgrounded':
      registerShell(session, event);
      break;
    case 'task_completed':
      // Both remaining cases return because their handlers send the event themselves, at the point
      // where it fits their other steps. A break here would send it twice.
      return completeTask(core, session, event);
    case 'source_activated':
      return restartWithSource(core, session, event);
  }
  core.sendEvent({ ...event, sessionId: session.id }, session.workspace.id);
}

function findTask(
  session: ManagedSession,
  matches: (task: BackgroundTaskInfo) => boolean,
): BackgroundTaskInfo | undefined {
  return [...session.backgroundTaskRegistry.values()].find(matches);
}

function toRunningTask(event: TaskBackgroundedEvent): BackgroundTaskInfo {
  const { taskId, toolUseId, intent, turnId, workflowId, kind = 'agent' } = event;
  // Only a workflow starts with a count, at 0; for other kinds the field stays undefined.
  const agentsCompleted = kind === 'workflow' ? 0 : undefined;
  return {
    taskId,
    toolUseId,
    intent,
    startTime: Date.now(),
    status: 'running',
    turnId,
    kind,
    workflowId,
    agentsCompleted,
  };
}

/**
 * The shell's id serves as its task id. A known entry keeps its start time and status, so a shell
 * that has already ended is not turned back to running; only missing details are filled in.
 */
function registerShell(session: ManagedSession, event: ShellBackgroundedEvent): void {
  const { shellId, toolUseId, turnId } = event;
  // An intent given by the event wins, even an empty one, since only null and undefined fall
  // through. Without one, a command of 300 characters is cut to a limit of 120 to serve as the
  // label.
  const intent = event.intent ?? (event.command && cutText(event.command, MAX_COMMAND_INTENT_CHARS));
  const known = session.backgroundTaskRegistry.get(shellId);
  if (!known) {
    const shell = { taskId: shellId, toolUseId, intent, startTime: Date.now(), turnId } as const;
    session.backgroundTaskRegistry.set(shellId, { ...shell, status: 'running', kind: 'shell' });
    return;
  }
  known.kind = 'shell';
  known.toolUseId ??= toolUseId;
  known.intent ??= intent;
  if (known.untracked) {
    // It ended before its start was reported.
    known.untracked = undefined;
    // The entry's startTime was then taken when the end arrived, so it must not be read as the
    // real start.
    known.startUnknown = true;
  }
}

/**
 * Order matters here: what the entry was before the end is read first, then the end is recorded,
 * then the event goes out, and only last may the agent be woken.
 */
function completeTask(core: SessionCore, session: ManagedSession, event: TaskCompletedEvent): void {
  const { taskId, outputFile = '', summary = '', toolUseId, launchedHere } = event;
  const now = Date.now();
  // An end may carry the workflow's id instead of the task's, hence the second lookup.
  const known =
    session.backgroundTaskRegistry.get(taskId) ?? findTask(session, ({ workflowId }) => workflowId === taskId);
  // All three must hold. A task that fails after a stop was requested still counts as news for the
  // agent, and so does a stop in a session with a taskRunId.
  const stoppedByUser = event.status === 'stopped' && known?.stopRequestedAt !== undefined && !session.taskRunId;
  // Such an event only wakes the agent: it records no output, changes no registry entry and is not
  // forwarded.
  if (event.isUntold) {
    // The turn may still be winding down: then the message waits for that.
    if (core.keepBackgroundTasksAlive && !stoppedByUser) wakeSession(core, session, event, known);
    return;
  }
  // Has to be read before the entry is overwritten below. It also makes a repeated end harmless:
  // the second one finds the entry no longer running and wakes nobody.
  const wasRunningHere = known ? known.status === 'running' && !known.untracked : launchedHere;

  session.backgroundTaskOutputs.set(taskId, { outputFile, summary, status: event.status, completedAt: now });
  const end = { status: toTaskStatus(event.status), completedAt: now };
  if (known) {
    Object.assign(known, end);
  } else {
    // With no entry to go by, launchedHere decides: work of this session only lacks its start,
    // while other work is marked untracked and is left out of running counts and activity updates.
    const origin = launchedHere ? { startUnknown: true } : { untracked: true };
    session.backgroundTaskRegistry.set(taskId, { taskId, toolUseId, startTime: now, ...end, ...origin });
  }
  core.log.info('[bg-lifecycle] task completed', { sessionId: session.id, taskId, status: event.status });
  // The entry just ended carries the present time, so this removes only older ones.
  evictStaleBackgroundTasks(session);
  if (end.status === 'failed') markCallFailed(core, session, known?.toolUseId);
  // Results of a sub-agent's calls are not told between turns, and the next turn's outcome is not theirs.
  if (!session.isProcessing) settleOpenWork(core, session, end.status === 'completed' ? 'complete' : 'interrupted');
  core.sendEvent({ ...event, sessionId: session.id }, session.workspace.id);

  // A busy agent is not woken from here, and neither is one whose user asked for the stop.
  if (core.keepBackgroundTasksAlive && !session.isProcessing && wasRunningHere && !stoppedByUser) {
    wakeSession(core, session, event, known);
  }
}

/** The call had succeeded in starting the work. */
function markCallFailed(core: SessionCore, session: ManagedSession, toolUseId: string | undefined): void {
  // Without an id or a matching message nothing is changed or saved.
  const call = toolUseId && session.messages.find((message) => message.toolUseId === toolUseId);
  if (!call) return;
  Object.assign(call, { toolStatus: 'error', isError: true });
  core.persistSession(session);
}

function toTaskStatus(status: string): 'completed' | 'failed' | 'stopped' {
  // Any status other than these two is recorded as completed.
  return status === 'failed' || status === 'stopped' ? status : 'completed';
}

/** Lets the idle agent report what came of the work. */
function wakeSession(
  core: SessionCore,
  session: ManagedSession,
  event: TaskCompletedEvent,
  task: BackgroundTaskInfo | undefined,
): void {
  core.log.info('[bg-lifecycle] surfacing completed background task to idle session', {
    sessionId: session.id,
    taskId: event.taskId,
  });
  const notice = labelSystemNotice(describeEnd(event, task).join('\n'));
  // Not awaited, so handling of the event does not wait for the agent's new turn; the catch keeps
  // a failed send from becoming an unhandled rejection.
  sendMessage(core, session.id, notice, { options: { hidden: true } }).catch((error) => {
    core.log.error(`[bg-lifecycle] failed to surface completed task ${event.taskId}:`, error);
  });
}

function describeEnd(event: TaskCompletedEvent, task: BackgroundTaskInfo | undefined): string[] {
  const { status, outputFile } = event;
  const label = task?.intent ? `"${task.intent}"` : `task ${event.taskId}`;
  // An entry without a kind, or no entry at all, gets the wording for agents.
  const isCommand = task?.kind === 'shell' || task?.kind === 'task';
  const subject = isCommand
    ? `The background ${task.kind === 'shell' ? 'command' : 'task'} you started (${label})`
    : `The background agent you launched (${label})`;

  if (status !== 'completed') {
    const failure = 'Briefly let the user know it did not complete successfully.';
    return [
      `[background-task-${status}] ${subject} ended with status "${status}".`,
      ...(outputFile ? [`Any partial output is at: ${outputFile}.`] : []),
      isCommand ? failure : `${failure} Do NOT spawn another background agent.`,
    ];
  }
  const end = `[background-task-completed] ${subject} has finished.`;
  // A command's result exists only in its output, so the agent is told to read it. For an agent
  // the text points to the notification instead and warns against reading the whole transcript.
  if (isCommand) {
    return [
      end,
      ...(outputFile ? [`Its output is saved at: ${outputFile}`] : []),
      'Read that output and report the result to the user now. Do NOT start it again.',
    ];
  }
  const transcript = `Its output file (${outputFile}) is the agent's full transcript: do not read it whole; if the notification lacks something, read only its end.`;
  return [
    end,
    'Its result is in the task notification. Present it to the user now, inline. Do NOT spawn another background agent.',
    ...(outputFile ? [transcript] : []),
  ];
}

/** The agent has ended its turn, so that the message can be sent again with the source's tools. */
function restartWithSource(core: SessionCore, session: ManagedSession, event: SourceActivatedEvent): void {
  const { sourceSlug, originalMessage } = event;
  core.log.info(`Source ${sourceSlug} activated in ${session.id}`);
  core.sendEvent({ ...event, sessionId: session.id }, session.workspace.id);
  noteSuggestionUse(core, session, { activatedSource: sourceSlug });

  // The agent knows the message without its mentions, which may have been all of it.
  const texts = [originalMessage, session.lastSent?.message, lastUserMessageContent(session.messages)];
  // Takes the first text that is not blank: from "  ", undefined and "Fix it" it picks "Fix it".
  const message = texts.find((text) => text?.trim());
  if (!message) {
    core.log.warn(`Auto-retry skipped for ${session.id}: there is no message to send again`);
    return;
  }
  // Set before the timer starts, so the retry is already known during the delay. The steers are
  // left empty here because they are read only when the timer fires.
  session.autoRetryPending = {
    content: buildActivationRetryMessage(message, [], sourceSlug),
    deadlineMs: Date.now() + ACTIVATION_RETRY_WINDOW_MS,
    committed: false,
  };
  // Snapshots for the timer to compare with: a new user message or a stop in the meantime changes
  // one of them.
  const { stopEpoch } = session;
  const lastUserMessage = findLastUserMessage(session);

  // A second activation within the delay replaces the first timer, so the two lead to one retry,
  // for the later source.
  clearTimeout(session.autoRetryTimer);
  session.autoRetryTimer = setTimeout(() => {
    session.autoRetryTimer = undefined;
    if (!core.isLive(session)) return;
    // Messages are compared by identity, so a follow-up with the same words still counts as new. A
    // stop also ends in the other branch, which drops the pending retry.
    if (findLastUserMessage(session) === lastUserMessage && session.stopEpoch === stopEpoch) {
      // Only now: as it ended, the turn gave back what it was not told, which waits in the queue.
      void sendRetry(core, session, buildActivationRetryMessage(message, session.turnSteers ?? [], sourceSlug));
    } else {
      core.log.info(`Auto-retry skipped for ${session.id}: follow-up message arrived first`);
      session.autoRetryPending = undefined;
    }
  }, ACTIVATION_RETRY_DELAY_MS);
}

/** For a session that goes, or whose server does. */
export function cancelSourceRetry(session: ManagedSession): void {
  clearTimeout(session.autoRetryTimer);
  session.autoRetryTimer = undefined;
  session.autoRetryPending = undefined;
}

function findLastUserMessage(session: ManagedSession): Message | undefined {
  return session.messages.findLast(({ role }) => role === 'user');
}

/** The ended turn reports its end only when no retry follows, which it sees by the two fields. */
async function sendRetry(core: SessionCore, session: ManagedSession, retry: string): Promise<void> {
  // Set before sending, because the ending turn looks at this field to learn that a retry follows.
  session.pendingActivationResend = retry;
  try {
    await sendMessage(core, session.id, retry, { options: { hidden: true } });
  } catch (error) {
    // Cleared only if it still holds this retry's text; a later retry may have put its own there
    // during the wait.
    if (session.pendingActivationResend === retry) session.pendingActivationResend = undefined;
    core.log.error(`Auto-retry failed for ${session.id}:`, error);
  }
}
