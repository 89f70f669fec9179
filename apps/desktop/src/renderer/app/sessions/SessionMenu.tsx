/*
 * Describes a session's menu as a list of entries and draws that list in two ways: as a menu with
 * submenus, or in a narrow window as a sheet in which a list takes the place of the entries. The
 * entries, the state of their lists and what a choice does come from hooks that both forms share,
 * so a change there reaches both. Sessions come in as props; changes go out through session
 * commands, the session actions and callbacks of the app shell. Renaming and deleting only set
 * `sessionDialogAtom`, and the dialog does the rest.
 */
import { flattenLabelsForMenu, sortLabelsForDisplay } from '@orvik/shared/labels/tree';
import { extractLabelId } from '@orvik/shared/labels/values';
import { useSetAtom } from 'jotai';
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  ArrowLeft,
  CircleDashed,
  Copy,
  Flag,
  FlagOff,
  Folder,
  FolderOpen,
  type LucideIcon,
  MailOpen,
  PanelRight,
  Pencil,
  RefreshCw,
  Share2,
  Tag,
  Trash2,
} from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { usePlatformActions } from '../../markdown/platform-actions.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuCheckItem, MenuItem, MenuSeparator, SubMenu } from '../../ui/kit/Menu.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { useIsNarrow } from '../../ui/media.ts';
import { toast } from '../../ui/toast/toast.ts';
import {
  DrawerMenuRow,
  DrawerSeparator,
  LabelDrawerList,
  ShareDrawerList,
  StatusDrawerList,
} from '../labels/DrawerLists.tsx';
import { LabelMenuItems, SessionShareMenuItems, StatusMenuItems } from '../labels/MenuItems.tsx';
import { getSessionStatus } from '../labels/status-name.ts';
import { useProjects } from '../lists/use-projects.ts';
import { useNavigation } from '../navigation/context.ts';
import { buildRoute } from '../navigation/routes.ts';
import { runSessionCommand } from '../session/run-command.ts';
import { useAppShell } from '../session/shell-context.ts';
import { getSessionTitle } from '../session/title.ts';
import type { SessionMeta } from '../session/types.ts';
import {
  copy,
  copySessionPath,
  refreshTitle,
  revealSession,
  revokeShare,
  setSessionProject,
  shareSession,
  updateShare,
  useSessionActions,
} from './session-actions.ts';
import { sessionDialogAtom } from './session-dialogs.ts';

/** For the menu around the items: all of them are in view where the window has room. */
export const SESSION_MENU_CLASS = 'max-h-(--radix-popper-available-height)';

export interface SessionMenuProps {
  /** One, or all that are selected. */
  sessions: readonly SessionMeta[];
}

interface SessionButtonProps {
  session: SessionMeta;
  /** One element that takes a ref. */
  trigger: ReactElement;
}

/**
 * The lists that an entry can lead to. A new name needs a case in both `SubMenuItems` and
 * `SheetList`.
 */
type ListName = 'status' | 'labels' | 'projects' | 'share';

/**
 * A `list` entry has no callback: the menu opens it as a submenu, and the sheet switches to it by
 * its id.
 */
type Entry =
  | { type: 'separator'; id: string }
  | { type: 'list'; id: ListName; icon: LucideIcon; text: string }
  | { type: 'action'; id: string; icon: LucideIcon; text: string; onSelect: () => void };

const rule = (id: string): Entry => ({ type: 'separator', id });

const list = (id: ListName, icon: LucideIcon, text: string): Entry => ({ type: 'list', id, icon, text });

const action = (id: string, icon: LucideIcon, text: string, onSelect: () => void): Entry => {
  return { type: 'action', id, icon, text, onSelect };
};

interface MarkChange {
  icon: LucideIcon;
  /** Of the text's key. */
  name: 'flag' | 'unflag' | 'archive' | 'unarchive';
  act: (...sessionIds: string[]) => void;
}

/** What a session's menu offers, for a menu and for the sheet of a narrow window alike. */
function useEntries(sessions: readonly SessionMeta[]): Entry[] {
  const t = useT();
  const openDialog = useSetAtom(sessionDialogAtom);
  const actions = useSessionActions();
  // Called for several sessions too, because hooks must run in the same order on each render. The
  // result is used only for a single one.
  const ownEntries = useOwnEntries(sessions[0]);
  const isOne = sessions.length === 1;
  /** Marks all that are not yet, or takes the mark from all. Those that it leaves alone stay so when it is undone. */
  const toggle = (mark: 'isFlagged' | 'isArchived', add: MarkChange, remove: MarkChange) => {
    // With three sessions of which one is flagged, the entry offers to flag and acts on the other
    // two. With all three flagged it offers to unflag and acts on all three.
    const unmarked = sessions.filter((session) => !session[mark]);
    const { icon, name, act } = unmarked.length > 0 ? add : remove;
    const concerned = unmarked.length > 0 ? unmarked : sessions;
    // The id stays that of adding, even when the entry takes the mark away, so the key and the
    // shortcut do not change: "unflag" still has the id `flag` and the letter f.
    return action(add.name, icon, t(isOne ? `sessionMenu.${name}` : `sessionMenu.${name}All`), () => {
      act(...concerned.map((session) => session.id));
    });
  };
  // The ids serve as React keys, so they must differ throughout the list, separators and the
  // entries spread into it included.
  return [
    list('status', CircleDashed, t('sessionMenu.status')),
    list('labels', Tag, t('sessionMenu.labels')),
    list('projects', Folder, t('sessionMenu.projects')),
    rule('marks'),
    toggle(
      'isFlagged',
      { icon: Flag, name: 'flag', act: actions.handleFlagWithToast },
      { icon: FlagOff, name: 'unflag', act: actions.handleUnflagWithToast },
    ),
    toggle(
      'isArchived',
      { icon: Archive, name: 'archive', act: actions.handleArchiveWithToast },
      { icon: ArchiveRestore, name: 'unarchive', act: actions.handleUnarchiveWithToast },
    ),
    ...(isOne ? ownEntries : []),
    rule('end'),
    action(DELETE, Trash2, t('common.delete'), () => openDialog({ type: 'delete', sessions })),
  ];
}

/**
 * Both the menu and the sheet compare with this id to mark the entry as destructive.
 */
const DELETE = 'delete';

/** Of what can be undone. */
const SHORTCUTS: Readonly<Record<string, string>> = { flag: 'f', archive: 'a', unread: 'u', rename: 'r' };

/** What makes no sense for several sessions at once. */
function useOwnEntries(session: SessionMeta | undefined): Entry[] {
  const t = useT();
  const workspaceId = useAppShell()?.activeWorkspaceId;
  const { navigate } = useNavigation();
  const { fileManagerName: fileManager = '' } = usePlatformActions();
  const openDialog = useSetAtom(sessionDialogAtom);
  // Must stay below the hooks: returning earlier would change how many of them run when a session
  // appears or goes.
  if (!session) return [];
  const { id, isArchived, sharedUrl } = session;
  // Names the list in which the session is found, so that a new panel does not show an archived
  // one under all sessions.
  const route = buildRoute({
    navigator: 'sessions',
    sessionFilter: { kind: isArchived ? 'archived' : 'allSessions' },
    details: { type: 'session', id },
  });
  // The share entry is a plain action until the session has a shared URL, and a list after that.
  // The id is the same in both cases.
  return [
    action('unread', MailOpen, t('sessionMenu.markAsUnread'), () => {
      void runSessionCommand(id, { type: 'markUnread' });
    }),
    rule('title'),
    action('rename', Pencil, t('common.rename'), () => openDialog({ type: 'rename', sessions: [session] })),
    action('refreshTitle', RefreshCw, t('sessionMenu.regenerateTitle'), () => void refreshTitle(id)),
    sharedUrl
      ? list('share', Share2, t('sessionMenu.shared'))
      : action('share', Share2, t('sessionMenu.share'), () => void shareSession(id)),
    rule('places'),
    action('panel', PanelRight, t('sessionMenu.openInNewPanel'), () => navigate(route, { newPanel: true })),
    action('window', AppWindow, t('sessionMenu.openInNewWindow'), () => {
      // Without an active workspace nothing happens. A failed call is shown as a toast.
      if (workspaceId) bridge().openSessionInNewWindow(workspaceId, id).catch(toast.failure);
    }),
    action('reveal', FolderOpen, t('sessionMenu.showInFileManager', { fileManager }), () => {
      void revealSession(id, fileManager);
    }),
    action('path', Copy, t('sessionMenu.copyPath'), () => void copySessionPath(id)),
  ];
}

/** The menu of one session, behind a button. Needs `SessionDialogs` in the window. */
export function SessionMenu({ session, trigger }: SessionButtonProps) {
  // The hook runs on each render, before either return. Crossing the width limit swaps one
  // component for the other, so a sheet that was open does not stay open.
  if (useIsNarrow()) return <SessionMenuSheet session={session} trigger={trigger} />;
  return (
    <Menu trigger={trigger} align="end" className={SESSION_MENU_CLASS}>
      <SessionMenuItems sessions={[session]} />
    </Menu>
  );
}

/** The items of that menu and of the one under the pointer. Needs `SessionDialogs` in the window. */
export function SessionMenuItems({ sessions }: SessionMenuProps) {
  return useEntries(sessions).map((entry) => {
    if (entry.type === 'separator') return <MenuSeparator key={entry.id} />;
    const { id, icon: Icon, text } = entry;
    if (entry.type === 'list') {
      return (
        <SubMenu key={id} icon={<Icon />} label={text}>
          <SubMenuItems name={entry.id} sessions={sessions} />
        </SubMenu>
      );
    }
    // Entries without a letter in `SHORTCUTS` get undefined here.
    return (
      <MenuItem key={id} icon={<Icon />} shortcut={SHORTCUTS[id]} isDanger={id === DELETE} onSelect={entry.onSelect}>
        {text}
      </MenuItem>
    );
  });
}

function SubMenuItems({ name, sessions }: SessionMenuProps & { name: ListName }) {
  // The state of every list is worked out and one is picked, since the hook cannot be called
  // inside a case.
  const choices = useChoices(sessions);
  switch (name) {
    case 'status':
      return <StatusMenuItems {...choices.status} />;
    case 'labels':
      return <LabelMenuItems {...choices.labels} />;
    case 'share':
      return <SessionShareMenuItems {...choices.share} />;
    case 'projects':
      return <ProjectMenuItems sessions={sessions} />;
  }
}

function ProjectMenuItems({ sessions }: SessionMenuProps) {
  return useProjectChoices(sessions).map(({ key, name, isChosen, choose }) => (
    <MenuCheckItem key={key} checked={isChosen} onCheckedChange={choose}>
      {name}
    </MenuCheckItem>
  ));
}

/** The same in a sheet, where a list replaces the one that led to it. */
function SessionMenuSheet({ session, trigger }: SessionButtonProps) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  // Null shows the entries; a name shows that list in their place, with a button that leads back.
  const [list, setList] = useState<ListName | null>(null);
  // Goes back to the entries on opening and closing alike, so the sheet does not open on a list
  // left over from the last time.
  const change = (open: boolean) => {
    setList(null);
    setOpen(open);
  };
  const sessions = [session];
  const close = () => change(false);
  return (
    <Sheet
      trigger={trigger}
      open={isOpen}
      onOpenChange={change}
      title={
        <span className="flex items-center gap-1">
          {list && (
            <IconButton isSmall label={t('common.back')} onClick={() => setList(null)}>
              <ArrowLeft />
            </IconButton>
          )}
          <span className="truncate">{getSessionTitle(session)}</span>
        </span>
      }
    >
      {list ? (
        <SheetList name={list} sessions={sessions} onDone={close} />
      ) : (
        <SheetEntries sessions={sessions} onList={setList} onDone={close} />
      )}
    </Sheet>
  );
}

function SheetEntries({
  sessions,
  onList,
  onDone,
}: SessionMenuProps & { onList: (name: ListName) => void; onDone: () => void }) {
  return useEntries(sessions).map((entry) => {
    if (entry.type === 'separator') return <DrawerSeparator key={entry.id} />;
    const { icon: Icon, text } = entry;
    if (entry.type === 'list') {
      return <DrawerMenuRow key={entry.id} icon={<Icon />} label={text} chevron onTap={() => onList(entry.id)} />;
    }
    return (
      <DrawerMenuRow
        key={entry.id}
        icon={<Icon />}
        label={text}
        destructive={entry.id === DELETE}
        onTap={() => {
          // Closing comes first, so an action that throws still leaves the sheet closed.
          onDone();
          entry.onSelect();
        }}
      />
    );
  });
}

function SheetList({ name, sessions, onDone }: SessionMenuProps & { name: ListName; onDone: () => void }) {
  const { status, labels, share } = useChoices(sessions);
  // Wraps an action so that it closes the sheet and then runs. Toggling a label is not wrapped, so
  // several labels can be changed in one visit.
  const then = (act: () => void) => () => {
    onDone();
    act();
  };
  switch (name) {
    case 'status':
      // `then` only returns a function. It is called on the spot because the id is not known
      // before the tap.
      return <StatusDrawerList {...status} onSelect={(id) => then(() => status.onSelect(id))()} />;
    case 'labels':
      return <LabelDrawerList {...labels} items={flattenLabelsForMenu(sortLabelsForDisplay(labels.labels))} />;
    case 'share':
      return (
        <ShareDrawerList
          onOpenInBrowser={then(share.onOpenInBrowser)}
          onCopyLink={then(share.onCopyLink)}
          onUpdateShare={then(share.onUpdateShare)}
          onRevokeShare={then(share.onRevokeShare)}
        />
      );
    case 'projects':
      return <ProjectDrawerList sessions={sessions} onDone={onDone} />;
  }
}

function ProjectDrawerList({ sessions, onDone }: SessionMenuProps & { onDone: () => void }) {
  return useProjectChoices(sessions).map(({ key, name, isChosen, choose }) => (
    <DrawerMenuRow
      key={key}
      icon={<Folder />}
      label={name}
      radioSelected={isChosen}
      onTap={() => {
        onDone();
        choose();
      }}
    />
  ));
}

/** What the lists of the menu show and do. */
function useChoices(sessions: readonly SessionMeta[]) {
  const shell = useAppShell();
  // A set leaves one entry when all sessions agree, and that one is shown as active. With two
  // different statuses none is.
  const statusIds = new Set(sessions.map(getSessionStatus));
  // Labels are compared by the id taken from each entry, not by the entry as stored.
  const labelSets = sessions.map(({ labels = [] }) => new Set(labels.map(extractLabelId)));
  // Labels that all sessions have: of {a, b} and {b, c} only b remains. With no sessions the set
  // is empty.
  const appliedLabelIds = new Set(
    [...(labelSets[0] ?? [])].filter((id) => labelSets.every((labels) => labels.has(id))),
  );
  // Sharing looks at the first session alone, which is enough because its entry is offered for a
  // single session only. The defaults keep an empty list from failing here.
  const [{ id = '', sharedUrl = '' } = {}] = sessions;
  return {
    status: {
      sessionStatuses: shell?.sessionStatuses ?? [],
      activeStateId: statusIds.size === 1 ? [...statusIds][0] : undefined,
      onSelect(statusId: string) {
        for (const session of sessions) shell?.onSessionStatusChange(session.id, statusId);
      },
    },
    labels: {
      labels: shell?.labels ?? [],
      appliedLabelIds,
      onToggle(labelId: string) {
        // A label that all have is removed from all; otherwise it is added where it is missing.
        // For sessions with [a] and [a, b], toggling b gives the first [a, b] and leaves the
        // second alone, while toggling a leaves [] and [b].
        const isRemoved = appliedLabelIds.has(labelId);
        for (const session of sessions) {
          // The other entries are kept exactly as stored. If this list is shorter than the old
          // one, the session had the label; its entry is then not replaced by the bare id when the
          // label is being added to others.
          const others = (session.labels ?? []).filter((entry) => extractLabelId(entry) !== labelId);
          const hasLabel = others.length < (session.labels ?? []).length;
          if (isRemoved) shell?.onSessionLabelsChange(session.id, others);
          else if (!hasLabel) shell?.onSessionLabelsChange(session.id, [...others, labelId]);
        }
      },
    },
    share: {
      onOpenInBrowser: () => shell?.onOpenUrl(sharedUrl),
      onCopyLink: () => void copy(sharedUrl, 'toast.linkCopied'),
      onUpdateShare: () => void updateShare(id),
      onRevokeShare: () => void revokeShare(id),
    },
  };
}

function useProjectChoices(sessions: readonly SessionMeta[]) {
  const t = useT();
  const projects = useProjects(useAppShell()?.activeWorkspaceId ?? null);
  // "No project" comes first, with null as its id; a session whose project is undefined counts as
  // null too. A choice is marked only when all sessions have it, so with two different projects
  // none is.
  return [{ id: null, name: t('sessionMenu.noProject') }, ...projects.map(({ config }) => config)].map(
    ({ id, name }) => ({
      key: id ?? 'none',
      name,
      isChosen: sessions.every(({ projectId }) => (projectId ?? null) === id),
      // Sends a command for each session without waiting, also for those that are in that project
      // already.
      choose() {
        for (const session of sessions) void setSessionProject(session.id, id);
      },
    }),
  );
}
