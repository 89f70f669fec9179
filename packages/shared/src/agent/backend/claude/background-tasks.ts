import type { SDKMessage, SDKTaskStartedMessage } from '@anthropic-ai/claude-agent-sdk';
import { createLogger } from '../../../utils/debug.ts';
import type { ToolIndex } from '../../tool-matching.ts';
import type { AgentEvent, TaskCompletedEvent } from '../events.ts';
import { classifyClaudeTaskNotification, classifyClaudeTaskProgress } from './task-notices.ts';

/** Work that the session's own agent has started. */
interface MainAgentTask {
  toolUseId: string;
  taskType: string | undefined;
  description: string | undefined;
  /** Its tool call still waits for it. */
  isForeground: boolean;
  announced: boolean;
}

/** What is known of the turn that a message belongs to. */
interface TurnContext {
  /** Undefined between turns. */
  turnId: string | undefined;
  toolIndex: ToolIndex;
}

const MAX_TOP_LEVEL_TOOL_USES = 2000;
const MAX_MAIN_AGENT_TASKS = 500;

const log = createLogger('claude-agent');

/** Follows the work that an agent leaves to run, in its turns and between them. */
export class BackgroundTasks {
  readonly #topLevelToolUses = new Set<string>();
  readonly #tasks = new Map<string, MainAgentTask>();
  /** The model may have heard of them in their turn, or not. */
  readonly #endedInTurn = new Map<string, TaskCompletedEvent>();

  /** A tool call of the session's own agent, which may start work. */
  noteTopLevelToolUse(toolUseId: string): void {
    this.#topLevelToolUses.add(toolUseId);
    dropOldest(this.#topLevelToolUses, MAX_TOP_LEVEL_TOOL_USES);
  }

  /** Whether background work was started by the session's own agent and not by one of its sub-agents. */
  wasLaunchedByMainAgent(taskId: string, toolUseId?: string): boolean {
    if (this.#tasks.get(taskId)?.isForeground) return false;
    return toolUseId ? this.#topLevelToolUses.has(toolUseId) : this.#tasks.has(taskId);
  }

  /** The end that the process wants to tell the model of between turns, if it was reported within one. */
  takeEndedInTurn(notice: string): TaskCompletedEvent | undefined {
    const taskId = /<task-id>(.*?)<\/task-id>/.exec(notice)?.[1] ?? '';
    const ended = this.#endedInTurn.get(taskId);
    this.#endedInTurn.delete(taskId);
    return ended;
  }

  /** Nothing for a message of another matter. */
  adapt(message: SDKMessage, turn: TurnContext): AgentEvent[] {
    if (message.type !== 'system') return [];
    switch (message.subtype) {
      case 'task_started':
        return this.#start(message, turn);
      case 'task_updated':
        return message.patch.is_backgrounded ? this.#announce(message.task_id, turn) : [];
      case 'task_progress': {
        const activity = classifyClaudeTaskProgress(message);
        if (!activity || !this.wasLaunchedByMainAgent(activity.taskId, activity.toolUseId)) return [];
        return [{ type: 'task_activity', ...activity, turnId: turn.turnId }];
      }
      case 'task_notification':
        return this.#end(message, turn);
      default:
        return [];
    }
  }

  #start(message: SDKTaskStartedMessage, turn: TurnContext): AgentEvent[] {
    const { task_id: taskId, tool_use_id: toolUseId, is_backgrounded: isBackgrounded } = message;
    if (!toolUseId || !this.#topLevelToolUses.has(toolUseId)) return [];
    this.#tasks.set(taskId, {
      toolUseId,
      taskType: message.task_type,
      description: message.description || undefined,
      isForeground: isBackgrounded === false,
      announced: false,
    });
    dropOldest(this.#tasks, MAX_MAIN_AGENT_TASKS);
    return isBackgrounded ? this.#announce(taskId, turn) : [];
  }

  /** Reports once that a task runs in the background. */
  #announce(taskId: string, { turnId, toolIndex }: TurnContext): AgentEvent[] {
    const task = this.#tasks.get(taskId);
    if (!task || task.announced) return [];
    task.announced = true;
    task.isForeground = false;
    const { toolUseId, taskType } = task;
    // The result of their tool call reports these.
    if (taskType === 'local_agent' || taskType === 'local_workflow') return [];

    const { _intent, description, command } = toolIndex.get(toolUseId)?.input ?? {};
    const intent = [task.description, _intent, description].find((text) => typeof text === 'string');
    const common = { toolUseId, turnId, intent };
    return taskType === 'local_bash'
      ? [
          {
            type: 'shell_backgrounded',
            ...common,
            shellId: taskId,
            command: typeof command === 'string' ? command : undefined,
          },
        ]
      : [{ type: 'task_backgrounded', ...common, taskId, kind: 'task' }];
  }

  #end(message: SDKMessage, { turnId }: TurnContext): AgentEvent[] {
    const classified = classifyClaudeTaskNotification(message);
    if (classified.kind !== 'valid') {
      log.warn('[bg-lifecycle] task_notification missing task_id');
      return [];
    }
    const { taskId, toolUseId } = classified.notification;
    // Its tool call gives the result, or was stopped with its turn.
    if (this.#tasks.get(taskId)?.isForeground) return [];
    const launchedHere = this.wasLaunchedByMainAgent(taskId, toolUseId);
    const event: TaskCompletedEvent = { type: 'task_completed', ...classified.notification, turnId, launchedHere };
    this.#endedInTurn.delete(taskId);
    if (turnId && launchedHere) this.#endedInTurn.set(taskId, event);
    dropOldest(this.#endedInTurn, MAX_MAIN_AGENT_TASKS);
    return [event];
  }
}

function dropOldest(collection: Set<string> | Map<string, unknown>, limit: number): void {
  for (const key of collection.keys()) {
    if (collection.size <= limit) return;
    collection.delete(key);
  }
}
