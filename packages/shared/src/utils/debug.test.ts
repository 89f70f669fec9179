/*
 * Checks what reaches standard error and the application log, and what the performance tracker
 * keeps. A spy on the error stream collects each line into `lines` instead of printing it, so
 * tests compare whole lines. Debug mode, metrics, spies and environment variables are module or
 * process state, so they are undone after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLogger, debug, disableDebug, enableDebug, setDesktopLog } from './debug.ts';
import { perf } from './perf.ts';

let lines: string[];

beforeEach(() => {
  lines = [];
  vi.spyOn(process.stderr, 'write').mockImplementation((text) => {
    // Drops the leading ISO timestamp, which changes on each run and would rule out exact
    // comparison.
    lines.push(String(text).replace(/^\S+Z /, ''));
    return true;
  });
});

afterEach(() => {
  disableDebug();
  perf.clearMetrics();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test('lines are written only in debug mode, and never beside JSON output', () => {
  createLogger('area').error('off');
  enableDebug();
  vi.stubEnv('ORVIK_CLI_JSON_ONLY', '1');
  debug('off');
  // The variable is read on each call and only "1" silences, so an empty text lets lines through
  // again.
  vi.stubEnv('ORVIK_CLI_JSON_ONLY', '');
  createLogger('area').warn('on', 1, null, ['a']);
  createLogger('').info('on');
  expect(lines).toEqual(['[area] WARN  on 1 null ["a"]\n', 'INFO  on\n']);
  debug('failed:', new Error('no room'));
  expect(lines[2]).toMatch(/^failed: Error: no room\n/);
});

test('cyclic values are written, shared ones in full, and all reach the application log', () => {
  const log: string[] = [];
  setDesktopLog((line) => log.push(line));
  enableDebug();
  const shared = { a: 1 };
  const cyclic: Record<string, unknown> = { name: 'x' };
  cyclic.self = cyclic;
  debug('shared', [shared, shared]);
  debug('cyclic', cyclic);
  // The shared object appears twice in full because plain JSON succeeds; repeats are replaced only
  // after a cycle has made that throw.
  expect(lines).toEqual(['shared [{"a":1},{"a":1}]\n', 'cyclic {"name":"x","self":"[Circular]"}\n']);
  expect(log).toHaveLength(2);
});

test('operations are always timed, and kept only while tracking is on', async () => {
  expect(perf.span('quiet').end()).toBeGreaterThanOrEqual(0);
  expect(perf.getStats().size).toBe(0);

  enableDebug();
  const span = perf.span('session.send', { sessionId: 's1' });
  span.mark('persisted');
  span.end();
  await expect(perf.measure('session.fail', () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  for (let count = 0; count < 101; count++) perf.measureSync('session.load', () => count);
  expect(lines[0]).toMatch(/^\[PERF\] session\.send: \d+\.\d\dms \(persisted:\d+\.\dms\) \{"sessionId":"s1"\}\n$/);
  expect(perf.getStats().get('session.load')).toMatchObject({ count: 101 });
  expect(perf.formatStatsSummary().split('\n')).toHaveLength(8);
});
