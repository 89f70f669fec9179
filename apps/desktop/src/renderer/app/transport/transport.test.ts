/*
 * Checks the texts that `describeConnection` makes of a state and the timing of `delayLosses`. The
 * table uses the real English translations, so a reworded text breaks it; the other test drives
 * fake timers and records each status that gets through.
 */
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { t } from '@orvik/shared/i18n/t';
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { describeConnection } from './banner-model.ts';
import { delayLosses } from './connection-state.ts';

/**
 * The "attempt 2" in the expected texts comes from here.
 */
const state = (fields: Partial<TransportConnectionState>): TransportConnectionState => ({
  mode: 'remote',
  status: 'connected',
  url: 'wss://host',
  attempt: 2,
  updatedAt: 0,
  ...fields,
});

it.each<[Partial<TransportConnectionState>, string, string]>([
  [{ status: 'connecting' }, 'info', 'Connecting to wss://host...'],
  [{ status: 'reconnecting' }, 'warning', 'Waiting for the remote server to connect. (retrying, attempt 2)'],
  [
    { status: 'reconnecting', nextRetryInMs: 4000, lastClose: { code: 1006, wasClean: false } },
    'warning',
    'WebSocket closed with code 1006. (retry in 4000ms, attempt 2)',
  ],
  [
    { status: 'disconnected', lastClose: { code: 1001, reason: 'bye', wasClean: true } },
    'warning',
    'WebSocket closed with code 1001 (bye).',
  ],
  [{ status: 'failed', lastError: { kind: 'server', message: 'No such channel' } }, 'error', 'No such channel'],
])('describes %j', async (fields, tone, description) => {
  await setupI18n().changeLanguage('en');
  // Holds for these cases only: the default branch has the tone `info` and still offers a retry.
  expect(describeConnection(state(fields), t)).toMatchObject({ tone, description, showRetry: tone !== 'info' });
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('hides a loss that is over soon, and shows one that lasts as it stands', () => {
  const shown: string[] = [];
  const delayed = delayLosses(({ status }) => shown.push(status));
  delayed.push(state({}));
  delayed.push(state({ status: 'disconnected' }));
  vi.advanceTimersByTime(1000);
  delayed.push(state({}));
  vi.advanceTimersByTime(5000);
  // The connection was back after 1000 of the 1500 ms, so the waiting loss was dropped.
  expect(shown).toEqual(['connected', 'connected']);

  delayed.push(state({ status: 'disconnected' }));
  vi.advanceTimersByTime(1000);
  delayed.push(state({ status: 'reconnecting' }));
  // 1000 + 600 ms exceed the 1500 ms counted from the first loss; the second push replaced the
  // pending state without starting the wait anew.
  vi.advanceTimersByTime(600);
  // A loss is on show by now, so the next one passes at once.
  delayed.push(state({ status: 'failed' }));
  expect(shown.slice(2)).toEqual(['reconnecting', 'failed']);
  delayed.push(state({}));
  delayed.push(state({ status: 'disconnected' }));
  delayed.dispose();
  vi.advanceTimersByTime(5000);
  expect(shown.slice(4)).toEqual(['connected']);
});
