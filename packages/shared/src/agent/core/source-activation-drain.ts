import type { AgentEvent, SourceActivatedEvent } from '../backend/events.ts';
import type { PendingSourceActivationRestart } from '../backend/types.ts';

/**
 * When the turn ends after a source was activated in it: after a whole message of the backend, or before the first
 * event that is no tool result.
 */
type SourceActivationDrainPolicy = 'batch-boundary' | 'fire-on-non-tool-result';

/**
 * A source's tools reach the model only in the next turn. One controller per turn takes the pending restart at the
 * activating tool's result, lets the rest of the batch through and then gives the event that ends the turn.
 */
export class SourceActivationDrainController {
  readonly #policy: SourceActivationDrainPolicy;
  #captured: PendingSourceActivationRestart | undefined;
  #fired = false;

  constructor(policy: SourceActivationDrainPolicy) {
    this.#policy = policy;
  }

  /** An event ends the turn in place of `next`, which belongs to an answer that is being cancelled. */
  shouldFireBeforeEvent(next: AgentEvent): SourceActivatedEvent | undefined {
    if (this.#policy !== 'fire-on-non-tool-result' || next.type === 'tool_result') return undefined;
    return this.shouldFireAtBoundary();
  }

  /** True: the event passes as it is, without the backend's usual handling. */
  observe(event: AgentEvent, takePending: () => PendingSourceActivationRestart | undefined): boolean {
    if (this.#fired) return false;
    // A second activation during the drain is taken and dropped: it must not end the next turn.
    const pending = event.type === 'tool_result' ? takePending() : undefined;
    this.#captured ??= pending;
    return this.#captured !== undefined;
  }

  /** Asked after each message of the backend, and once when its stream has ended. */
  shouldFireAtBoundary(): SourceActivatedEvent | undefined {
    if (!this.#captured || this.#fired) return undefined;
    this.#fired = true;
    const { sourceSlug, userMessage } = this.#captured;
    return { type: 'source_activated', sourceSlug, originalMessage: userMessage };
  }

  get capturedSlug(): string | undefined {
    return this.#captured?.sourceSlug;
  }

  get hasFired(): boolean {
    return this.#fired;
  }
}
