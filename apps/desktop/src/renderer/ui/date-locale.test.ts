/*
 * Checks that a full date is written in Chinese at first and in English once the language has
 * changed.
 */
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { format } from 'date-fns';
import { expect, test } from 'vitest';
import { dateLocale } from './date-locale.ts';

test('dates follow the language of the texts', async () => {
  // A function, so that the locale is looked up again after the change.
  const today = () => format(new Date(2027, 0, 5), 'PPPP', { locale: dateLocale() });
  expect(today()).toBe('2027年1月5日 星期二');
  await setupI18n().changeLanguage('en');
  expect(today()).toBe('Tuesday, January 5th, 2027');
});
