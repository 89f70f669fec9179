/*
 * Wraps a row in a context menu built from whichever actions the caller passes. A fixed table
 * gives each action its icon and text, and an action left out has no entry.
 */
import { CheckCheck, type LucideIcon, PanelRight, Plus, Settings2, Trash2 } from 'lucide-react';
import type { ReactElement } from 'react';
import { useT } from '../../ui/i18n.ts';
import { ContextMenu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import type { SidebarMenuActions } from './nav-entries.ts';

/**
 * The order here is the order in the menu. `satisfies` checks each name against
 * `SidebarMenuActions`, while `as const` keeps the literal names for the lookup below.
 */
const ITEMS = [
  ['onNewSession', Plus, 'session.newSession'],
  ['onNewSessionInPanel', PanelRight, 'session.newSessionInPanel'],
  ['onMarkAllRead', CheckCheck, 'sidebarMenu.markAllRead'],
  ['onAddLabel', Plus, 'editPopover.label.addLabel'],
  ['onAddSource', Plus, 'editPopover.label.addSource'],
  ['onAddSkill', Plus, 'editPopover.label.addSkill'],
  ['onAddAutomation', Plus, 'automations.addAutomation'],
  ['onAddProject', Plus, 'projectsList.addProject'],
  ['onConfigureStatuses', Settings2, 'editPopover.label.statusConfiguration'],
  ['onConfigureLabels', Settings2, 'editPopover.label.labelConfiguration'],
  ['onConfigureViews', Settings2, 'editPopover.label.viewsConfiguration'],
] as const satisfies readonly (readonly [keyof SidebarMenuActions, LucideIcon, string])[];

/** The context menu of a row of the sidebar. */
export function SidebarContextMenu({ actions, children }: { actions: SidebarMenuActions; children: ReactElement }) {
  const t = useT();
  // Both deletions share one entry; if both are given, the label's wins.
  const onDelete = actions.onDeleteLabel ?? actions.onDeleteView;
  // With `onNewSession` and `onDeleteLabel` the menu shows one item, a separator and the deletion.
  // With `onDeleteLabel` alone this list is empty, and the separator is dropped.
  const items = ITEMS.filter(([name]) => actions[name]);
  return (
    <ContextMenu
      menu={
        <>
          {items.map(([name, Icon, textKey]) => (
            <MenuItem key={name} icon={<Icon />} onSelect={actions[name]}>
              {t(textKey)}
            </MenuItem>
          ))}
          {onDelete && items.length > 0 && <MenuSeparator />}
          {onDelete && (
            <MenuItem icon={<Trash2 />} isDanger onSelect={onDelete}>
              {t('common.delete')}
            </MenuItem>
          )}
        </>
      }
    >
      {children}
    </ContextMenu>
  );
}
