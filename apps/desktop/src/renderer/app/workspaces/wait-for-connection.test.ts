/*
 * Checks the wait for a connection against a fake API whose first state and later events are set
 * by each case. The fake replays the later states at once when the waiter subscribes, so just the
 * timeout case needs to move a clock.
 */
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import { expect, test, vi } from 'vitest';
import { waitForWorkspaceConnection } from './wait-for-connection.ts';

type Status = TransportConnectionState['status'];

function connect(first: Status, later: Status[]) {
  const toState = (status: Status): TransportConnectionState => ({
    status,
    mode: 'remote',
    url: 'wss://far.example',
    attempt: 0,
    updatedAt: 0,
    lastError: { kind: 'unknown', message: 'The workspace is gone' },
  });
  const stop = vi.fn();
  const listen = vi.fn((callback: (state: TransportConnectionState) => void) => {
    for (const status of later) callback(toState(status));
    return stop;
  });
  const api = {
    getTransportConnectionState: async () => toState(first),
    onTransportConnectionStateChanged: listen,
  };
  return { waiting: waitForWorkspaceConnection(api), listen, stop };
}

test('waits for the end of a connection attempt, good or bad, and not forever', async () => {
  const there = connect('connected', []);
  expect(await there.waiting).toMatchObject({ status: 'connected' });
  expect(there.listen).not.toHaveBeenCalled();

  // The reconnecting state is passed over, connected ends the wait, and the failed one after it
  // can't change a settled promise.
  const slow = connect('disconnected', ['reconnecting', 'connected', 'failed']);
  expect(await slow.waiting).toMatchObject({ status: 'connected' });
  expect(slow.stop).toHaveBeenCalledOnce();
  await expect(connect('connecting', ['failed']).waiting).rejects.toThrow('The workspace is gone');

  vi.useFakeTimers();
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const lost = expect(connect('connecting', ['reconnecting']).waiting).rejects.toThrow('Timed out waiting');
  await vi.advanceTimersByTimeAsync(60_000);
  await lost;
  vi.useRealTimers();
});
