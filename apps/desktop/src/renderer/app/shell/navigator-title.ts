/*
 * Picks the heading for a list of sessions from its filter: a fixed translated text, or the name
 * of the status, label or view that the filter points to.
 */
import { getLabelDisplayName } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import type { SessionView } from '@orvik/shared/views/storage';
import { t } from '../../ui/i18n.ts';
import { getStatusDisplayName } from '../labels/status-name.ts';
import { ANY_ID, type SessionFilter } from '../navigation/types.ts';

export interface FilterNames {
  statuses: readonly SessionStatusDef[];
  labels: readonly LabelNode[];
  views: readonly SessionView[];
}

/** What stands above the list of sessions. */
export function getFilterTitle(filter: SessionFilter, { statuses, labels, views }: FilterNames): string {
  switch (filter.kind) {
    case 'flagged':
      return t('sidebar.flagged');
    case 'archived':
      return t('sidebar.archived');
    case 'state': {
      const status = statuses.find(({ id }) => id === filter.stateId);
      // An id without a status in the list gets the title of all sessions, so the heading is never
      // blank.
      return status ? getStatusDisplayName(status) : t('sidebar.allSessions');
    }
    case 'label':
      if (filter.labelId === ANY_ID) return t('sidebar.labels');
      return getLabelDisplayName(labels, filter.labelId);
    case 'view':
      // Both ANY_ID and an id that no view has end in the general title for views.
      return views.find(({ id }) => id === filter.viewId)?.name ?? t('sidebar.views');
    default:
      return t('sidebar.allSessions');
  }
}
