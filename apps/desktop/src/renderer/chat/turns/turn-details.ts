/*
 * Writes one turn as a Markdown document: a heading, a status line, then the activities and the
 * response, each only if there is something to tell. The parts are gathered as a flat list of
 * lines and joined at the end, so every helper returns lines and adds its own blank ones.
 */
import { formatJson, parseJson } from '../../markdown/blocks/deep-parse-json.ts';
import { t } from '../../ui/i18n.ts';
import type { AssistantTurn, TurnActivity } from './types.ts';

const STATUS_MARKS: Readonly<Record<TurnActivity['status'], string>> = {
  completed: '✅',
  error: '❌',
  running: '⏳',
  pending: '⏸️',
  backgrounded: '⏸️',
};

export interface TurnDetails extends Pick<AssistantTurn, 'activities'> {
  intent?: string | undefined;
  isComplete: boolean;
  response?: { text: string } | undefined;
}

/** Everything that the agent did and said, as a document. */
export function buildTurnDetailsMarkdown({ intent, isComplete, activities, response }: TurnDetails): string {
  const status = `**Status:** ${isComplete ? 'Complete' : 'In Progress'} · ${summarize(activities)}`;
  const lines = [`# ${intent || 'Turn Details'}`, '', status, ''];
  if (activities.length > 0) lines.push('---', '', '## Activities', '', ...activities.flatMap(describeActivity));
  if (response?.text) lines.push('---', '', '## Response', '', response.text);
  return lines.join('\n');
}

function summarize(activities: readonly TurnActivity[]): string {
  // Failures are counted among all activities, steps among tool calls only, so commentary never
  // adds a step.
  const failed = activities.filter(({ status }) => status === 'error').length;
  const steps = activities.filter(({ type }) => type === 'tool').length;
  // The two texts are joined as they are, so any separator has to be part of the error text.
  return t('turnCard.stepCount', { count: steps }) + (failed > 0 ? t('turnCard.errorCount', { count: failed }) : '');
}

function describeActivity({ type, status, toolName, toolInput, intent, content, error }: TurnActivity): string[] {
  if (type === 'intermediate') return ['### 💭 Commentary', '', ...(content ? [content] : []), ''];
  if (!toolName) return [];
  const lines = [`### ${STATUS_MARKS[status]} ${toolName}`, ''];
  if (intent) lines.push(`> ${intent}`, '');
  if (toolInput && Object.keys(toolInput).length > 0) {
    lines.push('**Input:**', ...fence(JSON.stringify(toolInput, null, 2), 'json'), '');
  }
  if (content) lines.push('**Result:**', ...fenceResult(content), '');
  if (error) lines.push('**Error:**', ...fence(error), '');
  return lines;
}

function fenceResult(content: string): string[] {
  // Only what begins like an object or a list is tried as JSON. Text such as "[no JSON" fails to
  // parse and is fenced as it stands.
  if (!/^\s*[{[]/.test(content)) return fence(content);
  try {
    return fence(formatJson(parseJson(content)), 'json');
  } catch {
    return fence(content);
  }
}

function fence(text: string, language = ''): string[] {
  // One in the text, such as in a Markdown file, must not end it.
  const [longest = ''] = (text.match(/`{3,}/g) ?? []).sort((a, b) => b.length - a.length);
  // One backtick more than the longest run inside: a text with three is fenced by four.
  const marks = longest ? `${longest}\`` : '```';
  return [marks + language, text, marks];
}
