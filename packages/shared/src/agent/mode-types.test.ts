import { expect, test } from 'vitest';
import {
  availablePermissionModes,
  clampPermissionMode,
  isPermissionMode,
  parseCyclablePermissionModes,
  parsePermissionMode,
} from './mode-types.ts';

test.each([
  [' EXPLORE ', 'safe'],
  ['Allow-All', 'allow-all'],
  ['Ask To Edit', 'ask'],
  ['allow all', null],
  ['plan', null],
  ['', null],
])('the name %j means %s', (name, mode) => {
  expect(parsePermissionMode(name)).toBe(mode);
});

test('only exact stored names pass as RPC arguments', () => {
  expect(['guarded', 'explore', 'Ask', undefined].map(isPermissionMode)).toEqual([true, false, false, false]);
});

test.each([
  [undefined, 'ask', 'ask'],
  ['allow-all', 'guarded', 'guarded'],
  ['safe', 'guarded', 'safe'],
] as const)('a session that asks for %s under %s gets %s', (requested, ceiling, mode) => {
  expect(clampPermissionMode(requested, ceiling)).toBe(mode);
});

test('guarded mode is offered where it works or is set', () => {
  expect(availablePermissionModes(false, 'ask')).toEqual(['safe', 'ask', 'allow-all']);
  expect(availablePermissionModes(false, 'guarded')).toContain('guarded');
});

test.each([
  [
    ['explore', 'safe', 'execute', 7],
    ['safe', 'allow-all'],
  ],
  [
    ['ask', 'nonsense'],
    ['safe', 'ask', 'allow-all'],
  ],
])('the stored list %j is cycled as %j', (stored, modes) => {
  expect(parseCyclablePermissionModes(stored)).toEqual(modes);
});
