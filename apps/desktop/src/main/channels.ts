/*
 * Builds the table of calls that one window can make to the main process. Dialogs, desktop
 * actions, language and relaunch go to the shared shell, window manager and callbacks. Handlers
 * that need a session manager are added only when there is one. Sign-in listeners are kept per
 * window in a map: the page opens one, waits on its id and closes it, and the end of the window
 * closes whatever is left.
 */
import type { ShellHost, ShellWindow } from '@orvik/desktop-shell/shell-host';
import type { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import { createCallbackServer, type OAuthCallbackServer } from '@orvik/shared/auth/callback-server';
import { getWorkspaces, removeWorkspace, setPersistedUiLanguage } from '@orvik/shared/config/storage';
import { isLanguageCode } from '@orvik/shared/i18n/languages';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { messageOf } from '@orvik/shared/utils/errors';
import { redactUrlForLog } from '@orvik/shared/utils/redaction';
import { z } from 'zod';
import type { HostHandlers } from '../shared/bridge-link.ts';
import { mainLog } from './logger.ts';
import { withRemoteServer } from './remote-server.ts';
import { transferSession } from './session-transfer.ts';
import type { WindowManager } from './window-manager.ts';

/**
 * The specs come from the page at run time, where static types prove nothing. `parse` throws on a
 * wrong shape and drops keys that aren't listed here.
 */
const messageBoxSpec = z.object({
  type: z.enum(['none', 'info', 'error', 'question', 'warning']).optional(),
  buttons: z.array(z.string()),
  defaultId: z.number().optional(),
  cancelId: z.number().optional(),
  title: z.string().optional(),
  message: z.string(),
  detail: z.string().optional(),
});

const openDialogSpec = z.object({
  title: z.string().optional(),
  defaultPath: z.string().optional(),
  filters: z.array(z.object({ name: z.string(), extensions: z.array(z.string()) })).optional(),
  properties: z.array(z.enum(['openFile', 'openDirectory', 'multiSelections', 'createDirectory'])).optional(),
});

export interface HostChannelDeps {
  shell: ShellHost;
  windows: WindowManager;
  relaunch(): Promise<void>;
  onLanguageChanged(): void;
  /** Absent where the windows work on another server alone. */
  sessionManager?: SessionManager | undefined;
}

/** What one window gets of this process past the server: its dialogs, programs of the desktop, the end of sign-ins. */
export function createHostHandlers(window: ShellWindow, deps: HostChannelDeps): HostHandlers {
  const { shell, windows, sessionManager } = deps;
  return {
    '__dialog:showMessageBox': (spec) => shell.showMessageBox(window, messageBoxSpec.parse(spec)),
    '__dialog:showOpenDialog': (spec) => shell.showOpenDialog(window, openDialogSpec.parse(spec)),
    '__shell:openExternal': (url) => windows.openUrl(url, window),
    '__shell:openPath': (path) => shell.openPath(path).then(() => '', messageOf),
    '__shell:showItemInFolder': (path) => shell.showItemInFolder(path),
    '__file:getPath': (globalName) => window.getFilePath(globalName),
    '__window:open': (url) => void windows.openExternalFromRenderer(url, 'window-open', window),
    '__transport:status': ({ level, message, url, ...status }) => {
      // Levels other than 'warn' and 'error' are logged as info.
      const write = level === 'warn' || level === 'error' ? mainLog[level] : mainLog.info;
      // `url` is taken out of the rest above so that it enters the log only in redacted form.
      write(message, { ...status, url: redactUrlForLog(url) });
    },
    ...createCallbackHandlers(window),
    'app:relaunch': () => deps.relaunch(),
    'i18n:changeLanguage': async (language) => {
      const i18n = setupI18n();
      const previousResolved = i18n.resolvedLanguage;
      // Tested before anything changes, so a rejected code leaves the active and the saved
      // language as they were and notifies nobody.
      if (!isLanguageCode(language)) {
        const details = { incoming: language, previousResolved };
        mainLog.warn('[i18n] changeLanguage IPC rejected — unsupported code', details);
        return;
      }
      // The switch comes before the save, so a language that fails to load isn't kept for the next
      // start. The callback runs last, when the new language is already active.
      await i18n.changeLanguage(language);
      setPersistedUiLanguage(language);
      const details = { incoming: language, previousResolved, newResolved: i18n.resolvedLanguage };
      mainLog.info('[i18n] changeLanguage IPC applied', details);
      deps.onLanguageChanged();
    },
    ...(sessionManager && createServerHandlers(window, windows, sessionManager)),
  };
}

/** For windows that have their server in this process. */
function createServerHandlers(
  window: ShellWindow,
  windows: WindowManager,
  sessionManager: SessionManager,
): HostHandlers {
  return {
    async 'workspace:remove'(workspaceId) {
      // Not from under a window that shows it.
      if (windows.getAllWindowsForWorkspace(workspaceId).length > 0) return false;
      // Looked up before the removal, because the workspace can't be expected in the list
      // afterwards and the session manager needs the whole object. It is released only if the
      // removal succeeded.
      const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
      const isRemoved = await removeWorkspace(workspaceId);
      if (workspace && isRemoved) await sessionManager.releaseWorkspace(workspace);
      return isRemoved;
    },
    'server:invokeOnServer': (url, token, channel, ...args) =>
      withRemoteServer({ url, token }, (client) => client.invoke<string>(channel, ...args)),
    'session:transferToWorkspace': (sessionId, targetWorkspace, sessionIndex = 0, sessionCount = 1) =>
      transferSession(sessionManager, {
        sessionId,
        sourceWorkspaceId: windows.getWorkspaceForWindow(window.id),
        targetWorkspace,
        // Index and count go back to the page unchanged with each chunk, so it can place the
        // progress within a batch; their defaults, 0 and 1, describe a single session.
        onProgress(chunkSent, chunkTotal) {
          const progress = { sessionIndex, sessionCount, chunkSent, chunkTotal };
          // The transfer goes on without its window.
          windows.sendToPage(window, 'transfer:progress', progress).catch(() => {});
        },
      }),
  };
}

/** The window's listeners for redirects that end a sign-in in the browser; they end with the window. */
function createCallbackHandlers(window: ShellWindow): HostHandlers {
  // `closed` gives each listener a second way to settle: without it, a page waiting for a redirect
  // would hang when its listener is closed.
  const servers = new Map<string, OAuthCallbackServer & { closed: PromiseWithResolvers<null> }>();
  // An unknown or already closed id does nothing, so a close from the page, from a new sign-in and
  // from the window's end may overlap. Resolving with null releases a pending wait.
  const close = (id: string) => {
    const server = servers.get(id);
    servers.delete(id);
    server?.close();
    server?.closed.resolve(null);
  };
  window.on('closed', () => {
    // A map may lose the current entry during iteration, so `close` can delete as the loop goes.
    for (const id of servers.keys()) close(id);
  });
  return {
    '__callback:listen': async (options) => {
      // A sign-in that the user gave up in the browser still waits there, and the new one needs the same port.
      for (const [id, { url }] of servers) if (url.endsWith(`:${options.port}`)) close(id);
      // The loop above has to free the port before this call binds it. The colon in its comparison
      // keeps port 455 from matching an address that ends in ':1455', and a request without a port
      // closes nothing.
      const server = await createCallbackServer(options);
      const id = crypto.randomUUID();
      servers.set(id, { ...server, closed: Promise.withResolvers() });
      // The window may have closed during the await above, when its 'closed' handler couldn't yet
      // see this id. The listener then ends here, and a later wait on the id gives null.
      if (window.isDestroyed) close(id);
      return { id, url: server.url };
    },
    '__callback:wait': async (id) => {
      const server = servers.get(id);
      // Whichever settles first decides: the redirect's result, or null after a close. An id no
      // longer in the map gives null at once.
      return server ? Promise.race([server.promise, server.closed.promise]) : null;
    },
    '__callback:close': close,
  };
}
