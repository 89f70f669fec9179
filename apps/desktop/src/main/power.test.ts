/*
 * Walks one PowerManager through a sequence of session and setting changes and checks after each
 * step which call, if any, reached the shell.
 */
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { setKeepAwakeWhileRunning } from '@orvik/shared/config/settings';
import { saveConfig } from '@orvik/shared/config/storage';
import { expect, test } from 'vitest';
import { PowerManager } from './power.ts';

test('keeps the display on exactly while sessions are at work and the user wants it', () => {
  const shell = new FakeShell({ userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' });
  // Can be built before the config is saved, because the setting is first read when a session is
  // at work.
  const power = new PowerManager(shell);
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  setKeepAwakeWhileRunning(true);
  // The session count runs 0, 1, 2, 1, stays 1 through both setting changes, then 0, 1, 0. The
  // first stop must not take it to -1, or the next start would reach only 0 and leave the display
  // unlit.
  const steps: [() => void, string | undefined][] = [
    [() => power.onSessionStopped(), undefined],
    [() => power.onSessionStarted(), 'keepDisplayAwake'],
    [() => power.onSessionStarted(), undefined],
    [() => power.onSessionStopped(), undefined],
    [() => power.setKeepAwake(false), 'stopKeepingDisplayAwake'],
    [() => power.setKeepAwake(true), 'keepDisplayAwake'],
    [() => power.onSessionStopped(), 'stopKeepingDisplayAwake'],
    [() => power.onSessionStarted(), 'keepDisplayAwake'],
    [() => power.dispose(), 'stopKeepingDisplayAwake'],
  ];
  for (const [index, [step, expected]] of steps.entries()) {
    step();
    // The index stands on both sides so that a failure names its step.
    expect([index, ...shell.calls.splice(0).map(([name]) => name)]).toEqual([index, ...(expected ? [expected] : [])]);
  }
});
