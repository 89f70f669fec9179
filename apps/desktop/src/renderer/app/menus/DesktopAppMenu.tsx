/*
 * Builds the desktop menu from the shared menu schema, adding settings, help links and, in debug
 * mode, a debug submenu. Action items go to the hotkey registry by their id. Role items, such as
 * editing commands, have to wait: choosing one stores it in a ref, and once the menu has closed
 * the focus returns to where it was before and the command runs there. Two refs carry this state,
 * as neither affects what is drawn.
 */
import { ExternalLink, Settings } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import {
  DEBUG_MENU,
  EDIT_MENU,
  type MenuActionItem,
  type MenuSchema,
  type MenuSchemaItem,
  ROOT_MENU,
  VIEW_MENU,
  WINDOW_MENU,
} from '../../../shared/menu-schema.ts';
import { SETTINGS_PAGES } from '../../../shared/settings-registry.ts';
import { isActionId } from '../../ui/hotkeys/actions.ts';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Mark } from '../../ui/icons/mark.ts';
import { MENU_ICONS } from '../../ui/icons/menu-icons.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem, MenuSeparator, SubMenu } from '../../ui/kit/Menu.tsx';
import { useAppShell } from '../session/shell-context.ts';
import { getHelpLinks } from './help-links.ts';
import { getShortcutDisplay, runRole } from './menu-commands.ts';
import { useDebugMode } from './use-debug-mode.ts';

/**
 * Worked out once on load, as the registry is a constant; without such a page the shortcuts item
 * is left out.
 */
const hasShortcutsPage = SETTINGS_PAGES.some(({ id }) => id === 'shortcuts');

/** The application's menu, under the product's sign. */
export function DesktopAppMenu() {
  const t = useT();
  const shell = useAppShell();
  const hotkeys = useHotkeys();
  const isDebugMode = useDebugMode();
  const helpLinks = getHelpLinks();
  // The element that had the focus before the menu took it. It is recorded in two places, since
  // the menu can be opened by keyboard or by mouse.
  const focusBefore = useRef<Element | null>(null);
  // The role command chosen in the open menu, or null if it closes without one.
  const afterClose = useRef<(() => void) | null>(null);

  // An item whose `actionId` isn't a known action still shows, but does nothing when chosen.
  const toAction = (item: MenuActionItem) => {
    const Icon = MENU_ICONS[item.icon];
    const { id, actionId } = item;
    return (
      <MenuItem
        key={id}
        icon={<Icon />}
        keys={getShortcutDisplay(item)}
        onSelect={() => isActionId(actionId) && hotkeys.execute(actionId)}
      >
        {t(item.labelKey)}
      </MenuItem>
    );
  };
  const toItem = (item: MenuSchemaItem, index: number): ReactNode => {
    // Separators have no id of their own, so their position is the key.
    if (item.type === 'separator') return <MenuSeparator key={index} />;
    if (item.type === 'action') return toAction(item);
    const Icon = MENU_ICONS[item.icon];
    const run = () => {
      // Editing commands act on what has the focus, and that was not the menu.
      afterClose.current = () => runRole(item.role);
    };
    return (
      <MenuItem key={item.role} icon={<Icon />} keys={getShortcutDisplay(item)} onSelect={run}>
        {t(item.labelKey)}
      </MenuItem>
    );
  };
  const toSubMenu = ({ labelKey, icon, items }: MenuSchema) => {
    const Icon = MENU_ICONS[icon];
    return (
      <SubMenu icon={<Icon />} label={t(labelKey)}>
        {items.map(toItem)}
      </SubMenu>
    );
  };
  const DebugIcon = MENU_ICONS[DEBUG_MENU.icon];
  return (
    <Menu
      trigger={
        <IconButton
          className="mark"
          label={t('menu.orvikMenu')}
          onFocus={({ relatedTarget }) => {
            // For the keyboard: the focus reaches the button before the menu opens, and
            // `relatedTarget` is the element it came from. Focus that returns from the menu itself
            // is not recorded, or a menu item would replace the real target.
            if (!relatedTarget?.closest('[role=menu]')) focusBefore.current = relatedTarget;
          }}
        >
          <Mark />
        </IconButton>
      }
      onOpenChange={(isOpen) => {
        // A click on the button leaves the focus where it is.
        const focused = document.activeElement;
        // For the mouse. If the focused element is itself a menu button, the menu was opened from
        // the keyboard, and `onFocus` has already recorded the right element.
        if (isOpen && focused?.getAttribute('aria-haspopup') !== 'menu') focusBefore.current = focused;
      }}
      onCloseAutoFocus={(event) => {
        const run = afterClose.current;
        // With no role command waiting, the menu's usual handling of the focus applies.
        if (!run) return;
        // Cleared before it runs, so closing the menu next time without a choice doesn't repeat
        // the command.
        afterClose.current = null;
        // Keeps the menu from moving the focus itself. The earlier element must have it before
        // `run`, since a command such as paste acts on the focused field.
        event.preventDefault();
        if (focusBefore.current instanceof HTMLElement) focusBefore.current.focus();
        run();
      }}
    >
      {toAction(ROOT_MENU.newChat)}
      {toAction(ROOT_MENU.newWindow)}
      <MenuSeparator />
      {toSubMenu(EDIT_MENU)}
      {toSubMenu(VIEW_MENU)}
      {toSubMenu(WINDOW_MENU)}
      <MenuSeparator />
      <MenuItem
        icon={<Settings />}
        keys={hotkeys.getHotkeyDisplay('app.settings')?.join('+')}
        onSelect={() => hotkeys.execute('app.settings')}
      >
        {t('menu.settings')}
      </MenuItem>
      {hasShortcutsPage && toAction(ROOT_MENU.keyboardShortcuts)}
      {helpLinks.map(({ id, icon: Icon, labelKey, url }) => (
        <MenuItem key={id} icon={<Icon />} onSelect={() => shell?.onOpenUrl(url)}>
          <span className="inline-flex items-center gap-1">
            {t(labelKey)}
            <ExternalLink className="icon-tiny tone-quiet" />
          </span>
        </MenuItem>
      ))}
      {isDebugMode && (
        <SubMenu icon={<DebugIcon />} label={t(DEBUG_MENU.labelKey)}>
          {DEBUG_MENU.items.map((item, index) =>
            // biome-ignore lint/suspicious/noArrayIndexKey: the schema never changes
            item.type === 'separator' ? <MenuSeparator key={index} /> : toAction(item),
          )}
        </SubMenu>
      )}
      <MenuSeparator />
      {toAction(ROOT_MENU.quit)}
    </Menu>
  );
}
