/*
 * Offers the removal of a workspace in two steps, as two pieces of UI that the caller places where
 * it needs them. Picking a workspace in the submenu stores it as the chosen one, which makes the
 * question appear; confirming sends the removal over the bridge. The outcome is shown as a toast.
 */
import type { Workspace } from '@orvik/shared/config/stored-config';
import { FolderMinus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { ConfirmDialog } from '../../ui/kit/Dialog.tsx';
import { MenuItem, SubMenu } from '../../ui/kit/Menu.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useAppShell } from '../session/shell-context.ts';

/** A menu of the workspaces that can be taken off the list, and the question that it leads to. */
export function useWorkspaceRemoval(): { menu: ReactNode; dialog: ReactNode } {
  const t = useT();
  const shell = useAppShell();
  const [chosen, setChosen] = useState<Workspace | null>(null);
  // The active workspace isn't offered. Without a shell the list is empty, and then there is no
  // submenu at all.
  const others = shell?.workspaces.filter(({ id }) => id !== shell.activeWorkspaceId) ?? [];
  const remove = async ({ id, name }: Workspace) => {
    // Closes the question before the call, so it can't be confirmed again while the answer is on
    // its way.
    setChosen(null);
    try {
      if (await bridge().removeWorkspace(id)) toast.success(t('toast.removedWorkspace', { name }));
      else toast.error(t('toast.cannotRemoveActiveWorkspace'));
      // Runs after a refusal too, but not after a throw, which goes straight to the catch.
      await shell?.onRefreshWorkspaces();
    } catch (error) {
      toast.failure(error);
    }
  };
  return {
    menu: others.length > 0 && (
      <SubMenu icon={<FolderMinus />} label={t('workspace.removeWorkspace')}>
        {others.map((workspace) => (
          <MenuItem key={workspace.id} onSelect={() => setChosen(workspace)}>
            {workspace.name}
          </MenuItem>
        ))}
      </SubMenu>
    ),
    dialog: chosen && (
      <ConfirmDialog
        open
        onOpenChange={() => setChosen(null)}
        title={t('workspace.removeWorkspace')}
        confirmLabel={t('common.remove')}
        onConfirm={() => void remove(chosen)}
      >
        {t('workspace.removeWorkspaceQuestion', { name: chosen.name })}
      </ConfirmDialog>
    ),
  };
}
