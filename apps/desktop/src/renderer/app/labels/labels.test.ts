/*
 * Checks how label entries are replaced or removed, how statuses are named, and that an unreadable
 * date is left as it is.
 */
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { expect, test } from 'vitest';
import { formatLabelValue, replaceLabelEntry } from './label-value.ts';
import { getStatusDisplayName } from './status-name.ts';

/**
 * The same label stands twice around another, so a change by id and one by index give different
 * results.
 */
const entries = ['due::2026-01-02', 'web', 'due::2026-01-03'];

test.each([
  [{ value: '2026-02-01' }, ['due::2026-02-01', 'web', 'due::2026-02-01']],
  [{ value: '2026-02-01', entryIndex: 2 }, ['due::2026-01-02', 'web', 'due::2026-02-01']],
  [{ value: null }, ['web']],
  [{ value: null, entryIndex: 0 }, ['web', 'due::2026-01-03']],
])('a change %j of a label that a session has twice', (change, expected) => {
  expect(replaceLabelEntry(entries, { id: 'due' }, change)).toEqual(expected);
});

test('statuses are called as the user named them, the others in the language of the window', async () => {
  await setupI18n().changeLanguage('zh-Hans');
  const names = [
    { id: 'todo', label: 'Todo' },
    { id: 'todo', label: 'Next' },
    { id: 'waiting', label: 'Waiting' },
  ].map(getStatusDisplayName);
  expect(names).toEqual(['待办', 'Next', 'Waiting']);
  expect(formatLabelValue('soon', 'date')).toBe('soon');
});
