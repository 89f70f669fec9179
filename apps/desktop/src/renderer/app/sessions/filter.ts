import { getDescendantIds } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import { extractLabelId } from '@orvik/shared/labels/values';
import { getSessionStatus } from '../labels/status-name.ts';
import { ANY_ID, type SessionFilter } from '../navigation/types.ts';
import type { SessionMeta } from '../session/types.ts';

export type FilterMode = 'include' | 'exclude';

/** What a filter goes by, with its mode, in the order in which the user chose it. */
export type FilterMap = ReadonlyMap<string, FilterMode>;

export interface SessionFilterOptions {
  /** The saved views that hold for a session. Without it every session is in every view. */
  evaluateViews?: ((session: SessionMeta) => readonly { id: string }[]) | undefined;
  /** These refine the list further. A label stands for all labels below it too. */
  statusFilter?: FilterMap | undefined;
  labelFilterMap?: FilterMap | undefined;
  projectFilter?: FilterMap | undefined;
  /** The label tree. */
  labelConfigs?: readonly LabelNode[] | undefined;
}

export function matchesSessionFilter(
  session: SessionMeta,
  filter: SessionFilter | null,
  options: SessionFilterOptions = {},
): boolean {
  return createSessionMatcher(filter, options)(session);
}

/** The same for many sessions: looks through the label tree once. */
export function createSessionMatcher(
  filter: SessionFilter | null,
  options: SessionFilterOptions = {},
): (session: SessionMeta) => boolean {
  const { labelConfigs = [] } = options;
  const tests = [
    matchFilterMap(options.statusFilter, (session) => [getSessionStatus(session)]),
    matchFilterMap(options.labelFilterMap, getLabelIds, (id) => withDescendants(labelConfigs, id)),
    matchFilterMap(options.projectFilter, ({ projectId }) => (projectId ? [projectId] : [])),
    filter && matchNavigatorFilter(filter, options),
  ].filter((test) => test !== null);
  return (session) => tests.every((test) => test(session));
}

type Test = (session: SessionMeta) => boolean;

/** An excluded id is out whatever else a session has; of the included ones it needs one. */
function matchFilterMap(
  map: FilterMap | undefined,
  getIds: (session: SessionMeta) => readonly string[],
  expand: (id: string) => readonly string[] = (id) => [id],
): Test | null {
  if (!map?.size) return null;
  const idsOf = (wanted: FilterMode) => new Set([...map].flatMap(([id, mode]) => (mode === wanted ? expand(id) : [])));
  const included = idsOf('include');
  const excluded = idsOf('exclude');
  return (session) => {
    const ids = getIds(session);
    if (ids.some((id) => excluded.has(id))) return false;
    return included.size === 0 || ids.some((id) => included.has(id));
  };
}

function matchNavigatorFilter(filter: SessionFilter, options: SessionFilterOptions): Test {
  const { evaluateViews, labelConfigs = [] } = options;
  switch (filter.kind) {
    case 'archived':
      return ({ isArchived }) => isArchived === true;
    case 'flagged':
      return ({ isFlagged, isArchived }) => isFlagged === true && !isArchived;
    case 'state':
      return (session) => !session.isArchived && getSessionStatus(session) === filter.stateId;
    case 'label': {
      if (filter.labelId === ANY_ID) return ({ labels, isArchived }) => !isArchived && (labels?.length ?? 0) > 0;
      const ids = new Set(withDescendants(labelConfigs, filter.labelId));
      return (session) => !session.isArchived && getLabelIds(session).some((id) => ids.has(id));
    }
    case 'view':
      return (session) => {
        if (session.isArchived) return false;
        if (!evaluateViews) return true;
        return evaluateViews(session).some(({ id }) => filter.viewId === ANY_ID || id === filter.viewId);
      };
    default:
      return ({ isArchived }) => !isArchived;
  }
}

export function getLabelIds({ labels = [] }: Pick<SessionMeta, 'labels'>): string[] {
  return labels.map(extractLabelId);
}

function withDescendants(labels: readonly LabelNode[], id: string): string[] {
  return [id, ...getDescendantIds(labels, id)];
}
