/*
 * Pins down how label entries such as "priority::3" are parsed, typed, formatted, compared,
 * reduced to their stored form and checked. The tests that need configured labels share one small
 * tree.
 */
import { expect, test } from 'vitest';
import type { LabelNode } from './types.ts';
import {
  canonicalizeSessionLabels,
  foldsValueCase,
  formatLabelEntry,
  inferTypedValue,
  LabelEntrySet,
  parseLabelEntry,
  resolveSessionLabels,
  validateLabelValue,
} from './values.ts';

/**
 * Has labels without a value type, one with numbers and one with strings. `project` sits below
 * `work`, so it's found only if children are searched too.
 */
const labels: LabelNode[] = [
  { id: 'bug', name: 'Bug' },
  { id: 'priority', name: 'Priority', valueType: 'number' },
  { id: 'work', name: 'Work', children: [{ id: 'project', name: 'Project', valueType: 'string' }] },
];

// Dates that the calendar lacks stay text although they fit the pattern. `Number` would accept the
// texts of the last row, even the empty one as 0, but the decimal pattern doesn't.
test.each<[string, unknown]>([
  ['2026-01-30', new Date('2026-01-30T00:00Z')],
  ['2026-01-30T10:05', new Date('2026-01-30T10:05Z')],
  ['2026-02-30', '2026-02-30'],
  ['2026-02-30T10:00', '2026-02-30T10:00'],
  ['2026-13-45', '2026-13-45'],
  ['007', 7],
  ['3.50', 3.5],
  ...['1e3', '+1', '.5', '5.', ''].map((text): [string, string] => [text, text]),
])('typed value of %j', (raw, value) => {
  expect(inferTypedValue(raw)).toEqual(value);
});

test('entries are split at the first separator and put together again', () => {
  expect(parseLabelEntry('a::b::c')).toEqual({ id: 'a', rawValue: 'b::c', value: 'b::c' });
  expect(parseLabelEntry('a::')).toEqual({ id: 'a', rawValue: '', value: '' });
  expect(parseLabelEntry('a')).toEqual({ id: 'a' });
  // Seconds are cut off, not rounded: 00:00:30 counts as midnight and leaves just the date, and
  // 10:05:59 gives 10:05.
  const values = [new Date('2026-01-30T00:00:30Z'), new Date('2026-01-30T10:05:59Z'), 3, undefined];
  expect(values.map((value) => formatLabelEntry('x', value))).toEqual([
    'x::2026-01-30',
    'x::2026-01-30T10:05',
    'x::3',
    'x',
  ]);
});

test.each([
  ['', 'string', true],
  ['', 'number', false],
  ['-12.5', 'number', true],
  ['2026-01-30T10:05', 'date', true],
  ['2026-02-30', 'date', false],
  ['soon', 'date', false],
  ['x', undefined, false],
] as const)('%j as %s', (raw, valueType, valid) => {
  expect(validateLabelValue(raw, valueType)).toBe(valid);
});

test('a set knows values by their label’s rules', () => {
  const set = new LabelEntrySet(['priority::3', 'project::Alpha', 'bug'], foldsValueCase(labels));
  const entries = ['priority', 'priority::3', 'priority::4', 'project::alpha', 'bug::x', 'bug::'];
  // 'bug::' has an empty value and so counts as bare.
  expect(entries.filter((entry) => set.has(entry))).toEqual(['priority', 'priority::3', 'project::alpha', 'bug::']);
  expect(new LabelEntrySet(['project::Alpha']).has('project::alpha')).toBe(false);
});

// An unknown label such as `foo` isn't rewritten, so order matters: a bare `foo` after `foo::1` is
// dropped as already there, but one before it stays.
test.each([
  [
    ['bug::x', 'priority', 'priority::3', 'bug', 'priority::3'],
    ['bug', 'priority::3'],
  ],
  [['project::Alpha', 'project::alpha', 'project::'], ['project::Alpha']],
  [['project::'], ['project']],
  [['foo::1', 'foo'], ['foo::1']],
  [
    ['foo', 'foo::1'],
    ['foo', 'foo::1'],
  ],
])('canonical form of %j', (entries, canonical) => {
  expect(canonicalizeSessionLabels(entries, labels)).toEqual(canonical);
});

test('labels written by an agent are checked', () => {
  const result = resolveSessionLabels(
    ['Bug', 'bug::x', 'Priority::3', 'priority::high', 'nosuch', 'nosuch::1', 'project::', 'priority::'],
    labels,
  );
  // 'Bug' matches by name and comes back as the id. An empty value is valid for a string label, so
  // 'project::' keeps its separator.
  expect(result.resolved).toEqual(['bug', 'priority::3', 'project::']);
  expect(result.available).toEqual(['bug', 'priority', 'work', 'project']);
  // The map keeps insertion order, and the rejected inputs here are all different.
  expect(result.unknown).toEqual([...result.reasons.keys()]);
  expect(Object.fromEntries(result.reasons)).toEqual({
    'bug::x': 'label "bug" doesn\'t accept a value (no valueType configured)',
    'priority::high': 'label "priority" expects a number value, got "high"',
    nosuch: 'unknown label',
    'nosuch::1': 'label "nosuch" is not configured',
    'priority::': 'label "priority" expects a number value, got ""',
  });
});
