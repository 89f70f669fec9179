import { type Options, query, type SDKMessage, type SDKResultError } from '@anthropic-ai/claude-agent-sdk';
import { getDefaultSummarizationModel, isAdaptiveThinkingAlwaysOnModel, isClaudeModel } from '../config/models.ts';
import { messageOf } from '../utils/errors.ts';
import { withTimeLimit } from '../utils/waiting.ts';
import type { LLMQueryRequest, LLMQueryResult } from './backend/types.ts';
import { getTextCompletionOptions } from './options.ts';

export interface ClaudeQueryContext {
  /** The connection's small model. */
  miniModel: string | undefined;
  /** Credentials and address of the connection. */
  envOverrides: Record<string, string> | undefined;
  /** Ends the question's process, which otherwise repeats a failing request for minutes. */
  abortController?: AbortController | undefined;
  /** For an answer of the small model. */
  limitMs?: number | undefined;
  onDebug?: ((line: string) => void) | undefined;
}

/** A title or a shorter tool result is not worth a longer wait, and a turn may wait for it. */
const MINI_COMPLETION_LIMIT_MS = 60_000;

const DEFAULT_SYSTEM_PROMPT = 'Reply with ONLY the requested text. No explanation.';

const ERROR_SUBTYPE_LABELS: Partial<Record<string, string>> = {
  error_max_turns: 'Model stopped at max turns',
  error_max_budget_usd: 'Model stopped at budget cap',
  error_max_structured_output_retries: 'Structured output retries exhausted',
  error_during_execution: 'Model errored during execution',
};

/** One answer of the connection's small model; null when it has nothing to say. Rejects when the request fails. */
export async function runMiniCompletion(prompt: string, context: ClaudeQueryContext): Promise<string | null> {
  const { miniModel, envOverrides, abortController = new AbortController() } = context;
  const { limitMs = MINI_COMPLETION_LIMIT_MS } = context;
  if (!miniModel) throw new Error('ClaudeAgent.runMiniCompletion: config.miniModel is required');
  const messages = query({
    prompt,
    options: {
      ...getTextCompletionOptions(envOverrides),
      abortController,
      persistSession: false,
      ...leastThinking(miniModel),
      model: miniModel,
      maxTurns: 1,
      systemPrompt: DEFAULT_SYSTEM_PROMPT,
    },
  });
  const answer = consumeLlmQueryMessages(messages, context.onDebug);
  const { text, warning } = await withTimeLimit(limitMs, answer, () => {
    abortController.abort();
    throw new Error(`The model gave no answer within ${limitMs / 1000} seconds`);
  });
  // A title or a summary cut off in the middle is worse than none.
  if (warning) throw new Error(warning);
  return text || null;
}

/** Asks a model on behalf of the agent. Rejects only when nothing was answered. */
export async function queryLlm(request: LLMQueryRequest, context: ClaudeQueryContext): Promise<LLMQueryResult> {
  const { outputSchema, maxTokens } = request;
  const { abortController } = context;
  const env = {
    ...context.envOverrides,
    ...(maxTokens && { CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(maxTokens) }),
  };
  const messages = query({
    prompt: request.prompt,
    options: {
      ...getTextCompletionOptions(env),
      ...(abortController && { abortController }),
      persistSession: false,
      model: request.model ?? context.miniModel ?? getDefaultSummarizationModel(),
      maxTurns: 10,
      systemPrompt: request.systemPrompt ?? DEFAULT_SYSTEM_PROMPT,
      ...(outputSchema && { outputFormat: { type: 'json_schema', schema: outputSchema } }),
    },
  });
  const result = await consumeLlmQueryMessages(messages, context.onDebug);
  if (request.temperature === undefined) return result;
  const notApplied = `temperature ${request.temperature} was not applied: this connection does not support it`;
  return { ...result, warning: result.warning ? `${result.warning}; ${notApplied}` : notApplied };
}

/** Collects an answer. What a failing request has said so far comes with a warning. */
export async function consumeLlmQueryMessages(
  messages: AsyncIterable<SDKMessage>,
  onDebug?: (line: string) => void,
): Promise<LLMQueryResult> {
  let text = '';
  let structured: unknown;
  let warning: string | undefined;
  let hasEnded = false;
  try {
    for await (const message of messages) {
      if (message.type === 'assistant' && !message.error) {
        text += message.message.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
      }
      // The executable would repeat the request for minutes.
      if (message.type === 'system' && message.subtype === 'api_retry' && message.error === 'authentication_failed') {
        throw new Error('Authentication failed. Check the API key or sign in again.');
      }
      if (message.type !== 'result') continue;
      hasEnded = true;
      if (message.subtype === 'success') {
        if (message.is_error) throw new Error(message.result);
        structured = message.structured_output;
      } else {
        warning = summarizeSdkError(message);
        const { subtype, num_turns, stop_reason, errors = [] } = message;
        onDebug?.(
          `[queryLlm] SDK result subtype=${subtype} num_turns=${num_turns} stop_reason=${stop_reason} errors=${JSON.stringify(errors)}`,
        );
      }
      // After a failed result the stream itself fails, with less to say.
      break;
    }
    // The stream of a process that is ended early may just stop.
    if (!hasEnded) throw new Error('The process ended before its answer did');
  } catch (error) {
    onDebug?.(`[queryLlm] SDK threw: ${messageOf(error)} (accumulated ${text.length} chars of partial text)`);
    if (!text.trim()) throw error;
    warning = `Model stopped early: ${messageOf(error)}`;
  }
  const answer = structured === undefined ? text.trim() : JSON.stringify(structured, null, 2);
  return { text: answer, ...(warning && { warning }) };
}

function summarizeSdkError({ subtype, errors = [], num_turns }: SDKResultError): string {
  const label = ERROR_SUBTYPE_LABELS[subtype] ?? `Model stopped (${subtype})`;
  const reasons = errors.length > 0 ? ` — ${errors.join('; ')}` : '';
  return `${label}${reasons} (num_turns=${num_turns})`;
}

/** Other models refuse the options. */
function leastThinking(model: string): Pick<Options, 'thinking' | 'effort'> {
  if (!isClaudeModel(model)) return {};
  if (isAdaptiveThinkingAlwaysOnModel(model)) return { thinking: { type: 'adaptive' }, effort: 'low' };
  return { thinking: { type: 'disabled' } };
}
