import type { AgentEvent } from './events.ts';

/** Turns events that arrive by callback into the sequence that a turn gives. One consumer at a time. */
export class EventQueue {
  #events: AgentEvent[] = [];
  #waiting: (() => void)[] = [];
  #done = false;

  enqueue(event: AgentEvent): void {
    this.#events.push(event);
    this.#wake();
  }

  /** Ends the sequence after the events that are already here. */
  complete(): void {
    this.#done = true;
    this.#wake();
  }

  /** Makes the queue ready for the next turn, once the consumer of the last one has finished. */
  reset(): void {
    this.#events = [];
    this.#waiting = [];
    this.#done = false;
  }

  async *drain(): AsyncGenerator<AgentEvent, void> {
    while (true) {
      while (this.#events.length > 0) {
        const batch = this.#events;
        this.#events = [];
        yield* batch;
      }
      if (this.#done) return;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  get hasPending(): boolean {
    return this.#events.length > 0;
  }

  get isComplete(): boolean {
    return this.#done;
  }

  #wake(): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const resume of waiting) resume();
  }
}
