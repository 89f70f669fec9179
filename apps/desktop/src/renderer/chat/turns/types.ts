import type { ToolDisplayMeta } from '@orvik/shared/protocol/messages';
import type { WindowMessage } from '../../app/session/types.ts';

/** One row of a turn's work log. */
export interface TurnActivity {
  /** Id of the message. */
  id: string;
  /** A tool call, or what the agent says between calls. */
  type: 'tool' | 'intermediate';
  status: 'pending' | 'running' | 'backgrounded' | 'completed' | 'error';
  toolName?: string | undefined;
  toolUseId?: string | undefined;
  toolInput?: Record<string, unknown> | undefined;
  /** The result once there is one. */
  content?: string | undefined;
  intent?: string | undefined;
  displayName?: string | undefined;
  toolDisplayMeta?: ToolDisplayMeta | undefined;
  timestamp: number;
  error?: string | undefined;
  /** `toolUseId` of the call inside which this one ran. */
  parentId?: string | undefined;
  taskId?: string | undefined;
  shellId?: string | undefined;
  elapsedSeconds?: number | undefined;
  isBackground?: boolean | undefined;
  /** 0 at the top. */
  depth?: number | undefined;
}

/** The calls of a sub-agent, below the call that launched it. */
export interface ActivityGroup {
  type: 'group';
  parent: TurnActivity;
  children: TurnActivity[];
  /** The launching call belongs to an earlier turn. */
  continued?: boolean | undefined;
  taskOutputData?: TaskOutputUsage | undefined;
}

/** At least one is present. */
export interface TaskOutputUsage {
  durationMs?: number | undefined;
  inputTokens?: number | undefined;
  outputTokens?: number | undefined;
}

export interface TodoItem {
  content: string;
  status: 'pending' | 'in_progress' | 'completed' | 'interrupted';
  /** What it is called while it is in progress. */
  activeForm?: string | undefined;
}

/** What the agent says; it may still grow. */
export interface TurnResponse {
  messageId: string;
  text: string;
  isStreaming: boolean;
  /** Milliseconds since the epoch. */
  startedAt: number;
}

/** What the agent does and says after a message of the user. */
export interface AssistantTurn {
  type: 'assistant';
  /** Stays the same when messages get other ids, and in the next window. */
  key: string;
  /** Tool calls and commentary, in order. */
  activities: readonly TurnActivity[];
  todos: readonly TodoItem[];
  response?: TurnResponse | undefined;
  /** The agent is at it. */
  isLive: boolean;
}

/** A message of the user, or one that stands for itself: a notice, an error, a plan, a sign-in. */
export interface MessageEntry {
  type: 'user' | 'plan' | 'sign-in' | 'error' | 'notice';
  key: string;
  message: WindowMessage;
}

export type TranscriptEntry = MessageEntry | AssistantTurn;
