import { join } from 'node:path';
import { parse } from 'shell-quote';
import { z } from 'zod';
import { readJsonObject } from './files.ts';
import { encodeIconToDataUrl } from './icon-encoder.ts';

export interface ToolIconEntry {
  id: string;
  displayName: string;
  /** File name in the folder of tool icons. */
  icon: string;
  /** Names of the programs that the icon stands for. */
  commands: string[];
}

export interface ToolIconMatch {
  id: string;
  displayName: string;
  iconDataUrl: string;
}

const TOOL_ICONS_JSON = 'tool-icons.json';

const toolIconEntrySchema: z.ZodType<ToolIconEntry> = z.object({
  id: z.string(),
  displayName: z.string(),
  icon: z.string(),
  commands: z.array(z.string()),
});

/** Programs that run the command after them. */
const PREFIX_COMMANDS = new Set([
  'sudo',
  'time',
  'nice',
  'nohup',
  'env',
  'timeout',
  'strace',
  'ltrace',
  'ionice',
  'taskset',
  'watch',
  'caffeinate',
]);

/**
 * The icon of the first known program that a command line runs. The table is read each time, so that edits take effect
 * at once.
 */
export function resolveToolIcon(commandLine: string, toolIconsDir: string): ToolIconMatch | undefined {
  const tools = loadToolIcons(toolIconsDir);
  for (const name of extractCommandNames(commandLine)) {
    const tool = tools.find(({ commands }) => commands.includes(name));
    const iconDataUrl = tool && encodeIconToDataUrl(join(toolIconsDir, tool.icon));
    if (iconDataUrl) return { id: tool.id, displayName: tool.displayName, iconDataUrl };
  }
  return undefined;
}

/** The table of tool icons, in order of priority; empty without a usable file. */
export function loadToolIcons(toolIconsDir: string): ToolIconEntry[] {
  const config = readJsonObject(join(toolIconsDir, TOOL_ICONS_JSON));
  const tools = z.object({ tools: z.array(z.unknown()) }).safeParse(config).data?.tools ?? [];
  return tools.flatMap((tool) => toolIconEntrySchema.safeParse(tool).data ?? []);
}

/** The programs that a command line runs, in order. */
export function extractCommandNames(commandLine: string): string[] {
  return splitCommands(commandLine).flatMap((command) => extractCommandName(command) ?? []);
}

/** Splits at "&&", "||", "|" and ";" outside quotes. */
function splitCommands(commandLine: string): string[] {
  const commands = [''];
  let quote = '';
  for (let index = 0; index < commandLine.length; index++) {
    const character = commandLine.charAt(index);
    const isEscaped = character === '"' && commandLine[index - 1] === '\\';
    if ((character === '"' || character === "'") && !isEscaped) {
      if (!quote) quote = character;
      else if (quote === character) quote = '';
    }
    const isDouble = commandLine[index + 1] === character;
    if (!quote && (character === '|' || character === ';' || (character === '&' && isDouble))) {
      commands.push('');
      if (isDouble && character !== ';') index++;
    } else {
      commands.push(commands.pop() + character);
    }
  }
  return commands.map((command) => command.trim()).filter(Boolean);
}

function extractCommandName(command: string): string | undefined {
  let words: string[];
  try {
    words = parse(command).filter((word) => typeof word === 'string');
  } catch {
    return undefined;
  }
  let index = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word));
  if (index < 0) return undefined;
  while (PREFIX_COMMANDS.has(programName(words[index]))) {
    const isTimeout = programName(words[index]) === 'timeout';
    index++;
    while (words[index]?.startsWith('-')) index++;
    if (isTimeout && /^\d/.test(words[index] ?? '')) index++;
  }
  const name = programName(words[index]);
  if (['bash', 'zsh', 'sh'].includes(name)) {
    const flag = words.findIndex((word, position) => position > index && /^-.*c/.test(word));
    const script = flag < 0 ? undefined : words[flag + 1];
    if (script) return extractCommandName(script);
  }
  return name || undefined;
}

function programName(word: string | undefined): string {
  return word?.split(/[/\\]/).pop() ?? '';
}
