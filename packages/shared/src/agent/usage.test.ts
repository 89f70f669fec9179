import { expect, test } from 'vitest';
import { contextAfterCompaction, contextFromClaude, contextFromOmni, UsageTracker, type UsageUpdate } from './usage.ts';

test('the tracker reports each message and warns before the context is full', () => {
  const updates: UsageUpdate[] = [];
  const tracker = new UsageTracker({ contextWindow: 2000, onUsageUpdate: (update) => updates.push(update) });
  expect(tracker.getContextUsagePercent()).toBeUndefined();
  tracker.recordTurnComplete();
  expect(tracker.getSessionUsage().messageCount).toBe(0);

  tracker.recordMessageUsage({ inputTokens: 1000, cacheReadTokens: 500, cacheCreationTokens: 200 });
  tracker.recordTurnComplete();
  expect(updates).toEqual([{ inputTokens: 1700, contextWindow: 2000, cacheHitRate: 0 }]);
  expect(tracker.getContextUsagePercent()).toBe(85);
  expect([tracker.isContextFilling(), tracker.isContextCritical()]).toEqual([true, false]);
  expect(tracker.getCacheHitRate()).toBeCloseTo(500 / 1700);

  tracker.recordMessageUsage({ inputTokens: 1600 });
  expect(tracker.isContextFilling()).toBe(false);
  tracker.reset();
  expect([tracker.getCacheHitRate(), tracker.getCurrentInputTokens(), tracker.getContextWindow()]).toEqual([
    0, 0, 2000,
  ]);
});

const KNOWN = { isEstimate: true, isStale: false, canCompact: true };

test.each([
  [
    { totalTokens: 12.2, maxTokens: 100 },
    { ...KNOWN, usedTokens: 13, limitTokens: 100, limitKind: 'compaction' },
  ],
  [
    { total_tokens: 150000, maxTokens: 0 },
    { ...KNOWN, usedTokens: 150000, limitKind: 'compaction' },
  ],
  [
    { totalTokens: 1, rawMaxTokens: 9, isAutoCompactEnabled: false },
    { ...KNOWN, usedTokens: 1, limitTokens: 9, limitKind: 'context' },
  ],
  [
    { totalTokens: 1, over_limit: { kind: 'hard_limit' } },
    { ...KNOWN, usedTokens: 1, limitKind: 'context' },
  ],
  [{ totalTokens: -1 }, undefined],
  [[1], undefined],
])('context usage %j of the agent SDK', (raw, expected) => {
  expect(contextFromClaude(raw)).toEqual(expected);
});

test('after a compaction without a figure the old limit stays', () => {
  const previous = { ...KNOWN, usedTokens: 90, limitTokens: 100, limitKind: 'context' as const, canCompact: false };
  expect(contextAfterCompaction(undefined, previous)).toEqual({ ...previous, usedTokens: null, isStale: true });
  expect(contextAfterCompaction(5)).toEqual({ ...KNOWN, usedTokens: 5, limitKind: 'compaction' });
});

test('the agent server keeps a reserve only while it compacts', () => {
  const usage = { tokens: 50000, contextWindow: 128000 };
  const settings = { enabled: true, reserveTokens: 16384 };
  expect(contextFromOmni(usage, settings)).toMatchObject({ limitTokens: 111616, limitKind: 'compaction' });
  expect(contextFromOmni(usage, { ...settings, enabled: false })).toMatchObject({
    limitTokens: 128000,
    limitKind: 'context',
  });
  expect(contextFromOmni({ contextWindow: 5 }, undefined, 3)).toMatchObject({ usedTokens: 3, isStale: false });
  expect(contextFromOmni(undefined)).toBeUndefined();
});
