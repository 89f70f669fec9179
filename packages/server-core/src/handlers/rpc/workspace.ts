import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { canonicalizePotentialPath } from '@orvik/shared/agent/path-containment';
import {
  addWorkspace,
  getToolIconsDir,
  getWorkspaceRemoteServer,
  setActiveWorkspace,
  updateWorkspaceRemoteServer,
} from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { loadToolIcons } from '@orvik/shared/utils/cli-icon-resolver';
import { encodeIconToDataUrl } from '@orvik/shared/utils/icon-encoder';
import { getLogoUrl } from '@orvik/shared/utils/logo';
import { perf } from '@orvik/shared/utils/perf';
import { isSafeSlugSegment } from '@orvik/shared/utils/slug';
import { listViews, saveViews } from '@orvik/shared/views/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { createShadowWorkspace, needsShadowWorkspace } from '../../services/shadow-workspace.ts';
import { readWorkspaceImage, writeWorkspaceImage } from '../../services/workspace-images.ts';
import { forgetWaitingMessages } from '../../sessions/forget-waiting.ts';
import { isValidWorkspaceRootPath } from '../../utils/paths.ts';
import type { HandlerDeps } from '../deps.ts';
import { getCallerWorkspaceId, getWorkspaceOrThrow } from '../utils.ts';
import { registerThemeHandlers } from './themes.ts';

/** The list of workspaces, which of them a window shows, and what makes them recognisable. */
export function registerWorkspaceHandlers(
  server: RpcServer,
  deps: Pick<HandlerDeps, 'sessionManager' | 'platform' | 'windowManager'>,
): void {
  const { sessionManager, windowManager } = deps;
  const { logger } = deps.platform;
  const findWorkspace = (id: string | null): Workspace | undefined =>
    sessionManager.getWorkspaces().find((workspace) => workspace.id === id);
  /** Automations and changed files count from the moment that somebody looks at the workspace. */
  const watch = (workspaceId: string | null) => {
    const workspace = findWorkspace(workspaceId);
    if (workspace) sessionManager.setupConfigWatcher(workspace.rootPath, workspace.id);
  };
  registerThemeHandlers(server);

  server.handle('workspaces:get', () => sessionManager.getWorkspaces());
  server.handle('workspaces:create', async (_context, folderPath, name, remoteServer, intent) => {
    if (intent && intent !== 'open-existing-folder') {
      throw new Error(`Unsupported workspace creation intent: ${intent}`);
    }
    if (intent && needsShadowWorkspace()) {
      if (remoteServer) throw new Error('An existing local folder cannot be combined with a remote workspace');
      return createShadowWorkspace(folderPath, name, logger);
    }
    const check = isValidWorkspaceRootPath(folderPath);
    if (!check.valid) throw new Error(check.reason);
    // Through a link, or written with a slash at its end, a folder would become a second workspace with the same sessions.
    const picked = resolve(folderPath.trim());
    const realPath = canonicalizePotentialPath(picked);
    const known = sessionManager.getWorkspaces().find((each) => canonicalizePotentialPath(each.rootPath) === realPath);
    const rootPath = known?.rootPath ?? picked;
    if (!known) await forgetWaitingMessages(rootPath);
    const workspace = await addWorkspace({ name, rootPath, ...(remoteServer && { remoteServer }) });
    setActiveWorkspace(workspace.id);
    // The folder may have been a workspace before, and bring its conversations.
    if (!known) sessionManager.adoptWorkspace(getWorkspaceOrThrow(workspace.id));
    logger.info(`Created workspace "${name}" at ${rootPath}${remoteServer ? ` (remote: ${remoteServer.url})` : ''}`);
    return workspace;
  });
  server.handle('workspaces:checkSlug', (_context, slug) => {
    const path = join(DEFAULT_WORKSPACES_DIR, slug);
    return { exists: isSafeSlugSegment(slug) && existsSync(path), path };
  });
  server.handle('workspaces:updateRemote', async (_context, workspaceId, remoteServer) => {
    await updateWorkspaceRemoteServer(workspaceId, remoteServer);
    logger.info(`Updated remote server for workspace ${workspaceId}: ${remoteServer.url}`);
    return { success: true as const };
  });

  server.handle('window:getWorkspace', (context) => {
    const workspaceId = getCallerWorkspaceId(context, deps);
    watch(workspaceId);
    return workspaceId ?? undefined;
  });
  server.handle('window:getMode', () => 'main' as const);
  server.handle('window:switchWorkspace', ({ clientId, webContentsId }, workspaceId) =>
    perf.measure(
      'ipc.switchWorkspace',
      async () => {
        server.updateClientWorkspace(clientId, workspaceId);
        if (windowManager && webContentsId !== null) {
          const previous = windowManager.getWorkspaceForWindow(webContentsId);
          windowManager.updateWindowWorkspace(webContentsId, workspaceId);
          const isLeft =
            previous !== workspaceId && previous && !windowManager.getAllWindowsForWorkspace(previous).length;
          if (isLeft) sessionManager.clearActiveViewingSession(previous);
        }
        watch(workspaceId);
        return { workspaceId, remoteServer: await getWorkspaceRemoteServer(workspaceId) };
      },
      { workspaceId },
    ),
  );

  server.handle('workspace:readImage', (_context, workspace, relativePath) =>
    readWorkspaceImage(getWorkspaceOrThrow(workspace).rootPath, relativePath),
  );
  server.handle('workspace:writeImage', (_context, workspace, relativePath, base64, mimeType) =>
    writeWorkspaceImage(getWorkspaceOrThrow(workspace).rootPath, relativePath, Buffer.from(base64, 'base64'), mimeType),
  );

  server.handle('views:list', (_context, workspace) => listViews(getWorkspaceOrThrow(workspace).rootPath));
  server.handle('views:save', (_context, workspace, views) => {
    const { id, rootPath } = getWorkspaceOrThrow(workspace);
    saveViews(rootPath, views);
    server.push('labels:changed', { to: 'workspace', workspaceId: id }, id);
  });

  server.handle('toolIcons:getMappings', () => {
    const folder = getToolIconsDir();
    return loadToolIcons(folder).flatMap(({ id, displayName, icon, commands }) => {
      const iconDataUrl = encodeIconToDataUrl(join(folder, icon));
      return iconDataUrl ? [{ id, displayName, iconDataUrl, commands }] : [];
    });
  });
  server.handle('logo:getUrl', (_context, serviceUrl, provider) => getLogoUrl(serviceUrl, provider ?? undefined));
}
