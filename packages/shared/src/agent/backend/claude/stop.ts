import { messageOf } from '../../../utils/errors.ts';
import type { AgentEvent } from '../events.ts';
import type { AbortReason, PendingSteer } from '../types.ts';
import type { ClaudeState, RunningTurn } from './agent-state.ts';
import { endLiveQuery } from './live-query.ts';

/** They submit a plan or ask for a sign-in, and then the user is next. */
const HANDOFF_TOOL_NAMES: ReadonlySet<string> = new Set([
  'mcp__session__SubmitPlan',
  'mcp__session__source_oauth_trigger',
  'mcp__session__source_google_oauth_trigger',
  'mcp__session__source_microsoft_oauth_trigger',
  'mcp__session__source_slack_oauth_trigger',
  'mcp__session__source_credential_prompt',
]);

/** How long a handoff waits for its tool's result, so that the conversation holds it. */
const HANDOFF_RESULT_WAIT_MS = 3000;

/** How long the process may take to end a turn that was stopped. */
const STOPPED_TURN_RESULT_WAIT_MS = 10_000;

/** Ends the turn at once and leaves the process, with its background work, running. False when only an abort can end it. */
export function stopTurn(state: ClaudeState): boolean {
  const { turn, live, steers, host } = state;
  if (!turn || !state.keepsProcess) return false;
  markAborted(turn, 'user_stop');
  steers.pause();
  withdrawQuestions(state);
  // A turn that is still being prepared has nothing to interrupt.
  const stopped = live?.turn;
  if (!live || !stopped?.channel) return true;

  stopped.channel.end();
  stopped.channel = null;
  const hardStop = (reason: string, text: string) => {
    // A process that has ended the turn meanwhile may serve another one.
    if (live.turn !== stopped || state.live !== live) return;
    host.debug(`[bg-lifecycle] ${text}`);
    endLiveQuery(state, reason);
  };
  stopped.fallback = setTimeout(
    () => hardStop('stopped-turn-unresponsive', 'stopped turn did not end; hard-stopping the query'),
    STOPPED_TURN_RESULT_WAIT_MS,
  );
  const interrupt = async () => {
    await stopped.taken.promise;
    await live.query.interrupt();
  };
  interrupt().catch((error: unknown) => {
    hardStop('stop-interrupt-failed', `stop interrupt failed, hard-stopping the query: ${messageOf(error)}`);
  });
  return true;
}

/** Ends the turn and the process. */
export function forceAbort(state: ClaudeState, reason: AbortReason = 'user_stop'): void {
  const { turn, steers } = state;
  steers.pause();
  if (turn) markAborted(turn, reason);
  endLiveQuery(state, `abort: ${reason}`);
}

/** Steers the running turn. False when there is none that takes messages: the caller sends it as a turn of its own. */
export function redirect(state: ClaudeState, steer: PendingSteer): boolean {
  const { turn, steers, host } = state;
  if (!turn) return false;
  host.debug(`Steering mid-stream: "${steer.message.slice(0, 100)}"`);
  if (steers.enqueue(steer)) return true;
  forceAbort(state, 'redirect');
  return false;
}

export function canSteerNow(state: ClaudeState): boolean {
  return state.turn !== null && state.steers.isAccepting && !isCompactionInFlight(state);
}

export function isCompactionInFlight({ turn, adapter }: ClaudeState): boolean {
  return turn !== null && adapter.isManualCompactionRequested;
}

export function takePendingSteers({ steers, turn }: ClaudeState): PendingSteer[] {
  steers.pause();
  // The turn ends only after the result of the tool that hands over.
  if (turn?.handoff) steers.confirm();
  return steers.drain();
}

/**
 * Asks the process to end the turn, because the user is next. It still ends it properly, and with the result of the tool
 * that handed over in the conversation.
 */
export function interruptForHandoff(state: ClaudeState): void {
  const { turn, steers } = state;
  steers.pause();
  if (!turn) return;
  if (!turn.handoff) {
    interruptQuery(state);
    return;
  }
  turn.handoff.interrupt = true;
  turn.handoff.timer ??= setTimeout(() => releaseToolHandoff(state, turn), HANDOFF_RESULT_WAIT_MS);
}

/** A tool is about to hand over to the user. */
export function beginToolHandoff({ turn }: ClaudeState): void {
  if (!turn) return;
  clearHandoff(turn);
  turn.handoff = { interrupt: false, timer: undefined };
}

export function releaseToolHandoffOn(state: ClaudeState, turn: RunningTurn, event: AgentEvent): void {
  if (event.type !== 'tool_result' || !HANDOFF_TOOL_NAMES.has(event.toolName ?? '')) return;
  releaseToolHandoff(state, turn);
}

export function clearHandoff(turn: RunningTurn): void {
  clearTimeout(turn.handoff?.timer);
  turn.handoff = null;
}

function releaseToolHandoff(state: ClaudeState, turn: RunningTurn): void {
  const mustInterrupt = turn.handoff?.interrupt;
  clearHandoff(turn);
  if (mustInterrupt) interruptQuery(state);
}

function interruptQuery({ host, live }: ClaudeState): void {
  // A turn that is still being prepared has nothing to interrupt.
  if (!live?.turn?.channel) return;
  live.query.interrupt().catch((error: unknown) => {
    host.debug(`Claude handoff interrupt failed: ${messageOf(error)}`);
  });
}

/** An answer that comes after the stop must neither run the call nor be remembered. */
function withdrawQuestions({ permissions }: ClaudeState): void {
  for (const [id, question] of permissions) {
    if (question.isSubagent) continue;
    permissions.delete(id);
    question.answer(undefined);
  }
}

function markAborted(turn: RunningTurn, reason: AbortReason): void {
  turn.abortReason = reason;
  turn.whenAborted.resolve();
  clearHandoff(turn);
}
