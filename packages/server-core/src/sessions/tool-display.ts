/*
 * Turns the name and input of a tool call into what a transcript shows: a name, a category and
 * perhaps an icon and a description. Calls of servers, skills and shell programs have their own
 * lookups, and what is left is sought among the browser tool and a fixed list of native names. A
 * lookup that finds nothing gives undefined; only for a shell command does the search then go on.
 * Icons are encoded into the answer from a file or an emoji, and that of the browser tool is kept
 * for the life of the process.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isCanonicalBrowserToolName } from '@orvik/shared/agent/browser-tool-names';
import { getToolIconsDir } from '@orvik/shared/config/tool-icons';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { ToolDisplayMeta } from '@orvik/shared/protocol/messages';
import { resolveToolIcon } from '@orvik/shared/utils/cli-icon-resolver';
import { encodeIconToDataUrlAsync, getEmojiIcon } from '@orvik/shared/utils/icon-encoder';
import { getBundledAssetsDir } from '@orvik/shared/utils/paths';
import { resizeIconBuffer } from '../utils/image.ts';
import { BROWSER_TOOL_ICON_FILENAME } from './constants.ts';
import type { SessionCore } from './core.ts';

type ToolInput = Record<string, unknown>;

/** Tools of the session's own server, without their prefix. */
const SESSION_TOOL_NAMES = new Map([
  ['SubmitPlan', 'Submit Plan'],
  ['call_llm', 'LLM Query'],
  ['config_validate', 'Validate Config'],
  ['skill_validate', 'Validate Skill'],
  ['mermaid_validate', 'Validate Mermaid'],
  ['source_test', 'Test Source'],
  ['source_oauth_trigger', 'OAuth'],
  ['source_google_oauth_trigger', 'Google Auth'],
  ['source_slack_oauth_trigger', 'Slack Auth'],
  ['source_microsoft_oauth_trigger', 'Microsoft Auth'],
  ['source_credential_prompt', 'Enter Credentials'],
  ['transform_data', 'Transform Data'],
  ['render_template', 'Render Template'],
  ['update_user_preferences', 'Update Preferences'],
  ['send_developer_feedback', 'Send Feedback'],
  ['browser_tool', 'Browser'],
]);

const NATIVE_TOOL_NAMES = new Map([
  ['Read', 'Read'],
  ['Write', 'Write'],
  ['Edit', 'Edit'],
  ['Bash', 'Terminal'],
  ['Grep', 'Search'],
  ['Glob', 'Find Files'],
  ['Task', 'Agent'],
  ['Agent', 'Agent'],
  ['WebFetch', 'Fetch URL'],
  ['WebSearch', 'Web Search'],
  ['TodoWrite', 'Update Todos'],
  ['NotebookEdit', 'Edit Notebook'],
  ['KillShell', 'Kill Shell'],
  ['TaskOutput', 'Task Output'],
]);

/**
 * The name and icon under which people see a tool call; undefined for a tool that nobody knows. The icon itself is in
 * the answer, because a transcript may be shown where the workspace's files are not.
 */
export async function resolveToolDisplayMeta(
  core: SessionCore,
  toolName: string,
  toolInput: ToolInput | undefined,
  workspaceRootPath: string,
  sources: readonly LoadedSource[],
): Promise<ToolDisplayMeta | undefined> {
  // Server tools are settled here for good: a name with this prefix that the lookup does not know
  // gives undefined and is not sought among the native names.
  if (toolName.startsWith('mcp__')) return describeServerTool(toolName, sources);
  if (toolName === 'Skill') return describeSkill(core, toolInput, workspaceRootPath);
  // Only a recognised program replaces the plain name: "docker ps" may become Docker, while a
  // command without an entry falls through to Terminal below.
  const program = toolName === 'Bash' ? describeProgram(core, toolInput) : undefined;
  if (program) return program;
  if (isCanonicalBrowserToolName(toolName)) {
    return { displayName: 'Browser Tool', iconDataUrl: await getBrowserToolIcon(), category: 'native' };
  }
  const displayName = NATIVE_TOOL_NAMES.get(toolName);
  return displayName === undefined ? undefined : { displayName, category: 'native' };
}

async function describeServerTool(
  toolName: string,
  sources: readonly LoadedSource[],
): Promise<ToolDisplayMeta | undefined> {
  // For mcp__github__create__issue the server is github and the rest is joined again to
  // create__issue, so a tool's own name may contain the separator.
  const [, server, ...rest] = toolName.split('__');
  const tool = rest.join('__');
  if (rest.length === 0) return undefined;

  // A session tool that is missing from the map gives undefined here and is then sought as a
  // source with the slug "session".
  const displayName = server === 'session' ? SESSION_TOOL_NAMES.get(tool) : undefined;
  if (displayName !== undefined) {
    const iconDataUrl = tool === 'browser_tool' ? await getBrowserToolIcon() : undefined;
    return { displayName, iconDataUrl, category: 'native' };
  }

  // One server bridges all web APIs, with one tool for each.
  const slug = server === 'api-bridge' && tool.startsWith('api_') ? tool.slice('api_'.length) : server;
  const source = sources.find(({ config }) => config.slug === slug);
  if (!source) return undefined;
  const { name, icon, tagline } = source.config;
  return {
    displayName: name,
    iconDataUrl: await encodeIcon(source.iconPath, icon),
    description: tagline,
    category: 'source',
  };
}

async function describeSkill(
  core: SessionCore,
  toolInput: ToolInput | undefined,
  workspaceRootPath: string,
): Promise<ToolDisplayMeta | undefined> {
  // A plugin's skill is called "plugin:skill".
  const slug = typeof toolInput?.skill === 'string' ? toolInput.skill.split(':').pop() : undefined;
  // Also stops a name that ends in a colon, whose last part is empty.
  if (!slug) return undefined;
  try {
    const skill = core.ports.skills.loadAllSkills(workspaceRootPath).find((candidate) => candidate.slug === slug);
    if (!skill) return undefined;
    const { name, icon, description } = skill.metadata;
    // Awaited here, so that an icon that fails to encode ends in the catch below and not at the
    // caller.
    return { displayName: name, iconDataUrl: await encodeIcon(skill.iconPath, icon), description, category: 'skill' };
  } catch (error) {
    core.log.debug(`No display data for skill ${slug}:`, error);
    return undefined;
  }
}

function describeProgram(core: SessionCore, toolInput: ToolInput | undefined): ToolDisplayMeta | undefined {
  if (typeof toolInput?.command !== 'string' || !toolInput.command) return undefined;
  try {
    const program = resolveToolIcon(toolInput.command, getToolIconsDir());
    return program && { displayName: program.displayName, iconDataUrl: program.iconDataUrl, category: 'native' };
  } catch (error) {
    core.log.debug('No display data for a shell command:', error);
    return undefined;
  }
}

async function encodeIcon(iconPath: string | undefined, icon: string | undefined): Promise<string | undefined> {
  // A file wins over the emoji: the icon text is looked at only when there is no path, and a file
  // that yields no icon does not fall back on it.
  return iconPath ? encodeIconToDataUrlAsync(iconPath, resizeIconBuffer) : getEmojiIcon(icon);
}

let browserToolIcon: Promise<string | undefined> | undefined;

/** Read once per process, found or not. */
function getBrowserToolIcon(): Promise<string | undefined> {
  // The promise is stored, not its value, so calls that come while the file is still being read
  // wait for the same read.
  browserToolIcon ??= readBrowserToolIcon();
  return browserToolIcon;
}

async function readBrowserToolIcon(): Promise<string | undefined> {
  // The tool icons folder comes first, so a picture there takes the place of the bundled one; a
  // file that yields no icon leads on to the next folder.
  for (const folder of [getToolIconsDir(), getBundledAssetsDir('tool-icons')]) {
    const path = folder && join(folder, BROWSER_TOOL_ICON_FILENAME);
    const icon = path && existsSync(path) ? await encodeIconToDataUrlAsync(path, resizeIconBuffer) : undefined;
    if (icon) return icon;
  }
  return undefined;
}
