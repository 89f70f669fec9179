import { getSessionMessages, type SDKMessage, type SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import { formatPreferencesForPrompt } from '../../../config/preferences.ts';
import type { ThinkingLevel } from '../../../config/thinking-levels.ts';
import { getSessionPath } from '../../../sessions/paths.ts';
import type { FileAttachment } from '../../../utils/files.ts';
import { SourceActivationDrainController } from '../../core/source-activation-drain.ts';
import { isExistingDirectory } from '../../spawn-helpers.ts';
import type { AgentEvent } from '../events.ts';
import type { MiniAgentConfig } from '../types.ts';
import type { ClaudeState, LiveQuery, RunningTurn } from './agent-state.ts';
import {
  beginLiveTurn,
  endLiveQuery,
  startLiveQuery,
  syncSettings,
  type TurnSettings,
  whenProcessEnded,
} from './live-query.ts';
import {
  buildMcpServers,
  buildQueryOptions,
  listSourceTools,
  readPromptInputs,
  resolveSpawnCwd,
  toSdkModel,
} from './query-options.ts';
import {
  failPreparation,
  type RunProgress,
  recoverAtEnd,
  recoverFromFailure,
  recoverFromStaleFork,
  type TurnRun,
} from './recovery.ts';
import { clearHandoff, forceAbort, stopTurn } from './stop.ts';
import { resolveClaudeThinkingOptions } from './thinking.ts';
import { processEvent } from './turn-events.ts';
import { buildSDKUserMessage, textBlock, toSDKUserMessage } from './user-message.ts';

export interface TurnRequest {
  /** The user's message with everything that goes with it. */
  text: string;
  attachments: FileAttachment[];
  thinkingLevel: ThinkingLevel;
  mini: MiniAgentConfig;
  isRetry: boolean;
}

type Attempt = AsyncGenerator<AgentEvent, TurnRun | undefined>;

const BRANCH_HINT = `<branch_context>
This is a branched conversation. All prior messages in this conversation are part of your shared context with the user. When the user refers to "this conversation" or asks what you discussed, include the full conversation history — not just messages after the branch point.
</branch_context>`;

/**
 * One turn of the agent, with its repetitions after a failure that could be mended. It ends in `complete`, except when a
 * source was activated: then the session manager sends the message again.
 */
export async function* runClaudeTurn(state: ClaudeState, request: TurnRequest): AsyncGenerator<AgentEvent, void> {
  const turn: RunningTurn = {
    abortReason: null,
    whenAborted: Promise.withResolvers(),
    handoff: null,
    hadMedia: request.attachments.some(({ type }) => type === 'image' || type === 'pdf'),
    requestError: undefined,
    credentialsRefused: false,
  };
  state.turn = turn;
  try {
    let run: TurnRun | undefined = { text: request.text, isRetry: request.isRetry };
    while (run) {
      run = yield* attempt(state, turn, request, run);
      // The message that failed introduced them; the next one has to do so again.
      if (run) state.host.sourceManager.resetSeenSources();
    }
  } finally {
    clearHandoff(turn);
    if (state.turn === turn) {
      // Nobody reads on, but the process still works on the turn.
      if (state.live?.turn?.channel) stopTurn(state);
      if (!state.keepsProcess) endLiveQuery(state, 'turn-end');
      state.turn = null;
    }
  }
}

async function* attempt(state: ClaudeState, turn: RunningTurn, request: TurnRequest, run: TurnRun): Attempt {
  const { host, adapter, fork } = state;
  const pinned = state.pinned ?? readPromptInputs(host);
  state.pinned = pinned;
  if (!state.toldPreferencesChanged && formatPreferencesForPrompt() !== pinned.preferences) {
    state.toldPreferencesChanged = true;
    yield {
      type: 'info',
      message: 'Note: Your preferences changed since this session started. Start a new session to apply changes.',
    };
  }
  if (!run.text.trim() && request.attachments.length === 0) {
    yield { type: 'error', message: 'Cannot send empty message' };
    yield { type: 'complete' };
    return undefined;
  }
  if (!run.isRetry && fork?.cwd && !isExistingDirectory(fork.cwd)) {
    return yield* recoverFromStaleFork(
      state,
      run,
      'Branch source unavailable on this machine, restoring context from history...',
    );
  }

  state.stderr.length = 0;
  const progress: RunProgress = {
    resumed: state.conversationId !== null || fork !== null,
    answered: false,
    succeeded: false,
    lost: undefined,
  };
  let prepared: PreparedTurn;
  try {
    prepared = await prepareTurn(state, turn, request, run);
  } catch (error) {
    return yield* turn.abortReason ? endAborted(state, turn) : failPreparation(error);
  }
  const { message, getProcess } = prepared;
  if (turn.abortReason) {
    const { content } = message.message;
    if (typeof content !== 'string') state.unheard.push(...content);
    return yield* endAborted(state, turn);
  }

  adapter.setSessionDir(getSessionPath(host.config.workspace.rootPath, host.sessionId));
  adapter.startTurn();
  if (compactCommandOf(request, run)) adapter.expectManualCompaction();
  try {
    const messages = beginLiveTurn(state, getProcess(), message);
    const isOver = yield* passMessages(state, turn, run, progress, messages);
    if (isOver) return undefined;
  } catch (error) {
    if (!turn.abortReason) return yield* recoverFromFailure(state, run, progress, error);
  }
  if (turn.abortReason) return yield* endAborted(state, turn);

  const next = yield* recoverAtEnd(state, run, progress);
  if (next) return next;
  yield* flushText(state);
  return undefined;
}

interface PreparedTurn {
  message: SDKUserMessage;
  /** Starts it when none runs. */
  getProcess: () => LiveQuery;
}

/** Builds the message and gets everything ready to answer it. Nothing has reached the model yet. */
async function prepareTurn(
  state: ClaudeState,
  turn: RunningTurn,
  request: TurnRequest,
  run: TurnRun,
): Promise<PreparedTurn> {
  const { host } = state;
  const { attachments, mini } = request;
  const command = compactCommandOf(request, run);
  const text = state.fork ? `${BRANCH_HINT}\n\n${run.text}` : run.text;
  const model = host.getModel();
  const settings: TurnSettings = {
    model: toSdkModel(host, model),
    thinking: resolveClaudeThinkingOptions({ level: request.thinkingLevel, model, minimize: mini.minimizeThinking }),
    sourceTools: listSourceTools(host),
    createServers: () => buildMcpServers(host, mini),
  };
  const message = command ? toSDKUserMessage(command) : await buildSDKUserMessage(host, text, attachments);

  // The process answers all messages that wait for it as one. A turn that was stopped may still take a while.
  await Promise.race([state.live?.turn?.ended.promise, turn.whenAborted.promise]);
  await syncSettings(state, settings);
  const { live } = state;
  if (live) return { message, getProcess: () => live };
  await whenProcessEnded(state);
  if (!command) state.unheard.push(...(await findUnwrittenMessages(state, run)).map(textBlock));
  const options = await buildQueryOptions(state, state.pinned ?? readPromptInputs(host), settings, mini);
  return { message, getProcess: () => startLiveQuery(state, options, settings) };
}

/** A process that ended early may have left messages out of the conversation that the next one resumes. */
async function findUnwrittenMessages(state: ClaudeState, { isRetry }: TurnRun): Promise<string[]> {
  const { host, conversationId, fork, unheard } = state;
  const texts = host.config.getUnheardMessages?.() ?? [];
  // A repeated attempt has them in its text.
  if (isRetry || fork || texts.length === 0) return [];
  const written = conversationId ? await getSessionMessages(conversationId, { dir: resolveSpawnCwd(state) }) : [];
  // It can't be resumed, and the new one will be told all that is known of it.
  if (conversationId && written.length === 0) return [];
  const known = JSON.stringify([written, unheard]);
  return texts.filter((text) => !known.includes(JSON.stringify(text).slice(1, -1)));
}

/** True when the turn is over with nothing more to say. */
async function* passMessages(
  state: ClaudeState,
  turn: RunningTurn,
  run: TurnRun,
  progress: RunProgress,
  messages: AsyncIterable<SDKMessage>,
): AsyncGenerator<AgentEvent, boolean> {
  const drain = new SourceActivationDrainController('batch-boundary');
  for await (const message of messages) {
    noteProgress(progress, message);
    adoptConversation(state, message);
    turn.requestError = requestErrorOf(message) ?? turn.requestError;
    for (const event of await state.adapter.adapt(message)) {
      if (yield* processEvent(state, turn, run, progress, drain, event)) return true;
    }
    if (turn.credentialsRefused) {
      // The next turn brings other credentials, which a running process would not take.
      endLiveQuery(state, 'credentials-refused');
      yield { type: 'complete' };
      return true;
    }
    const activated = drain.shouldFireAtBoundary();
    if (activated) {
      yield activated;
      forceAbort(state, 'source_activated');
      return true;
    }
  }
  return false;
}

async function* endAborted(state: ClaudeState, turn: RunningTurn): Attempt {
  yield* flushText(state);
  if (turn.abortReason === 'user_stop') yield { type: 'status', message: 'Interrupted' };
  yield { type: 'complete' };
  return undefined;
}

function* flushText({ adapter }: ClaudeState): Generator<AgentEvent, void> {
  const text = adapter.flushPending();
  if (text) yield text;
}

function noteProgress(progress: RunProgress, message: SDKMessage): void {
  if (message.type === 'assistant') progress.answered ||= message.message.content.length > 0;
  else if (message.type === 'stream_event') {
    progress.answered ||= message.event.type === 'content_block_delta' || message.event.type === 'message_start';
  } else if (message.type === 'result') {
    progress.succeeded = message.subtype === 'success' && !message.is_error;
  }
}

function adoptConversation(state: ClaudeState, message: SDKMessage): void {
  const id = 'session_id' in message ? message.session_id : undefined;
  // A conversation that could not be opened ends in an error under an id that exists nowhere.
  const isFailure = message.type === 'result' && message.is_error;
  if (!id || id === state.conversationId || isFailure) return;
  state.conversationId = id;
  state.fork = null;
  state.host.config.onSdkSessionIdUpdate?.(id);
}

function requestErrorOf(message: SDKMessage): string | undefined {
  if (message.type !== 'assistant' || !message.error) return undefined;
  return message.message.content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}

/** The one command that goes to the process as it is; it knows it in small letters only. */
function compactCommandOf({ attachments }: TurnRequest, { text }: TurnRun): string | undefined {
  const command = /^\/compact(?=\s|$)(.*)/is.exec(text.trim());
  return command && attachments.length === 0 ? `/compact${command[1]}` : undefined;
}
