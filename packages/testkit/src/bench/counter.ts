/** Waits for a number of events that may come in any rhythm. */
export class Counter {
  #missing = 0;
  #done: (() => void) | undefined;

  /** Settles after so many calls of `count` from now on. */
  expect(calls: number): Promise<void> {
    this.#missing = calls;
    return new Promise((resolve) => {
      this.#done = resolve;
    });
  }

  readonly count = (): void => {
    this.#missing -= 1;
    if (this.#missing === 0) this.#done?.();
  };
}
