/*
 * Turns tool messages into the activities of a turn and folds those of sub-agents into groups.
 * Activities are made one at a time, with the earlier ones at hand to find the depth. Grouping
 * then goes over the finished list: it indexes the calls by `toolUseId`, assigns them to their
 * owners while it gathers token usage, and at last gives out rows and groups in the order of the
 * list. Nothing is kept between calls.
 */
import { isTooLargeResult } from '../../app/session/transcript.ts';
import type { WindowMessage } from '../../app/session/types.ts';
import { isAgentTool } from './tool-names.ts';
import type { ActivityGroup, TaskOutputUsage, TurnActivity } from './types.ts';
import { parseRecord, toNumber, toRecord } from './values.ts';

/** `earlier` are the rows made so far: a call is one level below the one inside which it ran. */
export function turnActivityFromToolMessage(
  message: WindowMessage,
  earlier: readonly TurnActivity[] = [],
): TurnActivity {
  const { id, role, toolName, toolUseId, toolInput, toolResult, timestamp, parentToolUseId: parentId } = message;
  const { taskId, shellId, elapsedSeconds, isBackground } = message;
  // A call's own text only says that it runs, also when it has ended without output.
  const content = role === 'tool' ? (toolResult ?? '') : message.content;
  // A failed call whose text is recognized as a result that is too large counts as completed: the
  // text stays in `content` and `error` stays empty.
  const isTooLarge = isTooLargeResult(content);
  // A call that names a parent gets at least depth 1, even if the parent is not among the earlier
  // rows. Below a parent at depth 1 it gets 2.
  const parent = parentId && earlier.findLast((activity) => activity.toolUseId === parentId);
  return {
    id,
    type: 'tool',
    status: message.isError && isTooLarge ? 'completed' : toStatus(message),
    toolName,
    toolUseId,
    toolInput,
    content,
    intent: message.toolIntent,
    displayName: message.toolDisplayName,
    toolDisplayMeta: message.toolDisplayMeta,
    timestamp,
    error: message.isError && !isTooLarge ? toErrorText(content) : undefined,
    parentId,
    taskId,
    shellId,
    elapsedSeconds,
    isBackground,
    depth: parentId ? (parent ? (parent.depth ?? 0) : 0) + 1 : 0,
  };
}

/**
 * The order matters: an error outweighs whatever the tool status says. Without a tool status the
 * result decides, and an empty one still means completed; only undefined means running.
 */
function toStatus({ toolStatus, toolResult, isError, isBackground }: WindowMessage): TurnActivity['status'] {
  if (isError) return 'error';
  if (toolStatus === 'executing') return isBackground ? 'backgrounded' : 'running';
  return toolStatus ?? (toolResult === undefined ? 'running' : 'completed');
}

/**
 * The tags and outer blanks must go first, because the prefixes are looked for at the very start.
 * "[ERROR] Error: no file" becomes "no file".
 */
function toErrorText(result: string): string {
  return result
    .replace(/<\/?tool_use_error>/g, '')
    .trim()
    .replace(/^(?:\[ERROR\]\s*|Error:\s*)+/i, '');
}

/** How far up a call is followed to the agent that it belongs to. */
const MAX_CHAIN = 10;
/**
 * Marks an owner that is not in the list, so that its key cannot be taken for the `toolUseId` of a
 * listed call.
 */
const MISSING = 'missing:';

/** Folds the calls of sub-agents into the outermost call that launched one. */
export function groupSubagentActivities(activities: readonly TurnActivity[]): (TurnActivity | ActivityGroup)[] {
  // Filled completely before owners are looked up, so a call may stand ahead of its parent in the
  // list.
  const byToolUseId = new Map<string, TurnActivity>();
  for (const activity of activities) if (activity.toolUseId) byToolUseId.set(activity.toolUseId, activity);

  const owners = new Map<TurnActivity, string>();
  const childrenOf = new Map<string, TurnActivity[]>();
  const usageByTask = new Map<unknown, TaskOutputUsage>();
  for (const activity of activities) {
    // Calls that fetch the output of a background agent get no row. What they report is kept by
    // task id and shown on the agent's group; a later report replaces an earlier one.
    if (isTaskOutput(activity)) {
      const usage = activity.status === 'completed' ? parseTaskOutputUsage(activity) : undefined;
      const taskId = activity.toolInput?.task_id;
      if (usage && taskId) usageByTask.set(taskId, usage);
      continue;
    }
    const owner = findOwner(activity, byToolUseId);
    if (!owner) continue;
    owners.set(activity, owner);
    childrenOf.set(owner, [...(childrenOf.get(owner) ?? []), activity]);
  }

  const listed = new Set<string>();
  return activities.flatMap((activity): (TurnActivity | ActivityGroup)[] => {
    if (isTaskOutput(activity)) return [];
    const owner = owners.get(activity);
    if (owner) {
      // Calls of a listed agent are given out with that agent's group. For an agent that is not
      // listed, the first of its calls makes the group and the others are dropped here, as the
      // group holds them already.
      if (!owner.startsWith(MISSING) || listed.has(owner)) return [];
      listed.add(owner);
      return [continueGroup(owner.slice(MISSING.length), activity, listChildren(childrenOf.get(owner), 0))];
    }
    const { toolUseId, depth = 0 } = activity;
    // Without a `toolUseId` no call can refer to this agent, so it stays a plain row.
    if (!isAgentTool(activity.toolName) || !toolUseId) return [activity];
    return [
      {
        type: 'group',
        parent: activity,
        children: listChildren(childrenOf.get(toolUseId), depth),
        taskOutputData: usageByTask.get(findAgentId(activity)),
      },
    ];
  });
}

function isTaskOutput({ toolName }: TurnActivity): boolean {
  return toolName === 'TaskOutput';
}

/**
 * Goes on upwards after the first agent, so the outermost one wins: if A launched B and B ran a
 * Read, both B and the Read belong to A. A chain that leads out of the list ends in a missing
 * owner, and one without an agent in none.
 */
function findOwner({ parentId }: TurnActivity, byToolUseId: ReadonlyMap<string, TurnActivity>): string | undefined {
  let owner: string | undefined;
  let next = parentId;
  // The limit also ends a chain of parents that runs in a circle.
  for (let step = 0; next && step < MAX_CHAIN; step += 1) {
    const parent = byToolUseId.get(next);
    if (!parent) return MISSING + next;
    if (isAgentTool(parent.toolName)) owner = next;
    next = parent.parentId;
  }
  return owner;
}

/**
 * Makes depths relative to the group: below an agent at depth 0, calls at 1 and 2 become 0 and 1.
 * Works on copies, since the activities belong to the caller.
 */
function listChildren(children: readonly TurnActivity[] = [], baseDepth: number): TurnActivity[] {
  return children
    .toSorted((a, b) => a.timestamp - b.timestamp)
    .map((child) => ({ ...child, depth: Math.max(0, (child.depth ?? 0) - baseDepth - 1) }));
}

/** Stands for an agent that an earlier turn launched. */
function continueGroup(toolUseId: string, { timestamp }: TurnActivity, children: TurnActivity[]): ActivityGroup {
  const has = (...statuses: TurnActivity['status'][]) => children.some(({ status }) => statuses.includes(status));
  // While a call is still running the group is too, even if another has failed.
  const status = has('running', 'pending') ? 'running' : has('error') ? 'error' : 'completed';
  const parent: TurnActivity = {
    id: `continued:${toolUseId}`,
    type: 'tool',
    toolName: 'Agent',
    toolUseId,
    depth: 0,
    timestamp,
    status,
  };
  return { type: 'group', parent, children, continued: true };
}

/**
 * Reads the id from the text of the agent's result: "agentId: ab-12" gives "ab-12". It has to
 * equal the `task_id` of the call that asked for the output.
 */
function findAgentId({ status, content }: TurnActivity): string | undefined {
  if (status !== 'completed' && status !== 'backgrounded') return undefined;
  return content && /agentId:\s*([\w-]+)/.exec(content)?.[1];
}

/** What a finished background agent has used, from the result of the call that asked for its output. */
export function parseTaskOutputUsage({ content }: Pick<TurnActivity, 'content'>): TaskOutputUsage | undefined {
  const result = parseRecord(content);
  const usage = toRecord(result?.usage);
  const figures = {
    durationMs: toNumber(result?.duration_ms),
    inputTokens: toNumber(usage?.input_tokens),
    outputTokens: toNumber(usage?.output_tokens),
  };
  // One known figure is enough, and the others stay undefined.
  return Object.values(figures).some((figure) => figure !== undefined) ? figures : undefined;
}
