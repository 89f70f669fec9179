import { isAbsolute } from 'node:path';
import { APP_ROOT, isEqualOrDescendant } from '@orvik/shared/config/paths';
import { isDebugEnabled, type Logger, toLogText } from '@orvik/shared/utils/debug';
import { APP_VERSION } from '@orvik/shared/version';
import type { ServerPlatform } from './platform.ts';

/** The platform of a host without a screen: it logs to its output streams and has none of the desktop's actions. */
export function createHeadlessPlatform(options: { appVersion?: string | undefined } = {}): ServerPlatform {
  const logger = createConsoleLogger();
  const { foreignRoot, dropped } = dropInheritedAppEnv();
  if (foreignRoot) {
    logger.warn(
      `Ignoring ORVIK_APP_ROOT=${foreignRoot}: it points outside this server's checkout (${APP_ROOT}), most likely inherited from a running Orvik app. Dropped: ${dropped.join(', ')}.`,
    );
  }
  return {
    appVersion: process.env.ORVIK_VERSION || options.appVersion || APP_VERSION,
    logger,
    isDebugMode: isDebugEnabled(),
  };
}

/**
 * A server started from a terminal of another installation inherits the paths of that one's programs. Removes them, and
 * names this checkout as the application's folder to the programs that the server starts.
 */
export function dropInheritedAppEnv(env: NodeJS.ProcessEnv = process.env): {
  foreignRoot?: string | undefined;
  dropped: string[];
} {
  const configured = env.ORVIK_APP_ROOT?.trim();
  const foreignRoot = configured && !isEqualOrDescendant(APP_ROOT, configured) ? configured : undefined;
  const isForeign = (path: string) =>
    foreignRoot && isAbsolute(path) && isEqualOrDescendant(foreignRoot, path) && !isEqualOrDescendant(APP_ROOT, path);
  // The configuration folder is data, wherever it lies, and was settled before.
  const dropped = Object.entries(env)
    .filter(([name, value]) => name.startsWith('ORVIK_') && name !== 'ORVIK_CONFIG_DIR' && isForeign(value ?? ''))
    .map(([name]) => name);
  for (const name of dropped) delete env[name];
  env.ORVIK_APP_ROOT = APP_ROOT;
  return { foreignRoot, dropped };
}

/** Writes lines with their time: news to standard output, warnings and errors to standard error. */
export function createConsoleLogger(): Logger {
  const write =
    (level: string, stream: NodeJS.WriteStream) =>
    (...values: unknown[]) => {
      stream.write(`${new Date().toISOString()} ${level.padEnd(5)} ${values.map(toLogText).join(' ')}\n`);
    };
  const debug = write('DEBUG', process.stdout);
  return {
    info: write('INFO', process.stdout),
    warn: write('WARN', process.stderr),
    error: write('ERROR', process.stderr),
    debug: (...values) => {
      if (isDebugEnabled()) debug(...values);
    },
  };
}
