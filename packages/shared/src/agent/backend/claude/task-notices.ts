import { textOf } from '../../../utils/text.ts';
import type { TaskActivityEvent, TaskCompletedEvent } from '../events.ts';

/** The end of background work, as its notice tells it. */
type TaskNotification = Pick<TaskCompletedEvent, 'taskId' | 'toolUseId' | 'status' | 'outputFile' | 'summary'>;

type TaskActivity = Omit<TaskActivityEvent, 'type' | 'turnId'>;

type TaskNotificationClassification =
  { kind: 'not-task-notification' } | { kind: 'missing-task-id' } | { kind: 'valid'; notification: TaskNotification };

const VALID_TASK_STATUSES = ['completed', 'failed', 'stopped'];

/** Reads a message of the agent SDK as the notice that background work has ended. */
export function classifyClaudeTaskNotification(message: object): TaskNotificationClassification {
  const fields: Record<string, unknown> = { ...message };
  if (fields.type !== 'system' || fields.subtype !== 'task_notification') return { kind: 'not-task-notification' };
  const taskId = textOf(fields.task_id);
  if (!taskId) return { kind: 'missing-task-id' };
  const status = textOf(fields.status);
  return {
    kind: 'valid',
    notification: {
      taskId,
      toolUseId: textOf(fields.tool_use_id),
      status: status && VALID_TASK_STATUSES.includes(status) ? status : 'completed',
      outputFile: textOf(fields.output_file),
      summary: textOf(fields.summary),
    },
  };
}

/** Reads a message of the agent SDK as news of running background work. */
export function classifyClaudeTaskProgress(message: object): TaskActivity | undefined {
  const fields: Record<string, unknown> = { ...message };
  const taskId = textOf(fields.task_id);
  if (fields.type !== 'system' || fields.subtype !== 'task_progress' || !taskId) return undefined;
  const { usage } = fields;
  const toolUses = typeof usage === 'object' && usage && 'tool_uses' in usage ? usage.tool_uses : undefined;
  return {
    taskId,
    toolUseId: textOf(fields.tool_use_id),
    summary: textOf(fields.summary)?.trim() || undefined,
    lastToolName: textOf(fields.last_tool_name),
    toolUses: typeof toolUses === 'number' && Number.isFinite(toolUses) ? toolUses : undefined,
  };
}
