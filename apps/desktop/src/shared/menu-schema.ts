/*
 * Describes the application's menus as plain data, so that a native menu bar and a menu drawn
 * inside a window can be built from the same entries. The `type` field tells separators, system
 * roles and the application's own actions apart. Text keys and channel names are extracted from
 * the shared translation and protocol types, so an entry that names an unknown one fails to
 * compile. The settings entries are computed on request from the page registry, joined with icons
 * and filtered by a feature flag.
 */
import { FEATURE_FLAGS } from '@orvik/shared/feature-flags';
import type { TextKey } from '@orvik/shared/i18n/t';
import type { DesktopPushes, DesktopRequests } from '@orvik/shared/protocol/areas/desktop';
import { SETTINGS_PAGES, type SettingsPage, type SettingsPageId } from './settings-registry.ts';

/** A menu as the menu bar of macOS and the menu inside the windows of other systems show it. */
export interface MenuSchema<Item = MenuSchemaItem> {
  /**
   * `Item` lets a menu admit other entries than the default union, as the debug menu does: it has
   * no roles, but its actions may name requests as well as events.
   */
  id: string;
  /**
   * A key, not a text: whoever draws the menu has to translate it.
   */
  labelKey: MenuTextKey;
  icon: MenuIcon;
  items: readonly Item[];
}

/**
 * Actions are limited to events here, so a channel in the edit, view or window menu must be one
 * that can be pushed to a window. A request name that is not also an event is a type error.
 */
export type MenuSchemaItem = { type: 'separator' } | MenuRoleItem | MenuActionItem<MenuEvent>;

/** What every system does by itself. */
export interface MenuRoleItem {
  /**
   * Checking this field narrows an entry to its kind; separators have no other field.
   */
  type: 'role';
  role: MenuRole;
  labelKey: MenuTextKey;
  icon: MenuIcon;
  /** Shown beside the label; empty for none. */
  shortcutDisplayMac: string;
  shortcutDisplayOther: string;
  /** Request by which the menu inside a window performs the role. */
  ipcChannel: MenuRequest;
}

/**
 * By default the channel may be an event or a request, which the root and debug entries rely on.
 */
export interface MenuActionItem<Channel = MenuEvent | MenuRequest> {
  type: 'action';
  id: string;
  /** The window's action that owns the keyboard shortcut. */
  actionId: string;
  labelKey: MenuTextKey;
  icon: MenuIcon;
  /** As "CmdOrCtrl+N"; empty for none. */
  shortcut: string;
  /** Shown beside the label; empty for none. */
  shortcutDisplayMac: string;
  /**
   * Nothing derives the display texts from `shortcut`, so a changed key has to be changed in all
   * three fields. They may also differ on purpose in kind: the developer tools entry has display
   * texts but an empty `shortcut`.
   */
  shortcutDisplayOther: string;
  /** Event that the menu bar sends to the window, or request of the window; absent where the window acts alone. */
  ipcChannel?: Channel;
}

/** The one text that needs a value stands in no schema. */
export type MenuTextKey = Exclude<Extract<TextKey, `menu.${string}`>, 'menu.installUpdateVersion'>;

/** Tells a window that an item of the menu bar was chosen. */
export type MenuEvent = Extract<keyof DesktopPushes, `menu:${string}`>;
/**
 * Events and requests share the prefix `menu:`, so only the table that a name is taken from tells
 * them apart.
 */
type MenuRequest = Extract<keyof DesktopRequests, `menu:${string}`>;

/**
 * A role's name need not match its channel: `resetZoom` goes with `menu:zoomReset`, and `zoom`
 * with `menu:maximize`.
 */
export type MenuRole =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll' | 'zoomIn' | 'zoomOut' | 'resetZoom' | 'minimize' | 'zoom';

/** Names in the windows' icon set. */
export type MenuIcon =
  | 'AppWindow'
  | 'Bug'
  | 'Building2'
  | 'ClipboardPaste'
  | 'Copy'
  | 'Download'
  | 'Eye'
  | 'Focus'
  | 'Keyboard'
  | 'LogOut'
  | 'Maximize2'
  | 'MessageSquare'
  | 'MessagesSquare'
  | 'Minimize2'
  | 'Palette'
  | 'PanelLeft'
  | 'Pencil'
  | 'Redo2'
  | 'RefreshCw'
  | 'RotateCcw'
  | 'Scissors'
  | 'Server'
  | 'ShieldCheck'
  | 'Sparkles'
  | 'SquarePen'
  | 'Tag'
  | 'TextSelect'
  | 'ToggleRight'
  | 'Undo2'
  | 'UserCircle'
  | 'ZoomIn'
  | 'ZoomOut';

/**
 * These entries are all roles, so none has an `actionId` or an `ipcChannel` for the menu bar to
 * send; the channel in each serves the menu inside a window.
 */
export const EDIT_MENU: MenuSchema = {
  id: 'edit',
  labelKey: 'menu.edit',
  icon: 'Pencil',
  items: [
    role('undo', 'menu.undo', 'Undo2', '⌘Z', 'Ctrl+Z', 'menu:undo'),
    role('redo', 'menu.redo', 'Redo2', '⌘⇧Z', 'Ctrl+Shift+Z', 'menu:redo'),
    { type: 'separator' },
    role('cut', 'menu.cut', 'Scissors', '⌘X', 'Ctrl+X', 'menu:cut'),
    role('copy', 'menu.copy', 'Copy', '⌘C', 'Ctrl+C', 'menu:copy'),
    role('paste', 'menu.paste', 'ClipboardPaste', '⌘V', 'Ctrl+V', 'menu:paste'),
    { type: 'separator' },
    role('selectAll', 'menu.selectAll', 'TextSelect', '⌘A', 'Ctrl+A', 'menu:selectAll'),
  ],
};

/**
 * Mixes both kinds: page zoom is left to roles, while the two toggles are actions whose event
 * tells the window to change its own layout.
 */
export const VIEW_MENU: MenuSchema = {
  id: 'view',
  labelKey: 'menu.view',
  icon: 'Eye',
  items: [
    role('zoomIn', 'menu.zoomIn', 'ZoomIn', '⌘+', 'Ctrl++', 'menu:zoomIn'),
    role('zoomOut', 'menu.zoomOut', 'ZoomOut', '⌘-', 'Ctrl+-', 'menu:zoomOut'),
    role('resetZoom', 'menu.resetZoom', 'RotateCcw', '⌘0', 'Ctrl+0', 'menu:zoomReset'),
    { type: 'separator' },
    {
      type: 'action',
      id: 'toggleFocusMode',
      actionId: 'view.toggleFocusMode',
      labelKey: 'menu.toggleFocusMode',
      icon: 'Focus',
      shortcut: 'CmdOrCtrl+.',
      shortcutDisplayMac: '⌘.',
      shortcutDisplayOther: 'Ctrl+.',
      ipcChannel: 'menu:toggleFocusMode',
    },
    {
      type: 'action',
      id: 'toggleSidebar',
      actionId: 'view.toggleSidebar',
      labelKey: 'menu.toggleSidebar',
      icon: 'PanelLeft',
      shortcut: 'CmdOrCtrl+B',
      shortcutDisplayMac: '⌘B',
      shortcutDisplayOther: 'Ctrl+B',
      ipcChannel: 'menu:toggleSidebar',
    },
  ],
};

/**
 * `zoom` here concerns the window and is labelled as maximize; the size of the page's content
 * belongs to the view menu's roles. An empty display text means that no shortcut is shown, as for
 * `minimize` outside macOS.
 */
export const WINDOW_MENU: MenuSchema = {
  id: 'window',
  labelKey: 'menu.window',
  icon: 'AppWindow',
  items: [
    role('minimize', 'menu.minimize', 'Minimize2', '⌘M', '', 'menu:minimize'),
    role('zoom', 'menu.maximize', 'Maximize2', '', '', 'menu:maximize'),
  ],
};

/** What stands above the menus in the menu inside the windows. */
export const ROOT_MENU = {
  newChat: {
    type: 'action',
    id: 'newChat',
    actionId: 'app.newChat',
    labelKey: 'menu.newChat',
    icon: 'SquarePen',
    shortcut: 'CmdOrCtrl+N',
    shortcutDisplayMac: '⌘N',
    shortcutDisplayOther: 'Ctrl+N',
    ipcChannel: 'menu:newChat',
  },
  newWindow: {
    type: 'action',
    id: 'newWindow',
    actionId: 'app.newWindow',
    labelKey: 'menu.newWindow',
    icon: 'AppWindow',
    shortcut: 'CmdOrCtrl+Shift+N',
    shortcutDisplayMac: '⌘⇧N',
    shortcutDisplayOther: 'Ctrl+Shift+N',
    ipcChannel: 'menu:newWindow',
  },
  keyboardShortcuts: {
    type: 'action',
    id: 'keyboardShortcuts',
    actionId: 'app.keyboardShortcuts',
    labelKey: 'menu.keyboardShortcuts',
    icon: 'Keyboard',
    shortcut: '',
    shortcutDisplayMac: '',
    shortcutDisplayOther: '',
    ipcChannel: 'menu:keyboardShortcuts',
  },
  quit: {
    type: 'action',
    id: 'quit',
    actionId: 'app.quit',
    labelKey: 'menu.quitOrvikAgents',
    icon: 'LogOut',
    shortcut: 'CmdOrCtrl+Q',
    shortcutDisplayMac: '⌘Q',
    shortcutDisplayOther: 'Ctrl+Q',
    ipcChannel: 'menu:quit',
  },
} as const satisfies Record<string, MenuActionItem>;

/** Only inside windows, in debug mode. */
export const DEBUG_MENU: MenuSchema<{ type: 'separator' } | MenuActionItem> = {
  id: 'debug',
  labelKey: 'menu.debug',
  icon: 'Bug',
  items: [
    {
      type: 'action',
      id: 'checkForUpdates',
      actionId: 'app.checkForUpdates',
      labelKey: 'menu.checkForUpdates',
      icon: 'Download',
      shortcut: '',
      shortcutDisplayMac: '',
      shortcutDisplayOther: '',
    },
    {
      type: 'action',
      id: 'installUpdate',
      actionId: 'app.installUpdate',
      labelKey: 'menu.installUpdate',
      icon: 'Download',
      shortcut: '',
      shortcutDisplayMac: '',
      shortcutDisplayOther: '',
    },
    { type: 'separator' },
    {
      type: 'action',
      id: 'toggleDevTools',
      actionId: 'app.toggleDevTools',
      labelKey: 'menu.toggleDevTools',
      icon: 'Bug',
      shortcut: '',
      shortcutDisplayMac: '⌥⌘I',
      shortcutDisplayOther: 'Ctrl+Shift+I',
      ipcChannel: 'menu:toggleDevTools',
    },
  ],
};

/**
 * The record type demands an icon for each page id, so a page added to the registry's ids does not
 * compile until it has one here. Icons may repeat: `input` and `shortcuts` share one.
 */
export const SETTINGS_ICONS: Record<SettingsPageId, MenuIcon> = {
  app: 'ToggleRight',
  ai: 'Sparkles',
  appearance: 'Palette',
  input: 'Keyboard',
  workspace: 'Building2',
  enterpriseSync: 'RefreshCw',
  agentCommunication: 'MessagesSquare',
  permissions: 'ShieldCheck',
  labels: 'Tag',
  messaging: 'MessageSquare',
  server: 'Server',
  shortcuts: 'Keyboard',
  preferences: 'UserCircle',
};

/** The settings pages that menus offer. */
export function getSettingsItems(): (SettingsPage & { icon: MenuIcon })[] {
  // Only the `server` page depends on the flag; the others pass, in the registry's order. The
  // spread makes new objects, so the registry's own entries do not gain an icon.
  return SETTINGS_PAGES.filter(({ id }) => id !== 'server' || FEATURE_FLAGS.embeddedServer).map((page) => ({
    ...page,
    icon: SETTINGS_ICONS[page.id],
  }));
}

/**
 * Has to stay a function declaration: the menus above call it while the module loads, which works
 * because declarations are hoisted. A constant holding an arrow function would not be initialised
 * by then.
 */
function role(
  name: MenuRole,
  labelKey: MenuTextKey,
  icon: MenuIcon,
  shortcutDisplayMac: string,
  shortcutDisplayOther: string,
  ipcChannel: MenuRoleItem['ipcChannel'],
): MenuRoleItem {
  // Both display texts are plain strings, so the compiler does not notice when a call swaps them;
  // macOS comes first.
  return { type: 'role', role: name, labelKey, icon, shortcutDisplayMac, shortcutDisplayOther, ipcChannel };
}
