import type { AgentError } from '../errors.ts';
import type { ContextUsageSnapshot, UsageUpdate } from '../usage.ts';

/**
 * What a backend reports of a turn. `complete` is always the last event of a turn; a turn that ends with
 * `source_activated`, an abort or an exception has none. An absent field and an undefined one mean the same.
 */
export type AgentEvent =
  | TextDeltaEvent
  | { type: 'text_discard'; turnId: string }
  | TextCompleteEvent
  | ToolStartEvent
  | ToolResultEvent
  | { type: 'status'; message: string }
  /** A message that begins with "Compacted" reports a finished compaction. */
  | { type: 'info'; message: string; compactionTrigger?: 'manual' | 'auto' | undefined }
  | { type: 'error'; message: string }
  | { type: 'typed_error'; error: AgentError }
  | { type: 'retry'; phase: 'backoff' | 'active' | 'end'; message?: string | undefined }
  | { type: 'usage_update'; usage: UsageUpdate }
  | { type: 'context_usage'; contextUsage: ContextUsageSnapshot }
  | { type: 'complete'; usage?: TurnUsage | undefined }
  | { type: 'compaction_failed' }
  | SourceActivatedEvent
  /** A steering message that was accepted but never reached the model. */
  | { type: 'steer_undelivered'; message: string; messageId?: string | undefined }
  | TaskBackgroundedEvent
  | ShellBackgroundedEvent
  | { type: 'shell_killed'; shellId: string; turnId?: string | undefined }
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number; turnId?: string | undefined }
  | TaskActivityEvent
  | TaskCompletedEvent
  | { type: 'workflow_agent_completed'; workflowId: string; agentId: string }
  | { type: 'omni_turn_anchor'; sdkMessageId: string; sdkTurnAnchor: string };

/** @contract */
export type AgentEventType = AgentEvent['type'];

export interface TextDeltaEvent {
  type: 'text_delta';
  text: string;
  /** Groups the events of one model message. */
  turnId?: string | undefined;
  /** The tool call inside which the event happened: a sub-agent's work. */
  parentToolUseId?: string | undefined;
}

export interface TextCompleteEvent {
  type: 'text_complete';
  text: string;
  /** The message went on to call tools. */
  isIntermediate: boolean;
  turnId?: string | undefined;
  parentToolUseId?: string | undefined;
  /** The multi-provider runtime's id of the message; a later `omni_turn_anchor` refers to it. */
  sdkMessageId?: string | undefined;
}

/** May come again for the same `toolUseId`, with fuller input or metadata. */
export interface ToolStartEvent {
  type: 'tool_start';
  toolName: string;
  /** Shared by a call's start and result. */
  toolUseId: string;
  input: Record<string, unknown>;
  intent?: string | undefined;
  displayName?: string | undefined;
  turnId?: string | undefined;
  parentToolUseId?: string | undefined;
}

export interface ToolResultEvent {
  type: 'tool_result';
  toolUseId: string;
  toolName?: string | undefined;
  result: string;
  isError: boolean;
  input?: Record<string, unknown> | undefined;
  turnId?: string | undefined;
  parentToolUseId?: string | undefined;
}

/** Ends the turn: the message is sent again once the source's tools are there. */
export interface SourceActivatedEvent {
  type: 'source_activated';
  sourceSlug: string;
  originalMessage?: string | undefined;
}

export interface TaskBackgroundedEvent {
  type: 'task_backgrounded';
  toolUseId: string;
  taskId: string;
  turnId?: string | undefined;
  intent?: string | undefined;
  /** Absent for a background agent. */
  kind?: 'task' | 'workflow' | undefined;
  workflowId?: string | undefined;
}

export interface ShellBackgroundedEvent {
  type: 'shell_backgrounded';
  toolUseId: string;
  shellId: string;
  turnId?: string | undefined;
  intent?: string | undefined;
  command?: string | undefined;
}

export interface TaskActivityEvent {
  type: 'task_activity';
  taskId: string;
  toolUseId?: string | undefined;
  summary?: string | undefined;
  lastToolName?: string | undefined;
  toolUses?: number | undefined;
  turnId?: string | undefined;
}

export interface TaskCompletedEvent {
  type: 'task_completed';
  taskId: string;
  /** "completed" also stands for a status that is not known. */
  status: string;
  outputFile?: string | undefined;
  summary?: string | undefined;
  toolUseId?: string | undefined;
  /** The session's own agent started the task, not one of its sub-agents. */
  launchedHere: boolean;
  /** Tells again of an end within the last turn, which ended before the model heard of it. */
  isUntold?: boolean | undefined;
  turnId?: string | undefined;
}

/** Token figures of one turn. The cumulative ones are totals of the backend's whole conversation. */
export interface TurnUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number | undefined;
  cacheCreationTokens?: number | undefined;
  costUsd?: number | undefined;
  contextWindow?: number | undefined;
  cumulativeInputTokens?: number | undefined;
  cumulativeOutputTokens?: number | undefined;
  cumulativeCacheReadTokens?: number | undefined;
  cumulativeCacheCreationTokens?: number | undefined;
  cumulativeCostUsd?: number | undefined;
}
