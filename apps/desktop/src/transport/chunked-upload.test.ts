/*
 * Checks `invokeLarge` against a fake client that records its calls and can be told to fail. One
 * helper builds an argument of an exact size in bytes, so the tests can sit on either side of the
 * chunking threshold. They then compare the recorded calls with the expected order: start, chunks,
 * commit, and an abort when a started transfer fails.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { invokeLarge } from './chunked-upload.ts';

beforeEach(() => {
  // Only `setTimeout` is faked, since the pause between attempts is what the tests step through.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** A server that takes chunks; `fail` gives the failure of a call. */
function setUp(fail: (channel: string, count: number) => string | undefined = () => undefined) {
  const calls: { channel: string; args: unknown[] }[] = [];
  const invoke = vi.fn(async (channel: string, ...args: unknown[]) => {
    calls.push({ channel, args });
    // The current call is already recorded, so `fail` sees 1 on a channel's first call.
    const message = fail(channel, calls.filter((call) => call.channel === channel).length);
    if (message) throw new Error(message);
    return JSON.parse(channel === 'transfer:start' ? '{"transferId":"t1"}' : '{"sessionId":"new"}');
  });
  // JSON adds two quotes, so the serialized argument has exactly `bytes` bytes.
  const bundle = (bytes: number) => 'x'.repeat(bytes - 2);
  const onProgress = vi.fn();
  const upload = (bytes: number) =>
    invokeLarge(
      { invoke },
      {
        channel: 'sessions:import',
        args: ['w', bundle(bytes), 'fork'],
        largeArgIndex: 1,
        onProgress,
      },
    );
  const count = (channel: string) => calls.filter((call) => call.channel === channel).length;
  return { upload, bundle, calls, count, onProgress };
}

it('sends what fits into a message as a plain call', async () => {
  const { upload, bundle, calls } = setUp();
  await expect(upload(5_242_879)).resolves.toEqual({ sessionId: 'new' });
  expect(calls).toEqual([{ channel: 'sessions:import', args: ['w', bundle(5_242_879), 'fork'] }]);
});

it('cuts a larger argument into chunks', async () => {
  const { upload, bundle, calls, onProgress } = setUp();
  await expect(upload(5_242_880)).resolves.toEqual({ sessionId: 'new' });
  const json = JSON.stringify(bundle(5_242_880));
  expect(calls[0]).toEqual({
    channel: 'transfer:start',
    args: [
      {
        totalBytes: 5_242_880,
        chunkCount: 3,
        channel: 'sessions:import',
        args: ['w', null, 'fork'],
        largeArgIndex: 1,
        checksum: createHash('sha256').update(json).digest('hex'),
      },
    ],
  });
  const chunks = calls.slice(1, -1).map(({ args: [chunk] }) => chunk as { index: number; data: string });
  // Base64 turns every 3 bytes, or a started group of 3, into 4 characters: 2,097,152 bytes make
  // 699,051 groups, hence 2,796,204. The last chunk holds the remaining 1,048,576 bytes.
  expect(chunks.map(({ index, data }) => [index, data.length])).toEqual([
    [0, 2_796_204],
    [1, 2_796_204],
    [2, 1_398_104],
  ]);
  // Each chunk is padded by itself, so it is decoded before joining. Comparing to a boolean keeps
  // megabytes out of a failure message.
  expect(Buffer.concat(chunks.map(({ data }) => Buffer.from(data, 'base64'))).toString() === json).toBe(true);
  expect(calls.at(-1)).toEqual({ channel: 'transfer:commit', args: [{ transferId: 't1' }] });
  expect(onProgress.mock.calls).toEqual([
    [1, 3],
    [2, 3],
    [3, 3],
  ]);
});

it('tries a chunk three times, a second apart', async () => {
  const patient = setUp((channel, count) => (channel === 'transfer:chunk' && count < 3 ? 'lost' : undefined));
  const done = patient.upload(5_242_880);
  // Attempts fall at 0, 1,000 and 2,000 ms, so the third is still one millisecond away.
  await vi.advanceTimersByTimeAsync(1_999);
  expect(patient.count('transfer:chunk')).toBe(2);
  await vi.advanceTimersByTimeAsync(1);
  await done;
  expect(patient.count('transfer:abort')).toBe(0);

  const hopeless = setUp((channel) => (channel === 'transfer:chunk' ? 'lost' : undefined));
  // The expectation is attached before time advances, so the rejection never goes unhandled.
  const failed = expect(hopeless.upload(5_242_880)).rejects.toThrow('Chunk 1/3 failed after 3 attempts: lost');
  await vi.advanceTimersByTimeAsync(2_000);
  await failed;
  expect(hopeless.count('transfer:abort')).toBe(1);
});

// A failed start yields no transfer id, and so there is nothing to abort.
it.each([
  ['transfer:commit', 'Checksum mismatch: expected a..., got b...', 1],
  ['transfer:start', 'Channel x does not support chunked transfer', 0],
])('tells the failure of %s and aborts only what was started', async (failing, message, aborts) => {
  const { upload, count } = setUp((channel) => (channel === failing ? message : undefined));
  await expect(upload(5_242_880)).rejects.toThrow(message);
  expect(count('transfer:abort')).toBe(aborts);
});
