/*
 * Shows the active workspace as a button and the others in its menu, along with adding and
 * removing. Choosing one calls the shell, and the name and check mark change only when the shell
 * reports another active id. Adding just sets an atom that the wizard reads.
 */
import { useSetAtom } from 'jotai';
import { Building2, ChevronsUpDown, Plus } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { useWorkspaceIcons } from '../../ui/icons/workspace-icon.ts';
import { Menu, MenuCheckItem, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useAppShell } from '../session/shell-context.ts';
import { isAddingWorkspaceAtom } from '../workspaces/AddWorkspaceWizard.tsx';
import { useWorkspaceRemoval } from '../workspaces/use-workspace-removal.tsx';

/** The name of the window's workspace, which opens the list of all others. */
export function WorkspaceSwitcher() {
  const t = useT();
  const shell = useAppShell();
  const workspaces = shell?.workspaces ?? [];
  const icons = useWorkspaceIcons(workspaces);
  const setAdding = useSetAtom(isAddingWorkspaceAtom);
  // Undefined when the active id is not in the list; the button then asks for a choice and no item
  // is checked.
  const active = workspaces.find(({ id }) => id === shell?.activeWorkspaceId);
  // Gives two pieces: items for the menu and a dialog that is placed outside it.
  const removal = useWorkspaceRemoval();
  // Catches the failure itself, because the menu item does not wait for the promise.
  const select = async (id: string) => {
    try {
      await shell?.onSelectWorkspace(id);
    } catch (error) {
      toast.failure(error);
    }
  };
  return (
    <>
      <Menu
        // Another window may have changed the list.
        onOpenChange={(isOpen) => isOpen && void shell?.onRefreshWorkspaces()}
        trigger={
          <button type="button" className="workspace" title={active?.name}>
            <span className="truncate">{active?.name ?? t('workspace.selectWorkspace')}</span>
            <ChevronsUpDown className="icon-tiny tone-quiet flex-none" />
          </button>
        }
      >
        {workspaces.map(({ id, name }) => {
          // A workspace without an icon in the map gets the building. Choosing the checked item
          // again does nothing.
          const icon = icons.get(id);
          return (
            <MenuCheckItem
              key={id}
              icon={icon ? <img className="size-4 rounded-full object-cover" src={icon} alt="" /> : <Building2 />}
              checked={id === active?.id}
              onCheckedChange={() => id !== active?.id && void select(id)}
            >
              {name}
            </MenuCheckItem>
          );
        })}
        <MenuSeparator />
        <MenuItem icon={<Plus />} onSelect={() => setAdding(true)}>
          {t('workspace.addWorkspace')}
        </MenuItem>
        {removal.menu}
      </Menu>
      {removal.dialog}
    </>
  );
}
