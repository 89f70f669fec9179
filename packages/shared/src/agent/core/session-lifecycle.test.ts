/*
 * Takes one manager through a message, two abort reasons, deactivation and a reset, and collects
 * each state it reports, so that missing and surplus notifications both show.
 */
import { expect, test } from 'vitest';
import { SessionLifecycleManager } from './session-lifecycle.ts';

test('only a first message without any content leaves nothing to resume', () => {
  const heard: unknown[] = [];
  const lifecycle = new SessionLifecycleManager({
    sessionId: 's',
    onStateChange: ({ messageCount, hasReceivedContent, isActive }) =>
      heard.push([messageCount, hasReceivedContent, isActive]),
  });
  lifecycle.recordMessageStart();
  expect(lifecycle.shouldClearSessionOnAbort()).toBe(true);
  lifecycle.recordContentReceived();
  lifecycle.recordContentReceived();
  expect(lifecycle.shouldClearSessionOnAbort()).toBe(false);
  lifecycle.recordMessageComplete();

  expect([lifecycle.setAbortReason('redirect'), lifecycle.setAbortReason('user_stop')]).toEqual([null, 'redirect']);
  expect([lifecycle.wasUserAbort(), lifecycle.consumeAbortReason(), lifecycle.getAbortReason()]).toEqual([
    true,
    'user_stop',
    null,
  ]);

  lifecycle.deactivate();
  lifecycle.reset();
  expect(lifecycle.shouldClearSessionOnAbort()).toBe(true);
  // Starting a message, repeated content and the abort reason calls add no entry. In the first
  // entry the count is still 0 because content arrives before the message is complete.
  expect(heard).toEqual([
    [0, true, true],
    [1, true, true],
    [1, true, false],
    [0, false, true],
  ]);
});
