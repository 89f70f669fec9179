import { startOfDay, subDays } from 'date-fns';
import { t } from '../../ui/i18n.ts';
import type { SessionMeta } from '../session/types.ts';
import type { ListGroup } from './GroupedList.tsx';

export type GroupingMode = 'date' | 'unread';

/** When something last happened in a session; other changes, such as a new label, don't count. */
export function getSessionTime({ lastMessageAt, createdAt }: Pick<SessionMeta, 'lastMessageAt' | 'createdAt'>): number {
  return lastMessageAt ?? createdAt;
}

/** Newest first; the unread ones before all others where the list is grouped by that. */
export function sortSessions(sessions: readonly SessionMeta[], mode: GroupingMode): SessionMeta[] {
  const rank = ({ hasUnread }: SessionMeta) => (mode === 'unread' && hasUnread ? 0 : 1);
  return sessions.toSorted((a, b) => rank(a) - rank(b) || getSessionTime(b) - getSessionTime(a));
}

type GroupKeyOf = (session: SessionMeta) => string;

function groupKeyOf(mode: GroupingMode): GroupKeyOf {
  if (mode === 'unread') return ({ hasUnread }) => (hasUnread ? 'unread' : 'read');
  const today = startOfDay(Date.now());
  const yesterday = subDays(today, 1).getTime();
  const week = subDays(today, 6).getTime();
  return (session) => {
    const time = getSessionTime(session);
    if (time >= today.getTime()) return 'today';
    if (time >= yesterday) return 'yesterday';
    if (time >= week) return 'week';
    const date = new Date(time);
    return `${date.getFullYear()}-${date.getMonth() + 1}`;
  };
}

export interface Page {
  paginatedItems: readonly SessionMeta[];
  hasMore: boolean;
  /** Folded groups, whose sessions are on no page, with their sizes. */
  collapsedGroupsMeta: { key: string; count: number }[];
}

/** The first sessions of a list. The only group of a list can't be folded. */
export function paginateWithCollapsedGroups(
  items: readonly SessionMeta[],
  limit: number,
  collapsedGroupKeys: ReadonlySet<string>,
  mode: GroupingMode,
): Page {
  const sizes = countGroups(items, mode);
  const collapsed = [...sizes].filter(([key]) => collapsedGroupKeys.has(key));
  const isFolded = collapsed.length > 0 && sizes.size > 1;
  const keyOf = groupKeyOf(mode);
  const open = isFolded ? items.filter((session) => !collapsedGroupKeys.has(keyOf(session))) : items;
  return {
    paginatedItems: open.slice(0, limit),
    hasMore: limit < open.length,
    collapsedGroupsMeta: isFolded ? collapsed.map(([key, count]) => ({ key, count })) : [],
  };
}

/** In the order in which the groups come. */
function countGroups(items: readonly SessionMeta[], mode: GroupingMode): Map<string, number> {
  const keyOf = groupKeyOf(mode);
  const sizes = new Map<string, number>();
  for (const session of items) {
    const key = keyOf(session);
    sizes.set(key, (sizes.get(key) ?? 0) + 1);
  }
  return sizes;
}

/** The groups of which a page shows something, in the order of the whole list. */
export function groupPage(
  items: readonly SessionMeta[],
  { paginatedItems, collapsedGroupsMeta }: Page,
  mode: GroupingMode,
): ListGroup<SessionMeta>[] {
  const sizes = countGroups(items, mode);
  const shown = Map.groupBy(paginatedItems, groupKeyOf(mode));
  const collapsed = new Set(collapsedGroupsMeta.map(({ key }) => key));
  return [...sizes]
    .filter(([key]) => shown.has(key) || collapsed.has(key))
    .map(([key, count]) => ({
      key,
      label: groupLabel(key, count),
      items: shown.get(key) ?? [],
      collapsible: sizes.size > 1,
      collapsedCount: mode === 'unread' ? null : count,
    }));
}

function groupLabel(key: string, count: number): string {
  switch (key) {
    case 'unread':
      return t('session.unreadGroup', { count });
    case 'read':
      return t('session.readGroup', { count });
    case 'today':
      return t('common.today');
    case 'yesterday':
      return t('common.yesterday');
    case 'week':
      return t('session.groupThisWeek');
    default: {
      const [year = 0, month = 1] = key.split('-').map(Number);
      const month1st = new Date(year, month - 1);
      return month1st.toLocaleDateString(document.documentElement.lang, { year: 'numeric', month: 'long' });
    }
  }
}
