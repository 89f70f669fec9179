import { atom } from 'jotai';
import { atomWithStorage } from 'jotai/utils';
import { createSelectionStore } from '../../ui/selection/create-selection-store.ts';
import type { FilterMap } from './filter.ts';
import type { GroupingMode } from './grouping.ts';

export interface SessionListFilters {
  statuses: FilterMap;
  labels: FilterMap;
  projects: FilterMap;
}

export const NO_FILTERS: SessionListFilters = { statuses: new Map(), labels: new Map(), projects: new Map() };

/** What the user chose in the filter menu, on top of the entry chosen in the sidebar. */
export const sessionListFiltersAtom = atom(NO_FILTERS);

export const groupingModeAtom = atomWithStorage<GroupingMode>('orvik-session-grouping', 'date', undefined, {
  getOnInit: true,
});

export const collapsedGroupsAtom = atom<ReadonlySet<string>>(new Set<string>());

/** The sessions that a menu acts on together. */
export const sessionSelection = createSelectionStore();
