import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { expect, test } from 'vitest';
import { getNextPermissionMode } from './permission-cycle.ts';

const cases: [PermissionMode, PermissionMode[] | undefined, boolean, PermissionMode][] = [
  ['safe', undefined, false, 'ask'],
  ['allow-all', ['safe', 'ask'], false, 'safe'],
  ['ask', ['safe', 'ask'], false, 'safe'],
  ['safe', ['allow-all'], false, 'ask'],
  // Both are the same there, so the two modes that are always safe to offer remain.
  ['ask', ['guarded', 'ask'], false, 'safe'],
  ['ask', ['guarded', 'ask'], true, 'guarded'],
];
test.each(cases)('after %s of %j, guarded: %s, comes %s', (current, cycle, isGuardedAvailable, next) => {
  expect(getNextPermissionMode(current, cycle, isGuardedAvailable)).toBe(next);
});
