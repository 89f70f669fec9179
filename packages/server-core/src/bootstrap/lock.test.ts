/*
 * Tests the server lock against a real lock file and a real second process. One child process,
 * started once for all tests, plays the other server, and its number goes into lock files written
 * by hand. Warnings collect in a shared array, from which the tests read why an old lock was
 * overwritten. After each test the array is emptied and this process's own lock released.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { acquireServerLock, parseLockContent, parseTasklistImageName, releaseServerLock } from './lock.ts';

const LOCK_FILE = join(CONFIG_DIR, '.server.lock');
/**
 * One above 4194304, the highest limit Linux allows for process numbers, so no process there can
 * have it.
 */
const DEAD_PID = 2 ** 22 + 1;

let other: ChildProcess;
const warnings: string[] = [];
const logger = {
  debug: () => {},
  info: () => {},
  warn: (message: string) => void warnings.push(message),
  error: () => {},
};

beforeAll(() => {
  mkdirSync(CONFIG_DIR, { recursive: true });
  // Its command line names the application, as that of an older version's server does.
  other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000) // Orvik'], { stdio: 'ignore' });
});
afterAll(() => void other.kill());
afterEach(() => {
  // Emptied in place, because the logger keeps pushing to this same array.
  warnings.length = 0;
  releaseServerLock();
});

test('holds the lock until it is released', async () => {
  await acquireServerLock(logger);
  expect(JSON.parse(readFileSync(LOCK_FILE, 'utf8'))).toEqual({
    pid: process.pid,
    startedAt: expect.any(Number),
    execName: expect.stringContaining('node'),
  });
  expect(warnings).toEqual([]);
  releaseServerLock();
  expect(existsSync(LOCK_FILE)).toBe(false);

  // The file now names another process, so the release has to leave it.
  writeFileSync(LOCK_FILE, String(DEAD_PID));
  releaseServerLock();
  expect(existsSync(LOCK_FILE)).toBe(true);
});

// The contents are functions because the table is built before beforeAll has started the child,
// whose number is not known until then. The last two cases name a living process: startedAt 1 lies
// before the boot, while a current startedAt passes that check and fails on the name 'x'.
test.each([
  ['no JSON', () => '{"pid":', /Could not parse/],
  ['its own number', () => String(process.pid), /previous container lifecycle/],
  ['a dead process', () => `{"pid":${DEAD_PID}}`, /Stale lock file found/],
  [
    'an earlier boot',
    () => JSON.stringify({ pid: other.pid, startedAt: 1, execName: 'node' }),
    /predates current boot/,
  ],
  ['another program', () => JSON.stringify({ pid: other.pid, startedAt: Date.now(), execName: 'x' }), /recycled PID/],
])('takes over the lock of %s', async (_name, content, warning) => {
  writeFileSync(LOCK_FILE, content());
  await acquireServerLock(logger);
  expect(warnings).toEqual([expect.stringMatching(warning)]);
  expect(parseLockContent(readFileSync(LOCK_FILE, 'utf8'))?.pid).toBe(process.pid);
});

// 'NODE' matches because names are compared without regard to case. The bare form gives only the
// leading number, with startedAt 0 and no name, so the boot check is skipped and the command line
// is searched for the application's name.
test.each([
  ['its executable', () => JSON.stringify({ pid: other.pid, startedAt: Date.now(), execName: 'NODE' })],
  ['its command', () => `${other.pid} and more`],
])('leaves the lock to a server that runs, known by %s', async (_name, write) => {
  const content = write();
  writeFileSync(LOCK_FILE, content);
  await expect(acquireServerLock(logger)).rejects.toThrow(
    `Another server instance is already running (PID ${other.pid})`,
  );
  expect(readFileSync(LOCK_FILE, 'utf8')).toBe(content);
});

test('reads the process name out of the Windows task list', () => {
  expect(parseTasklistImageName('\r\n"node.exe","42","Console"\r\n')).toBe('node.exe');
  expect(parseTasklistImageName('INFO: No tasks are running')).toBeUndefined();
});
