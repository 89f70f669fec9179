/*
 * Chooses the one line of text for a work log's header from a turn's activities and the state of
 * its answer. Sources are tried in a fixed order and the first that applies wins, so the order of
 * the checks is the priority: an intent, the answer, a running agent, commentary, running tools,
 * then an agent in any status. Commentary passes through `stripMarkdown`; the other texts are
 * shown as they come.
 */
import { t } from '../../ui/i18n.ts';
import { getToolDisplayName, isAgentTool } from './tool-names.ts';
import type { TurnActivity } from './types.ts';

/** Without a text the work log's header has the counter alone. */
export interface WorkLogPreview {
  text?: string | undefined;
}

export interface WorkLogState {
  preferredText?: string | undefined;
  isLive: boolean;
  hasResponseText: boolean;
  isComplete: boolean;
}

const MAX_NAMED_TOOLS = 3;

/** What the agent is about, in one line. */
export function computeWorkLogPreview(activities: readonly TurnActivity[], state: WorkLogState): WorkLogPreview {
  const { preferredText, isLive, hasResponseText, isComplete } = state;
  const intent = preferredText || activities.find((activity) => activity.intent)?.intent;
  if (intent) return { text: intent };
  if (isLive && hasResponseText) return { text: t('turnCard.responding') };

  const isRunning = ({ status }: TurnActivity) => status === 'running';
  const runningAgent = findAgentTask(activities.filter(isRunning));
  if (runningAgent) return { text: runningAgent };
  const commentary = activities.findLast(({ type, content }) => type === 'intermediate' && content)?.content;
  if (isLive && !isComplete && commentary) return { text: stripMarkdown(commentary) };

  const tools = activities.flatMap((activity) =>
    isRunning(activity) && activity.toolName ? getToolDisplayName(activity.toolName) : [],
  );
  // With four tools running, the first three names show, then the dots, which also follow a single
  // name. Two calls of the same tool name it twice.
  if (tools.length > 0) return { text: `${tools.slice(0, MAX_NAMED_TOOLS).join(', ')}...` };
  const agent = findAgentTask(activities);
  if (agent) return { text: agent };
  // A turn that is neither live nor complete but has no activities falls through to the starting
  // text.
  if (isComplete || (!isLive && activities.length > 0)) return {};
  return { text: t('turnCard.starting') };
}

function findAgentTask(activities: readonly TurnActivity[]): string | undefined {
  const description = activities.find(({ toolName, toolInput }) => isAgentTool(toolName) && toolInput?.description)
    ?.toolInput?.description;
  // Tool input can hold anything, so a description that is no string counts as none.
  return typeof description === 'string' ? description : undefined;
}

/** One line of plain text. */
export function stripMarkdown(text: string): string {
  // The order matters: fences go before single backticks, double marks before single ones, and
  // images before links, or `![a](b)` would leave `!a`. Line breaks are folded last, because the
  // patterns for headings, quotes and rules need line starts.
  return text
    .replace(/```\w*\n?([\s\S]*?)```/g, '$1')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/^#{1,6}\s+/gm, '')
    .replace(/\*\*([^*]+)\*\*/g, '$1')
    .replace(/\*([^*]+)\*/g, '$1')
    .replace(/__([^_]+)__/g, '$1')
    .replace(/_([^_]+)_/g, '$1')
    .replace(/!\[[^[\]]*\]\([^)\n]*\)/g, '')
    .replace(/\[([^[\]]+)\]\([^)\n]*\)/g, '$1')
    .replace(/^>\s+/gm, '')
    .replace(/^-{3,}$/gm, '')
    .replace(/\s+/g, ' ')
    .trim();
}
