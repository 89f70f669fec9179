import type { ToolDisplayMeta } from '@orvik/shared/protocol/messages';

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
