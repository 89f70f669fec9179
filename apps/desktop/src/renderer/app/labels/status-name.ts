import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { tOr } from '../../ui/i18n.ts';
import type { SessionMeta } from '../session/types.ts';

/** Statuses that every workspace starts with, and the names that they have there. */
const BUILT_IN_STATUSES = {
  backlog: 'Backlog',
  todo: 'Todo',
  'needs-review': 'Needs Review',
  done: 'Done',
  cancelled: 'Cancelled',
} as const;

/** The id of the session's status; new sessions have none of their own yet. */
export function getSessionStatus({ sessionStatus }: Pick<SessionMeta, 'sessionStatus'>): string {
  return sessionStatus || 'todo';
}

/** In the language in force, unless the user gave the status a name of their own. */
export function getStatusDisplayName({ id, label }: Pick<SessionStatusDef, 'id' | 'label'>): string {
  const isBuiltIn = Object.entries(BUILT_IN_STATUSES).some(([builtIn, name]) => builtIn === id && name === label);
  return isBuiltIn ? tOr(`status.${id}`, label) : label;
}
