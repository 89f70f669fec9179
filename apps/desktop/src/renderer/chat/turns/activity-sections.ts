/*
 * Prepares one tool call for a detailed view, as a section for its input and one for its output.
 * The tool name decides on the form of the output, such as a file, a diff or a terminal; what has
 * no form of its own, or cannot be read as expected, falls back to plain text. The helpers for
 * single tools take results both as JSON and as the text that the agent saw. They keep no state,
 * and the exported ones can be used without building sections.
 */
import { getFilePreviewType } from '../../markdown/file-types.ts';
import { extractFileChanges, type FileChange } from './file-changes.ts';
import type { TurnActivity } from './types.ts';
import { parseRecord, toRecord, toText } from './values.ts';

/** What one view of a call shows. */
export type ActivitySectionData =
  | { type: 'json'; data: Record<string, unknown>; rawContent: string; title: string }
  | { type: 'generic'; content: string; title: string; error?: string | undefined }
  | {
      type: 'file';
      content: string;
      filePath: string;
      mode: 'read' | 'write';
      /**
       * The line figures are filled in for files that were read, and just when the result gives
       * them.
       */
      startLine?: number | undefined;
      totalLines?: number | undefined;
      numLines?: number | undefined;
      error?: string | undefined;
    }
  | { type: 'changes'; changes: FileChange[]; error?: string | undefined }
  | {
      type: 'terminal';
      command: string;
      output: string;
      toolType: 'bash' | 'grep' | 'glob';
      description?: string | undefined;
      /**
       * Undefined when the output does not begin with an exit code.
       */
      exitCode?: number | undefined;
      error?: string | undefined;
    }
  | { type: 'document'; content: string; title: string };

export interface ActivitySection {
  id: 'input' | 'output';
  labelKey: 'activity.inputParams' | 'activity.output';
  /** The call as one would type it. */
  commandPreview?: string | undefined;
  data: ActivitySectionData;
}

type ToolInput = Record<string, unknown>;

const NO_OUTPUT = 'No output captured for this tool call.';

/**
 * The output section is there for any activity and comes last; the input section is left out when
 * the call had no input.
 */
export function buildActivitySections(activity: TurnActivity | undefined): ActivitySection[] {
  if (!activity) return [];
  const { toolInput, error } = activity;
  const name = activity.displayName || activity.toolName || 'Tool';
  // Trimmed for the plain view alone. buildOutput reads the untrimmed content, where blanks at the
  // start may belong to a file or to a program's output.
  const content = activity.content?.trim() ?? '';
  const sections: ActivitySection[] = [];
  let inputText: string | undefined;
  if (toolInput && Object.keys(toolInput).length > 0) {
    const title = `${name} Input`;
    // Undefined when the input cannot be written as JSON; the section then shows it as plain text.
    inputText = toJson(toolInput);
    sections.push({
      id: 'input',
      labelKey: 'activity.inputParams',
      commandPreview: buildCommandPreview(activity.toolName, toolInput),
      data:
        inputText === undefined
          ? { type: 'generic', content: String(toolInput), title }
          : { type: 'json', data: toolInput, rawContent: inputText, title },
    });
  }
  const title = `${name} Output`;
  const output = buildOutput(activity, title) ?? { type: 'generic', content, title, error };
  // The notice replaces an empty plain view only. An empty file or a command without output keeps
  // its own view, which says as much by itself.
  const hasNothing =
    output.type === 'generic' && (!output.content.trim() || (!content && output.content === inputText));
  const data: ActivitySectionData = hasNothing ? { type: 'generic', content: NO_OUTPUT, title, error } : output;
  return [...sections, { id: 'output', labelKey: 'activity.output', data }];
}

function toJson(value: unknown): string | undefined {
  try {
    // Throws on circular references and on BigInt values.
    return JSON.stringify(value, null, 2);
  } catch {
    return undefined;
  }
}

/** By tool; undefined for those without a view of their own. */
function buildOutput(activity: TurnActivity, title: string): ActivitySectionData | undefined {
  const { toolName, toolInput: input = {}, content = '', error } = activity;
  const path = toText(input.file_path) || toText(input.path);
  switch (toolName) {
    case 'Read':
      // After an error the content is the error text, which must not be shown as the file.
      return { type: 'file', mode: 'read', filePath: path, error, ...readFileText(error ? '' : content) };
    case 'Write':
      return { type: 'file', mode: 'write', filePath: path, error, content: toText(input.content) };
    case 'Edit':
      // The error is taken off the single changes and put on the section, so that it appears once.
      return { type: 'changes', changes: extractFileChanges([{ ...activity, error: undefined }]), error };
    case 'Bash': {
      // "Exit code 2" followed by a line "not found" gives the code 2 and the output "not found".
      // The same words further down stay part of the output.
      const exitCode = /^Exit code (\d+)\n?/.exec(content);
      return {
        type: 'terminal',
        toolType: 'bash',
        command: toText(input.command),
        output: exitCode ? content.slice(exitCode[0].length) : content,
        exitCode: exitCode ? Number(exitCode[1]) : undefined,
        description: toText(input.description) || undefined,
      };
    }
    case 'Grep': {
      const mode = toText(input.output_mode) || 'files_with_matches';
      return {
        type: 'terminal',
        toolType: 'grep',
        ...grepOutputText(content, toText(input.pattern), path || '.', mode),
      };
    }
    case 'Glob':
      return { type: 'terminal', toolType: 'glob', ...globOutputText(content, toText(input.pattern), path || '.') };
    case 'mcp__session__decide': {
      // Without a readable answer this gives undefined, and the caller shows the raw content.
      const text = describeDecisions(parseRecord(content));
      return text ? { type: 'document', content: text, title } : undefined;
    }
    default: {
      // A failed call goes to the plain view even if its content is JSON, because the JSON view
      // has no place for an error.
      const data = parseRecord(content);
      return data && !error ? { type: 'json', data, rawContent: content, title } : undefined;
    }
  }
}

/** A file as the agent got it: its lines are numbered. */
function readFileText(text: string): { content: string; startLine?: number; numLines?: number; totalLines?: number } {
  const record = toRecord(parseRecord(text)?.file);
  if (typeof record?.content === 'string') {
    const { content, startLine, numLines, totalLines } = record;
    // The first line and the number of lines are of use only together, so one without the other is
    // dropped.
    if (typeof startLine !== 'number' || typeof numLines !== 'number') return { content };
    return { content, startLine, numLines, ...(typeof totalLines === 'number' && { totalLines }) };
  }
  // Cuts from the first line that begins with the tag to the end, together with the line breaks
  // before it. A file that contains the tag keeps it, as its lines begin with their numbers. The
  // lookbehind lets a match start only at the head of a run of line breaks, so a long run is not
  // tried again from each of them.
  const ownText = text.replace(/(?<!\n)\n*^<system-reminder>[\s\S]*/m, '');
  // The agent is only told that the file is empty.
  if (!ownText) return { content: '' };
  const lines = ownText.split('\n');
  // The number is followed by an arrow or a tab: "  12→const a" gives 12 and "const a".
  const numbered = lines.map((line) => /^ *(\d+)(?:→|\t)(.*)$/.exec(line));
  const first = numbered[0];
  // A single line that is neither numbered nor empty means that this is not a numbered file, and
  // the text is shown as it came.
  if (!first || !numbered.every((line, index) => line || lines[index] === '')) return { content: text };
  return {
    content: numbered.map((line) => line?.[2] ?? '').join('\n'),
    startLine: Number(first[1]),
    numLines: numbered.length,
  };
}

/** A call as a command line. */
export function buildCommandPreview(toolName: string | undefined, input: ToolInput | undefined): string | undefined {
  if (!toolName) return undefined;
  // "mcp__session__decide" is shown as "decide".
  const base = toolName.replace(/^mcp__[^_]+__/, '');
  // The input of this tool is a command line already.
  if (base === 'browser_tool' && toText(input?.command).trim()) return toText(input?.command).trim();
  // Sorted, so that the same input gives the same line whatever the order of its keys. For Grep, a
  // pattern "a b", a path "src" and `all: true` give: Grep --all --path src --pattern "a b".
  const options = Object.entries(input ?? {})
    .filter(([key, value]) => value !== undefined && value !== null && key !== '_intent' && key !== '_displayName')
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([key, value]) => (value === true ? `--${key}` : `--${key} ${toArgument(value)}`));
  return [base, ...options].join(' ');
}

function toArgument(value: unknown): string {
  if (typeof value !== 'string') return JSON.stringify(value);
  // An empty string fails the test as well and is shown as a pair of quotes. The quoting is that
  // of JSON, meant for reading and not for a shell.
  return /^[\w./:@%+,=-]+$/.test(value) ? value : JSON.stringify(value);
}

export interface ToolOutputText {
  output: string;
  description: string;
  command: string;
}

export function grepOutputText(result: string, pattern: string, path: string, outputMode: string): ToolOutputText {
  const command = `grep "${pattern}" ${path} --${outputMode}`;
  const search = `Search for "${pattern}"`;
  // Three forms are told apart: an object with the matching lines, an object with file names, and
  // plain text, which is passed on unchanged.
  const { content, numFiles, numLines, filenames } = parseRecord(result) ?? {};
  if (content !== undefined) {
    // A count of 0 or none at all leaves the brackets out; 2 files and 5 lines give " (2 files, 5
    // lines)".
    const counts = numFiles ? ` (${numFiles} files, ${numLines ?? 0} lines)` : '';
    return { output: toText(content), description: search + counts, command };
  }
  if (!Array.isArray(filenames)) return { output: result, description: search, command };
  return { output: filenames.join('\n'), description: `${search} (${filenames.length} files)`, command };
}

export function globOutputText(result: string, pattern: string, path: string): ToolOutputText {
  const command = `glob "${pattern}" in ${path}`;
  const search = `Find files matching "${pattern}"`;
  const list = parseList(result);
  if (list) return { output: list.join('\n'), description: `${search} (${list.length} matches)`, command };
  // The reported count goes before the length of the list, as the two may differ: 250 reported
  // files with 100 listed and the mark of truncation read "250 files (truncated)".
  const { filenames, numFiles, truncated } = parseRecord(result) ?? {};
  if (!Array.isArray(filenames)) return { output: result, description: search, command };
  const counts = `${numFiles ?? filenames.length} files${truncated ? ' (truncated)' : ''}`;
  return { output: filenames.join('\n'), description: `${search} (${counts})`, command };
}

function parseList(text: string): unknown[] | undefined {
  // Spares other texts the attempt to parse. A plain list that starts with a path like "[id].tsx"
  // passes this test, fails to parse and is shown as text.
  if (!text.trimStart().startsWith('[')) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** The answers to the questions of one call, for each item when it had several. */
function describeDecisions(result: Record<string, unknown> | undefined): string {
  const list = (answers: unknown, indent = '') =>
    Object.entries(toRecord(answers) ?? {}).map(
      ([key, answer]) => `${indent}- ${key}: ${formatDecisionResult(answer)}`,
    );
  // A call with one item has its answers at the top. With several, each row gives a bullet, and
  // its answers are indented below it.
  if (!Array.isArray(result?.results)) return list(result?.answers).join('\n');
  return result.results
    .flatMap((row: unknown) => {
      const { preview, answers, error } = toRecord(row) ?? {};
      return [`- ${toText(preview)}${error ? `: ${toText(error)}` : ''}`, ...list(answers, '  ')];
    })
    .join('\n');
}

/** What a decision came to, in one line of Markdown. */
export function formatDecisionResult(value: unknown): string {
  // A choice of "a" with the probability 0.873 reads "**a** (p 0.87)"; without a numeric
  // probability the brackets are left out. Unknown types become a dash, so that a question still
  // has its line.
  const result = toRecord(value);
  switch (result?.type) {
    case 'choice': {
      const choice = toText(result.choice);
      const probability = toRecord(result.probabilities)?.[choice];
      return `**${choice}**${typeof probability === 'number' ? ` (p ${probability.toFixed(2)})` : ''}`;
    }
    case 'score':
      return `score ${formatNumber(result.score)}`;
    case 'noul':
      return `yes ${formatNumber(result.noul)}`;
    default:
      return '—';
  }
}

function formatNumber(value: unknown): string {
  // Going through Number drops the zeros that toFixed adds: 0.5 stays "0.5", and 0.126 becomes
  // "0.13".
  return typeof value === 'number' ? String(Number(value.toFixed(2))) : '—';
}

/** Where the server has put the picture that the agent read: the result itself only says so. */
export function findReadImage({ toolName, content = '' }: TurnActivity): string | undefined {
  if (toolName !== 'Read') return undefined;
  // Matches only when exactly one asset was saved. The path runs to the last " (" of its line, so
  // "1. /tmp/a (1).png (image/png)" gives "/tmp/a (1).png".
  const path = /^\[Structured media assets extracted and saved\][\s\S]*\nAssets extracted: 1\n\n1\. (.+) \(/.exec(
    content,
  )?.[1];
  return path && getFilePreviewType(path).type === 'image' ? path : undefined;
}
