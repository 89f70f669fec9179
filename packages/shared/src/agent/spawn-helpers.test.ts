/*
 * Checks how a missing program is recognised from error fields or text, and how its path is read
 * from the message.
 */
import { expect, test } from 'vitest';
import { extractSdkReportedBinaryPath, isSpawnEnoent } from './spawn-helpers.ts';

// ENOENT counts only for a spawn call, and in text only after the word "spawn", even across a line
// break.
test.each([
  [{ errorCode: 'ENOENT', errorSyscall: 'spawn /x/claude' }, true],
  [{ errorCode: 'ENOENT', errorSyscall: 'open' }, false],
  [{ rawErrorMsg: 'Error: spawn /x/claude\nENOENT' }, true],
  [{ stderr: 'ENOENT while trying to spawn' }, false],
  [{ rawErrorMsg: 'Claude Code native binary not found at /x/claude.' }, true],
])('%j is a missing program: %s', (failure, expected) => {
  expect(isSpawnEnoent(failure)).toBe(expected);
});

test.each([
  ['Error:\nClaude Code executable not found at /a b/claude.exe. \nReinstall.', '/a b/claude.exe'],
  ['Claude Code native binary not found at /a/claude. Please ensure Claude Code is installed.', '/a/claude'],
  ['spawn ENOENT', undefined],
])('the missing executable is read from "%s"', (message, expected) => {
  expect(extractSdkReportedBinaryPath(message)).toBe(expected);
});
