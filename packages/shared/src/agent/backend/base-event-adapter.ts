import { createLogger, type Logger } from '../../utils/debug.ts';
import type { ToolResultEvent, ToolStartEvent } from './events.ts';
import { parseReadCommand, type ReadCommandInfo } from './read-command.ts';

/** The MCP server under which some backends see the tools of all sources. */
const POOL_SERVER_MCP_NAME = 'sources';

/**
 * What both backends' event adapters share: turn ids, what is learned at a tool call's start and needed at its
 * result, and the tool events themselves.
 */
export abstract class BaseEventAdapter {
  protected readonly log: Logger;
  protected turnIndex = 0;
  protected currentTurnId: string | null = null;
  /** The session's folder: metadata of tool calls must not mix between sessions. */
  protected sessionDir: string | undefined;
  readonly #commandOutput = new Map<string, string>();
  readonly #readCommands = new Map<string, ReadCommandInfo>();
  readonly #blockReasons = new Map<string, string>();

  constructor(logScope: string) {
    this.log = createLogger(logScope);
  }

  /** Resets what the subclass keeps for a turn. */
  protected abstract onTurnStart(): void;

  setSessionDir(path: string): void {
    this.sessionDir = path;
  }

  startTurn(turnId?: string): void {
    this.turnIndex++;
    this.#commandOutput.clear();
    this.#readCommands.clear();
    this.#blockReasons.clear();
    this.currentTurnId = turnId ?? null;
    this.onTurnStart();
  }

  /** Why a tool call was declined, for its result. */
  setBlockReason(toolUseId: string, reason: string): void {
    this.log.warn('Block reason recorded', { toolUseId, reason });
    this.#blockReasons.set(toolUseId, reason);
  }

  /** The reason under the first key that has one; the keys are a call's id and its tool's name. */
  consumeBlockReason(...keys: string[]): string | undefined {
    const key = keys.find((candidate) => this.#blockReasons.has(candidate));
    return key === undefined ? undefined : take(this.#blockReasons, key);
  }

  /** Remembers the call as a read when its command only prints a file. */
  classifyReadCommand(toolUseId: string, command: string): ReadCommandInfo | undefined {
    const read = parseReadCommand(command);
    if (read) this.#readCommands.set(toolUseId, read);
    return read;
  }

  consumeReadCommand(toolUseId: string): ReadCommandInfo | undefined {
    return take(this.#readCommands, toolUseId);
  }

  accumulateOutput(toolUseId: string, text: string): void {
    this.#commandOutput.set(toolUseId, (this.#commandOutput.get(toolUseId) ?? '') + text);
  }

  consumeOutput(toolUseId: string): string | undefined {
    return take(this.#commandOutput, toolUseId);
  }

  /** The pool already names its tools by source, and windows look a source up by that name. */
  buildMcpToolName(server: string, tool: string): string {
    return server === POOL_SERVER_MCP_NAME && tool.includes('__') ? `mcp__${tool}` : `mcp__${server}__${tool}`;
  }

  createToolStart(
    toolUseId: string,
    toolName: string,
    input: Record<string, unknown>,
    intent?: string,
    displayName?: string,
    parentToolUseId?: string,
  ): ToolStartEvent {
    const turnId = this.currentTurnId ?? undefined;
    return { type: 'tool_start', toolName, toolUseId, input, intent, displayName, turnId, parentToolUseId };
  }

  createToolResult(
    toolUseId: string,
    toolName: string,
    result: string,
    isError: boolean,
    parentToolUseId?: string,
  ): ToolResultEvent {
    const turnId = this.currentTurnId ?? undefined;
    return { type: 'tool_result', toolUseId, toolName, result, isError, turnId, parentToolUseId };
  }

  /** Shows a shell command as the file read that it is. */
  createReadToolStart(
    toolUseId: string,
    { filePath, startLine, endLine, originalCommand }: ReadCommandInfo,
    intent?: string,
    displayName = 'Read File',
    parentToolUseId?: string,
  ): ToolStartEvent {
    const input = {
      file_path: filePath,
      offset: startLine,
      limit: endLine === undefined ? undefined : endLine - (startLine ?? 1) + 1,
      _command: originalCommand,
    };
    return this.createToolStart(toolUseId, 'Read', input, intent, displayName, parentToolUseId);
  }
}

function take<V>(map: Map<string, V>, key: string): V | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
