/*
 * Exercises the log files by writing real records and reading them back from disk. The messaging
 * log is written in every mode, so most tests use it directly; the application log needs debug
 * mode, which is fixed when the logger module loads, so its test imports the modules afresh. Each
 * test starts without the log folder.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { createScopedLogger } from '@orvik/server-core/runtime/platform';
import { beforeEach, expect, test, vi } from 'vitest';
import { createAppLogger, getMessagingGatewayLogFilePath, messagingGatewayLog, normalizeLogValue } from './logger.ts';

const file = getMessagingGatewayLogFilePath();
/**
 * Equals the 5 * 1024 * 1024 bytes given to the messaging log in `logger.ts`; the two must change
 * together.
 */
const LIMIT = 5_242_880;

beforeEach(() => rmSync(dirname(file), { recursive: true, force: true }));

/**
 * Without `trim` the newline at the end of the file would make the last piece an empty text.
 */
const lastRecord = () => JSON.parse(readFileSync(file, 'utf8').trim().split('\n').at(-1) ?? '');

test('messaging records hold what their component and their caller add', () => {
  const log = messagingGatewayLog.child({ component: 'commands', scope: 'mine' });
  log.warn('Refused', { event: 'refused', cause: new Error('why'), message: 'lost' });
  const record = lastRecord();
  // The caller's `scope` replaces the value but keeps the place of the original one, and the
  // `message` among the fields loses to the real message, which is set last.
  expect(Object.keys(record)).toEqual(['timestamp', 'level', 'scope', 'component', 'event', 'cause', 'message']);
  expect(record).toMatchObject({ level: 'warn', scope: 'mine', cause: { message: 'why' }, message: 'Refused' });
  // An array has no field names to merge, so it lands under `meta`.
  messagingGatewayLog.info('List', [1]);
  expect(lastRecord()).toMatchObject({ component: 'root', meta: [1] });
  // `JSON.stringify` throws on a bigint; the record must still be written.
  messagingGatewayLog.info('Endless', { size: 10n });
  expect(lastRecord()).toMatchObject({ size: '10' });
});

test.each([
  [0, true],
  [1, false],
])('a log that would be %i bytes too long begins anew: %s', (excess, isKept) => {
  // With the clock stopped both lines carry the same timestamp, so the second is exactly as long
  // as the measured one.
  vi.useFakeTimers({ now: 0 });
  messagingGatewayLog.info('line');
  const line = readFileSync(file, 'utf8');
  // With an excess of 0, old text and new line make exactly 5,242,880 bytes and stay together;
  // with 1 they pass the limit and the old text moves to the backup.
  const old = 'x'.repeat(LIMIT - line.length + excess);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, old);
  messagingGatewayLog.info('line');
  expect(readFileSync(file, 'utf8')).toBe(isKept ? old + line : line);
  if (!isKept) expect(readFileSync(`${file}.1`, 'utf8')).toBe(old);
  vi.useRealTimers();
});

test('log values end at a depth, and dates stay dates', () => {
  const endless: Record<string, unknown> = { at: new Date(0) };
  // An object that holds itself would recurse forever without the limit. The nested copies at
  // depths 1 to 4 are kept and the one at depth 5 becomes the marker.
  endless.self = endless;
  const text = JSON.stringify(normalizeLogValue(endless));
  expect(text).toContain('"at":"1970-01-01T00:00:00.000Z"');
  expect(text).toContain('"self":"[truncated]"');
});

test('the application log of a debug run tells the areas of the server apart', async () => {
  vi.stubEnv('ORVIK_DEBUG', '1');
  // `isDebugMode` is computed once on import, so the variable must be set and the module cache
  // emptied before `platform.ts` is imported.
  vi.resetModules();
  vi.spyOn(process.stdout, 'write').mockReturnValue(true);
  const folders = { userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' };
  const { createDesktopPlatform } = await import('./platform.ts');
  const { logger, getLogFilePath } = createDesktopPlatform(new FakeShell(folders));
  createScopedLogger(logger, 'session').info('Created', { id: 1 });
  // Parsing the whole file works because exactly one line has been written since the folder was
  // removed.
  const record = JSON.parse(readFileSync(getLogFilePath?.() ?? '', 'utf8'));
  expect(record).toMatchObject({ level: 'info', scope: 'session', message: ['Created', { id: 1 }] });
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('the application log is silent unless asked for', () => {
  const write = vi.spyOn(process.stderr, 'write');
  createAppLogger('main').error('lost');
  expect(write).not.toHaveBeenCalled();
});
