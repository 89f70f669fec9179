import { join } from 'node:path';
import { openShell } from '@orvik/desktop-shell/open-shell';
import type { ShellFolders, ShellHost } from '@orvik/desktop-shell/shell-host';
import { appSettings } from '@orvik/shared/config/app-settings';
import { APP_ROOT, CONFIG_DIR } from '@orvik/shared/config/paths';
import { ensureConfigDir } from '@orvik/shared/config/storage';
import { setDesktopLog } from '@orvik/shared/utils/debug';
import { setDesktopOpener } from '@orvik/shared/utils/open-url';
import { slugifyName } from '@orvik/shared/utils/slug';
import { BRIDGE_VARIABLES, type BridgeSettings } from '../../shared/host-channels.ts';
import { AutoUpdater, openUpdateFeed } from '../auto-update.ts';
import { createHostHandlers } from '../channels.ts';
import { registerSettingsGuiHandlers } from '../handlers/settings.ts';
import { registerSystemGuiHandlers } from '../handlers/system.ts';
import { restrictToWindows } from '../handlers/window-requests.ts';
import { registerWorkspaceGuiHandlers } from '../handlers/workspace.ts';
import { getLogFilePath, getMessagingGatewayLogFilePath, keepDebugLine, mainLog } from '../logger.ts';
import { createApplicationMenu } from '../menu.ts';
import { createNetworkProxy } from '../network-proxy.ts';
import { Notifications } from '../notifications.ts';
import { createDesktopPlatform } from '../platform.ts';
import { PowerManager } from '../power.ts';
import {
  monitorQuenlowDevQuitRequests,
  shouldRegisterDefaultProtocol,
  writeQuenlowDevReadyFile,
} from '../quenlow-isolation.ts';
import { ApplicationEnd } from '../quit.ts';
import { serveThumbnails } from '../thumbnail.ts';
import { WindowManager, type WindowManagerOptions } from '../window-manager.ts';
import { reportCredentialHealth } from './credential-health.ts';
import { openFirstWindows } from './first-windows.ts';
import { Launches } from './launches.ts';
import { type DesktopServerOptions, startEmbeddedServer, startWindowServer } from './servers.ts';

const APP_DIR = join(APP_ROOT, 'apps/desktop');
const ICON = join(APP_DIR, 'resources/icon.png');
const PAGES = { page: join(APP_DIR, 'dist/renderer/index.html'), bridge: join(APP_DIR, 'dist/bridge/bridge.js') };

/** Runs the application with its windows. Another instance that runs already gets this launch instead. */
export async function startDesktop(folders: Partial<ShellFolders> | undefined): Promise<void> {
  setDesktopLog(keepDebugLine);
  const appName = process.env.ORVIK_APP_NAME || appSettings.identity.productName;
  const shell = await openShell({
    name: appName,
    // Applications of another name have folders of their own.
    id: slugifyName(appName, 'quenlow'),
    icon: ICON,
    command: [process.execPath, join(APP_DIR, 'src/main/index.ts')],
    folders,
  });
  if (!shell) return;
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => shell.quit());
  await runDesktop(shell, { appName, pages: PAGES });
}

export interface DesktopOptions {
  /** As people read it. */
  appName: string;
  pages: WindowManagerOptions['files'];
}

/** Everything between the opened desktop and the first windows. A failure ends the application, not this function. */
export async function runDesktop(shell: ShellHost, options: DesktopOptions): Promise<void> {
  const end = new ApplicationEnd(shell);
  const launches = new Launches(shell, end);
  shell.on('lastWindowClosed', () => {
    if (shell.platform !== 'darwin') void end.quit();
  });
  try {
    end.starting = start(shell, options, end, launches);
    await end.starting;
  } catch (error) {
    // What is being ended may well fail.
    if (!end.isUnderWay) await end.fail(error);
  }
}

async function start(
  shell: ShellHost,
  { appName, pages }: DesktopOptions,
  end: ApplicationEnd,
  launches: Launches,
): Promise<void> {
  const environment = takeBridgeEnvironment();
  const { ORVIK_SERVER_TOKEN: token } = environment;
  // First, to come last: by then only the application itself can be started, and it needs the key again.
  if (token) end.defer('leave the key', () => void Object.assign(process.env, { ORVIK_SERVER_TOKEN: token }));
  // Settings have their defaults there.
  ensureConfigDir();
  setDesktopOpener((url) => shell.openExternal(url));
  serveThumbnails(shell);
  const networkProxy = createNetworkProxy(shell);
  await networkProxy.apply();
  shell.prepareWindows();

  const windows = new WindowManager({ shell, appName, files: pages });
  end.windows = windows;
  const { push } = windows;
  const updater = new AutoUpdater({
    shell,
    push,
    feed: openUpdateFeed(shell),
    onReady: () => menu.rebuild(),
    prepareToEnd: () => end.prepareUpdate(),
    onInstallFailed: () => end.recoverFromFailedUpdate(),
  });
  const menu = createApplicationMenu({ shell, windows, updater });
  const notifications = new Notifications({ shell, windows, push, iconPath: ICON });
  const instance = Number.parseInt(process.env.ORVIK_INSTANCE_NUMBER ?? '', 10);
  if (instance > 0) notifications.showInstanceNumber(instance);
  const power = new PowerManager(shell);
  // Last of all, when nothing of the old version runs any more.
  end.defer('install the update', () => (end.isRelaunch ? undefined : updater.installOnQuit()));
  end.defer('end the updater', () => updater.dispose());
  end.defer('let the display sleep', () => power.dispose());

  const options: DesktopServerOptions = {
    platform: createDesktopPlatform(shell),
    windows,
    end,
    registerDesktopHandlers(server, sessionManager) {
      const ownServer = restrictToWindows(server, windows);
      registerSystemGuiHandlers(ownServer, { shell, windows, notifications, updater, sessionManager });
      registerWorkspaceGuiHandlers(ownServer, { windows });
      registerSettingsGuiHandlers(ownServer, { power, networkProxy });
    },
  };
  const server = environment.ORVIK_SERVER_URL
    ? await startWindowServer(options, process.env.ORVIK_WORKSPACE_ID)
    : await startEmbeddedServer(options, {
        updateBadgeCount: (count) => notifications.updateBadgeCount(count),
        onSessionStarted: () => power.onSessionStarted(),
        onSessionStopped: () => power.onSessionStopped(),
      });
  const { sessionManager } = server;
  windows.setServer({
    ...server,
    environment,
    createHostHandlers: (window) =>
      createHostHandlers(window, {
        shell,
        windows,
        sessionManager,
        relaunch: () => end.relaunch(),
        onLanguageChanged: () => menu.rebuild(),
      }),
  });
  if (end.isUnderWay) return;
  await openFirstWindows(windows);
  if (end.isUnderWay) return;
  await launches.begin(windows);
  if (sessionManager) await reportCredentialHealth(mainLog);
  finishStart(shell, end, updater);
}

/** The variables that the windows go by. The key to another server leaves the environment of all other programs. */
function takeBridgeEnvironment(): BridgeSettings['environment'] {
  const environment: BridgeSettings['environment'] = {};
  for (const name of BRIDGE_VARIABLES) if (process.env[name]) environment[name] = process.env[name];
  delete process.env.ORVIK_SERVER_TOKEN;
  // Of no use to windows that have their server here.
  if (!environment.ORVIK_SERVER_URL) delete environment.ORVIK_SERVER_TOKEN;
  return environment;
}

/** What can wait until the windows are there. */
function finishStart(shell: ShellHost, end: ApplicationEnd, updater: AutoUpdater): void {
  if (shouldRegisterDefaultProtocol()) {
    shell
      .registerScheme(appSettings.deepLinkScheme)
      .catch((error: unknown) => mainLog.warn('[deep-link] The system does not bring links here:', error));
  } else {
    mainLog.info('[deep-link] Skipping OS protocol registration in Quenlow safe-dev mode');
  }
  void updater.check();
  const stopMonitor = monitorQuenlowDevQuitRequests(() => {
    mainLog.info('[quenlow-dev] Graceful quit requested by the development supervisor');
    shell.quit();
  });
  end.defer('stop listening to the development supervisor', stopMonitor);
  writeQuenlowDevReadyFile({
    pid: process.pid,
    readyAt: new Date().toISOString(),
    devServerUrl: '',
    configDir: CONFIG_DIR,
    userData: shell.folders.userData,
  });
  mainLog.info('App initialized successfully');
  mainLog.info('Debug mode enabled - logs at:', getLogFilePath());
  mainLog.info('Messaging gateway log path:', getMessagingGatewayLogFilePath());
}
