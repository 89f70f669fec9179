import type {
  SDKAPIRetryMessage,
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKToolProgressMessage,
  SDKUserMessage,
  SDKUserMessageReplay,
} from '@anthropic-ai/claude-agent-sdk';
import type { InterceptorPort } from '../../../ports/interceptor.ts';
import { isRecord } from '../../../utils/records.ts';
import { extractToolResults, extractToolStarts, ToolIndex } from '../../tool-matching.ts';
import { type ContextUsageSnapshot, contextAfterCompaction, contextFromClaude } from '../../usage.ts';
import { BaseEventAdapter } from '../base-event-adapter.ts';
import type { AgentEvent } from '../events.ts';
import { BackgroundTasks } from './background-tasks.ts';
import { type InputUsage, inputUsage, totalInput, turnUsage } from './turn-usage.ts';

interface ClaudeEventAdapterOptions {
  onDebug?: ((line: string) => void) | undefined;
  /** The event for an error code of the SDK. */
  mapSDKError: (code: string) => Promise<AgentEvent>;
  /**
   * The credentials were refused, the error event is on its way, and the executable goes on repeating the request for
   * minutes: interrupt the turn. Comes at most once a turn.
   */
  onAuthenticationFailed: () => void;
  toolMetadata: InterceptorPort['toolMetadataStore'];
}

/** What is forgotten when the next turn starts. */
interface TurnState {
  toolIndex: ToolIndex;
  emittedToolStarts: Set<string>;
  /** Text that waits to be known as an answer or as the words before a tool call. */
  pendingText: { messageId: string; text: string } | undefined;
  /** The message of which text has come, but not the end. */
  streamedMessageId: string | undefined;
  /** Calls of the current message; false while their input is still coming. */
  calls: Map<string, boolean>;
  /** Why the last request failed. No news unless the turn ends with it. */
  failure: AgentEvent | undefined;
  lastInput: InputUsage | undefined;
  manualCompaction: 'none' | 'requested' | 'done';
  authenticationFailed: boolean;
}

const BROKEN_TOOL_CALL_RESULT = 'The connection broke off before the call was complete.';

const DETACHED_TOOL_CALL_RESULT =
  'Still running in the background — the result goes straight to the agent when it finishes.';

/** The executable puts it before the reason for which a hook held a call back. */
const HOOK_NAME = /^PreToolUse:\S+ hook error: /;

const DEFAULT_WINDOWS_SKILLS_DIR = 'C:\\ProgramData\\ClaudeCode\\.claude\\skills';

/**
 * Turns the messages of the Claude agent SDK into agent events. One adapter serves an agent for life; each message of
 * a turn goes through `adapt`, in order.
 */
export class ClaudeEventAdapter extends BaseEventAdapter {
  /** How full the context is, as last heard. */
  contextUsage: ContextUsageSnapshot | undefined;
  /** Names of the tools that the agent has. */
  sdkTools: readonly string[] = [];
  readonly tasks = new BackgroundTasks();
  readonly #options: ClaudeEventAdapterOptions;
  #turn = newTurn();
  #contextWindow: number | undefined;

  constructor(options: ClaudeEventAdapterOptions) {
    super('claude-adapter');
    this.#options = options;
  }

  protected override onTurnStart(): void {
    this.#turn = newTurn();
  }

  /** The turn that has just started is the command "/compact". */
  expectManualCompaction(): void {
    this.#turn.manualCompaction = 'requested';
  }

  get isManualCompactionRequested(): boolean {
    return this.#turn.manualCompaction !== 'none';
  }

  /** The tool calls of the running turn. */
  get toolIndex(): ToolIndex {
    return this.#turn.toolIndex;
  }

  /** Text that the end of the stream has left over. */
  flushPending(): AgentEvent | undefined {
    return this.#completeText(false)[0];
  }

  async adapt(message: SDKMessage): Promise<AgentEvent[]> {
    if (message.type !== 'stream_event') this.#options.onDebug?.(`SDK message: ${message.type}`);
    switch (message.type) {
      case 'assistant':
        if (message.error) return this.#noteFailure(message, message.error);
        return isReplay(message) ? [] : this.#adaptAssistant(message);
      case 'stream_event':
        return this.#adaptStreamEvent(message);
      case 'user':
        return isReplay(message) ? [] : this.#adaptUser(message);
      case 'tool_progress':
        return this.#adaptToolProgress(message);
      case 'result':
        return this.#adaptResult(message);
      case 'system':
        return this.#adaptSystem(message);
      case 'auth_status':
        if (!message.error) return [];
        return [{ type: 'error', message: `Auth error: ${message.error}. Try running /auth to re-authenticate.` }];
      default:
        this.#options.onDebug?.(`Unhandled SDK message type: ${message.type}`);
        return [];
    }
  }

  get #turnId(): string | undefined {
    return this.currentTurnId || undefined;
  }

  /** What calls of a broken message have done goes back to the model all the same, and the turn goes on. */
  async #noteFailure({ parent_tool_use_id }: SDKAssistantMessage, code: string): Promise<AgentEvent[]> {
    // That of a sub-agent is told by the result of its call.
    if (!parent_tool_use_id) this.#turn.failure = await this.#options.mapSDKError(code);
    return [];
  }

  #adaptAssistant(message: SDKAssistantMessage): AgentEvent[] {
    const { id: messageId, content } = message.message;
    const parentToolUseId = message.parent_tool_use_id || undefined;
    const calls = content.filter((block) => block.type === 'tool_use');
    const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    const starts = this.#startTools(calls, parentToolUseId);

    if (parentToolUseId) {
      // A sub-agent's text comes whole, in between the session's own: it must neither replace that nor pass for it.
      if (!text) return starts;
      return [...starts, { type: 'text_complete', text, isIntermediate: true, turnId: messageId, parentToolUseId }];
    }

    for (const { id } of calls) {
      this.#turn.calls.set(id, true);
      this.tasks.noteTopLevelToolUse(id);
    }
    // The executable sends each block of a message on its own, and the rest of a broken one as another message.
    const isOther = text !== '' && this.#turn.pendingText?.messageId !== messageId;
    const earlier = isOther || calls.length > 0 ? this.#completeText() : [];
    if (text) this.#turn.pendingText = { messageId, text: (this.#turn.pendingText?.text ?? '') + text };
    return [...earlier, ...this.#readUsage(message), ...starts];
  }

  #readUsage({ message, context_usage }: SDKAssistantMessage): AgentEvent[] {
    const events: AgentEvent[] = [];
    const report = (contextUsage: ContextUsageSnapshot | undefined) => {
      if (!contextUsage) return;
      this.contextUsage = contextUsage;
      events.push({ type: 'context_usage', contextUsage });
    };
    const exact = contextFromClaude(context_usage);
    report(exact);
    const { usage } = message;
    if (!usage) return events;

    this.#turn.lastInput = inputUsage(usage);
    const inputTokens = totalInput(this.#turn.lastInput);
    events.push({ type: 'usage_update', usage: { inputTokens, contextWindow: this.#contextWindow } });
    if (exact || this.isManualCompactionRequested) return events;
    report(
      contextFromClaude({
        totalTokens: inputTokens + (usage.output_tokens ?? 0),
        rawMaxTokens: this.contextUsage?.limitTokens ?? this.#contextWindow,
        isAutoCompactEnabled: this.contextUsage?.limitKind === 'compaction',
      }),
    );
    return events;
  }

  #adaptStreamEvent({ event, parent_tool_use_id }: SDKPartialAssistantMessage): AgentEvent[] {
    const parentToolUseId = parent_tool_use_id || undefined;
    switch (event.type) {
      case 'message_start':
        return parentToolUseId || !event.message.id ? [] : this.#startMessage(event.message.id);
      case 'message_delta':
        if (parentToolUseId) return [];
        this.#turn.streamedMessageId = undefined;
        return this.#completeText(event.delta.stop_reason === 'tool_use');
      case 'content_block_delta':
        if (event.delta.type !== 'text_delta') return [];
        if (!parentToolUseId) this.#turn.streamedMessageId = this.currentTurnId ?? undefined;
        return [{ type: 'text_delta', text: event.delta.text, turnId: this.#turnId, parentToolUseId }];
      case 'content_block_start':
        if (event.content_block.type !== 'tool_use') return [];
        if (parentToolUseId) return this.#startTools([event.content_block], parentToolUseId);
        this.#turn.calls.set(event.content_block.id, false);
        // The words before a call stand above it.
        return [...this.#completeText(), ...this.#startTools([event.content_block])];
      default:
        return [];
    }
  }

  /**
   * After a message whose stream broke off, the model goes on behind the blocks that were complete. Without any, it
   * begins again.
   */
  #startMessage(id: string): AgentEvent[] {
    const { streamedMessageId: broken, calls } = this.#turn;
    const kept = this.#completeText();
    const events: AgentEvent[] = [...kept, ...this.#failBrokenCalls()];
    if (broken && kept.length === 0) events.push({ type: 'text_discard', turnId: broken });
    this.currentTurnId = id;
    this.#turn.streamedMessageId = undefined;
    this.#turn.failure = undefined;
    calls.clear();
    return events;
  }

  /** Calls whose input never came to its end did not run. */
  #failBrokenCalls(): AgentEvent[] {
    const { calls, toolIndex } = this.#turn;
    const broken = [...calls].flatMap(([id, isWhole]) => (isWhole ? [] : id));
    return broken.map((toolUseId) => ({
      type: 'tool_result',
      toolUseId,
      toolName: toolIndex.get(toolUseId)?.name,
      result: BROKEN_TOOL_CALL_RESULT,
      isError: true,
      turnId: this.#turnId,
    }));
  }

  #adaptUser(message: SDKUserMessage): AgentEvent[] {
    const { content } = message.message;
    const results =
      typeof content === 'string' ? [] : content.flatMap((block) => (block.type === 'tool_result' ? [block] : []));
    const events = extractToolResults(results, message.tool_use_result, {
      index: this.#turn.toolIndex,
      turnId: this.#turnId,
      parentToolUseId: message.parent_tool_use_id || undefined,
    });
    const wasDetached = isDetached(message.tool_use_result);
    return events.map((event) => {
      if (event.type !== 'tool_result') return event;
      if (wasDetached) return { ...event, result: DETACHED_TOOL_CALL_RESULT, isError: false };
      return { ...event, result: event.result.replace(HOOK_NAME, '') };
    });
  }

  #adaptToolProgress(message: SDKToolProgressMessage): AgentEvent[] {
    const { tool_use_id: id, tool_name: name, elapsed_time_seconds: elapsedSeconds } = message;
    const parentToolUseId = message.parent_tool_use_id || undefined;
    const events: AgentEvent[] = [];
    if (elapsedSeconds !== undefined) {
      events.push({ type: 'task_progress', toolUseId: parentToolUseId ?? id, elapsedSeconds, turnId: this.#turnId });
    }
    // While a hook holds a call back, as for the user's permission, the hook's own id stands around that of the call.
    const heartbeatOf = /^(?:hook-\w+-)?(.*)-heartbeat-\d+$/s.exec(id)?.[1];
    const isHeartbeat = heartbeatOf !== undefined && (!parentToolUseId || heartbeatOf === parentToolUseId);
    // The only news of a call inside a sub-agent may be that it runs.
    if (!isHeartbeat && !this.#turn.emittedToolStarts.has(id)) {
      events.push(...this.#startTools([{ id, name, input: {} }], parentToolUseId));
    }
    return events;
  }

  #adaptResult(message: SDKResultMessage): AgentEvent[] {
    const errors = message.subtype === 'success' ? undefined : message.errors;
    this.log.info(`result message: subtype=${message.subtype}, errors=${JSON.stringify(errors) ?? 'none'}`);

    const events: AgentEvent[] = [];
    const isSuccess = message.subtype === 'success' && !message.is_error;
    if (this.#turn.manualCompaction === 'done' && isSuccess) {
      events.push({ type: 'info', message: 'Compacted Conversation', compactionTrigger: 'manual' });
    } else if (this.isManualCompactionRequested) {
      events.push({ type: 'compaction_failed' });
    }
    // A turn that was interrupted ends in an error of which only the executable's makers have any use.
    const wasInterrupted =
      message.terminal_reason === 'aborted_streaming' || message.terminal_reason === 'aborted_tools';
    if (!wasInterrupted) {
      const { failure } = this.#turn;
      events.push(...this.#failBrokenCalls());
      if (failure) events.push(...this.#completeText(), failure);
      if (message.subtype !== 'success') {
        const text = errors?.join(', ') ?? 'Query failed';
        events.push(buildWindowsSkillsDirError(text) ?? { type: 'error', message: text });
      }
    }
    const usage = turnUsage(message, this.#turn.lastInput);
    this.#contextWindow = usage.contextWindow ?? this.#contextWindow;
    events.push({ type: 'complete', usage });
    return events;
  }

  async #adaptSystem(message: Extract<SDKMessage, { type: 'system' }>): Promise<AgentEvent[]> {
    switch (message.subtype) {
      case 'init':
        this.sdkTools = message.tools;
        this.#options.onDebug?.(`SDK init: captured ${message.tools.length} tools`);
        return [];
      case 'compact_boundary':
        return this.#adaptCompaction(message.compact_metadata);
      case 'status':
        return message.status === 'compacting' ? [{ type: 'status', message: 'Compacting conversation...' }] : [];
      case 'api_retry':
        return this.#adaptRetry(message);
      default:
        return this.tasks.adapt(message, { turnId: this.#turnId, toolIndex: this.toolIndex });
    }
  }

  #adaptCompaction({ trigger, post_tokens }: { trigger: 'manual' | 'auto'; post_tokens?: number }): AgentEvent[] {
    this.contextUsage = contextAfterCompaction(post_tokens, this.contextUsage);
    const usage: AgentEvent = { type: 'context_usage', contextUsage: this.contextUsage };
    if (this.isManualCompactionRequested && trigger === 'manual') {
      // Reported once the turn has ended well: a plan may wait for it.
      this.#turn.manualCompaction = 'done';
      return [usage];
    }
    return [usage, { type: 'info', message: 'Compacted Conversation', compactionTrigger: 'auto' }];
  }

  async #adaptRetry(message: SDKAPIRetryMessage): Promise<AgentEvent[]> {
    if (message.error !== 'authentication_failed') return [{ type: 'status', message: describeRetry(message) }];
    if (this.#turn.authenticationFailed) return [];
    this.#turn.authenticationFailed = true;
    const failure = await this.#options.mapSDKError(message.error);
    this.#options.onAuthenticationFailed();
    return [failure];
  }

  #startTools(blocks: readonly { id: string; name: string; input: unknown }[], parentToolUseId?: string): AgentEvent[] {
    const calls = blocks.map(({ id, name, input }) => ({ id, name, input: isRecord(input) ? input : {} }));
    return extractToolStarts(calls, {
      index: this.#turn.toolIndex,
      emittedStarts: this.#turn.emittedToolStarts,
      turnId: this.#turnId,
      parentToolUseId,
      lookUpMetadata: (toolUseId) => this.#options.toolMetadata.get(toolUseId, this.sessionDir),
    });
  }

  #completeText(isIntermediate = this.#turn.calls.size > 0): AgentEvent[] {
    const text = this.#turn.pendingText?.text;
    this.#turn.pendingText = undefined;
    return text ? [{ type: 'text_complete', text, isIntermediate, turnId: this.#turnId }] : [];
  }
}

/** On Windows the executable fails over a folder that its installation may lack. Undefined for any other text. */
export function buildWindowsSkillsDirError(text: string): AgentEvent | undefined {
  if (!text.includes('ENOENT') || !text.includes('skills')) return undefined;
  const path = /scandir\s+'([^']+)'/.exec(text)?.[1] ?? DEFAULT_WINDOWS_SKILLS_DIR;
  return {
    type: 'typed_error',
    error: {
      code: 'unknown_error',
      title: 'Windows Setup Required',
      message: `The SDK requires a directory that doesn't exist: ${path} — Create this folder in File Explorer, then restart the app.`,
      details: ['PowerShell (run as Administrator):', `New-Item -ItemType Directory -Force -Path "${path}"`],
      actions: [],
      canRetry: true,
      originalError: text,
    },
  };
}

function newTurn(): TurnState {
  return {
    toolIndex: new ToolIndex(),
    emittedToolStarts: new Set(),
    pendingText: undefined,
    streamedMessageId: undefined,
    calls: new Map(),
    failure: undefined,
    lastInput: undefined,
    manualCompaction: 'none',
    authenticationFailed: false,
  };
}

/** Why the user waits, and how long. */
function describeRetry({ error, error_status, attempt, max_retries, retry_delay_ms }: SDKAPIRetryMessage): string {
  const reasons: Partial<Record<SDKAPIRetryMessage['error'], string>> = {
    rate_limit: 'Rate limit reached',
    overloaded: 'The AI provider is overloaded',
    server_error: 'The AI provider has a problem',
  };
  const reason = reasons[error] ?? (error_status === null ? 'Connection to the AI provider failed' : 'Request failed');
  // The text stays while the new attempt runs: a short wait would soon be over, and still be announced.
  const seconds = Math.ceil(retry_delay_ms / 1000);
  const delay = seconds < 30 ? '' : seconds < 120 ? ` in ${seconds} s` : ` in ${Math.ceil(seconds / 60)} min`;
  return `${reason}. Trying again${delay} (${attempt} of ${max_retries})...`;
}

/** The message was said in an earlier run and is only repeated. */
function isReplay(message: SDKAssistantMessage | SDKUserMessage | SDKUserMessageReplay): boolean {
  return 'isReplay' in message && message.isReplay === true;
}

/** The call goes on while the turn does. */
function isDetached(toolUseResult: unknown): boolean {
  return isRecord(toolUseResult) && toolUseResult.detachedToolCall === true;
}
