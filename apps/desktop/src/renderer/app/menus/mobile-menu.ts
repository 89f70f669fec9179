/*
 * Turns the shared menu schema, the help links and the settings items into a flat list of pages
 * for a narrow window. Each row carries an action as plain data, so nothing runs here: whoever
 * shows the menu has to interpret the action's kind. Pages refer to each other by id through
 * 'navigate' actions, so an id used there must also occur among the returned pages. The caller's
 * options decide which optional rows appear, and the result is built afresh on each call.
 */
import { CircleHelp, type LucideIcon, Settings } from 'lucide-react';
import { DEBUG_MENU, type MenuActionItem, ROOT_MENU } from '../../../shared/menu-schema.ts';
import type { SettingsPageId } from '../../../shared/settings-registry.ts';
import type { PlainTextKey } from '../../ui/i18n.ts';
import { MENU_ICONS } from '../../ui/icons/menu-icons.ts';
import { getHelpLinks } from './help-links.ts';

/**
 * Told apart by `kind`; a new kind must be handled wherever these actions are carried out.
 */
export type MobileMenuAction =
  | { kind: 'navigate'; to: MobileMenuPageId }
  | { kind: 'callback'; key: 'newChat' | 'newWindow' | 'openSettings' }
  | { kind: 'settingsSubpage'; subpage: SettingsPageId }
  | { kind: 'url'; url: string }
  | { kind: 'desktopApi'; method: 'checkForUpdates' | 'installUpdate' | 'menuToggleDevTools' };

export type MobileMenuPageId = 'root' | 'settings' | 'help' | 'debug';

export interface MobileMenuPage {
  id: MobileMenuPageId;
  titleKey: PlainTextKey;
  rows: readonly MobileMenuRow[];
}

export interface MobileMenuRow {
  id: string;
  icon: LucideIcon;
  labelKey: PlainTextKey;
  descriptionKey?: PlainTextKey | undefined;
  action: MobileMenuAction;
}

export interface SettingsItem {
  id: SettingsPageId;
  labelKey: PlainTextKey;
  descriptionKey: PlainTextKey;
  icon: keyof typeof MENU_ICONS;
}

export interface MobileMenuOptions {
  hasNewWindow: boolean;
  isDebugMode: boolean;
  settingsItems: readonly SettingsItem[];
}

/** The pages of the menu of a narrow window; the first is where it opens. */
export function buildMobileMenu({ hasNewWindow, isDebugMode, settingsItems }: MobileMenuOptions): MobileMenuPage[] {
  const { newChat, newWindow } = ROOT_MENU;
  // Computed before the root page because its length also decides whether root gets a row that
  // leads to help.
  const helpRows = getHelpLinks().map(
    ({ id, icon, labelKey, url }): MobileMenuRow => ({ id, icon, labelKey, action: { kind: 'url', url } }),
  );
  // Optional rows are spread in as arrays of one or none, which keeps the order fixed. `as const`
  // there keeps values such as 'navigate' from widening to string, which the row type would
  // refuse.
  const root: MobileMenuRow[] = [
    { ...toRow(newChat), action: { kind: 'callback', key: 'newChat' } },
    ...(hasNewWindow ? [{ ...toRow(newWindow), action: { kind: 'callback', key: 'newWindow' } } as const] : []),
    { id: 'settings', icon: Settings, labelKey: 'sidebar.settings', action: { kind: 'navigate', to: 'settings' } },
    ...(helpRows.length > 0
      ? [{ id: 'help', icon: CircleHelp, labelKey: 'menu.help', action: { kind: 'navigate', to: 'help' } } as const]
      : []),
    ...(isDebugMode
      ? [
          {
            id: 'debug',
            icon: MENU_ICONS[DEBUG_MENU.icon],
            labelKey: DEBUG_MENU.labelKey,
            action: { kind: 'navigate', to: 'debug' },
          } as const,
        ]
      : []),
  ];
  // Root has to stay first. The help and debug pages are returned in any case, even with no help
  // links or outside debug mode; then merely the root row that leads to them is absent.
  return [
    { id: 'root', titleKey: 'menu.orvikMenu', rows: root },
    {
      id: 'settings',
      titleKey: 'sidebar.settings',
      rows: [
        {
          id: 'settings-overview',
          icon: Settings,
          labelKey: 'menu.settings',
          action: { kind: 'callback', key: 'openSettings' },
        },
        ...settingsItems.map(
          ({ id, icon, labelKey, descriptionKey }): MobileMenuRow => ({
            id: `settings-${id}`,
            icon: MENU_ICONS[icon],
            labelKey,
            descriptionKey,
            action: { kind: 'settingsSubpage', subpage: id },
          }),
        ),
      ],
    },
    { id: 'help', titleKey: 'menu.help', rows: helpRows },
    {
      id: 'debug',
      titleKey: 'menu.debug',
      rows: DEBUG_MENU.items.flatMap((item) =>
        item.type === 'separator'
          ? []
          : { ...toRow(item), action: { kind: 'desktopApi', method: DEBUG_METHODS[item.id] ?? 'menuToggleDevTools' } },
      ),
    },
  ];
}

/**
 * Debug items whose id is not listed here fall back to 'menuToggleDevTools', so a new debug item
 * with another purpose needs an entry.
 */
const DEBUG_METHODS: Readonly<Record<string, 'checkForUpdates' | 'installUpdate'>> = {
  checkForUpdates: 'checkForUpdates',
  installUpdate: 'installUpdate',
};

/**
 * Leaves out the action, which the schema item does not supply in this form; each caller adds its
 * own.
 */
function toRow({ id, icon, labelKey }: MenuActionItem): Omit<MobileMenuRow, 'action'> {
  return { id, icon: MENU_ICONS[icon], labelKey };
}
