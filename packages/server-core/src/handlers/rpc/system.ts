import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { promisify } from 'node:util';
import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import { t } from '@orvik/shared/i18n/t';
import { isSignInLink, parseDeepLink, restrictForeignLink } from '@orvik/shared/protocol/deep-links';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { getCombinedReleaseNotes, getLatestReleaseVersion } from '@orvik/shared/release-notes/release-notes';
import { environmentWithoutSecrets } from '@orvik/shared/utils/child-env';
import { messageOf } from '@orvik/shared/utils/errors';
import { expandPath } from '@orvik/shared/utils/paths';
import { redactUrlForLog } from '@orvik/shared/utils/redaction';
import { classifyExternalUrl, formatBlockedUrlError } from '@orvik/shared/utils/url-safety';
import { findGitBash, useGitBash } from '../../services/git-bash.ts';
import { validateGitBashPath } from '../../services/windows.ts';
import {
  requestClientOpenExternal,
  requestClientOpenFileDialog,
  requestClientOpenPath,
  requestClientShowInFolder,
} from '../../transport/capabilities.ts';
import { getWorkspaceAllowedDirs, validateFilePath } from '../../utils/file-access.ts';
import type { HandlerDeps } from '../deps.ts';

const GIT_TIMEOUT_MS = 5000;

/** Facts about this machine, and what is opened on the caller's. */
export function registerSystemHandlers(server: RpcServer, { platform }: Pick<HandlerDeps, 'platform'>): void {
  const { logger, systemDarkMode, windowVersions, isDebugMode } = platform;

  server.handle('theme:getSystemPreference', () => systemDarkMode?.() ?? false);
  server.handle('system:versions', () => ({ node: process.versions.node, ...windowVersions }));
  server.handle('system:homeDir', () => homedir());
  server.handle('system:isDebugMode', () => isDebugMode);
  server.handle('debug:log', (_context, ...values) => logger.info('[renderer]', ...values));
  server.handle('releaseNotes:get', () => getCombinedReleaseNotes());
  server.handle('releaseNotes:getLatestVersion', () => getLatestReleaseVersion());
  server.handle('git:getBranch', (_context, folder) => getGitBranch(folder));

  server.handle('gitbash:check', () => findGitBash());
  server.handle('gitbash:browse', async ({ clientId }) => {
    const { canceled, filePaths } = await requestClientOpenFileDialog(server, clientId, {
      title: t('fileDialog.selectBash'),
      defaultPath: 'C:\\Program Files\\Git\\bin',
      filters: [{ name: t('fileDialog.executable'), extensions: ['exe'] }],
      properties: ['openFile'],
    });
    return (!canceled && filePaths[0]) || null;
  });
  server.handle('gitbash:setPath', (_context, path) => {
    const check = validateGitBashPath(path);
    if (!check.valid) return { success: false, error: check.error };
    useGitBash(check.path);
    return { success: true };
  });

  /** Says what failed, in the log and to the caller. */
  const attempt = async (what: string, run: () => Promise<void>): Promise<void> => {
    try {
      await run();
    } catch (error) {
      logger.error(`Failed to ${what}:`, messageOf(error));
      throw new Error(`Failed to ${what}: ${messageOf(error)}`, { cause: error });
    }
  };

  server.handle('shell:openUrl', (context, url) => attempt('open URL', () => openUrl(server, context, url)));
  server.handle('shell:openFile', (context, path) => {
    assertLocalWorkspace(context, 'Open file');
    return attempt('open file', async () => {
      const { error } = await requestClientOpenPath(server, context.clientId, guardPath(context, path));
      if (error) throw new Error(error);
    });
  });
  server.handle('shell:showInFolder', (context, path) => {
    assertLocalWorkspace(context, 'Show in folder');
    return attempt('show in folder', async () =>
      requestClientShowInFolder(server, context.clientId, guardPath(context, path)),
    );
  });

  /** The address may come from an answer, a mail or a page. */
  async function openUrl(server: RpcServer, { clientId, workspaceId }: RpcRequestContext, url: string): Promise<void> {
    logger.info('[OPEN_URL] Received request:', redactUrlForLog(url));
    const classification = classifyExternalUrl(url);
    if (classification.kind === 'dangerous') throw new Error(formatBlockedUrlError(classification));
    if (classification.kind === 'internal-deeplink') {
      if (isSignInLink(url)) return;
      const link = parseDeepLink(url);
      if (link && !link.windowMode && (link.view || link.action)) {
        const { workspaceId: named, ...navigation } = restrictForeignLink(link);
        const isElsewhere = named && named !== workspaceId;
        const target = isElsewhere
          ? { to: 'workspace' as const, workspaceId: named }
          : { to: 'client' as const, clientId };
        server.push('deeplink:navigate', target, navigation);
        return;
      }
      // A new window is the business of the program that shows them.
    }
    const result = await requestClientOpenExternal(server, clientId, url);
    if (!result.opened) throw new Error(`Cannot open URL on client: ${result.error}`);
  }
}

function assertLocalWorkspace({ workspaceId }: RpcRequestContext, action: string): void {
  if (workspaceId && getWorkspaceByNameOrId(workspaceId)?.remoteServer) {
    throw new Error(`${action} is not available for remote workspaces`);
  }
}

function guardPath({ workspaceId }: RpcRequestContext, path: string): string {
  return validateFilePath(expandPath(path), getWorkspaceAllowedDirs(workspaceId));
}

async function getGitBranch(folder: string): Promise<string | null> {
  try {
    const { stdout } = await promisify(execFile)('git', ['rev-parse', '--abbrev-ref', 'HEAD'], {
      cwd: folder,
      env: environmentWithoutSecrets(),
      timeout: GIT_TIMEOUT_MS,
      windowsHide: true,
    });
    return stdout.trim() || null;
  } catch {
    return null;
  }
}
