/*
 * Describes the macOS menu bar as plain data and hands it to the shell, once at creation and again
 * at each `rebuild`. Texts, update state and debug items are settled while building, but the
 * focused window is looked up at the moment of a click, so one menu serves all windows. Clicks
 * reach a page as pushed events or call the updater, window manager or shell. Promises started by
 * a click go through `report`, as nobody awaits them.
 */
import type { MenuItem, ShellHost } from '@orvik/desktop-shell/shell-host';
import { appSettings } from '@orvik/shared/config/app-settings';
import { t } from '@orvik/shared/i18n/t';
import {
  EDIT_MENU,
  type MenuEvent,
  type MenuSchema,
  type MenuSchemaItem,
  VIEW_MENU,
  WINDOW_MENU,
} from '../shared/menu-schema.ts';
import type { AutoUpdater } from './auto-update.ts';
import { isDebugMode, mainLog } from './logger.ts';
import type { WindowManager } from './window-manager.ts';

export interface ApplicationMenuOptions {
  shell: ShellHost;
  windows: Pick<WindowManager, 'getWorkspaceForWindow' | 'createWindow' | 'pushToWindow'>;
  updater: Pick<AutoUpdater, 'getInfo' | 'check' | 'install'>;
}

/** The menu bar of macOS; elsewhere the windows draw the menu themselves. */
export interface ApplicationMenu {
  /** To be called when the language has changed and when an update has been downloaded. */
  rebuild(): void;
}

export function createApplicationMenu(options: ApplicationMenuOptions): ApplicationMenu {
  const { shell } = options;
  // Other platforms get `null`, so `rebuild` may be called anywhere without checking the platform
  // first.
  const rebuild = () => shell.setApplicationMenu(shell.platform === 'darwin' ? buildMenuBar(options) : null);
  rebuild();
  return { rebuild };
}

function buildMenuBar({ shell, windows, updater }: ApplicationMenuOptions): MenuItem[] {
  // The channel is bound while building, the window on each click. With no window in use the click
  // does nothing.
  const send = (channel: MenuEvent) => () => {
    const window = shell.focusedWindow;
    if (window) windows.pushToWindow(window, channel);
  };
  const openWindow = () => {
    const window = shell.focusedWindow;
    // The new window shows the same workspace as the focused one. Without a focused window, or
    // with one that has no workspace, nothing opens.
    const workspaceId = window && windows.getWorkspaceForWindow(window.id);
    if (workspaceId) windows.createWindow({ workspaceId });
  };
  // With no focused window the chain gives `undefined` instead of a promise, which `report`
  // accepts.
  const reload = (ignoreCache: boolean) => () => report('reload', shell.focusedWindow?.reload({ ignoreCache }));
  const checkForUpdates = async () => mainLog.info('[debug-menu] Update check result:', await updater.check());
  const installUpdate = () => report('install the update', updater.install());

  const toItem = (item: MenuSchemaItem): MenuItem => {
    if (item.type === 'separator') return separator;
    if (item.type === 'role') return role(item.role);
    // An item without a channel is still shown, but its click does nothing. `||` also turns an
    // empty shortcut into none.
    return action(t(item.labelKey), item.ipcChannel ? send(item.ipcChannel) : () => {}, item.shortcut || undefined);
  };
  // The extra items follow those of the schema, so a caller that wants a divider passes the
  // separator first.
  const schemaMenu = ({ labelKey, items }: MenuSchema, ...more: MenuItem[]): MenuItem =>
    submenu(t(labelKey), [...items.map(toItem), ...more]);

  // Read once per build. State "ready" with version 9.1.0 gives the install item; any other state,
  // or "ready" without a version, gives the check for updates.
  const { downloadState, latestVersion } = updater.getInfo();
  const updateItem =
    downloadState === 'ready' && latestVersion
      ? action(t('menu.installUpdateVersion', { version: latestVersion }), installUpdate)
      : action(t('menu.checkForUpdatesEllipsis'), () => report('check for updates', updater.check()));

  // The order here is the order on screen. macOS shows the first menu as that of the application,
  // so it must stay in front.
  const menuBar = [
    submenu(appSettings.identity.productName, [
      role('about', t('menu.aboutOrvikAgents')),
      updateItem,
      separator,
      action(t('menu.settings'), send('menu:openSettings'), 'CmdOrCtrl+,'),
      separator,
      role('hide', t('menu.hideOrvikAgents')),
      role('hideOthers'),
      role('unhide'),
      separator,
      role('quit', t('menu.quitOrvikAgents')),
    ]),
    submenu(t('menu.file'), [
      action(t('menu.newChat'), send('menu:newChat'), 'CmdOrCtrl+N'),
      action(t('menu.newWindow'), openWindow, 'CmdOrCtrl+Shift+N'),
      separator,
      role('close'),
    ]),
    schemaMenu(EDIT_MENU),
    schemaMenu(
      VIEW_MENU,
      ...(isDebugMode
        ? [
            separator,
            action(t('menu.reload'), reload(false), 'CmdOrCtrl+R'),
            action(t('menu.forceReload'), reload(true), 'CmdOrCtrl+Shift+R'),
            role('toggleDevTools'),
          ]
        : []),
    ),
    schemaMenu(WINDOW_MENU, separator, role('front')),
  ];
  // Added before the help menu, so that help remains the last one in either mode.
  if (isDebugMode) {
    menuBar.push(
      submenu(t('menu.debug'), [
        action(t('menu.checkForUpdates'), () => report('check for updates', checkForUpdates())),
        action(t('menu.installUpdate'), installUpdate),
        separator,
        action(t('menu.resetToDefaults'), () => report('show how to reset', explainReset(shell))),
      ]),
    );
  }
  // Without a configured site the item is left out, and the help menu holds only the shortcuts.
  const site = appSettings.officialSiteUrl;
  menuBar.push(
    submenu(t('menu.help'), [
      ...(site ? [action(t('menu.helpAndDocs'), () => report('open the web site', shell.openExternal(site)))] : []),
      action(t('menu.keyboardShortcuts'), send('menu:keyboardShortcuts'), 'CmdOrCtrl+/'),
    ]),
  );
  return menuBar;
}

/**
 * Only explains in a message box; nothing is reset here. The box is given the focused window,
 * which may be `null`.
 */
async function explainReset(shell: ShellHost): Promise<void> {
  await shell.showMessageBox(shell.focusedWindow, {
    type: 'info',
    message: t('menu.resetToDefaultsTitle'),
    detail: t('menu.resetToDefaultsDetail'),
    buttons: [t('common.ok')],
  });
}

/**
 * A menu click has no caller to take a rejection, so it would otherwise go unhandled. `what`
 * completes the sentence: "reload" logs "[menu] Failed to reload:" with the error.
 */
function report(what: string, done: Promise<unknown> | undefined): void {
  done?.catch((error: unknown) => mainLog.error(`[menu] Failed to ${what}:`, error));
}

/**
 * One object stands at every place where a divider is needed, so it must not be changed after use.
 */
const separator: MenuItem = { type: 'separator' };

function role(name: string, label?: string): MenuItem {
  // The shell supplies what a role does. A label is given only where the text should be our own;
  // otherwise it stays `undefined`.
  return { type: 'role', role: name, label };
}

/** The accelerator is only shown: the key belongs to the window. */
function action(label: string, click: () => void, accelerator?: string): MenuItem {
  return { type: 'action', label, accelerator, click };
}

function submenu(label: string, items: MenuItem[]): MenuItem {
  return { type: 'submenu', label, items };
}
