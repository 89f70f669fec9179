/*
 * Pins down how session ids are made, split into their parts and checked before they reach a path.
 */
import { expect, test } from 'vitest';
import { generateUniqueSessionId, parseSessionId, validateSessionId } from './ids.ts';
import { ADJECTIVES, NOUNS } from './words.ts';

/**
 * Months count from zero, so 2 is March and the prefix becomes 260305.
 */
const date = new Date(2026, 2, 5);

test('new ids are readable and free', () => {
  expect(generateUniqueSessionId([], date)).toMatch(/^260305-[a-z]+-[a-z]+$/);
  const every = ADJECTIVES.flatMap((adjective) => NOUNS.map((noun) => `260305-${adjective}-${noun}`));
  expect(generateUniqueSessionId(every, date)).toMatch(/^260305-[a-z]+-[a-z]+-2$/);
  // Takes each pair of words bare and with the suffixes 2 to 10, so whichever pair is drawn, 11 is
  // the first one free.
  const crowded = every.flatMap((id) => [id, ...Array.from({ length: 9 }, (_, index) => `${id}-${index + 2}`)]);
  expect(generateUniqueSessionId(crowded, date)).toMatch(/-11$/);
});

test.each([
  ['260305-swift-falcon', { datePrefix: '260305', date, slug: 'swift-falcon' }],
  ['260305-swift-falcon-12', { datePrefix: '260305', date, slug: 'swift-falcon', suffix: 12 }],
  ['260305-swift-falcon-1a2f', null],
  ['2603-swift-falcon', null],
  ['260305-Swift-falcon', null],
  ['260305-swift', null],
])('parsing %s', (id, parsed) => {
  expect(parseSessionId(id)).toEqual(parsed);
});

test.each([
  ['', 'Session ID is required'],
  [undefined, 'Session ID is required'],
  ['../x', 'path traversal detected'],
  ['a/b', 'path traversal detected'],
  ['..', 'Invalid session ID format'],
  ['a b', 'Invalid session ID format'],
  ['abc_DEF-123', undefined],
])('validating %j', (id, message) => {
  // basename leaves ".." as it is, so that case gets past the path check and fails on the pattern.
  const validate = () => validateSessionId(id);
  if (message) expect(validate).toThrow(message);
  else expect(validate).not.toThrow();
});
