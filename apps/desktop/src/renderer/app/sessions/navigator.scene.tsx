/*
 * Shows the sidebar and the session or project list side by side, outside the real app window.
 * Without the query `server`, made-up sessions go into a jotai store of their own, and `Shell`
 * supplies the app context whose status and label callbacks write back to that store. With
 * `server`, the same `Panels` stand inside `WindowRoot` instead. `Panels` holds the chosen filter:
 * the sidebar sets it, and the list panel and the sidebar's marking of the current entry both read
 * it.
 */
import type { LabelNode } from '@orvik/shared/labels/types';
import type { PermissionRequest } from '@orvik/shared/protocol/messages';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { createStore, Provider, useAtomValue } from 'jotai';
import {
  Archive,
  ChevronsUpDown,
  Database,
  FileSpreadsheet,
  Flag,
  Folder,
  Gift,
  LayoutGrid,
  Mail,
  MessagesSquare,
  PanelLeft,
  Settings,
  Tag,
  Zap,
} from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { PlatformActionsContext } from '../../markdown/platform-actions.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useIsNarrow } from '../../ui/media.ts';
import { LabelColorDot } from '../labels/LabelColorDot.tsx';
import { StatusIcon } from '../labels/StatusIcon.tsx';
import { getStatusDisplayName } from '../labels/status-name.ts';
import { CreateProjectDialog } from '../lists/CreateProjectDialog.tsx';
import { ProjectsListPanel } from '../lists/ProjectsListPanel.tsx';
import { useProjects } from '../lists/use-projects.ts';
import { NavigationContext } from '../navigation/context.ts';
import { parseRoute } from '../navigation/routes.ts';
import type { SessionFilter } from '../navigation/types.ts';
import { WindowRoot } from '../root/WindowRoot.tsx';
import { permissionRequestsAtomFamily, sessionMetaMapAtom } from '../session/atoms.ts';
import { AppShellContext, type AppShellState } from '../session/shell-context.ts';
import type { SessionMeta } from '../session/types.ts';
import type { NavEntry, NavLink } from '../sidebar/nav-entries.ts';
import { Sidebar } from '../sidebar/Sidebar.tsx';
import { createSessionMatcher } from './filter.ts';
import { SessionDialogs } from './SessionDialogs.tsx';
import { SessionListPanel } from './SessionListPanel.tsx';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

const params = new URLSearchParams(location.search);
/**
 * Read once when the module loads, so another workspace or count takes a reload with a different
 * query.
 */
const workspaceId = params.get('workspaceId') ?? '';

/**
 * The fields that all statuses below have in common.
 */
const fixed = { isFixed: false, isDefault: true };
const STATUSES: SessionStatusDef[] = [
  { id: 'backlog', label: 'Backlog', category: 'open', order: 0, ...fixed },
  { id: 'todo', label: 'Todo', category: 'open', order: 1, ...fixed },
  { id: 'needs-review', label: 'Needs Review', category: 'open', order: 2, ...fixed },
  { id: 'waiting', label: 'Waiting for the supplier', category: 'open', order: 3, icon: '⏳', ...fixed },
  { id: 'done', label: 'Done', category: 'closed', order: 4, ...fixed },
  { id: 'cancelled', label: 'Cancelled', category: 'closed', order: 5, ...fixed },
];

/**
 * Imports has children, so a filter by it also takes in sessions that carry only Asia. One of the
 * drafts is labelled that way.
 */
const LABELS: LabelNode[] = [
  { id: 'customs', name: 'Customs', color: '#0e8f7e' },
  {
    id: 'imports',
    name: 'Imports',
    color: '#2e7fd1',
    children: [
      { id: 'asia', name: 'Asia' },
      { id: 'deadline', name: 'Deadline', color: 'info', valueType: 'date' },
    ],
  },
  { id: 'prices', name: 'Prices', color: '#c2571a' },
];

/**
 * `age` is in milliseconds before now and takes the place of timestamps, so the list falls into
 * the same kind of date groups whenever it is opened.
 */
type Draft = Partial<SessionMeta> & { name: string; age: number };

/**
 * The position gives the id, "s0" for the first, and the permission request below goes to "s2",
 * the customs query. The tests rely on these names, on how many sessions have a status or label,
 * and on the total of 11, so a new entry can change their expected numbers.
 */
const SESSIONS: Draft[] = [
  {
    name: 'Speed up the nightly stock import',
    preview: 'Last night’s run took 52 minutes instead of 9. Find out why and fix it.',
    age: 4 * MINUTE,
    sessionStatus: 'needs-review',
    labels: ['imports'],
  },
  { name: 'Compare the three carrier quotes', age: 6 * MINUTE, isProcessing: true },
  { name: 'Answer the customs query for order 20418', age: 31 * MINUTE, labels: ['customs'], isProcessing: true },
  { name: 'Relabel the shelves in hall 2', age: HOUR, lastMessageRole: 'plan', isFlagged: true },
  {
    name: 'Returns report for December',
    preview: 'One table by reason and one by supplier, please',
    age: 2 * HOUR,
    hasUnread: true,
    sessionStatus: 'done',
  },
  {
    name: 'Which price lists are still from last year?',
    preview: 'Look through the shared folder, not only the mail',
    age: DAY,
  },
  {
    name: 'Turn the packing guide into a page',
    preview: 'It should work on the scanner’s small screen',
    age: DAY,
    sessionStatus: 'done',
    labels: ['asia', 'prices'],
  },
  { name: 'Label printer skips every fifth line', age: DAY, lastMessageRole: 'error' },
  {
    name: '',
    preview:
      '请把上个月的退货按原因和供应商各做一张表，金额统一换算成人民币，并把超过三天没有处理的订单单独列出来，最后写一段总结发给仓库主管和采购经理。',
    age: 3 * DAY,
    sessionStatus: 'backlog',
  },
  { name: 'A', age: 4 * DAY, sessionStatus: 'waiting' },
  {
    name: 'Find a sturdier box for glassware',
    preview: 'Not heavier than 300 g, please',
    age: 40 * DAY,
    sessionStatus: 'cancelled',
  },
];

/**
 * Splits off `age`, which is no field of a session, and turns it into the three timestamps. The
 * draft is spread last so that its own fields, such as `isProcessing`, win over the defaults.
 */
function createMeta({ age, ...draft }: Draft, index: number): SessionMeta {
  const time = Date.now() - age;
  const places = { workspaceId, workspaceRootPath: '/work' };
  return {
    id: `s${index}`,
    createdAt: time,
    lastUsedAt: time,
    lastMessageAt: time,
    messageCount: 2,
    isProcessing: false,
    ...places,
    ...draft,
  };
}

function createSessions(): SessionMeta[] {
  // A larger `count` in the query makes a long list out of the same drafts.
  const count = Number(params.get('count') ?? SESSIONS.length);
  return Array.from({ length: count }, (_, index) => {
    const draft = SESSIONS[index % SESSIONS.length] ?? { name: 'A', age: 0 };
    // Each further round through the drafts is an hour older, so repeats don't share a time. With
    // 11 drafts, index 25 is draft 3 in round 2: one hour plus two, so three hours old.
    return createMeta({ ...draft, age: draft.age + Math.floor(index / SESSIONS.length) * HOUR }, index);
  });
}

/**
 * The sidebar and the lists beside it as they stand in the window, over sessions that exist only here, or, with the
 * query `server`, over the server's. @contract
 */
export default function Navigator() {
  // The value of `server` doesn't matter, only that it is there.
  return params.has('server') ? (
    <WindowRoot>
      <Panels />
    </WindowRoot>
  ) : (
    <LocalNavigator />
  );
}

function LocalNavigator() {
  // The initializer runs once per mount. A store created in the render itself would lose status
  // and label changes with the next render.
  const [store] = useState(() => {
    const store = createStore();
    const sessions = createSessions();
    // Keyed by id, since `change` in `Shell` looks sessions up that way.
    store.set(sessionMetaMapAtom, new Map(sessions.map((session) => [session.id, session])));
    const request: PermissionRequest = {
      requestId: 'r',
      sessionId: 's2',
      toolName: 'Bash',
      command: 'ls',
      description: 'List files',
      type: 'bash',
    };
    // Gives one session a pending permission request, so that this state can be seen in the list
    // as well.
    store.set(permissionRequestsAtomFamily('s2'), [request]);
    return store;
  });
  return (
    <Provider store={store}>
      <PlatformActionsContext value={{ fileManagerName: 'Finder' }}>
        <Shell store={store}>
          <Panels />
        </Shell>
      </PlatformActionsContext>
    </Provider>
  );
}

function Shell({ store, children }: { store: ReturnType<typeof createStore>; children: ReactNode }) {
  const isCompactMode = useIsNarrow();
  // Memoized because it is a context value: a new object on each render would make all its
  // consumers render again.
  const shell = useMemo<AppShellState>(() => {
    const change = (id: string, fields: Partial<SessionMeta>) => {
      // Reads the map when called and not when the callback was made, so two changes in a row
      // build on each other. That matters when a menu sets the status of several sessions.
      const metas = store.get(sessionMetaMapAtom);
      const meta = metas.get(id);
      // A new map and a new session object are needed, as jotai tells its subscribers only about a
      // value that is not identical to the old one. An unknown id is ignored.
      if (meta) store.set(sessionMetaMapAtom, new Map(metas).set(id, { ...meta, ...fields }));
    };
    // Returns a rejected promise and doesn't throw, so callers get the failure the way they would
    // get one from an asynchronous call.
    const unused = () => Promise.reject(new Error('There is no server behind this list'));
    return {
      workspaces: [],
      activeWorkspaceId: workspaceId,
      activeWorkspaceSlug: null,
      isCompactMode,
      llmConnections: [],
      isWithoutModel: false,
      sessionStatuses: STATUSES,
      labels: LABELS,
      views: [],
      sources: [],
      skills: [],
      sessionOptions: new Map(),
      onSessionOptionsChange: () => {},
      onSessionStatusChange: (id, sessionStatus) => change(id, { sessionStatus }),
      onSessionLabelsChange: (id, labels) => change(id, { labels }),
      onCreateSession: unused,
      onSendMessage: unused,
      onSelectWorkspace: unused,
      onRefreshWorkspaces: unused,
      onOpenFile: () => {},
      onOpenUrl: () => {},
    };
  }, [store, isCompactMode]);
  return <AppShellContext value={shell}>{children}</AppShellContext>;
}

/**
 * Used in both modes, so it takes the sessions from whichever store surrounds it and keeps only
 * the view state itself: which list is shown and which session is open.
 */
function Panels() {
  const t = useT();
  const isNarrow = useIsNarrow();
  // "projects" is no session filter; it swaps the session list for the project list.
  const [filter, setFilter] = useState<SessionFilter | 'projects'>({ kind: 'allSessions' });
  const [openId, setOpenId] = useState<string | null>(null);
  // The route stays at all sessions and `navigate` does nothing, because clicks here change the
  // local state above and not a route.
  const navigation = { state: parseRoute('allSessions'), navigate: () => {} };
  return (
    <NavigationContext value={navigation}>
      <div className="window">
        <DemoSidebar filter={filter} onFilter={setFilter} />
        <main className="panels">
          <section className="panel navigator">
            {filter === 'projects' ? (
              <Projects />
            ) : (
              <SessionListPanel
                title={t('sidebar.allSessions')}
                filter={filter}
                openSessionId={openId}
                onOpenSession={setOpenId}
                onNewSession={() => {}}
              />
            )}
          </section>
          {!isNarrow && (
            <section className="panel detail" aria-label="Detail">
              <p className="p-6 text-tertiary">{openId}</p>
            </section>
          )}
        </main>
      </div>
      <SessionDialogs />
    </NavigationContext>
  );
}

/**
 * Unlike the made-up sessions, projects go through the bridge even without `server`, so creating
 * one here is a real call.
 */
function Projects() {
  const projects = useProjects(workspaceId);
  const [slug, setSlug] = useState<string | null>(null);
  const [isCreating, setCreating] = useState(false);
  return (
    <>
      <ProjectsListPanel
        projects={projects}
        workspaceId={workspaceId}
        selectedProjectSlug={slug}
        onProjectClick={setSlug}
        onAddProject={() => setCreating(true)}
        onJumpToSessions={() => {}}
      />
      <CreateProjectDialog
        open={isCreating}
        onCancel={() => setCreating(false)}
        onSubmit={(name) => {
          // The dialog closes at once and doesn't wait for the project to be created.
          setCreating(false);
          void bridge().createProject(workspaceId, { name });
        }}
      />
    </>
  );
}

interface DemoSidebarProps {
  filter: SessionFilter | 'projects';
  onFilter: (filter: SessionFilter | 'projects') => void;
}

/**
 * Builds the entries from the same statuses, labels and session map that the list uses, so a count
 * changes as soon as a session does.
 */
function DemoSidebar({ filter, onFilter }: DemoSidebarProps) {
  const t = useT();
  // A copy for the order only: dragging rearranges the sidebar, while the app context keeps the
  // order of `STATUSES`.
  const [statuses, setStatuses] = useState(STATUSES);
  // Holds the folded ids and not the open ones, so every entry starts unfolded.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const metas = useAtomValue(sessionMetaMapAtom);
  // With a target, the entry shows how many sessions match it, by the same matcher as the list
  // filter. It is current when target and filter serialize alike, which needs their keys in the
  // same order. Without a target there is no count and a click does nothing. `more` comes last and
  // can override any of this.
  const link = (
    id: string,
    title: string,
    icon: ReactNode,
    target?: SessionFilter,
    more: Partial<NavLink> = {},
  ): NavLink => ({
    type: 'link',
    id,
    title,
    icon,
    label: target && String([...metas.values()].filter(createSessionMatcher(target, { labelConfigs: LABELS })).length),
    isCurrent: target && JSON.stringify(target) === JSON.stringify(filter),
    onClick: () => target && onFilter(target),
    expanded: !closed.has(id),
    onToggle() {
      const next = new Set(closed);
      // `delete` tells whether the id was there, so this one line folds an open entry and unfolds
      // a folded one.
      if (!next.delete(id)) next.add(id);
      setClosed(next);
    },
    ...more,
  });
  // Calls itself for the children, to any depth. The count of a parent includes the labels below
  // it: Imports starts at 2, one session of its own and one with Asia.
  const toLabelLink = (label: LabelNode): NavLink =>
    link(
      `nav:label:${label.id}`,
      label.name,
      <LabelColorDot label={label} hasChildren={!!label.children} />,
      { kind: 'label', labelId: label.id },
      {
        items: label.children?.map(toLabelLink),
        contextMenu: { onAddLabel: () => {}, onConfigureLabels: () => {}, onDeleteLabel: () => {} },
      },
    );
  // The ids of the status entries start with "nav:state:", which the tests use to read their
  // order.
  const links: NavEntry[] = [
    link('nav:function-center', t('sidebar.functionCenter'), <LayoutGrid />),
    link('nav:plugins:office', t('sidebar.officePlugins'), <FileSpreadsheet />),
    link('nav:mail', t('sidebar.mail'), <Mail />),
    { type: 'separator', id: 'work' },
    link(
      'nav:allSessions',
      t('sidebar.allSessions'),
      <MessagesSquare />,
      { kind: 'allSessions' },
      {
        items: statuses.map((status) =>
          link(`nav:state:${status.id}`, getStatusDisplayName(status), <StatusIcon status={status} />, {
            kind: 'state',
            stateId: status.id,
          }),
        ),
        sortable: {
          // Brings the statuses into the order of the ids; an id without a status yields an empty
          // array, which `flatMap` drops.
          onReorder: (ids) => setStatuses(ids.flatMap((id) => statuses.find((status) => status.id === id) ?? [])),
        },
        contextMenu: { onMarkAllRead: () => {}, onConfigureStatuses: () => {} },
      },
    ),
    link('nav:flagged', t('sidebar.flagged'), <Flag />, { kind: 'flagged' }),
    link('nav:archived', t('sidebar.archived'), <Archive />, { kind: 'archived' }),
    link('nav:labels', t('sidebar.labels'), <Tag />, undefined, { items: LABELS.map(toLabelLink) }),
    { type: 'separator', id: 'things' },
    link('nav:sources', t('sidebar.sources'), <Database />),
    link('nav:skills', t('sidebar.skills'), <Zap />),
    link('nav:projects', t('sidebar.projects'), <Folder />, undefined, {
      isCurrent: filter === 'projects',
      // Replaces the handler from `link`, which only takes session filters as targets.
      onClick: () => onFilter('projects'),
    }),
  ];
  return (
    <Sidebar
      header={
        <header className="header">
          <button type="button" className="workspace">
            <span className="truncate">Stockroom</span>
            <ChevronsUpDown className="icon-tiny tone-quiet" />
          </button>
          <span className="fill" />
          <IconButton label={t('menu.toggleSidebar')}>
            <PanelLeft />
          </IconButton>
        </header>
      }
      links={links}
      footerLinks={[
        link('nav:settings', t('sidebar.settings'), <Settings />),
        link('nav:whats-new', t('sidebar.whatsNew'), <Gift />),
      ]}
      onNewSession={() => {}}
    />
  );
}
