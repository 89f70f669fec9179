import type { ShellHost } from '@orvik/desktop-shell/shell-host';
import { t } from '@orvik/shared/i18n/t';
import { messageOf } from '@orvik/shared/utils/errors';
import { mainLog } from './logger.ts';
import type { WindowManager } from './window-manager.ts';
import { saveWindowState } from './window-state.ts';

/** The one end of the application, whoever asks for it: nothing that was begun is lost, and every step runs once. */
export class ApplicationEnd {
  readonly #shell: ShellHost;
  /** Set as soon as there are any. */
  windows: WindowManager | undefined;
  /** What is half started can't be ended yet. */
  starting: Promise<void> | undefined;
  /** The application comes back at once. */
  isRelaunch = false;
  readonly #running = new AsyncDisposableStack();
  #cleanup: Promise<void> | undefined;
  #end: Promise<void> | undefined;

  constructor(shell: ShellHost) {
    this.#shell = shell;
    shell.on('quitRequested', (request) => {
      request.hold();
      void this.quit();
    });
  }

  get isUnderWay(): boolean {
    return this.#cleanup !== undefined || this.#end !== undefined;
  }

  /** Ends something before the process does: the last first, each even when another fails. */
  defer(task: string, end: () => void | Promise<void>): void {
    this.#running.defer(async () => {
      try {
        await end();
      } catch (error) {
        mainLog.error(`[quit] Failed to ${task}:`, error);
      }
    });
  }

  quit(): Promise<void> {
    this.#end ??= this.#finish(0);
    return this.#end;
  }

  /** Does not start the application again when its end is already under way. */
  relaunch(): Promise<void> {
    if (!this.isUnderWay) {
      this.isRelaunch = true;
      this.#shell.relaunch();
    }
    return this.quit();
  }

  /** Tells why the application can't start, and ends what had started. */
  async fail(error: unknown): Promise<void> {
    mainLog.error('Failed to initialize app:', error);
    const message = messageOf(error);
    await this.#shell.showErrorBox(t('start.failedTitle'), message);
    this.#end ??= this.#finish(1);
    await this.#end;
  }

  /** Everything but the end of the process, which is left to the installer. */
  async prepareUpdate(): Promise<void> {
    await this.#saveWindows('pre-update');
    await this.#cleanUp();
  }

  async recoverFromFailedUpdate(): Promise<void> {
    await this.#shell.showErrorBox(t('update.failedTitle'), t('update.failedMessage'));
    this.#shell.relaunch();
    await this.#shell.exit(0);
  }

  async #finish(code: number): Promise<void> {
    // An update has saved them before it closed them.
    if (!this.#cleanup && code === 0) await this.#saveWindows('before-quit');
    await this.#cleanUp();
    await this.#shell.exit(code);
  }

  #cleanUp(): Promise<void> {
    this.#cleanup ??= this.#cleanUpOnce();
    return this.#cleanup;
  }

  async #cleanUpOnce(): Promise<void> {
    await this.windows?.closeAll();
    await Promise.allSettled([this.starting]);
    await this.#running.disposeAsync();
  }

  async #saveWindows(reason: string): Promise<void> {
    const { windows } = this;
    if (!windows) return;
    try {
      const { focusedWindow } = this.#shell;
      const lastFocusedWorkspaceId = focusedWindow && windows.getWorkspaceForWindow(focusedWindow.id);
      const states = await windows.getWindowStates();
      saveWindowState({ windows: states, ...(lastFocusedWorkspaceId && { lastFocusedWorkspaceId }) });
      mainLog.info('[window-state] saved', { windowCount: states.length, reason });
    } catch (error) {
      mainLog.error('[window-state] Cannot tell where the windows are:', error);
    }
  }
}
