import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { getLlmConnection } from '../../../config/llm-storage.ts';
import { createLogger } from '../../../utils/debug.ts';
import { messageOf } from '../../../utils/errors.ts';
import { runErrorDiagnostics } from '../../diagnostics.ts';
import { type AgentError, createAgentError, type ErrorCode, parseError } from '../../errors.ts';
import { resetClaudeConfigCheck } from '../../options.ts';
import { extractSdkReportedBinaryPath, isExistingDirectory, isSpawnEnoent } from '../../spawn-helpers.ts';
import { generateConversationSummary } from '../../titles.ts';
import type { AgentEvent } from '../events.ts';
import { resolveClaudeBinaryPath } from '../runtime-paths.ts';
import type { ClaudeState, ConversationFork } from './agent-state.ts';
import { getCapturedApiError } from './api-errors.ts';
import { buildWindowsSkillsDirError } from './event-adapter.ts';
import { endLiveQuery, ProcessEndedError } from './live-query.ts';
import { resolveSpawnCwd } from './query-options.ts';

/** One attempt at the turn. */
export interface TurnRun {
  text: string;
  /** The last attempt: what fails now is shown to the user. */
  isRetry: boolean;
  /** The process of the attempt before ended without an answer. */
  hasNewProcess?: boolean;
}

/** What an attempt has come to. */
export interface RunProgress {
  /** It went on with a conversation that was there before. */
  readonly resumed: boolean;
  /** The model has answered something. */
  answered: boolean;
  /** The process has ended the turn well. */
  succeeded: boolean;
  /** What the process did not find in order when it started: the user sees the recovery instead of its error. */
  lost: 'conversation' | 'branch-point' | 'configuration' | undefined;
}

/** The events that tell the user, then the next attempt; undefined when the turn is over. */
type Recovery = AsyncGenerator<AgentEvent, TurnRun | undefined>;

const CONVERSATION_LOST = 'No conversation found with session ID';
const BRANCH_POINT_LOST = 'No message found with message.uuid';

/** The executable may just be exchanged for a newer one. */
const SPAWN_RETRY_DELAY_MS = 2000;

/** Whole words: an id in the text may hold the same digits. */
const REFUSED_REQUEST: readonly RegExp[] = [
  /unauthorized|\b401\b|authentication failed|invalid (?:x-)?api[- ]key/,
  /\b429\b|rate limit|too many requests/,
  /\b402\b|payment required|billing/,
];

const log = createLogger('claude-agent');

/** True for an event of an attempt that did not get under way: the user sees the recovery instead. */
export function absorbStartError(run: TurnRun, progress: RunProgress, event: AgentEvent): boolean {
  if (run.isRetry || progress.answered) return false;
  if (event.type === 'complete') return progress.lost !== undefined;
  const lost = event.type === 'error' ? findLost(event.message, progress.resumed) : undefined;
  progress.lost ??= lost;
  return lost !== undefined;
}

function findLost(message: string, resumed: boolean): RunProgress['lost'] {
  if (isBrokenConfig(message.toLowerCase(), '')) return 'configuration';
  if (!resumed) return undefined;
  if (message.includes(CONVERSATION_LOST)) return 'conversation';
  return message.includes(BRANCH_POINT_LOST) ? 'branch-point' : undefined;
}

/** After the last message of an attempt. Undefined leaves the turn as it is. */
export async function* recoverAtEnd(state: ClaudeState, run: TurnRun, progress: RunProgress): Recovery {
  if (run.isRetry) return undefined;
  if (progress.lost === 'configuration') return yield* repairConfig(state, run);
  if (!progress.resumed) return undefined;
  if (progress.lost === 'branch-point' && state.fork?.turnId) return yield* forkFromEnd(state, run, state.fork);
  // A compaction succeeds without a word.
  if (progress.answered || progress.succeeded) return undefined;
  return yield* startAgain(state, run, 'Restoring conversation context...');
}

/** After an attempt that failed. Always ends the turn or gives the next attempt. */
export async function* recoverFromFailure(
  state: ClaudeState,
  run: TurnRun,
  progress: RunProgress,
  error: unknown,
): Recovery {
  const raw = messageOf(error);
  const text = raw.toLowerCase();
  const stderr = state.stderr.join('\n');

  if (progress.resumed && !run.isRetry && `${raw}\n${stderr}`.includes(CONVERSATION_LOST)) {
    return yield* startAgain(state, run, 'Session expired, restoring context...');
  }

  if (REFUSED_REQUEST.some((pattern) => pattern.test(text))) {
    return yield* fail({ type: 'typed_error', error: parseError(raw) });
  }

  if (!run.isRetry && isBrokenConfig(text, stderr)) return yield* repairConfig(state, run);

  if (isSpawnEnoent({ ...errorCodeOf(error), rawErrorMsg: raw, stderr })) {
    return yield* recoverFromMissingFile(state, run, raw, stderr);
  }

  if (text.includes('process exited with code')) {
    const knownError = buildWindowsSkillsDirError(stderr || raw);
    return yield* fail(knownError ?? { type: 'typed_error', error: await diagnose(state, raw, stderr) });
  }

  // Never a second time once tools may have acted.
  if (!run.isRetry && !progress.answered) {
    const isProcessGone = error instanceof ProcessEndedError || text.includes('process terminated by signal');
    // The conversation is as it was, if it was written at all.
    if (isProcessGone && !run.hasNewProcess) return { ...run, hasNewProcess: true };
    if (progress.resumed && !isProcessGone) {
      const isAboutSession = /session|resume/.test(text);
      return yield* startAgain(
        state,
        run,
        isAboutSession ? 'Conversation sync failed, restoring context...' : 'Request failed, retrying with context...',
      );
    }
  }
  return yield* fail({ type: 'error', message: raw });
}

/** An attempt that failed before there was a process. */
export async function* failPreparation(error: unknown): Recovery {
  const known = parseError(error);
  return yield* fail(
    known.code === 'unknown_error'
      ? { type: 'error', message: messageOf(error) }
      : { type: 'typed_error', error: known },
  );
}

/** The parent conversation of a branch cannot be continued on this machine: a summary takes its place. */
export async function* recoverFromStaleFork(state: ClaudeState, run: TurnRun, notice: string): Recovery {
  endLiveQuery(state, 'recovery');
  forgetConversation(state);
  state.host.config.onBranchForkInvalidated?.();
  const summary = await summarizeBranch(state);
  yield { type: 'info', message: notice };
  return { text: summary ? withBranchSummary(summary, run.text) : withRecoveryContext(state, run.text), isRetry: true };
}

/** The next message begins a new conversation, with a system prompt of its own time. */
export function forgetConversation(state: ClaudeState): void {
  state.conversationId = null;
  state.fork = null;
  state.pinned = null;
  state.toldPreferencesChanged = false;
}

/** What the parent said after the branch point comes along; the branch's own messages tell where it goes on. */
async function* forkFromEnd(state: ClaudeState, run: TurnRun, fork: ConversationFork): Recovery {
  yield {
    type: 'info',
    message: 'Branch point was compacted on server, retrying with nearest available context...',
  };
  endLiveQuery(state, 'recovery');
  state.fork = { ...fork, turnId: undefined };
  return run;
}

/** The next process repairs the file before it starts; the conversation is as it was. */
async function* repairConfig(state: ClaudeState, run: TurnRun): Recovery {
  yield { type: 'info', message: 'Repairing configuration file...' };
  endLiveQuery(state, 'recovery');
  resetClaudeConfigCheck();
  return { ...run, isRetry: true };
}

async function* startAgain(state: ClaudeState, run: TurnRun, notice: string): Recovery {
  if (state.fork) {
    return yield* recoverFromStaleFork(state, run, 'Branch fork failed, restoring context from history...');
  }
  // Otherwise the message would go to the process that has just failed.
  endLiveQuery(state, 'recovery');
  forgetConversation(state);
  state.host.clearSessionForRecovery();
  yield { type: 'info', message: notice };
  return { text: withRecoveryContext(state, run.text), isRetry: true };
}

async function* recoverFromMissingFile(state: ClaudeState, run: TurnRun, raw: string, stderr: string): Recovery {
  const cwd = resolveSpawnCwd(state);
  const binary = extractSdkReportedBinaryPath(raw) ?? resolveClaudeBinaryPath();
  const hasCwd = isExistingDirectory(cwd);
  const hasBinary = binary !== undefined && existsSync(binary);
  if (run.isRetry) {
    const error =
      !hasCwd && hasBinary
        ? {
            ...createAgentError('sdk_cwd_missing', raw),
            details: [`Subprocess cwd: ${cwd}`, `Binary: ${binary} (exists)`],
          }
        : {
            ...createAgentError('sdk_binary_missing', raw),
            details: [
              binary ? `Expected binary: ${binary}` : 'Binary path: unknown',
              `Subprocess cwd: ${cwd} (${hasCwd ? 'exists' : 'missing'})`,
            ],
          };
    return yield* fail({ type: 'typed_error', error });
  }
  log.warn('[ClaudeAgent] spawn ENOENT, retrying in 2s', {
    sessionId: state.host.sessionId,
    cwd,
    binary,
    stderr: stderr.slice(0, 200),
  });
  yield { type: 'info', message: 'Reconnecting after update...' };
  endLiveQuery(state, 'recovery');
  await wait(SPAWN_RETRY_DELAY_MS);
  return { ...run, isRetry: true };
}

async function* fail(event: AgentEvent): Recovery {
  yield event;
  yield { type: 'complete' };
  return undefined;
}

function withRecoveryContext({ host }: ClaudeState, text: string): string {
  return (host.buildRecoveryContext() ?? '') + text;
}

function withBranchSummary(summary: string, text: string): string {
  return `<branch_context_summary>
This is a branched conversation. The SDK-level fork is unavailable on this machine; here is a summary of the parent conversation:

${summary}
</branch_context_summary>

${text}`;
}

async function summarizeBranch({ host }: ClaudeState): Promise<string | undefined> {
  try {
    return await generateConversationSummary(host.config.getBranchFallbackMessages?.() ?? [], host.runMiniCompletion);
  } catch (error) {
    host.debug(`Branch summary failed: ${messageOf(error)}`);
    return undefined;
  }
}

function isBrokenConfig(text: string, stderr: string): boolean {
  if (/not valid json|json parse error/.test(text) && /claude|configuration/.test(text)) return true;
  return text.includes('process exited with code') && /claude\.json|configuration file|corrupted/i.test(stderr);
}

function errorCodeOf(error: unknown): { errorCode?: string; errorSyscall?: string } {
  if (typeof error !== 'object' || error === null) return {};
  return {
    ...('code' in error && { errorCode: String(error.code) }),
    ...('syscall' in error && { errorSyscall: String(error.syscall) }),
  };
}

/** Finds out why the process died without a useful word. */
async function diagnose({ host }: ClaudeState, raw: string, stderr: string): Promise<AgentError> {
  const { config } = host;
  const connection = config.connectionSlug ? getLlmConnection(config.connectionSlug) : null;
  const { code, title, message, details } = await runErrorDiagnostics({
    rawError: stderr || raw,
    connectionSlug: connection?.slug,
    authType: connection?.authType,
    providerType: config.providerType ?? connection?.providerType,
    baseUrl: connection?.baseUrl,
    getLastApiError: () => getCapturedApiError(host),
  });
  return {
    code,
    title,
    message,
    details: stderr ? [...details, `SDK stderr: ${stderr}`] : details,
    actions: actionsFor(code),
    canRetry: code !== 'billing_error' && code !== 'invalid_credentials',
    retryDelayMs: 1000,
    originalError: stderr || raw,
  };
}

function actionsFor(code: ErrorCode): AgentError['actions'] {
  const retry = { key: 'r', label: 'Retry', action: 'retry' } as const;
  const settings = { key: 's', command: '/settings', action: 'settings' } as const;
  switch (code) {
    case 'token_expired':
    case 'mcp_unreachable':
      return [{ key: 'w', label: 'Open workspace menu', command: '/workspace' }, retry];
    case 'invalid_credentials':
    case 'billing_error':
      return [{ ...settings, label: 'Update credentials' }];
    default:
      return [retry, { ...settings, label: 'Check settings' }];
  }
}
