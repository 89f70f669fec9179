/*
 * Routes what the system hands to the running application: links, second launches and activation.
 * Events can arrive from construction on, but the windows exist only once begin is called. Until
 * then a link is kept, and begin opens it.
 */
import type { ShellHost } from '@orvik/desktop-shell/shell-host';
import { appSettings } from '@orvik/shared/config/app-settings';
import { redactUrlForLog } from '@orvik/shared/utils/redaction';
import { handleDeepLink } from '../deep-link.ts';
import { mainLog } from '../logger.ts';
import type { ApplicationEnd } from '../quit.ts';
import type { WindowManager } from '../window-manager.ts';
import { reopenWindow } from './first-windows.ts';

/** Takes the links and further launches that reach the application; a link that comes before the windows waits for them. */
export class Launches {
  #windows: WindowManager | undefined;
  /**
   * Starts with the link on this process's own command line, if there is one. There is room for
   * one link only: a later one that comes before the windows replaces it.
   */
  #pending: string | undefined = findLink(process.argv);

  constructor(shell: ShellHost, end: ApplicationEnd) {
    shell.on('urlOpened', (url) => this.#open(url));
    shell.on('secondLaunch', (argv) => {
      const link = findLink(argv);
      // This instance is no longer of use to whoever started another one.
      if (end.isUnderWay) shell.relaunch();
      else if (link) this.#open(link);
      else void this.#windows?.getAllWindows()[0]?.focus();
    });
    shell.on('activated', () => {
      if (this.#windows && shell.windows.length === 0) void reopenWindow(this.#windows);
    });
  }

  async begin(windows: WindowManager): Promise<void> {
    // Set before the wait, so that links arriving meanwhile are opened directly instead of being
    // stored where nothing would read them again.
    this.#windows = windows;
    if (this.#pending) await this.#open(this.#pending);
  }

  async #open(link: string): Promise<void> {
    if (!this.#windows) {
      this.#pending = link;
      return;
    }
    mainLog.info('Received deeplink:', redactUrlForLog(link));
    try {
      const { success, error } = await handleDeepLink(link, this.#windows);
      // A reported failure takes the same way as a thrown one, so both are logged below and
      // callers need not handle a rejection.
      if (!success) throw new Error(error);
    } catch (error) {
      mainLog.error('Failed to handle deep link:', error);
    }
  }
}

function findLink(argv: readonly string[]): string | undefined {
  const start = `${appSettings.deepLinkScheme}://`;
  // Only the argument is lowered for the comparison, so a scheme in capitals matches too; the link
  // is returned as it was written.
  return argv.find((argument) => argument.toLowerCase().startsWith(start));
}
