/*
 * Drives one controller per test by hand, in the order of a turn: events are observed, a tool
 * result captures the pending restart, and the activation event is then handed out once. The two
 * tests differ in policy, which decides whether a following event or only a boundary can end the
 * turn.
 */
import { expect, test } from 'vitest';
import type { AgentEvent } from '../backend/events.ts';
import type { PendingSourceActivationRestart } from '../backend/types.ts';
import { SourceActivationDrainController } from './source-activation-drain.ts';

const result = (toolUseId: string): AgentEvent => ({ type: 'tool_result', toolUseId, result: '', isError: false });
const text: AgentEvent = { type: 'text_delta', text: 'x' };
const fired = { type: 'source_activated', sourceSlug: 'a', originalMessage: 'hi' };

/**
 * `take` removes what it returns, so the length of `queue` tells how many activations the
 * controller has taken.
 */
function pendingQueue(...slugs: string[]) {
  const queue: PendingSourceActivationRestart[] = slugs.map((sourceSlug) => ({ sourceSlug, userMessage: 'hi' }));
  return { queue, take: () => queue.shift() };
}

test('the rest of a batch passes, then the turn ends in place of the next text', () => {
  const drain = new SourceActivationDrainController('fire-on-non-tool-result');
  const { queue, take } = pendingQueue('a', 'b');
  expect(drain.observe(text, take)).toBe(false);
  // The first result captures `a`, the second takes `b` and drops it, and the third finds the
  // queue empty but still passes because `a` is held.
  for (const id of ['1', '2', '3']) {
    expect(drain.shouldFireBeforeEvent(result(id))).toBeUndefined();
    expect(drain.observe(result(id), take)).toBe(true);
  }
  // The second activation is gone too.
  expect(queue).toEqual([]);
  expect(drain.shouldFireBeforeEvent(text)).toEqual(fired);
  expect(drain.shouldFireBeforeEvent(text)).toBeUndefined();
  expect(drain.shouldFireAtBoundary()).toBeUndefined();
  expect(drain.observe(result('4'), take)).toBe(false);
});

test('at a message boundary, or when the stream ends, the turn ends once', () => {
  const drain = new SourceActivationDrainController('batch-boundary');
  expect(drain.shouldFireAtBoundary()).toBeUndefined();
  drain.observe(result('1'), pendingQueue('a').take);
  expect(drain.shouldFireBeforeEvent(text)).toBeUndefined();
  // True because `a` is already captured; a text event takes nothing, so `b` stays in its queue.
  expect(drain.observe(text, pendingQueue('b').take)).toBe(true);
  expect(drain.shouldFireAtBoundary()).toEqual(fired);
  expect(drain.hasFired).toBe(true);
});
