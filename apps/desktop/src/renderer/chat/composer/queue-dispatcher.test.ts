/*
 * Takes one dispatcher through the cases in which it must hold an item back, then through one
 * sending and its disposal.
 */
import { expect, test } from 'vitest';
import { QueueDispatcher, type QueuedItem } from './queue-dispatcher.ts';

test('a queued item is sent once, by the one who may claim it', async () => {
  const sent: string[] = [];
  let isBusy = true;
  let item: (QueuedItem & { text: string }) | null = { text: 'plan', awaitingCompaction: true };
  // Truthy but not true: the third request gets as far as the claim and still must not send.
  let mayClaim: unknown = 'yes';
  const dispatcher = new QueueDispatcher({
    isBusy: () => isBusy,
    load: async () => item,
    claim: async () => mayClaim,
    submit: async ({ text }) => void sent.push(text),
    clear: async () => {
      item = null;
    },
  });
  await dispatcher.request();
  isBusy = false;
  await dispatcher.request();
  item = { text: 'plan', awaitingCompaction: false };
  await dispatcher.request();
  expect(sent).toEqual([]);

  mayClaim = true;
  const run = dispatcher.request();
  // It looks again once the run is through.
  expect(dispatcher.request()).toBe(run);
  // The second request makes the loop load again; clear has set the item to null by then, so
  // nothing is sent twice.
  await run;
  expect(sent).toEqual(['plan']);

  item = { text: 'late', awaitingCompaction: false };
  dispatcher.dispose();
  await dispatcher.request();
  expect(sent).toEqual(['plan']);
});
