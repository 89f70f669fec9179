/*
 * Tests token checks, the orderly stop and failed starts of a headless server. The last two start
 * a real server through the test kit and take the lock file as the sign of whether anything was
 * left behind.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { startHeadlessServer } from '@orvik/testkit/headless-server';
import { expect, test, vi } from 'vitest';
import { validateTokenEntropy } from './server.ts';

const LOCK_FILE = join(CONFIG_DIR, '.server.lock');

// The third token has 16 characters but only 4 different ones, fewer than the 8 that pass without
// a warning.
test.each([
  ['123456789012345', { ok: false, error: expect.stringContaining('15 chars, minimum 16') }],
  ['aaaaaaaaaaaaaaaa', { ok: false, error: expect.stringContaining('zero entropy') }],
  ['abcdabcdabcdabcd', { ok: true, warning: expect.stringContaining('low entropy (4 unique') }],
  ['0123456789abcdef', { ok: true }],
])('judges the token %s', (token, verdict) => {
  expect(validateTokenEntropy(token)).toEqual(verdict);
});

test('a server that stops gives its clients two seconds', async () => {
  // With serverToken undefined the start falls back to this variable, then deletes it.
  vi.stubEnv('ORVIK_SERVER_TOKEN', 'abcdabcdabcdabcd');
  const host = await startHeadlessServer({ bootstrap: { serverToken: undefined } });
  expect(process.env.ORVIK_SERVER_TOKEN).toBeUndefined();
  expect(host.logs).toContainEqual(expect.stringContaining('warn: [bootstrap] Token has low entropy'));
  expect(existsSync(LOCK_FILE)).toBe(true);

  const notices: unknown[] = [];
  host.client.on('server:shuttingDown', (notice) => notices.push(notice));
  const startedAt = Date.now();
  // Not awaited yet, so that the client can still send a request during the grace period.
  const stopping = host.server.stop();
  // Who is connected is served until the end.
  await delay(100);
  expect(await host.client.invoke('sessions:get')).toEqual([]);
  expect(notices).toEqual([{ reason: 'shutdown', graceMs: 2000, timestamp: expect.any(Number) }]);

  await stopping;
  // Ten milliseconds of tolerance for timer and clock rounding.
  expect(Date.now() - startedAt).toBeGreaterThanOrEqual(1990);
  await vi.waitFor(() => expect(host.client.isConnected).toBe(false));
  expect(existsSync(LOCK_FILE)).toBe(false);
  await host.dispose();
});

// The first three fail before the lock is taken. The last fails when the socket is bound, with the
// lock already held, so it shows that the cleanup releases it. An empty token does not fall back
// to the environment, since only null or undefined does.
test.each([
  ['a weak token', { serverToken: 'short' }, /Weak server token/],
  ['no token', { serverToken: '' }, /Server token is required/],
  ['an impossible port', { rpcPort: 70_000 }, /Invalid RPC port: 70000/],
  ['an address that is not its own', { rpcHost: '192.0.2.1' }, /EADDRNOTAVAIL/],
])('a start with %s fails and leaves nothing behind', async (_name, bootstrap, error) => {
  await expect(startHeadlessServer({ bootstrap })).rejects.toThrow(error);
  expect(existsSync(LOCK_FILE)).toBe(false);
});
