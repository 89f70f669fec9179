import type { Logger } from '@orvik/shared/utils/debug';

export interface PlatformLogger extends Logger {
  /** A logger whose records name their area. Without it the name stands before each line. */
  scoped?: ((scope: string) => Logger) | undefined;
}

/** What the server core needs of the process that hosts it. A host without a screen leaves out the desktop's actions. */
export interface ServerPlatform {
  appVersion: string;
  /** Always written to, unlike the loggers of single modules. */
  logger: PlatformLogger;
  /** Started with `--debug` or `ORVIK_DEBUG=1`. */
  isDebugMode: boolean;
  /** Versions of the browser and the program that show the windows. */
  windowVersions?: { chrome?: string | undefined; shell?: string | undefined } | undefined;
  getLogFilePath?: (() => string) | undefined;
  /** Opens a file with the user's program for it; rejects when that fails. */
  openPath?: ((path: string) => Promise<void>) | undefined;
  showItemInFolder?: ((path: string) => void) | undefined;
  quit?: (() => void) | undefined;
  systemDarkMode?: (() => boolean) | undefined;
}

/** The logger of one area. */
export function createScopedLogger(base: PlatformLogger, scope: string): Logger {
  if (base.scoped) return base.scoped(scope);
  const prefix = `[${scope}]`;
  return {
    debug: (...values) => base.debug(prefix, ...values),
    info: (...values) => base.info(prefix, ...values),
    warn: (...values) => base.warn(prefix, ...values),
    error: (...values) => base.error(prefix, ...values),
  };
}
