/*
 * Turns a tool's raw name and input into the words a person reads: a name, a one-line summary and
 * short paths. getActivityLabel prefers the metadata that came with the call, then a skill's name,
 * then the display name, and falls back on the table here. summarizeToolInput works on its own and
 * shares only the path helpers.
 */
import type { ToolDisplayMeta } from '@orvik/shared/protocol/messages';
import { isParentTaskTool } from '@orvik/shared/utils/toolNames';
import { t } from '../../ui/i18n.ts';

/** Whether the tool launches a sub-agent. */
export function isAgentTool(toolName: string | undefined): boolean {
  return toolName !== undefined && isParentTaskTool(toolName);
}

/**
 * Keys carry no server prefix, since getToolDisplayName strips it before looking here.
 */
const DISPLAY_NAMES: ReadonlyMap<string, string> = new Map([
  ['TodoWrite', 'Todo List Updated'],
  ['set_session_labels', 'Set Session Labels'],
  ['set_session_status', 'Set Session Status'],
  ['get_session_info', 'Get Session Info'],
  ['list_sessions', 'List Sessions'],
  ['archive_session', 'Archive Session'],
  ['create_task', 'Create Task'],
  ['project_memory_append', 'Add Project Note'],
  ['list_background_tasks', 'List Background Tasks'],
  ['send_agent_message', 'Send Agent Message'],
  ['spawn_session', 'Spawn Session'],
  ['source_list_resources', 'List Source Resources'],
  ['source_read_resource', 'Read Source Resource'],
  ['source_list_prompts', 'List Source Prompts'],
  ['source_get_prompt', 'Get Source Prompt'],
]);

/** For people, from the name that the agent uses. */
export function getToolDisplayName(toolName: string): string {
  const name = toolName.replace(/^mcp__[^_]+__/, '');
  return DISPLAY_NAMES.get(name) ?? name;
}

/** Their input is a whole prompt. */
const TOOLS_WITHOUT_SUMMARY = new Set(['mcp__session__call_llm', 'mcp__session__decide']);
const MAX_SUMMARY_VALUES = 2;

/** The input in one line; empty when there is nothing to show. */
export function summarizeToolInput(
  input: Record<string, unknown> | undefined,
  toolName: string | undefined,
  sessionFolderPath?: string,
): string {
  // Compared with the full name, prefix included.
  if (!input || (toolName && TOOLS_WITHOUT_SUMMARY.has(toolName))) return '';
  const isFileChange = toolName === 'Edit' || toolName === 'Write';
  // Of several changed files only the first is named; a first entry without a path in text form
  // gives an empty line.
  if (isFileChange && Array.isArray(input.changes)) {
    const first: unknown = input.changes[0];
    const path = typeof first === 'object' && first !== null && 'path' in first ? first.path : undefined;
    return typeof path === 'string' ? shortenPath(path, sessionFolderPath) : '';
  }
  // Values keep the order of the input, and the limit applies after filtering. A Grep with
  // _intent, pattern "foo   bar", path "src" and a glob gives "foo bar src": the intent is skipped
  // and the glob is the third value.
  return Object.entries(input)
    .filter(([key, value]) => {
      if (value === undefined || value === null || key === '_intent' || key === 'description') return false;
      return !isFileChange || key === 'file_path';
    })
    .slice(0, MAX_SUMMARY_VALUES)
    .map(([key, value]) => {
      if (typeof value !== 'string') return JSON.stringify(value);
      if (isFileChange) return shortenPath(value, sessionFolderPath);
      // Only a file path loses its leading "./"; a command such as "./run.sh" would mean something
      // else without it.
      return (key === 'file_path' ? withoutDot(value) : value).replace(/\s+/g, ' ').trim();
    })
    .join(' ');
}

/** Files of the session are named from its folder on. */
export function shortenPath(path: string, sessionFolderPath: string | undefined): string {
  const folder = sessionFolderPath?.replace(/[\\/]+$/, '');
  if (!folder || !path.startsWith(folder)) return withoutDot(path);
  const rest = path.slice(folder.length);
  // A separator must follow the folder. With "/sessions/s1", the path "/sessions/s10/a.md" leaves
  // "0/a.md" and is returned whole, as is the folder itself.
  return /^[\\/]./.test(rest) ? rest.slice(1) : path;
}

/** The server names files of the working directory as "./src/run.ts". */
function withoutDot(path: string): string {
  // The lookahead leaves a bare "./" alone, which would otherwise become empty.
  return path.replace(/^\.\/(?=.)/, '');
}

export interface ActivityLabel {
  name: string;
  /** A data URL, or an emoji. */
  icon?: string | undefined;
  description?: string | undefined;
}

export interface LabelledActivity {
  toolName?: string | undefined;
  displayName?: string | undefined;
  toolInput?: Record<string, unknown> | undefined;
  toolDisplayMeta?: ToolDisplayMeta | undefined;
}

export function getActivityLabel({
  toolName,
  displayName,
  toolInput,
  toolDisplayMeta,
}: LabelledActivity): ActivityLabel {
  if (toolDisplayMeta) {
    const { displayName: metaName, iconDataUrl: icon, description, category } = toolDisplayMeta;
    const sourceTool = category === 'source' && toolName && /^mcp__[^_]+__(.+)$/s.exec(toolName)?.[1];
    // The order decides: a source's tool keeps its own name behind the source's, a command is
    // joined with its program, another native tool shows its display name, and the rest go by the
    // metadata.
    const name = sourceTool
      ? `${metaName}: ${sourceTool}`
      : toolName === 'Bash' && displayName
        ? labelCommand(metaName, displayName)
        : category === 'native' && displayName
          ? displayName
          : metaName;
    return { name, icon, description };
  }
  const skill = toolName === 'Skill' ? toolInput?.skill : undefined;
  // The search starts at the second character, so "office:report" gives "report" while ":x" finds
  // no colon, slices from 0 and stays ":x".
  if (typeof skill === 'string' && skill) return { name: skill.slice(skill.indexOf(':', 1) + 1) };
  return { name: displayName || (toolName ? getToolDisplayName(toolName) : t('turnCard.processing')) };
}

/** "npm: test" from the program's name and what the call is called; a plain terminal needs no name. */
function labelCommand(program: string, displayName: string): string {
  // With the program "npm", "npm test" is cut to "test" and becomes "npm: test", not "npm: npm
  // test". Case is ignored.
  const detail = displayName.toLowerCase().startsWith(`${program.toLowerCase()} `)
    ? displayName.slice(program.length + 1).trim()
    : displayName;
  if (program.toLowerCase() === 'terminal') return detail;
  // A call named just like its program is not written twice.
  return detail.toLowerCase() === program.toLowerCase() ? program : `${program}: ${detail}`;
}
