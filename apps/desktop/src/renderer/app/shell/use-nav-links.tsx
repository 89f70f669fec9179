/*
 * Builds the sidebar's entries as data from the labels, statuses, views and session metadata. One
 * kind of link filters the sessions and carries counts and menus; the other leads to an area and
 * is left out if the server lacks its channel or the window has no place for its route. Route
 * strings tie this together: a click navigates to one, and comparing it with the list's route
 * marks the current session filter. Folding is stored by entry id, while changes go to the caller
 * or over the bridge.
 */
import { sortLabelsForDisplay } from '@orvik/shared/labels/tree';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { SessionView } from '@orvik/shared/views/storage';
import { useAtom, useAtomValue } from 'jotai';
import { atomWithStorage } from 'jotai/utils';
import {
  Archive,
  ChartNoAxesGantt,
  CircleUser,
  Database,
  FileText,
  Flag,
  Folder,
  Gift,
  LayoutGrid,
  type LucideIcon,
  Mail,
  MessagesSquare,
  Settings,
  Tag,
  Timer,
  Zap,
} from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { type PlainTextKey, useT } from '../../ui/i18n.ts';
import { ColorDot } from '../../ui/kit/Badge.tsx';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';
import { entityColorToCss } from '../../ui/theme/entity-color.ts';
import { toast } from '../../ui/toast/toast.ts';
import { LabelColorDot } from '../labels/LabelColorDot.tsx';
import { VALUE_TYPE_ICONS } from '../labels/label-value.ts';
import { StatusIcon } from '../labels/StatusIcon.tsx';
import { getStatusDisplayName } from '../labels/status-name.ts';
import { useNavigation } from '../navigation/context.ts';
import { placeRoute } from '../navigation/place-route.ts';
import { buildRoute, parseRoute } from '../navigation/routes.ts';
import { ANY_ID, type NavigationState, type SessionFilter } from '../navigation/types.ts';
import { listRouteAtom } from '../panels/atoms.ts';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { createSessionMatcher } from '../sessions/filter.ts';
import type { NavEntry, NavLink } from '../sidebar/nav-entries.ts';
import { useServerChannels } from './channels.ts';

/** By id of the entry: what the user has folded or unfolded. */
const unfoldedAtom = atomWithStorage<Record<string, boolean>>('orvik-sidebar-unfolded', {}, undefined, {
  getOnInit: true,
});

/** What belongs to a part of the system that a server may lack, with a channel by which it is known. */
const ABOVE_SESSIONS: readonly Area[] = [
  ['functionCenter', 'sidebar.functionCenter', LayoutGrid, 'plugins:get'],
  ['mail', 'sidebar.mail', Mail, 'mail:getAccounts'],
];
const BELOW_SESSIONS: readonly Area[] = [
  ['sources', 'sidebar.sources', Database, 'sources:get'],
  ['skills', 'sidebar.skills', Zap, 'skills:get'],
  ['projects', 'sidebar.projects', Folder, 'projects:get'],
  ['pages', 'sidebar.pages', FileText, 'pages:get'],
  ['automations', 'sidebar.automations', Timer, 'automations:get'],
  ['roleAgents', 'sidebar.roleAgents', CircleUser, 'role-agents:get'],
];
const FOOTER: readonly Area[] = [
  ['settings', 'sidebar.settings', Settings, null],
  ['whatsNew', 'sidebar.whatsNew', Gift, 'releaseNotes:get'],
];

/**
 * Navigator, key of the title, icon and channel. With null as the channel the entry doesn't depend
 * on what the server offers, as for the settings.
 */
type Area = readonly [NavigationState['navigator'], PlainTextKey, LucideIcon, string | null];

/** Things that the sidebar's menus ask for before they act. */
export interface NavMenuRequests {
  /** Asks the agent to change what the key stands for. */
  onEdit: (key: 'edit-statuses' | 'edit-labels' | 'edit-views') => void;
  /**
   * Called with a label from that label's own menu, and without one from the menu of the heading
   * above all labels.
   */
  onAddLabel: (parent?: LabelNode) => void;
  onDeleteLabel: (label: LabelNode) => void;
  onDeleteView: (view: SessionView) => void;
}

/** The entries of the sidebar, in their order. */
export function useNavLinks(views: readonly SessionView[], requests: NavMenuRequests) {
  const t = useT();
  const shell = useAppShell();
  const metas = useAtomValue(sessionMetaMapAtom);
  const list = useAtomValue(listRouteAtom);
  const { state, navigate } = useNavigation();
  const [unfolded, setUnfolded] = useAtom(unfoldedAtom);
  const hasChannel = useServerChannels();
  const workspaceId = shell?.activeWorkspaceId;
  const labels = shell?.labels;
  const statuses = shell?.sessionStatuses ?? [];

  // Counts a filter when it is first asked for and keeps the result under its route, since each
  // count goes through all sessions. New metadata or labels replace the function together with its
  // cache, so no old number survives them.
  const count = useMemo(() => {
    const sessions = [...metas.values()];
    const counts = new Map<string, string>();
    return (filter: SessionFilter): string => {
      const route = toRoute(filter);
      const known = counts.get(route);
      if (known !== undefined) return known;
      const counted = String(sessions.filter(createSessionMatcher(filter, { labelConfigs: labels })).length);
      counts.set(route, counted);
      return counted;
    };
  }, [metas, labels]);

  // Fills in what links have in common; `more` can override it, except for the folding. A link is
  // current if its route is exactly that of the list. The exception is whatsNew, which
  // navigationStateAtom reports whatever list lies behind it, so no filter is marked then.
  const link = (id: string, title: string, icon: ReactNode, route: string, more: Partial<NavLink> = {}): NavLink => {
    // The user's choice comes first, then the entry's default, then unfolded. The views pass false
    // and so start folded, but a stored true opens them. This is why `expanded` is set after
    // `more` is spread.
    const isUnfolded = unfolded[id] ?? more.expanded ?? true;
    return {
      type: 'link',
      id,
      title,
      icon,
      isCurrent: list === route && state.navigator !== 'whatsNew',
      onClick: () => navigate(route),
      // Stores the opposite of what is shown, not of what is stored. The first click on the folded
      // views finds no stored value and saves true.
      onToggle: () => setUnfolded({ ...unfolded, [id]: !isUnfolded }),
      ...more,
      expanded: isUnfolded,
    };
  };
  const sessions = (
    id: string,
    title: string,
    icon: ReactNode,
    filter: SessionFilter,
    more: Partial<NavLink> = {},
  ): NavLink => link(id, title, icon, toRoute(filter), more);

  const editLabels = () => requests.onEdit('edit-labels');
  // Calls itself for the children, so the entries nest as deep as the labels do. A label without
  // children gets no items.
  const toLabelLink = (label: LabelNode): NavLink => {
    const { id, name, valueType, children } = label;
    const filter = { kind: 'label', labelId: id } as const;
    return sessions(`nav:label:${id}`, name, <LabelColorDot label={label} hasChildren={!!children?.length} />, filter, {
      label: count(filter),
      items: children?.map(toLabelLink),
      afterTitle: valueType && <ValueTypeMark valueType={valueType} />,
      contextMenu: {
        onAddLabel: () => requests.onAddLabel(label),
        onConfigureLabels: editLabels,
        onDeleteLabel: () => requests.onDeleteLabel(label),
      },
    });
  };

  const toAreaLinks = (areas: readonly Area[]) =>
    areas.flatMap(([navigator, textKey, Icon, channel]) => {
      const route = buildRoute({ navigator, details: null });
      // The place is looked up for the wide layout, whatever the window's width, so resizing
      // doesn't change which areas are listed.
      if ((channel && !hasChannel(channel)) || !placeRoute(parseRoute(route), false)) return [];
      // Compares the navigator and not the route, so an area stays marked while one of its items
      // is open. It replaces the stricter comparison in link.
      const isCurrent = state.navigator === navigator;
      return link(`nav:${route}`, t(textKey), <Icon />, route, { isCurrent });
    });

  const markAllRead = () => {
    // Nobody waits for the result; a failure shows up as a toast.
    if (workspaceId) bridge().markAllSessionsRead(workspaceId).catch(toast.failure);
  };
  const reorderStatuses = (ids: string[]) => {
    if (workspaceId) bridge().reorderStatuses(workspaceId, ids).catch(toast.failure);
  };
  const editViews = () => requests.onEdit('edit-views');
  // The order here is the order on the screen. Archived sessions, the heading of the labels and
  // the views show no count.
  const sessionLinks = [
    sessions('nav:allSessions', t('sidebar.allSessions'), <MessagesSquare />, ALL_SESSIONS, {
      label: count(ALL_SESSIONS),
      items: statuses.map((status) => {
        const filter = { kind: 'state', stateId: status.id } as const;
        const icon = <StatusIcon status={status} />;
        return sessions(`nav:state:${status.id}`, getStatusDisplayName(status), icon, filter, { label: count(filter) });
      }),
      sortable: { onReorder: reorderStatuses },
      contextMenu: { onMarkAllRead: markAllRead, onConfigureStatuses: () => requests.onEdit('edit-statuses') },
    }),
    sessions('nav:flagged', t('sidebar.flagged'), <Flag />, FLAGGED, { label: count(FLAGGED) }),
    sessions('nav:archived', t('sidebar.archived'), <Archive />, { kind: 'archived' }),
    sessions(
      'nav:labels',
      t('sidebar.labels'),
      <Tag />,
      { kind: 'label', labelId: ANY_ID },
      {
        items: sortLabelsForDisplay(labels ?? []).map(toLabelLink),
        contextMenu: { onAddLabel: () => requests.onAddLabel(), onConfigureLabels: editLabels },
      },
    ),
    sessions(
      'nav:views',
      t('sidebar.views'),
      <ChartNoAxesGantt />,
      { kind: 'view', viewId: ANY_ID },
      {
        expanded: false,
        contextMenu: { onConfigureViews: editViews },
        items: views.map((view) =>
          sessions(
            `nav:view:${view.id}`,
            view.name,
            <ColorDot color={entityColorToCss(view.color)} />,
            { kind: 'view', viewId: view.id },
            { contextMenu: { onConfigureViews: editViews, onDeleteView: () => requests.onDeleteView(view) } },
          ),
        ),
      },
    ),
  ];
  return {
    links: withGaps([toAreaLinks(ABOVE_SESSIONS), sessionLinks, toAreaLinks(BELOW_SESSIONS)]),
    footerLinks: toAreaLinks(FOOTER),
  };
}

/**
 * `as const` keeps the kind a literal type, which the union of filters needs.
 */
const ALL_SESSIONS = { kind: 'allSessions' } as const;
const FLAGGED = { kind: 'flagged' } as const;

/**
 * Without details the route names the list and no session in it. Equal filters give equal strings,
 * which both the cache of counts and the mark of the current link depend on.
 */
function toRoute(sessionFilter: SessionFilter): string {
  return buildRoute({ navigator: 'sessions', sessionFilter, details: null });
}

/**
 * Joins the groups with a separator before each but the first. Empty groups are dropped
 * beforehand, so the index counts only what is shown: if the server has none of the upper areas,
 * the sessions come first without a gap and the lower areas follow after gap-1.
 */
function withGaps(groups: readonly NavLink[][]): NavEntry[] {
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index > 0 ? [{ type: 'separator', id: `gap-${index}` } as const, ...group] : group));
}

/**
 * The name of the value type is translated first and then put into the translated sentence of the
 * tooltip.
 */
function ValueTypeMark({ valueType }: { valueType: NonNullable<LabelNode['valueType']> }) {
  const t = useT();
  const Icon = VALUE_TYPE_ICONS[valueType];
  return (
    <Tooltip content={t('sidebar.labelValueTypeTooltip', { valueType: t(`sidebar.labelValueType.${valueType}`) })}>
      <span>
        <Icon className="icon-tiny" />
      </span>
    </Tooltip>
  );
}
