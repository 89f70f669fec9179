/*
 * Turns the span between two timestamps into a short translated text, by running the strict
 * distance of date-fns through a locale that only knows compact wording.
 */
import { formatDistanceStrict, type Locale } from 'date-fns';
import { t } from '../../ui/i18n.ts';

/** Writes distances as "4m" and "3d". */
export const compactDistanceLocale: Pick<Locale, 'formatDistance'> = {
  formatDistance: (token, count) => {
    // Tokens look like "xMinutes", hence the lower case; one that names no known unit falls back
    // to the bare number.
    const [unit] = /seconds|minutes|hours|days|weeks|months|years/.exec(token.toLowerCase()) ?? [];
    switch (unit) {
      case 'seconds':
        return t('time.compact.seconds', { count });
      case 'minutes':
        return t('time.compact.minutes', { count });
      case 'hours':
        return t('time.compact.hours', { count });
      case 'days':
        return t('time.compact.days', { count });
      case 'weeks':
        return t('time.compact.weeks', { count });
      case 'months':
        return t('time.compact.months', { count });
      case 'years':
        return t('time.compact.years', { count });
      default:
        return String(count);
    }
  },
};

const MINUTE = 60_000;

/** How long ago something was. Never less than a minute: nobody keeps seconds up to date. */
export function formatCompactTime(time: number, now: number): string {
  // A time in the future counts as one minute too. With flooring, 119 seconds are still 1 minute.
  const distance = Math.max(MINUTE, now - time);
  return formatDistanceStrict(0, distance, { locale: compactDistanceLocale, roundingMethod: 'floor' });
}
