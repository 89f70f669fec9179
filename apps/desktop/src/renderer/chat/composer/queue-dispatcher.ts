export interface QueuedItem {
  awaitingCompaction: boolean;
  executionDispatched?: boolean | undefined;
}

export interface QueueSource<Item extends QueuedItem> {
  isBusy: () => boolean;
  load: () => Promise<Item | null>;
  /** True for the one caller that is to send the item. */
  claim: () => Promise<unknown>;
  submit: (item: Item) => Promise<void>;
  clear: () => Promise<unknown>;
}

/** Sends what waits for a session to be free, once, whichever window notices first. */
export class QueueDispatcher<Item extends QueuedItem> {
  readonly #source: QueueSource<Item>;
  #isWanted = false;
  #isDisposed = false;
  #run: Promise<void> | undefined;

  constructor(source: QueueSource<Item>) {
    this.#source = source;
  }

  /** One run at a time: a request during one makes it look again. */
  request(): Promise<void> {
    if (this.#isDisposed) return Promise.resolve();
    this.#isWanted = true;
    this.#run ??= this.#dispatch().finally(() => {
      this.#run = undefined;
    });
    return this.#run;
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  async #dispatch(): Promise<void> {
    const { isBusy, load, claim, submit, clear } = this.#source;
    while (this.#isWanted && !this.#isDisposed) {
      this.#isWanted = false;
      if (isBusy()) return;
      const item = await load();
      if (this.#isDisposed || isBusy()) return;
      if (!item || item.awaitingCompaction || item.executionDispatched) continue;
      if ((await claim()) !== true) continue;
      await submit(item);
      await clear();
    }
  }
}
