import type { LabelNode, LabelValueType } from '@orvik/shared/labels/types';
import { extractLabelId, formatLabelEntry } from '@orvik/shared/labels/values';
import { format, parseISO } from 'date-fns';
import { Calendar, Hash, Link, type LucideIcon, Type } from 'lucide-react';
import { dateLocale } from '../../ui/date-locale.ts';

export const VALUE_TYPE_ICONS: Readonly<Record<LabelValueType, LucideIcon>> = {
  string: Type,
  number: Hash,
  date: Calendar,
  link: Link,
};

/** As people write it: a date in words, an address without its beginning. */
export function formatLabelValue(rawValue: string, valueType: LabelValueType | undefined): string {
  if (valueType === 'link') return rawValue.replace(/^https?:\/\/(?:www\.)?/i, '').replace(/\/$/, '');
  if (valueType !== 'date') return rawValue;
  const date = parseISO(rawValue);
  if (Number.isNaN(date.getTime())) return rawValue;
  return format(date, rawValue.includes('T') ? 'PP p' : 'PP', { locale: dateLocale() });
}

/**
 * A session's labels after one of them got another value, or, without a value, was taken off. Without an index all
 * entries of the label are meant.
 */
export function replaceLabelEntry(
  entries: readonly string[],
  { id }: Pick<LabelNode, 'id'>,
  change: { entryIndex?: number | undefined; value: string | null },
): string[] {
  const { entryIndex, value } = change;
  return entries.flatMap((entry, index) => {
    const isMeant = entryIndex === undefined ? extractLabelId(entry) === id : index === entryIndex;
    if (!isMeant) return [entry];
    return value === null ? [] : [formatLabelEntry(id, value)];
  });
}
