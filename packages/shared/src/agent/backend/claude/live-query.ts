import {
  type McpSdkServerConfigWithInstance,
  type Options,
  type Query,
  query,
  type SDKMessage,
  type SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk';
import { createLogger } from '../../../utils/debug.ts';
import { messageOf } from '../../../utils/errors.ts';
import { withTimeLimit } from '../../../utils/waiting.ts';
import type { ClaudeState, LiveQuery } from './agent-state.ts';
import { PushableStream } from './pushable-stream.ts';
import { type ClaudeThinkingOptions, claudeThinkingKey } from './thinking.ts';

/** How long a turn waits for the running process to take its model and thinking. */
const LIVE_UPDATE_TIMEOUT_MS = 2000;

/**
 * Switches thinking on, whatever the process was told before; models that think by effort take no number. To clear the
 * limit instead would bring back what the process was started with, which may be no thinking at all.
 */
const FULL_THINKING_TOKENS = 31_999;

/** Longer than a process needs to write down its conversation; background work may hold it up. */
const PROCESS_END_LIMIT_MS = 1000;

const log = createLogger('claude-agent');

/** The agent's process ended before the turn did. */
export class ProcessEndedError extends Error {
  constructor(reason: string) {
    super(`The agent's process ended in the middle of the turn (${reason})`);
    this.name = 'ProcessEndedError';
  }
}

/** What may change from turn to turn while one process serves them all. */
export interface TurnSettings {
  model: string;
  thinking: ClaudeThinkingOptions;
  /** Names of the sources' tools; another text means other tools. */
  sourceTools: string;
  createServers: () => Record<string, McpSdkServerConfigWithInstance>;
}

/** Starts the process that serves the coming turns. It keeps these options; only the settings follow each turn. */
export function startLiveQuery(state: ClaudeState, options: Options, settings: TurnSettings): LiveQuery {
  const input = new PushableStream<SDKUserMessage>();
  const controller = new AbortController();
  const live: LiveQuery = {
    query: query({ prompt: input, options: { ...options, abortController: controller } }),
    input,
    controller,
    thinkingKey: claudeThinkingKey(settings.thinking),
    model: settings.model,
    sourceTools: settings.sourceTools,
    turn: null,
  };
  state.live = live;
  state.processEnded = consume(state, live);
  return live;
}

/** Gives the messages of the turn that the user's message begins. */
export function beginLiveTurn(state: ClaudeState, live: LiveQuery, message: SDKUserMessage): AsyncIterable<SDKMessage> {
  if (live.input.isEnded) throw new ProcessEndedError('before the message');
  // Before the message: its first answer must find the channel.
  const channel = new PushableStream<SDKMessage>();
  live.turn = { message, channel, taken: Promise.withResolvers(), ended: Promise.withResolvers(), fallback: undefined };
  live.input.push(withUnheard(state, message));
  return channel;
}

/** A command of the process takes no context; what the model has not heard waits for the next message. */
function withUnheard(state: ClaudeState, message: SDKUserMessage): SDKUserMessage {
  const { content } = message.message;
  if (typeof content === 'string') return message;
  return { ...message, message: { role: 'user', content: [...state.unheard.splice(0), ...content] } };
}

/** The only reader of a process's messages, from its start to its end: a full pipe would stall the process. */
async function consume(state: ClaudeState, live: LiveQuery): Promise<void> {
  let failure: unknown;
  try {
    for await (const message of live.query) {
      if (state.live === live) deliver(state, live, message);
    }
  } catch (error) {
    failure = error;
    state.host.debug(`[bg-lifecycle] persistent consumer error: ${messageOf(error)}`);
  }
  if (state.live === live) endLiveQuery(state, 'consumer-exit', failure);
}

function deliver(state: ClaudeState, live: LiveQuery, message: SDKMessage): void {
  // A turn that the process gave itself ends too, but not the one that the user waits for.
  if (message.type === 'result' && message.origin?.kind === 'task-notification') return;
  const { turn } = live;
  // It also begins prompts of its own, but asks the model nothing for those.
  if (message.type === 'system' && message.subtype === 'status') turn?.taken.resolve();
  if (turn?.channel) turn.channel.push(message);
  else routeBackgroundMessage(state, message);
  if (message.type !== 'result') return;
  turn?.channel?.end();
  closeLiveTurn(live);
}

function closeLiveTurn(live: LiveQuery): void {
  clearTimeout(live.turn?.fallback);
  live.turn?.ended.resolve();
  live.turn = null;
}

/** A message that belongs to no turn: news of background work, or a remainder of a stopped turn. */
function routeBackgroundMessage(state: ClaudeState, message: SDKMessage): void {
  const { adapter, host } = state;
  const events = adapter.tasks.adapt(message, { turnId: undefined, toolIndex: adapter.toolIndex });
  for (const event of events) state.backgroundSink?.(event);
  if (events.length > 0) return;
  const subtype = 'subtype' in message ? message.subtype : '';
  host.debug(`[bg-lifecycle] dropping expected between-turns message: ${message.type}/${subtype}`);
}

/** Ends the agent's process, if there is one, and with it the background work. A turn that still waits for it fails. */
export function endLiveQuery(state: ClaudeState, reason: string, failure?: unknown): void {
  const { live } = state;
  if (!live) return;
  log.debug(`[bg-lifecycle] teardownPersistentQuery (${reason})`, state.host.sessionId);
  state.live = null;
  // Otherwise the process goes on with the turn, and its tools, for a few seconds.
  if (live.turn) live.query.interrupt().catch(() => {});
  live.input.end();
  live.controller.abort();
  live.turn?.channel?.fail(failure ?? new ProcessEndedError(reason));
  closeLiveTurn(live);
}

/** Two processes with the same conversation would lose what one of them adds to it. */
export function whenProcessEnded(state: ClaudeState): Promise<void> {
  return withTimeLimit(PROCESS_END_LIMIT_MS, state.processEnded, () => {});
}

/** False without a process: no background task can be running then. */
export async function stopBackgroundTask(state: ClaudeState, taskId: string): Promise<boolean> {
  if (!state.live) return false;
  await state.live.query.stopTask(taskId);
  return true;
}

/**
 * Tells the running process how the next turn wants it. A turn never fails over that: thinking is applied again next
 * time, and a process that takes neither the model nor the tools is ended.
 */
export async function syncSettings(state: ClaudeState, settings: TurnSettings): Promise<void> {
  const { live } = state;
  if (!live) return;
  const { model, thinking, sourceTools, createServers } = settings;
  const refusal =
    (live.model !== model && (await within(LIVE_UPDATE_TIMEOUT_MS, live.query.setModel(model)))) ||
    (live.sourceTools !== sourceTools &&
      (await within(LIVE_UPDATE_TIMEOUT_MS, live.query.setMcpServers(createServers()))));
  if (refusal) {
    log.warn(`[chat] The live query did not take the model or the tools: ${refusal}`);
    if (state.live === live) endLiveQuery(state, 'settings-refused');
    return;
  }
  live.model = model;
  live.sourceTools = sourceTools;

  const key = claudeThinkingKey(thinking);
  if (live.thinkingKey === key) return;
  const failure = await within(LIVE_UPDATE_TIMEOUT_MS, applyThinking(live.query, thinking));
  live.thinkingKey = failure ? null : key;
  if (failure) log.debug(`[chat] Could not apply thinking to the live query; trying again next turn: ${failure}`);
}

async function applyThinking(running: Query, options: ClaudeThinkingOptions): Promise<void> {
  if (options.thinking?.type === 'disabled') {
    await running.setMaxThinkingTokens(0);
  } else if (options.effort) {
    await running.setMaxThinkingTokens(FULL_THINKING_TOKENS);
    await running.applyFlagSettings({ effortLevel: options.effort });
  } else if (options.maxThinkingTokens !== undefined) {
    await running.setMaxThinkingTokens(options.maxThinkingTokens);
  }
}

/** Why the work did not get done in time; undefined when it did. */
function within(limitMs: number, work: Promise<unknown>): Promise<string | undefined> {
  const done = work.then(
    () => undefined,
    (error: unknown) => messageOf(error),
  );
  return withTimeLimit(limitMs, done, () => `no answer within ${limitMs} ms`);
}
