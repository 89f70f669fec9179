/*
 * Connects the requests of a window's page to the updater, the notifications, the badge and the
 * window commands. Most handlers pass straight through to one of the given objects. Those that act
 * on a window find it with `getCaller`, so a command reaches the window that sent it, whichever
 * one has the focus. The notification and dismissed-update settings are read and written through
 * the shared configuration.
 */
import type { EditCommand, ShellHost } from '@orvik/desktop-shell/shell-host';
import type { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import {
  getDismissedUpdateVersion,
  getNotificationsEnabled,
  setDismissedUpdateVersion,
  setNotificationsEnabled,
} from '@orvik/shared/config/settings';
import { t } from '@orvik/shared/i18n/t';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { AutoUpdater } from '../auto-update.ts';
import type { Notifications } from '../notifications.ts';
import type { WindowManager } from '../window-manager.ts';
import { zoom } from '../zoom.ts';

export interface SystemGuiDeps {
  shell: ShellHost;
  windows: WindowManager;
  notifications: Notifications;
  updater: AutoUpdater;
  /** Absent where the windows work on another server alone. */
  sessionManager?: SessionManager | undefined;
}

/** Updates, notifications, the badge, and the commands of the menu that a window draws. */
export function registerSystemGuiHandlers(
  server: Pick<RpcServer, 'handle'>,
  { shell, windows, notifications, updater, sessionManager }: SystemGuiDeps,
): void {
  server.handle('update:check', () => updater.check());
  server.handle('update:getInfo', () => updater.getInfo());
  server.handle('update:install', () => updater.install());
  server.handle('update:dismiss', (_context, version) => setDismissedUpdateVersion(version));
  // Turns a missing version into `null`, so the caller gets a definite value.
  server.handle('update:getDismissed', () => getDismissedUpdateVersion() ?? null);

  server.handle('badge:refresh', async () => {
    // Without its sessions the manager counts those that it has.
    await sessionManager?.waitForInit().catch(() => {});
    // Counting comes after the wait, so that sessions still being loaded are included, and the
    // redraw comes last. Without a manager only the redraw happens.
    sessionManager?.refreshBadge();
    notifications.redrawBadge();
  });
  server.handle('badge:setIcon', (_context, dataUrl) => notifications.setBadgeImage(dataUrl));

  // True when any window of the application has the focus, not just the one that asks.
  server.handle('window:getFocusState', () => shell.focusedWindow !== null);
  server.handle('notification:show', (context, title, body, workspaceId, sessionId, route) =>
    notifications.showForWindow(windows.getCaller(context), { title, body, workspaceId, sessionId, route }),
  );
  server.handle('notification:getEnabled', () => getNotificationsEnabled());
  server.handle('notification:setEnabled', async (_context, enabled) => {
    // The choice is stored first. Turning notifications on then shows one as confirmation, tied to
    // no workspace or session; turning them off ends at the next line.
    setNotificationsEnabled(enabled);
    if (!enabled) return;
    const [title, body] = [t('notifications.enabledTitle'), t('notifications.enabledBody')];
    await notifications.show({ title, body, workspaceId: '', sessionId: '' });
  });

  server.handle('menu:quit', () => shell.quit());
  server.handle('menu:newWindow', (context) => {
    // The page may have gone to another workspace since its window was opened.
    const workspaceId = context.workspaceId ?? windows.getWorkspaceForWindow(windows.getCaller(context).id);
    // With no workspace from either source, no window is opened and the request still succeeds.
    if (workspaceId) windows.createWindow({ workspaceId });
  });
  server.handle('menu:minimize', (context) => windows.getCaller(context).setState('minimized'));
  server.handle('menu:maximize', async (context) => {
    const window = windows.getCaller(context);
    // The state is asked for at each click rather than remembered here, since it can also change
    // without this menu. Any state other than maximized, a minimized one included, leads to
    // maximized.
    await window.setState((await window.getState()) === 'maximized' ? 'normal' : 'maximized');
  });
  server.handle('menu:zoomIn', (context) => zoom(windows.getCaller(context), 'in'));
  server.handle('menu:zoomOut', (context) => zoom(windows.getCaller(context), 'out'));
  server.handle('menu:zoomReset', (context) => zoom(windows.getCaller(context), 'reset'));
  server.handle('menu:toggleDevTools', (context) => windows.getCaller(context).toggleInspector());
  const commands: EditCommand[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'];
  // Registers one channel per command, such as `menu:undo` and `menu:selectAll`. The names must
  // match those that the page calls, so renaming a command also renames its channel.
  for (const command of commands) {
    server.handle(`menu:${command}`, (context) => windows.getCaller(context).edit(command));
  }
}
