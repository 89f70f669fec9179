import type { TextKey } from '@orvik/shared/i18n/t';

/** What a key event finds. */
export interface HotkeyContext {
  /** The keys go to a field or to editable text. */
  inputFocus: boolean;
  /** Something is selected there. */
  hasSelection: boolean;
  /** They go to the rich-text editor, which has keys of its own. */
  richTextFocus: boolean;
  chatFocus: boolean;
  navigatorFocus: boolean;
  sidebarFocus: boolean;
  menuOpen: boolean;
  /** A dialog, menu, popover or overlay lies above the page; Escape is for it. */
  layerOpen: boolean;
}

export interface HotkeyAction {
  id: string;
  labelKey: TextKey;
  category: 'app' | 'view' | 'navigator' | 'chat';
  defaultHotkey: string | null;
  /** Where macOS has another custom. */
  macHotkey?: string | undefined;
  when?: ((context: HotkeyContext) => boolean) | undefined;
}

const isBare = (context: HotkeyContext) => !context.layerOpen && !context.menuOpen;

/** In the order in which a key event tries them. */
export const HOTKEY_ACTIONS = [
  { id: 'app.newChat', labelKey: 'shortcuts.action.newChat', category: 'app', defaultHotkey: 'mod+n' },
  { id: 'app.newWindow', labelKey: 'shortcuts.action.newWindow', category: 'app', defaultHotkey: 'mod+shift+n' },
  { id: 'app.settings', labelKey: 'shortcuts.action.settings', category: 'app', defaultHotkey: 'mod+,' },
  {
    id: 'app.keyboardShortcuts',
    labelKey: 'shortcuts.action.keyboardShortcuts',
    category: 'app',
    defaultHotkey: 'mod+/',
  },
  { id: 'app.quit', labelKey: 'shortcuts.action.quit', category: 'app', defaultHotkey: 'mod+q' },
  { id: 'app.checkForUpdates', labelKey: 'shortcuts.action.checkForUpdates', category: 'app', defaultHotkey: null },
  { id: 'app.installUpdate', labelKey: 'shortcuts.action.installUpdate', category: 'app', defaultHotkey: null },
  {
    id: 'app.toggleDevTools',
    labelKey: 'shortcuts.action.toggleDevTools',
    category: 'app',
    defaultHotkey: 'mod+shift+i',
    macHotkey: 'mod+alt+i',
  },
  {
    id: 'view.toggleFocusMode',
    labelKey: 'shortcuts.action.toggleFocusMode',
    category: 'view',
    defaultHotkey: 'mod+.',
  },
  {
    id: 'view.toggleSidebar',
    labelKey: 'shortcuts.action.toggleSidebar',
    category: 'view',
    defaultHotkey: 'mod+b',
    // Bold, there.
    when: (context) => !context.richTextFocus,
  },
  {
    id: 'navigator.clearSelection',
    labelKey: 'shortcuts.action.clearSelection',
    category: 'navigator',
    defaultHotkey: 'escape',
    when: isBare,
  },
  {
    id: 'chat.cyclePermissionMode',
    labelKey: 'shortcuts.action.cyclePermissionMode',
    category: 'chat',
    defaultHotkey: 'shift+tab',
    // Everywhere else the keys move the focus back.
    when: (context) => context.chatFocus && context.inputFocus && isBare(context),
  },
  {
    id: 'chat.interrupt',
    labelKey: 'shortcuts.action.interrupt',
    category: 'chat',
    defaultHotkey: 'escape',
    when: isBare,
  },
] as const satisfies readonly HotkeyAction[];

export type ActionId = (typeof HOTKEY_ACTIONS)[number]['id'];

export function isActionId(id: string): id is ActionId {
  return HOTKEY_ACTIONS.some((action) => action.id === id);
}
