/*
 * Adapts the desktop shell, the app's logger and its version to the platform interface that the
 * server core expects.
 */
import type { ShellHost } from '@orvik/desktop-shell/shell-host';
import type { ServerPlatform } from '@orvik/server-core/runtime/platform';
import { APP_VERSION } from '@orvik/shared/version';
import { createAppLogger, getLogFilePath, isDebugMode } from './logger.ts';

/** What the server core gets of a host with a desktop. */
export function createDesktopPlatform(shell: ShellHost): ServerPlatform {
  const logger = { ...createAppLogger(), scoped: createAppLogger };
  // Looked up once; without a log file, getLogFilePath is undefined and not a function that
  // returns nothing.
  const logFile = getLogFilePath();
  return {
    appVersion: APP_VERSION,
    logger,
    isDebugMode,
    getLogFilePath: logFile ? () => logFile : undefined,
    openPath: (path) => shell.openPath(path),
    // Returns nothing to the caller, so a rejection has to be caught and logged here.
    showItemInFolder: (path) => {
      shell.showItemInFolder(path).catch((error: unknown) => logger.error(`Cannot show ${path} in its folder:`, error));
    },
    quit: () => shell.quit(),
    systemDarkMode: () => shell.isDark,
  };
}
