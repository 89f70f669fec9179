/*
 * Checks how streamed text is batched, sent early or dropped, on a faked clock that the tests move
 * by hand. What went out is read from the recorded text_delta events.
 */
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { discardDelta, dropDeltas, flushDelta, queueDelta } from './delta-batcher.ts';

let sessions: TestSessions;

beforeEach(async () => {
  sessions = await createTestSessions();
  // Faked after the sessions are set up and undone before they are disposed of, so that neither
  // step hangs on a clock that stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
});

afterEach(async () => {
  vi.useRealTimers();
  await sessions.dispose();
});

const queue = (delta: string, turnId?: string) => queueDelta(sessions.core, 's1', 'w1', delta, turnId);
const deltas = () => sessions.events.flatMap((event) => (event.type === 'text_delta' ? [event] : []));

test('streamed text goes out in fixed windows of 50 ms, and nothing is lost', () => {
  const times: number[] = [];
  let text = '';
  const stream = setInterval(() => {
    const piece = `piece ${text.length};`;
    text += piece;
    queue(piece, 't1');
  }, 7);
  for (let ms = 1; ms <= 250; ms++) {
    vi.advanceTimersByTime(1);
    if (ms === 125) clearInterval(stream);
    // The first piece comes after 7 ms.
    if (deltas().length > times.length) times.push(ms - 7);
  }
  // Pieces come at 7, 14, 21 ms and so on. The batch opened at 7 goes out at 57, the one opened at
  // 63 at 113 and the one opened at 119 at 169; less 7, that is 50, 106 and 162.
  expect(times).toEqual([50, 106, 162]);
  const received = deltas().map(({ delta }) => delta);
  expect(received.join('')).toBe(text);
});

test('a flush sends what waits at once, and the timer nothing more', () => {
  queue('one ', 't1');
  queue('two');
  vi.advanceTimersByTime(10);
  flushDelta(sessions.core, 's1', 'w1');
  vi.advanceTimersByTime(100);
  // The second piece had no turn id, and the batch kept "t1" from the first.
  expect(deltas()).toEqual([{ type: 'text_delta', sessionId: 's1', delta: 'one two', turnId: 't1' }]);
});

test('only the withdrawn answer is dropped', () => {
  queue('stays', 't2');
  discardDelta(sessions.core, 's1', 't1');
  vi.advanceTimersByTime(50);
  queue('goes', 't3');
  discardDelta(sessions.core, 's1', 't3');
  queue('goes too');
  dropDeltas(sessions.core, 's1');
  vi.advanceTimersByTime(100);
  expect(deltas().map(({ delta }) => delta)).toEqual(['stays']);
});
