import type { HookCallback, HookJSONOutput, SyncHookJSONOutput } from '@anthropic-ai/claude-agent-sdk';
import type { AgentEvent } from '../events.ts';
import type { PendingSteer } from '../types.ts';

/**
 * Messages that the user sends while a turn runs. The agent's process takes no message in the middle of a turn, so they
 * ride on the answer to the next tool call that may run; what no call picked up is handed back.
 */
export class PendingSteers {
  #pending: PendingSteer[] = [];
  /** By the call whose answer carried them. The model gets them with its result, and not without one. */
  readonly #carried = new Map<string, PendingSteer[]>();
  #accepting = false;
  /** Raised whenever accepting starts or stops: an answer worked out before then must carry nothing. */
  #generation = 0;
  #turn = 0;

  get isAccepting(): boolean {
    return this.#accepting;
  }

  pause(): void {
    this.#accepting = false;
    this.#generation++;
  }

  enqueue(steer: PendingSteer): boolean {
    if (this.#accepting) this.#pending.push(steer);
    return this.#accepting;
  }

  /** Everything that the model has not got. */
  drain(): PendingSteer[] {
    const steers = [...[...this.#carried.values()].flat(), ...this.#pending];
    this.#carried.clear();
    this.#pending = [];
    return steers;
  }

  /** The call has its result, or every call will get one. */
  confirm(toolUseId?: string): void {
    if (toolUseId) this.#carried.delete(toolUseId);
    else this.#carried.clear();
  }

  /** Lets a tool hook carry the waiting messages to the model. */
  wrapHook(hook: HookCallback): HookCallback {
    return async (input, toolUseId, options) => {
      const generation = this.#generation;
      const answer = await hook(input, toolUseId, options);
      // The user may have thought over a question for so long that the turn is another one now.
      const isStale = !this.#accepting || this.#generation !== generation;
      // A sub-agent would keep the messages to itself.
      const isOwnCall = input.hook_event_name === 'PreToolUse' && !input.agent_id;
      if (isStale || !isOwnCall || !letsCallRun(answer)) return answer;
      const steers = this.#pending;
      if (steers.length === 0) return answer;
      this.#pending = [];
      if (toolUseId) this.#carried.set(toolUseId, steers);
      return withSteers(answer, steers);
    };
  }

  /**
   * Frames the events of one turn. `complete` comes last whatever the turn still does after it, because nobody reads on
   * after it and undelivered messages have to be handed back first.
   */
  async *runTurn(events: AsyncIterable<AgentEvent>): AsyncGenerator<AgentEvent, void> {
    this.pause();
    yield* this.#handBack();

    this.#accepting = true;
    this.#generation++;
    const turn = ++this.#turn;
    let complete: AgentEvent | undefined;
    try {
      for await (const event of events) {
        if (event.type === 'complete') complete = event;
        else yield event;
      }
    } catch (error) {
      yield* this.#end(turn);
      throw error;
    } finally {
      // Also for a reader that has left: what is still waiting is handed back to the next turn's reader.
      if (this.#turn === turn) this.pause();
    }
    yield* this.#end(turn);
    if (complete) yield complete;
  }

  /** A turn that was abandoned may end after the next one has begun, whose messages are not its own. */
  #end(turn: number): AgentEvent[] {
    if (this.#turn !== turn) return [];
    this.pause();
    return this.#handBack();
  }

  #handBack(): AgentEvent[] {
    return this.drain().map((steer) => ({ type: 'steer_undelivered', ...steer }));
  }
}

function letsCallRun(answer: HookJSONOutput): answer is SyncHookJSONOutput {
  if ('async' in answer) return false;
  const { continue: goesOn, decision, hookSpecificOutput: output } = answer;
  const isDenied = output?.hookEventName === 'PreToolUse' && output.permissionDecision === 'deny';
  return goesOn !== false && decision !== 'block' && !isDenied;
}

function withSteers(answer: SyncHookJSONOutput, steers: readonly PendingSteer[]): SyncHookJSONOutput {
  const output = answer.hookSpecificOutput?.hookEventName === 'PreToolUse' ? answer.hookSpecificOutput : undefined;
  const context = [
    output?.additionalContext,
    'The user sent the following messages while you were working. Address them in order:',
    ...steers.map((steer, index) => `Message ${index + 1}:\n${steer.message}`),
  ];
  return {
    ...answer,
    hookSpecificOutput: {
      ...output,
      hookEventName: 'PreToolUse',
      additionalContext: context.filter(Boolean).join('\n\n'),
    },
  };
}
