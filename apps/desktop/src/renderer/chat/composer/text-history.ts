export interface TextStep {
  text: string;
  caret: number;
}

const MERGE_MS = 1000;
const MAX_STEPS = 200;

/** What the user wrote, step by step. The browser's own history ends where the field's content is built anew. */
export class TextHistory {
  #steps: TextStep[];
  #index = 0;
  #lastTypedAt = 0;

  constructor(first: TextStep) {
    this.#steps = [first];
  }

  /** Letters typed one after the other make one step, up to the next word. */
  record(step: TextStep, isTyping: boolean, now = Date.now()): void {
    const current = this.#steps[this.#index];
    if (!current || current.text === step.text) {
      this.#steps[this.#index] = step;
      return;
    }
    const grows = step.text.length > current.text.length;
    const startsWord = grows && /\s/.test(current.text[current.caret - 1] ?? '');
    const isMerged = isTyping && !startsWord && now - this.#lastTypedAt < MERGE_MS;
    this.#steps = [...this.#steps.slice(0, this.#index + (isMerged ? 0 : 1)), step].slice(-MAX_STEPS);
    this.#index = this.#steps.length - 1;
    this.#lastTypedAt = isTyping ? now : 0;
  }

  /** Undefined when there is nothing left to take back. */
  undo(): TextStep | undefined {
    return this.#move(-1);
  }

  redo(): TextStep | undefined {
    return this.#move(1);
  }

  #move(by: 1 | -1): TextStep | undefined {
    const step = this.#steps[this.#index + by];
    if (!step) return undefined;
    this.#index += by;
    this.#lastTypedAt = 0;
    return step;
  }
}
