import type { ToolMetadata } from '../ports/interceptor.ts';
import { tellsOfFailure } from '../protocol/outcomes.ts';
import { createLogger } from '../utils/debug.ts';
import { isRecord } from '../utils/records.ts';
import { textOf } from '../utils/text.ts';
import { isParentTaskTool } from '../utils/toolNames.ts';
import type { AgentEvent, ToolResultEvent, ToolStartEvent } from './backend/events.ts';

type ToolInput = Record<string, unknown>;

interface ToolUseBlock {
  id: string;
  name: string;
  input: ToolInput;
}

interface ToolResultBlock {
  tool_use_id: string;
  content?: unknown;
  is_error?: boolean | undefined;
}

interface ToolCall {
  name: string;
  /** As received, with the fields that only the application reads. */
  input: ToolInput;
}

/** Where tool blocks were found, and what their turn already knows. */
interface ToolContext {
  index: ToolIndex;
  turnId: string | undefined;
  /** The call of the sub-agent whose work this is; undefined for the session's own agent. */
  parentToolUseId: string | undefined;
}

interface ToolStartContext extends ToolContext {
  /** Calls that were announced already; new ones are added. */
  emittedStarts: Set<string>;
  /** What was noted of a call while its model message passed by. */
  lookUpMetadata: (toolUseId: string) => ToolMetadata | undefined;
}

const log = createLogger('tool-matching');

/** The tool calls of one turn. The first input that says anything stays. */
export class ToolIndex {
  readonly #calls = new Map<string, ToolCall>();

  register(toolUseId: string, name: string, input: ToolInput): void {
    const known = this.#calls.get(toolUseId);
    if (!known || (isEmpty(known.input) && !isEmpty(input))) this.#calls.set(toolUseId, { name, input });
  }

  get(toolUseId: string): ToolCall | undefined {
    return this.#calls.get(toolUseId);
  }
}

/** Announces tool calls. A call comes again, first without and then with its input; whoever listens merges by id. */
export function extractToolStarts(blocks: readonly ToolUseBlock[], context: ToolStartContext): ToolStartEvent[] {
  return blocks.flatMap((block) => {
    const { id, name, input } = block;
    context.index.register(id, name, input);
    const { intent, displayName } = readMetadata(block, context.lookUpMetadata);
    const isRepeat = context.emittedStarts.has(id);
    if (isRepeat && isEmpty(input) && !intent && !displayName) return [];
    context.emittedStarts.add(id);
    return {
      type: 'tool_start',
      toolName: name,
      toolUseId: id,
      input: stripInternalFields(input),
      intent,
      displayName,
      turnId: context.turnId,
      parentToolUseId: context.parentToolUseId,
    };
  });
}

/** Results of tool calls, each followed by the event of the work that the call left running. */
export function extractToolResults(
  blocks: readonly ToolResultBlock[],
  /** The SDK's own record of the result, for a message without result blocks. */
  toolUseResult: unknown,
  context: ToolContext,
): AgentEvent[] {
  const { index, turnId, parentToolUseId } = context;
  if (blocks.length === 0 && toolUseResult !== undefined) {
    const toolUseId = parentToolUseId ?? `fallback-${turnId ?? 'unknown'}`;
    const result = toResult({ tool_use_id: toolUseId, content: toolUseResult }, index, turnId);
    return [result, ...detectBackgroundWork(result)];
  }
  return blocks.flatMap((block) => {
    const result = toResult(block, index, turnId, parentToolUseId);
    return parentToolUseId ? [result] : [result, ...detectBackgroundWork(result)];
  });
}

/** The workflow that a transcript belongs to, "wf_..."; null for any other path. */
export function parseWorkflowIdFromTranscriptPath(path: string | undefined): string | null {
  // Within JSON text a backslash is written twice.
  return /[\\/]workflows[\\/]+(wf_[\w-]+)/.exec(path ?? '')?.[1] ?? null;
}

function readMetadata(
  { id, name, input }: ToolUseBlock,
  lookUp: ToolStartContext['lookUpMetadata'],
): { intent: string | undefined; displayName: string | undefined } {
  // Some providers join two ids with "|"; the first is the one that was noted.
  const [firstPart] = id.split('|');
  const stored = lookUp(id) ?? (firstPart && firstPart !== id ? lookUp(firstPart) : undefined);
  if (!stored) log.debug('No metadata noted for tool call', { name, id, inInput: '_intent' in input });
  const { intent, displayName } = stored ?? {
    intent: textOf(input._intent),
    displayName: textOf(input._displayName),
  };
  return { intent: intent || (name === 'Bash' ? textOf(input.description) : undefined), displayName };
}

function stripInternalFields({ _intent, _displayName, ...input }: ToolInput): ToolInput {
  return input;
}

function toResult(
  { tool_use_id: toolUseId, content, is_error }: ToolResultBlock,
  index: ToolIndex,
  turnId: string | undefined,
  parentToolUseId?: string,
): ToolResultEvent {
  const call = index.get(toolUseId);
  return {
    type: 'tool_result',
    toolUseId,
    toolName: call?.name,
    result: serializeResult(content),
    isError: is_error ?? looksLikeError(content),
    input: call?.input,
    turnId,
    parentToolUseId,
  };
}

function serializeResult(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    return '[Result contains non-serializable data]';
  }
}

function looksLikeError(value: unknown): boolean {
  if (typeof value === 'string') return tellsOfFailure(value);
  return isRecord(value) && ('error' in value || value.is_error === true);
}

/** What goes on after a call has returned; only its result text tells. */
function detectBackgroundWork({
  toolUseId,
  toolName,
  input = {},
  result,
  isError,
  turnId,
}: ToolResultEvent): AgentEvent[] {
  if (toolName === 'KillShell') {
    const shellId = textOf(input.shell_id);
    return shellId ? [{ type: 'shell_killed', shellId, turnId }] : [];
  }
  if (!toolName || !result || isError) return [];
  const intent = textOf(input._intent) ?? textOf(input.description);

  if (isParentTaskTool(toolName)) {
    const isBackgrounded =
      input.run_in_background === true || /working in the background|output_file:|async agent launched/i.test(result);
    const taskId = /agentId:\s*([\w-]+)/.exec(result)?.[1];
    return isBackgrounded && taskId ? [{ type: 'task_backgrounded', toolUseId, taskId, turnId, intent }] : [];
  }
  if (toolName === 'Bash') {
    const shellId = (/shell_id:\s*([\w-]+)/.exec(result) ?? /"backgroundTaskId":\s*"([\w-]+)"/.exec(result))?.[1];
    if (!shellId) return [];
    return [{ type: 'shell_backgrounded', toolUseId, shellId, turnId, intent, command: textOf(input.command) }];
  }
  if (toolName === 'Workflow') {
    const taskId = /Workflow launched in background\.?\s*Task ID:\s*(\S+)/i.exec(result)?.[1];
    if (!taskId) return [];
    return [
      {
        type: 'task_backgrounded',
        toolUseId,
        taskId,
        turnId,
        kind: 'workflow',
        intent: textOf(input._intent) ?? (/Summary:[ \t]*(.*)/.exec(result)?.[1]?.trim() || undefined),
        workflowId: parseWorkflowIdFromTranscriptPath(result) ?? undefined,
      },
    ];
  }
  return [];
}

function isEmpty(input: ToolInput): boolean {
  return Object.keys(input).length === 0;
}
