/*
 * Hooks that turn the map of all sessions into what a list shows. `useFilteredSessions` narrows
 * and sorts it, `useSessionPage` cuts a given list into pages and groups, and `useSearchResults`
 * searches every session, using the given list only to decide what comes first. Filters, grouping
 * and folded groups live in atoms, so components reading them agree; the page limit belongs to the
 * component calling the hook.
 */
import { useAtom, useAtomValue } from 'jotai';
import { useMemo, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { createViewEvaluator } from '../lists/view-fields.ts';
import type { SessionFilter } from '../navigation/types.ts';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { getSessionTitle } from '../session/title.ts';
import type { SessionMeta } from '../session/types.ts';
import { createSessionMatcher } from './filter.ts';
import type { ListGroup } from './GroupedList.tsx';
import { groupPage, paginateWithCollapsedGroups, sortSessions } from './grouping.ts';
import { collapsedGroupsAtom, groupingModeAtom, sessionListFiltersAtom } from './list-state.ts';
import { MAX_RESULTS, useSessionSearch } from './use-session-search.ts';

/** More than a window shows; the next ones come when the end of the list does. */
const PAGE_SIZE = 40;

/** The sessions that the sidebar's entry and the filter menu let through, newest first. */
export function useFilteredSessions(filter: SessionFilter): readonly SessionMeta[] {
  const metas = useAtomValue(sessionMetaMapAtom);
  const filters = useAtomValue(sessionListFiltersAtom);
  const grouping = useAtomValue(groupingModeAtom);
  const shell = useAppShell();
  const labels = shell?.labels;
  const views = shell?.views;
  // The evaluator is a dependency of the memo below, so it must stay the same until the views
  // change. The fallback `[]` is made inside for that reason: outside, it would be new on each
  // render.
  const evaluateViews = useMemo(() => createViewEvaluator(views ?? []), [views]);
  return useMemo(() => {
    const matches = createSessionMatcher(filter, {
      evaluateViews,
      statusFilter: filters.statuses,
      labelFilterMap: filters.labels,
      projectFilter: filters.projects,
      labelConfigs: labels,
    });
    // The grouping also decides the order, because pages are cut from this sequence: by 'unread',
    // unread sessions must stand before the read ones.
    return sortSessions([...metas.values()].filter(matches), grouping);
  }, [metas, filter, filters, grouping, labels, evaluateViews]);
}

/** Pages and groups of a list. */
export function useSessionPage(sessions: readonly SessionMeta[], now: number) {
  const t = useT();
  const grouping = useAtomValue(groupingModeAtom);
  const [collapsed, setCollapsed] = useAtom(collapsedGroupsAtom);
  // Grows by 40 with each `showMore` and does not shrink when the sessions change.
  const [limit, setLimit] = useState(PAGE_SIZE);
  // Another day and another language give the groups other names.
  // biome-ignore lint/correctness/useExhaustiveDependencies: both are read inside
  const page = useMemo(() => {
    const page = paginateWithCollapsedGroups(sessions, limit, collapsed, grouping);
    return { ...page, groups: groupPage(sessions, page, grouping) };
  }, [sessions, limit, collapsed, grouping, t, now]);
  const keys = page.groups.map(({ key }) => key);
  return {
    groups: page.groups,
    hasMore: page.hasMore,
    // Counts from the current value, so two calls before a render add two pages.
    showMore: () => setLimit((current) => current + PAGE_SIZE),
    collapsedGroups: new Set(page.collapsedGroupsMeta.map(({ key }) => key)),
    onToggleCollapse(key: string) {
      // A copy, since an atom given the same Set back would not notify its readers.
      const next = new Set(collapsed);
      // `delete` answers false when the key was not there, which makes this a toggle.
      if (!next.delete(key)) next.add(key);
      setCollapsed(next);
    },
    // Adds the groups on this page to those folded before, rather than replacing them.
    onCollapseAll: () => setCollapsed(new Set([...collapsed, ...keys])),
    onExpandAll: () => setCollapsed(new Set()),
  };
}

/** Sessions whose title or transcript holds a text: those of the list first, then all others. */
export function useSearchResults(listed: readonly SessionMeta[], query: string) {
  const t = useT();
  const metas = useAtomValue(sessionMetaMapAtom);
  // Transcripts are searched after a pause in typing, titles on each change of the query, so title
  // matches can appear first. A single letter is too short for transcripts and finds titles only.
  const search = useSessionSearch(useAppShell()?.activeWorkspaceId ?? null, query);
  const { snippets } = search;
  const results = useMemo(() => {
    const wanted = query.trim().toLowerCase();
    if (!wanted) return [];
    const matches = sortSessions([...metas.values()], 'date').filter(
      (session) => snippets.has(session.id) || getSessionTitle(session).toLowerCase().includes(wanted),
    );
    const isListed = new Set(listed.map(({ id }) => id));
    // Splitting the sorted matches keeps each part newest first.
    const [inView = [], others = []] = [true, false].map((wants) =>
      matches.filter(({ id }) => isListed.has(id) === wants),
    );
    return [...inView, ...others].map((session) => ({ session, isListed: isListed.has(session.id) }));
  }, [metas, listed, snippets, query]);
  // The cut comes after the listed sessions were put in front, so they are the last to be dropped.
  // With 70 listed and 50 other matches, all 70 and 30 others show, while `resultCount` says 120.
  const shown = results.slice(0, MAX_RESULTS);
  const group = (key: string, label: string, wantsListed: boolean): ListGroup<SessionMeta> => ({
    key,
    label,
    items: shown.filter(({ isListed }) => isListed === wantsListed).map(({ session }) => session),
  });
  const groups = [
    group('inView', t('session.inCurrentView'), true),
    group('others', t('session.otherConversations'), false),
  ];
  return {
    ...search,
    groups: groups.filter(({ items }) => items.length > 0),
    resultCount: results.length,
    exceededLimit: results.length > MAX_RESULTS,
  };
}
