/*
 * Drives the buffer with times given by hand and compares the sequence numbers of the replayed
 * frames.
 */
import { expect, it } from 'vitest';
import { EventBuffer } from './event-buffer.ts';

const replayed = (buffer: EventBuffer, lastSeq: number, now: number) =>
  buffer.replayAfter(lastSeq, now)?.map((frame): unknown => JSON.parse(frame).seq) ?? null;

it('drops what is older than 30 s, and tells that a replay would have a gap', () => {
  const buffer = new EventBuffer();
  buffer.add('"args":[1]', 0);
  buffer.add('"args":[2]', 30_000);
  expect(replayed(buffer, 0, 30_000)).toEqual([1, 2]);
  // Event 1 is now 30,001 ms old and gone, so only a client that already has it can catch up.
  expect(replayed(buffer, 0, 30_001)).toBeNull();
  expect(replayed(buffer, 1, 30_001)).toEqual([2]);
  expect(replayed(buffer, 1, 60_001)).toBeNull();
  // Nothing is missing after 2, the last number sent.
  expect(replayed(buffer, 2, 60_001)).toEqual([]);
});

it('lets only a higher acknowledgement drop events', () => {
  const buffer = new EventBuffer();
  for (let n = 0; n < 4; n++) buffer.add('"args":[]', 0);
  buffer.acknowledge(2);
  buffer.acknowledge(1);
  expect(replayed(buffer, 2, 0)).toEqual([3, 4]);
  expect(replayed(buffer, 1, 0)).toBeNull();
});
