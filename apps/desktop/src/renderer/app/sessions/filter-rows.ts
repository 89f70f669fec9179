/*
 * Builds the rows of the filter menu and turns choices in it into new filter state. Statuses,
 * labels and projects become one flat list, and each row carries in `list` the name of the map in
 * `SessionListFilters` that holds its mode, so reading and writing a mode need no case per kind.
 * Rows pinned by the sidebar entry are shown but keep out of those maps. Filters are replaced and
 * not changed in place.
 */
import { findLabelById, flattenLabelsForMenu, sortLabelsForDisplay } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { ProjectConfig } from '@orvik/shared/projects/types';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { getStatusDisplayName } from '../labels/status-name.ts';
import type { SessionFilter } from '../navigation/types.ts';
import type { FilterMode } from './filter.ts';
import type { SessionListFilters } from './list-state.ts';

/** What the entry chosen in the sidebar fixes; the filter menu shows it and leaves it alone. */
export interface PinnedFilters {
  pinnedFlagged: boolean;
  pinnedStatusId: string | null;
  pinnedLabelId: string | null;
}

export function getPinnedFilters(filter: SessionFilter): PinnedFilters {
  return {
    pinnedFlagged: filter.kind === 'flagged',
    pinnedStatusId: filter.kind === 'state' ? filter.stateId : null,
    pinnedLabelId: filter.kind === 'label' ? filter.labelId : null,
  };
}

export type FilterRow = { id: string; name: string; isPinned: boolean } & (
  | { list: 'statuses'; status: SessionStatusDef }
  | { list: 'labels'; label: LabelNode; parentPath?: string | undefined }
  | { list: 'projects' }
);

export interface FilterChoices {
  sessionStatuses: readonly SessionStatusDef[];
  labels: readonly LabelNode[];
  projects: readonly Pick<ProjectConfig, 'id' | 'name'>[];
  pinned: PinnedFilters;
}

/** Everything that sessions can be filtered by and whose name holds the text: statuses, labels, projects. */
export function getFilterRows({ sessionStatuses, labels, projects, pinned }: FilterChoices, text = ''): FilterRow[] {
  // Blank text becomes an empty string, which every name includes, so all rows stay.
  const wanted = text.trim().toLowerCase();
  const rows: FilterRow[] = [
    ...sessionStatuses.map((status): FilterRow => {
      const { id } = status;
      return {
        list: 'statuses',
        id,
        name: getStatusDisplayName(status),
        isPinned: id === pinned.pinnedStatusId,
        status,
      };
    }),
    ...flattenLabelsForMenu(sortLabelsForDisplay(labels)).map(({ label, parentPath }): FilterRow => {
      const { id, name } = label;
      return { list: 'labels', id, name, isPinned: id === pinned.pinnedLabelId, label, parentPath };
    }),
    ...projects.map(({ id, name }): FilterRow => ({ list: 'projects', id, name, isPinned: false })),
  ];
  // A label is also searched by its parent path, so text that occurs only there still finds it.
  return rows.filter((row) =>
    `${row.list === 'labels' ? (row.parentPath ?? '') : ''}${row.name}`.toLowerCase().includes(wanted),
  );
}

export function getRowMode(filters: SessionListFilters, { list, id, isPinned }: FilterRow): FilterMode | undefined {
  // A pinned row reports no mode, even if the map still has one from before it was pinned.
  return isPinned ? undefined : filters[list].get(id);
}

/** Null takes the filter away. */
export function setRowMode(
  filters: SessionListFilters,
  { list, id, isPinned }: FilterRow,
  mode: FilterMode | null,
): SessionListFilters {
  // The same object goes back, so a pinned row causes no state change.
  if (isPinned) return filters;
  // The copy keeps the order of choice: a new mode for an id leaves it in place, while an id that
  // was removed and set again goes to the end.
  const map = new Map(filters[list]);
  if (mode) map.set(id, mode);
  else map.delete(id);
  return { ...filters, [list]: map };
}

/** A row that is in the filter leaves it, whatever the mode. */
export function toggleRow(filters: SessionListFilters, row: FilterRow, mode: FilterMode): SessionListFilters {
  // With "include" set, a toggle with "exclude" removes the row and doesn't switch it over.
  return setRowMode(filters, row, getRowMode(filters, row) ? null : mode);
}

export function countFilters({ statuses, labels, projects }: SessionListFilters): number {
  // Pinned entries aren't in these maps and so don't count.
  return statuses.size + labels.size + projects.size;
}

export function findPinnedLabel(labels: readonly LabelNode[], { pinnedLabelId }: PinnedFilters): LabelNode | undefined {
  return pinnedLabelId === null ? undefined : findLabelById(labels, pinnedLabelId);
}
