import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { deleteProjectAsset, listProjectAssets, uploadProjectAsset } from '@orvik/shared/projects/assets';
import {
  createProject,
  deleteProject,
  loadProject,
  loadProjectById,
  loadWorkspaceProjects,
  updateProject,
} from '@orvik/shared/projects/storage';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { unbindProjectFromSessions } from '@orvik/shared/sessions/change-sessions';
import { isSafeSlugSegment } from '@orvik/shared/utils/slug';
import type { HandlerDeps } from '../deps.ts';
import { getWorkspaceOrThrow } from '../utils.ts';

/** Named groups of sessions and pages. Every change is announced with the workspace's new list. */
export function registerProjectsHandlers(
  server: RpcServer,
  { platform: { logger }, ports }: Pick<HandlerDeps, 'platform' | 'ports'>,
): void {
  const announce = ({ id, rootPath }: Workspace) =>
    server.push('projects:changed', { to: 'workspace', workspaceId: id }, id, loadWorkspaceProjects(rootPath));

  server.handle('projects:get', (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    if (workspace) return loadWorkspaceProjects(workspace.rootPath);
    logger.error(`PROJECTS_GET: Workspace not found: ${workspaceId}`);
    return [];
  });
  server.handle('projects:getOne', (_context, workspaceId, slugOrId) => {
    const rootPath = getWorkspaceByNameOrId(workspaceId)?.rootPath;
    if (!rootPath) return null;
    const bySlug = isSafeSlugSegment(slugOrId) ? loadProject(rootPath, slugOrId) : null;
    return bySlug ?? loadProjectById(rootPath, slugOrId);
  });

  server.handle('projects:create', (_context, workspaceId, input) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const project = createProject(workspace.rootPath, { ...input, name: input.name?.trim() || 'New Project' });
    announce(workspace);
    logger.info(`Created project: ${project.slug}`);
    return project;
  });
  server.handle('projects:update', (_context, workspaceId, slug, patch) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const project = updateProject(workspace.rootPath, slug, patch);
    announce(workspace);
    return project;
  });
  server.handle('projects:delete', async (_context, workspaceId, slug) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const { rootPath } = workspace;
    const project = loadProject(rootPath, slug);
    if (!project) {
      logger.warn(`PROJECTS_DELETE: project ${slug} not found`);
      return;
    }
    const sessions = await unbindProjectFromSessions(rootPath, project.config.id);
    const pages = ports.pages.unbindProjectFromPages?.(rootPath, project.config.id) ?? 0;
    deleteProject(rootPath, slug);
    announce(workspace);
    logger.info(`Deleted project ${slug} (unbound ${sessions} sessions, ${pages} pages)`);
  });

  server.handle('projects:listAssets', (_context, workspaceId, slug) => {
    const rootPath = getWorkspaceByNameOrId(workspaceId)?.rootPath;
    return rootPath && loadProject(rootPath, slug) ? listProjectAssets(rootPath, slug) : [];
  });
  server.handle('projects:uploadAsset', (_context, workspaceId, slug, upload) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const asset = uploadProjectAsset(workspace.rootPath, slug, upload);
    announce(workspace);
    logger.info(`Uploaded asset ${asset.filename} to project ${slug}`);
    return asset;
  });
  server.handle('projects:deleteAsset', (_context, workspaceId, slug, filename) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    deleteProjectAsset(workspace.rootPath, slug, filename);
    announce(workspace);
  });
}
