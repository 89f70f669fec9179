import { getPersistedUiLanguage } from '@orvik/shared/config/storage';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { messageOf } from '@orvik/shared/utils/errors';
import { isDebugMode, mainLog } from './logger.ts';
import { configureQuenlowDesktopIsolation } from './quenlow-isolation.ts';
import { loadShellEnv } from './shell-env.ts';
import { startDesktop } from './start/desktop.ts';
import { prepareEnvironment } from './start/environment.ts';
import { startHeadless } from './start/headless.ts';

/** Also for a server without windows: its agents answer in this language. */
async function setupLanguage(): Promise<void> {
  const i18n = setupI18n();
  const persistedUiLanguage = getPersistedUiLanguage() ?? null;
  if (persistedUiLanguage) await i18n.changeLanguage(persistedUiLanguage);
  const resolvedLanguageAfterHydration = i18n.resolvedLanguage ?? null;
  mainLog.info('[i18n] startup hydration', { persistedUiLanguage, resolvedLanguageAfterHydration });
}

/** One failure that nobody has caught must not end the work of all agents. */
function surviveErrors(): void {
  const report = (what: string) => (error: unknown) => {
    if (isDebugMode) mainLog.error(what, error);
    else console.error(what, error);
  };
  process.on('uncaughtException', report('Uncaught exception:'));
  process.on('unhandledRejection', report('Unhandled rejection:'));
  // The terminal may be gone. Told as a failure, that would fail again, and so on without end.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

try {
  const folders = configureQuenlowDesktopIsolation();
  loadShellEnv();
  prepareEnvironment();
  await setupLanguage();
  surviveErrors();
  if (!process.env.ORVIK_HEADLESS) await startDesktop(folders);
  else if (!process.env.ORVIK_SERVER_URL) await startHeadless();
  else
    throw new Error('ORVIK_HEADLESS starts a server here, ORVIK_SERVER_URL names one elsewhere: set only one of them');
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}
