/*
 * Draws the list of sessions and switches it between pages and search results. The filtered
 * sessions feed both; whichever groups are in use give the ids for keyboard navigation and the
 * order for the reorder animation, so these agree with what is drawn. One viewport ref is shared
 * by scrolling, navigation and animation. The same panel supplies the context menu for its rows,
 * the message for an empty list and the marker at its end that asks for more rows.
 */
import { useAtom, useAtomValue } from 'jotai';
import { Archive, MessagesSquare, Plus, Search } from 'lucide-react';
import {
  type MouseEvent,
  type ReactNode,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { focusComposer } from '../../chat/composer/focus-input.ts';
import { useSearchInTranscripts } from '../../chat/display/transcript-search.ts';
import { useFocusZone } from '../../ui/focus/FocusZoneProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Button, IconButton } from '../../ui/kit/Button.tsx';
import { ContextMenu } from '../../ui/kit/Menu.tsx';
import { EmptyPanel } from '../../ui/kit/Surface.tsx';
import { useLayer } from '../../ui/layers/use-layer.ts';
import { FlipReorder, useGroupedReorder } from '../../ui/motion/FlipReorder.tsx';
import { findItemId, useListNavigation } from '../lists/use-list-navigation.ts';
import type { SessionFilter } from '../navigation/types.ts';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { startSessionSwitch } from '../session/switch-timing.ts';
import { useTransportConnectionState } from '../transport/connection-state.ts';
import { FilterMenu } from './FilterMenu.tsx';
import { countFilters } from './filter-rows.ts';
import { GroupedList } from './GroupedList.tsx';
import { NO_FILTERS, sessionListFiltersAtom, sessionSelection } from './list-state.ts';
import { SESSION_MENU_CLASS, SessionMenuItems } from './SessionMenu.tsx';
import { SessionRow } from './SessionRow.tsx';
import { SessionSearchHeader } from './SessionSearchHeader.tsx';
import { useNow } from './use-now.ts';
import { useFilteredSessions, useSearchResults, useSessionPage } from './use-session-list.ts';

export interface SessionListPanelProps {
  /** Name of the list, such as "All sessions". */
  title: string;
  filter: SessionFilter;
  /** The session that the focused panel shows. */
  openSessionId: string | null;
  onOpenSession: (sessionId: string) => void;
  /** Offered where there are no sessions yet. */
  onNewSession?: (() => void) | undefined;
  /** Stands first in the header. */
  leadingAction?: ReactNode;
}

/** The navigator's list of sessions with its header, search and filter. Stands in a `.panel.navigator`. */
export function SessionListPanel(props: SessionListPanelProps) {
  const { title, filter, openSessionId, onOpenSession, onNewSession, leadingAction } = props;
  const t = useT();
  const now = useNow();
  // Null means that the search is closed, an empty string that it is open with nothing typed yet.
  const [query, setQuery] = useState<string | null>(null);
  const sessions = useFilteredSessions(filter);
  // What is left in `page` are further props of `GroupedList`, which it gets only outside a
  // search.
  const { hasMore, showMore, ...page } = useSessionPage(sessions, now);
  // Typing goes before drawing what was found.
  const wanted = useDeferredValue(query ?? '');
  // Works from the deferred text, so the rows may lag behind the field for a moment but agree with
  // the marks and snippets drawn in them.
  const search = useSearchResults(sessions, wanted);
  // Blanks alone are no search: with "  " in the field the pages stay.
  const isSearch = wanted.trim() !== '';
  useSearchInTranscripts(wanted.trim());
  const groups = isSearch ? search.groups : page.groups;
  // The ids of all groups in one row, in the order drawn, so that navigation can go from the last
  // row of one group to the first of the next.
  const ids = useMemo(() => groups.flatMap(({ items }) => items.map(({ id }) => id)), [groups]);

  const viewport = useRef<HTMLDivElement>(null);
  // Scroll position from before the search. `openSearch` writes it, and the layout effect below
  // goes back to it once the text is empty again.
  const placeBeforeSearch = useRef(0);
  // A layout effect runs before the browser paints, so the new rows are not seen at the old
  // position first. Each change of a search text starts at the top; clearing it returns to the
  // saved place, such as 840 pixels down.
  useLayoutEffect(() => {
    if (viewport.current) viewport.current.scrollTop = wanted ? 0 : placeBeforeSearch.current;
  }, [wanted]);
  const navigation = useListNavigation({
    ids,
    selection: sessionSelection,
    openId: openSessionId,
    // The timing starts before the session is opened, so that it covers the opening too.
    onOpen(id) {
      startSessionSwitch(id);
      onOpenSession(id);
    },
    onEnter: focusComposer,
    listRef: viewport,
  });
  const zone = useFocusZone<HTMLDivElement>('navigator', navigation.focusList);
  const searchField = useRef<HTMLInputElement>(null);
  const [isSearchFocused, setSearchFocused] = useState(false);
  // Gets the same groups as `GroupedList`, so rows are compared by where they really stand, group
  // included.
  const reorder = useGroupedReorder(
    groups.map(({ key, items }) => ({ key, ids: items.map(({ id }) => id) })),
    viewport,
    'data-item-id',
  );
  const searchButton = useRef<HTMLButtonElement>(null);
  const closeSearch = () => {
    setQuery(null);
    // The field goes, and what had the focus in it.
    searchButton.current?.focus();
  };
  const openSearch = () => {
    // Must be saved now: once there is a search text, the layout effect sets the position to 0.
    placeBeforeSearch.current = viewport.current?.scrollTop ?? 0;
    setQuery('');
  };
  const isSearchOpen = query !== null;
  // The field exists only after the render that opens the search, so focusing it waits for the
  // effect. It depends on open or closed and not on the text, or each letter typed would focus the
  // field again.
  useEffect(() => {
    if (isSearchOpen) searchField.current?.focus();
  }, [isSearchOpen]);
  // Needs both conditions: with the focus in the rows the search stays open but is no layer, so
  // closing the topmost layer does not end it from there.
  useLayer(isSearchOpen && isSearchFocused ? { id: 'session-search', type: 'search', close: closeSearch } : null);

  return (
    <div ref={zone} className="flex min-h-0 flex-1 flex-col">
      <header className="header">
        {leadingAction}
        <h1 className="truncate">{title}</h1>
        <span className="fill" />
        <IconButton
          ref={searchButton}
          label={t('session.searchPlaceholder')}
          aria-expanded={isSearchOpen}
          onClick={isSearchOpen ? closeSearch : openSearch}
        >
          <Search />
        </IconButton>
        <FilterMenu filter={filter} />
      </header>
      <SelectionMenu selectedIds={navigation.multiSelectedIds}>
        <FlipReorder {...reorder}>
          <GroupedList
            {...(isSearch ? {} : page)}
            groups={groups}
            getKey={({ id }) => id}
            renderItem={(session) => (
              <SessionRow
                session={session}
                rowProps={navigation.getRowProps(session.id)}
                now={now}
                query={isSearch ? wanted : undefined}
                snippet={isSearch ? search.snippets.get(session.id) : undefined}
              />
            )}
            viewportRef={viewport}
            viewportProps={{ ...navigation.listProps, role: 'group', 'aria-label': title }}
            header={
              isSearchOpen && (
                <SessionSearchHeader
                  {...search}
                  searchQuery={query}
                  onSearchChange={setQuery}
                  onSearchClose={closeSearch}
                  inputRef={searchField}
                  onFocus={() => setSearchFocused(true)}
                  onBlur={() => setSearchFocused(false)}
                  onKeyDown={(event) => {
                    // Leads from the field into the rows. Cancelling the default keeps the key
                    // from also moving the caret.
                    if (event.key !== 'ArrowDown') return;
                    event.preventDefault();
                    navigation.focusList();
                  }}
                />
              )
            }
            emptyState={
              <EmptyList
                filter={filter}
                isSearch={isSearch}
                isSearching={search.isSearching}
                onNewSession={onNewSession}
              />
            }
            footer={hasMore && !isSearch && <MoreSessions key={ids.length} onVisible={showMore} />}
          />
        </FlipReorder>
      </SelectionMenu>
    </div>
  );
}

/** One context menu for all rows: for the one under the pointer, or for all that are selected with it. */
function SelectionMenu({ selectedIds, children }: { selectedIds: ReadonlySet<string>; children: ReactNode }) {
  const metas = useAtomValue(sessionMetaMapAtom);
  // Keeps ids instead of sessions, so that an open menu works with the current metadata.
  const [ids, setIds] = useState<readonly string[]>([]);
  // Runs when the event bubbles up from a row, and so settles which sessions the menu is for. Away
  // from a row there is nothing to act on: the event is cancelled and the ids stay as they were.
  const choose = (event: MouseEvent) => {
    const id = findItemId(event.target);
    if (id === null) event.preventDefault();
    else setIds(selectedIds.has(id) ? [...selectedIds] : [id]);
  };
  // An id that is no longer in the map adds nothing, so a session that goes away while the menu is
  // open drops out of it.
  const sessions = ids.flatMap((id) => metas.get(id) ?? []);
  return (
    <ContextMenu menu={<SessionMenuItems sessions={sessions} />} className={SESSION_MENU_CLASS}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the rows inside take the focus */}
      <div className="flex min-h-0 flex-1 flex-col" onContextMenu={choose}>
        {children}
      </div>
    </ContextMenu>
  );
}

interface EmptyListProps {
  filter: SessionFilter;
  isSearch: boolean;
  isSearching: boolean;
  onNewSession: (() => void) | undefined;
}

/**
 * The order of the cases matters: a search comes before the kind of list, and the kind and its
 * filters before the connection. Only the plain list of all sessions gets as far as offering a new
 * one.
 */
function EmptyList({ filter, isSearch, isSearching, onNewSession }: EmptyListProps) {
  const t = useT();
  const [filters, setFilters] = useAtom(sessionListFiltersAtom);
  const isFiltered = countFilters(filters) > 0;
  const connection = useTransportConnectionState();
  if (isSearch) {
    // Results may still come, so it is too early to say that there are none.
    if (isSearching) return null;
    return (
      <EmptyPanel
        icon={<Search />}
        title={t('session.noSessionsFound')}
        description={t('session.noSessionsFoundDesc')}
      />
    );
  }
  // With filters set, the archive may well hold sessions, so that case goes on to the next one,
  // which can clear them.
  if (filter.kind === 'archived' && !isFiltered) {
    return (
      <EmptyPanel
        icon={<Archive />}
        title={t('session.noArchivedSessions')}
        description={t('session.noArchivedSessionsDesc')}
      />
    );
  }
  // The button clears the filters of the list and cannot change its kind. A list of another kind
  // that is empty without any filters therefore gets the message and no button.
  if (filter.kind !== 'allSessions' || isFiltered) {
    return (
      <EmptyPanel
        icon={<MessagesSquare />}
        title={t('session.noResultsInFilter')}
        action={isFiltered && <Button onClick={() => setFilters(NO_FILTERS)}>{t('common.clearAll')}</Button>}
      />
    );
  }
  // What a server out of reach has is not known.
  if (connection?.status !== 'connected') return null;
  return (
    <EmptyPanel
      icon={<MessagesSquare />}
      title={t('session.noSessionsYet')}
      description={t('session.noSessionsYetDesc')}
      action={
        onNewSession && (
          <Button onClick={onNewSession}>
            <Plus className="icon-small" />
            {t('session.newSession')}
          </Button>
        )
      }
    />
  );
}

/** The end of what the list shows: coming near it brings more. */
function MoreSessions({ onVisible }: { onVisible: () => void }) {
  const ref = useRef<HTMLDivElement>(null);
  // Calls the latest `onVisible` without making it a dependency, so a new callback does not set up
  // the observer again.
  const showMore = useEffectEvent(onVisible);
  // An observer reports once when it starts and after that only when the intersection changes. If
  // the marker were still in view after more rows came, nothing would follow. The panel therefore
  // keys this component by the number of rows: going from 50 to 100 mounts a new one, whose first
  // report can ask for the next rows.
  useEffect(() => {
    if (!ref.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) showMore();
      },
      { rootMargin: '600px' },
    );
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={ref} className="h-px" />;
}
