import { readFileSync } from 'node:fs';
import type { ShellHost, ShellWindow } from '@orvik/desktop-shell/shell-host';
import type { EventSink } from '@orvik/shared/protocol/rpc';
import { mainLog } from './logger.ts';
import type { WindowManager } from './window-manager.ts';

export interface NotificationsOptions {
  shell: ShellHost;
  windows: Pick<
    WindowManager,
    'focusOrCreateWindow' | 'getAllWindowsForWorkspace' | 'getLastActiveWindow' | 'whenConnected' | 'pushToWindow'
  >;
  push: EventSink;
  /** The application's icon, a PNG file. */
  iconPath?: string | undefined;
}

export interface SessionNotification {
  title: string;
  body: string;
  /** Empty: a click only brings the application to the front. */
  workspaceId: string;
  sessionId: string;
  /** Opened by a click in place of the session. */
  route?: string | undefined;
}

/** Notifications of sessions, and the number of unread ones on the application's icon. */
export class Notifications {
  readonly #options: NotificationsOptions;
  /** For windows, which draw the badge of macOS into it. */
  readonly #iconDataUrl: string | undefined;
  #badgeCount = 0;

  constructor(options: NotificationsOptions) {
    this.#options = options;
    const { shell, iconPath } = options;
    if (shell.platform !== 'darwin' || !iconPath) return;
    try {
      this.#iconDataUrl = `data:image/png;base64,${readFileSync(iconPath, 'base64')}`;
      shell.setDockIcon(iconPath);
    } catch (error) {
      mainLog.error('Failed to initialize badge icon:', error);
    }
  }

  /** All windows of a workspace tell of the same answer: one is heard, and none while the user looks at another. */
  async showForWindow(window: ShellWindow, notification: SessionNotification): Promise<void> {
    const { shell, windows } = this.#options;
    const telling = windows.getAllWindowsForWorkspace(notification.workspaceId);
    const isSeen = telling.some((each) => each === shell.focusedWindow);
    if (window === telling[0] && !isSeen) await this.show(notification);
  }

  async show(notification: SessionNotification): Promise<void> {
    const { shell, iconPath } = this.#options;
    if (!shell.notificationsSupported) {
      mainLog.info('Notifications not supported on this platform');
      return;
    }
    const { title, body, sessionId } = notification;
    await shell.showNotification({
      title,
      body,
      icon: iconPath,
      onClick: () => {
        this.#open(notification).catch((error: unknown) => mainLog.error('Failed to follow a notification:', error));
      },
    });
    mainLog.info('Notification shown:', { sessionId });
  }

  async #open({ workspaceId, sessionId, route }: SessionNotification): Promise<void> {
    const { windows } = this.#options;
    if (!workspaceId) return windows.getLastActiveWindow()?.focus();
    const window = await windows.focusOrCreateWindow(workspaceId);
    await windows.whenConnected(window);
    windows.pushToWindow(window, 'notification:navigate', { workspaceId, sessionId, ...(route && { route }) });
  }

  updateBadgeCount(count: number): void {
    if (count === this.#badgeCount) return;
    this.#badgeCount = count;
    this.redrawBadge();
  }

  /** For a window that has just come: until there was one, nobody could draw. */
  redrawBadge(): void {
    const { shell, push, iconPath } = this.#options;
    const count = this.#badgeCount;
    if (shell.platform === 'darwin') {
      if (count > 0 && this.#iconDataUrl) push('badge:draw', { to: 'all' }, { count, iconDataUrl: this.#iconDataUrl });
      else if (iconPath) shell.setDockIcon(iconPath);
    } else if (shell.platform === 'win32') {
      if (count > 0) push('badge:draw-windows', { to: 'all' }, { count });
      else for (const window of shell.windows) window.setOverlayIcon(null, '');
    } else {
      shell.setBadgeCount(count);
    }
  }

  /** Takes the badge that a window has drawn, a PNG as data URL. */
  setBadgeImage(dataUrl: string): void {
    if (!dataUrl.startsWith('data:image/png;base64,')) throw new Error('The badge is no PNG data URL');
    // Everything was read while the window drew.
    if (this.#badgeCount === 0) return;
    const { shell } = this.#options;
    if (shell.platform === 'darwin') shell.setDockIcon(dataUrl);
    if (shell.platform === 'win32') shell.windows[0]?.setOverlayIcon(dataUrl, `${this.#badgeCount} notifications`);
  }

  /** macOS: tells several running instances apart. */
  showInstanceNumber(number: number): void {
    if (this.#options.shell.platform === 'darwin') this.#options.shell.setDockText(String(number));
  }
}
