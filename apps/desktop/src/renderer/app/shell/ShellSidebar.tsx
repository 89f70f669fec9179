/*
 * Connects the sidebar's entries to navigation, dialogs and the edit popover of the current
 * workspace. The entries' menus only record what was asked for in local state; the dialog or
 * popover is then drawn from that state beside the sidebar, and closing it sets the state back to
 * null. Both need the shell: dialogs wait for a workspace id, the popover for the workspace's
 * folder.
 */
import { PanelLeft } from 'lucide-react';
import { useState } from 'react';
import { EditPopover } from '../../chat/composer/EditPopover.tsx';
import { getEditConfig } from '../../chat/composer/edit-configs.ts';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { DesktopAppMenu } from '../menus/DesktopAppMenu.tsx';
import { useNavigation } from '../navigation/context.ts';
import { routes } from '../navigation/route-table.ts';
import { useAppShell } from '../session/shell-context.ts';
import { Sidebar } from '../sidebar/Sidebar.tsx';
import { type NavDialog, NavDialogs } from './NavDialogs.tsx';
import { useNavLinks } from './use-nav-links.tsx';
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx';

/** The sidebar of this window: its workspace, and the way to everything in it. */
export function ShellSidebar({ hasHeader = true }: { hasHeader?: boolean }) {
  const shell = useAppShell();
  const workspaceId = shell?.activeWorkspaceId ?? null;
  // Undefined while the shell is missing or its list lacks the active workspace; the popover then
  // stays away even if a key is set.
  const folder = shell?.workspaces.find(({ id }) => id === workspaceId)?.rootPath;
  const { navigate } = useNavigation();
  const views = shell?.views ?? [];
  const [dialog, setDialog] = useState<NavDialog | null>(null);
  // Names what is being edited. It is also the popover's React key, so going from one subject to
  // another mounts a fresh popover.
  const [editKey, setEditKey] = useState<string | null>(null);
  const entries = useNavLinks(views, {
    // The menu gives the focus back first, which would close the popover again.
    onEdit: (key) => setTimeout(() => setEditKey(key)),
    onAddLabel: (parent) => setDialog({ type: 'addLabel', parent }),
    onDeleteLabel: (label) => setDialog({ type: 'deleteLabel', label }),
    // Hands over the current views as well, since deletion saves the remaining list.
    onDeleteView: (view) => setDialog({ type: 'deleteView', view, views }),
  });
  return (
    <>
      <Sidebar
        {...entries}
        header={
          hasHeader && (
            <header className="header">
              <DesktopAppMenu />
              <WorkspaceSwitcher />
              <span className="fill" />
              <SidebarToggle />
            </header>
          )
        }
        onNewSession={(newPanel) => navigate(routes.action.newSession(), { newPanel })}
      />
      {editKey && folder && (
        <EditPopover
          key={editKey}
          trigger={<span className="sidebar-anchor" />}
          side="right"
          open
          onOpenChange={() => setEditKey(null)}
          {...getEditConfig(editKey, folder)}
        />
      )}
      {workspaceId && <NavDialogs dialog={dialog} workspaceId={workspaceId} onClose={() => setDialog(null)} />}
    </>
  );
}

/**
 * Click and shortcut run the same hotkey action, and the label shows whatever keys are bound to
 * it.
 */
export function SidebarToggle() {
  const t = useT();
  const hotkeys = useHotkeys();
  return (
    <IconButton
      label={t('menu.toggleSidebar')}
      keys={hotkeys.getHotkeyDisplay('view.toggleSidebar') ?? undefined}
      onClick={() => hotkeys.execute('view.toggleSidebar')}
    >
      <PanelLeft />
    </IconButton>
  );
}
