/** A sequence that one reader takes while others still add to it. */
export class PushableStream<Item> implements AsyncIterable<Item> {
  readonly #items: Item[] = [];
  #end: { failure?: unknown } | undefined;
  #wake: (() => void) | undefined;

  get isEnded(): boolean {
    return this.#end !== undefined;
  }

  push(item: Item): void {
    if (this.#end) throw new Error('PushableStream: cannot push() after end()');
    this.#items.push(item);
    this.#wake?.();
  }

  /** What was pushed before is still read. */
  end(): void {
    this.#end ??= {};
    this.#wake?.();
  }

  /** The reader gets the failure after what was pushed before. */
  fail(failure: unknown): void {
    this.#end ??= { failure };
    this.#wake?.();
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Item, void> {
    while (true) {
      yield* this.#items.splice(0);
      if (this.#items.length > 0) continue;
      if (this.#end) {
        if ('failure' in this.#end) throw this.#end.failure;
        return;
      }
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
  }
}
