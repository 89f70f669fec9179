/*
 * Turns the end of a task's output file into something a window can show, and finds that file's
 * path in a tool result. Shell output stays plain text; other output is probed for transcript
 * lines and, if it has them, digested into the agent's last message and latest tool calls. Lines
 * and blocks are checked one by one against schemas, so broken or foreign ones are skipped instead
 * of failing the read.
 */
import { open, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import type { BackgroundTaskOutput, BackgroundTaskStep } from '@orvik/shared/protocol/background-tasks';
import { cutText } from '@orvik/shared/utils/text';
import { z } from 'zod';

/** Of a shell's output; also the longest text of a digest, in characters. */
const TEXT_TAIL_BYTES = 64 * 1024;
/** Of any other task's output. */
const TRANSCRIPT_TAIL_BYTES = 1024 * 1024;
const MAX_STEPS = 6;
const MAX_MESSAGE_CHARS = 100_000;
/** Lines at the end of a file by which a transcript is recognised. */
const PROBED_LINES = 5;
const MAX_LABEL_CHARS = 120;

const transcriptLine = z.object({ type: z.string(), uuid: z.string() });
/**
 * The blocks stay unknown here and are parsed singly later, so one odd block does not cost the
 * whole line.
 */
const assistantLine = z.object({
  type: z.literal('assistant'),
  message: z.object({ content: z.array(z.unknown()) }),
});
const textBlock = z.object({ type: z.literal('text'), text: z.string() });
const toolBlock = z.object({ type: z.literal('tool_use'), name: z.string(), input: z.unknown() });
/**
 * Input that is no object becomes an empty one, which leaves the call without a label instead of
 * throwing.
 */
const toolInput = z.record(z.string(), z.unknown()).catch({});

/** Reads only the end of the file: a window asks again and again while the task runs. */
export async function readBackgroundTaskOutput(path: string, kind: string): Promise<BackgroundTaskOutput> {
  if (kind === 'shell') return { kind: 'text', ...(await readTail(path, TEXT_TAIL_BYTES)) };

  const { text, truncated } = await readTail(path, TRANSCRIPT_TAIL_BYTES);
  const lines = text.split(/\r?\n/).filter((line) => line.trim());
  // One matching line among the last five is enough. Both a type and a uuid are needed, so
  // ordinary JSON logs with only a type stay text.
  if (lines.slice(-PROBED_LINES).some((line) => transcriptLine.safeParse(parseLine(line)).success)) {
    return { kind: 'agent', ...digestTranscript(lines), truncated };
  }
  if (text.length <= TEXT_TAIL_BYTES) return { kind: 'text', text, truncated };
  return { kind: 'text', text: dropPartialLine(text.slice(-TEXT_TAIL_BYTES)), truncated: true };
}

/** The output file that a tool result names for the task. Texts of results are not trusted with any other file. */
export function findLaunchOutputFile(toolResult: string, taskId: string): string | undefined {
  // Escaped so that the dot in an id like t.1 does not also match tx1.
  const file = `${RegExp.escape(taskId)}\\.output`;
  const announced = new RegExp(
    `(?:output_file:|Output is being written to:)\\s*(.*?[/\\\\]tasks[/\\\\]${file})(?=[.,;)]*(?:\\s|$))`,
    'i',
  );
  const path = announced.exec(toolResult)?.[1];
  if (!path || !/^(?:\/|[A-Za-z]:[/\\])/.test(path)) return undefined;
  // Checked again exactly, because the expression ignores case and would accept Tasks or another
  // spelling of the id.
  const [folder, name] = path.split(/[/\\]/).slice(-2);
  return folder === 'tasks' && name === `${taskId}.output` ? path : undefined;
}

async function readTail(path: string, maxBytes: number): Promise<{ text: string; truncated: boolean }> {
  // Before it is opened: opening a pipe would wait for its writer.
  if (!(await stat(path)).isFile()) throw new Error(`not a regular file: ${path}`);
  // The handle is closed on leaving the function, also when reading throws.
  await using file = await open(path);
  const { size } = await file.stat();
  // A file of 70,000 bytes read with a limit of 65,536 starts at 4,464; a smaller file starts at 0
  // and is read whole.
  const start = Math.max(0, size - maxBytes);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
  const text = buffer.toString('utf8', 0, bytesRead);
  return { text: start > 0 ? dropPartialLine(text) : text, truncated: start > 0 };
}

function dropPartialLine(text: string): string {
  // Without a line break indexOf gives -1, so the slice starts at 0 and the text is kept whole.
  return text.slice(text.indexOf('\n') + 1);
}

function digestTranscript(lines: readonly string[]): { message: string | null; steps: BackgroundTaskStep[] } {
  let message: string | null = null;
  const steps: BackgroundTaskStep[] = [];
  for (const block of lines.flatMap((line) => assistantLine.safeParse(parseLine(line)).data?.message.content ?? [])) {
    const text = textBlock.safeParse(block).data?.text.trim();
    // Later text replaces earlier text, but blank blocks do not, so the last real words remain.
    if (text) message = text;
    const call = toolBlock.safeParse(block).data;
    if (call) steps.push({ tool: call.name, label: describeToolCall(call.name, toolInput.parse(call.input)) });
  }
  if (message && message.length > MAX_MESSAGE_CHARS) message = `${cutText(message, MAX_MESSAGE_CHARS)}…`;
  return { message, steps: steps.slice(-MAX_STEPS) };
}

function parseLine(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    // No schema here accepts undefined, so a line cut off while being written is passed over.
    return undefined;
  }
}

function describeToolCall(name: string, input: Record<string, unknown>): string | undefined {
  const field = (key: string) => {
    const value = input[key];
    return typeof value === 'string' ? value.trim() || undefined : undefined;
  };
  const fileName = (key: string) => {
    const path = field(key);
    // Knows both separators, whatever system the task ran on.
    return path && win32.basename(path);
  };
  switch (name) {
    case 'Bash':
      return field('description') ?? firstLine(field('command'));
    case 'Read':
    case 'Write':
    case 'Edit':
    case 'MultiEdit':
      return fileName('file_path');
    case 'NotebookEdit':
      return fileName('notebook_path');
    case 'Grep':
    case 'Glob':
      return field('pattern');
    case 'WebFetch': {
      const url = field('url');
      // An address that does not parse, or has no host, is shown as it stands.
      return url && (URL.parse(url)?.hostname || url);
    }
    case 'WebSearch':
      return field('query');
    case 'Task':
    case 'Agent':
      return field('description');
    default:
      return field('_displayName') ?? field('description') ?? firstLine(field('_intent'));
  }
}

function firstLine(text: string | undefined): string | undefined {
  return text && cutText(text.split(/\r?\n/, 1)[0] ?? '', MAX_LABEL_CHARS);
}
