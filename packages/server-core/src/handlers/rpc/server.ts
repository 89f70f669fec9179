import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace, setActiveWorkspace } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { ServerHealthReport } from '@orvik/shared/protocol/areas/server';
import type { WorkspaceInfo } from '@orvik/shared/protocol/areas/workspaces';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { ensureDefaultWorkspacesDir } from '@orvik/shared/workspaces/storage';
import type { HandlerDeps } from '../deps.ts';

const MAX_HEALTHY_HEAP_GB = 1.5;
const GB = 1024 ** 3;

/** The running server, as it describes itself to clients. */
export interface ServerHandlerContext {
  serverId: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  getConnectedClientCount: () => number;
}

/** What remote clients and operators need to know of a server. */
export function registerServerHandlers(
  server: RpcServer,
  { sessionManager, platform }: Pick<HandlerDeps, 'sessionManager' | 'platform'>,
  { serverId, startedAt, getConnectedClientCount }: ServerHandlerContext,
): void {
  const { logger, appVersion } = platform;

  server.handle('server:getWorkspaces', () => {
    const workspaces = sessionManager.getWorkspaces().map(toWorkspaceInfo);
    const listed = JSON.stringify(workspaces.map(({ id, name }) => ({ id, name })));
    logger.info(`[server:getWorkspaces] returning ${workspaces.length} workspaces: ${listed}`);
    return workspaces;
  });

  server.handle('server:createWorkspace', async (_context, givenName) => {
    const name = typeof givenName === 'string' ? givenName.trim() : '';
    if (!name) throw new Error('Workspace name is required');
    ensureDefaultWorkspacesDir();
    const rootPath = findFreeFolder(name);
    const workspace = await addWorkspace({ name, rootPath });
    setActiveWorkspace(workspace.id);
    // Windows of other machines work in it without opening it here, which would do this.
    sessionManager.setupConfigWatcher(rootPath, workspace.id);
    logger.info(`Created workspace "${name}" at ${rootPath} (server:createWorkspace)`);
    return toWorkspaceInfo(workspace);
  });

  server.handle('server:getStatus', () => {
    const { heapUsed, heapTotal, rss } = process.memoryUsage();
    return {
      serverId,
      version: appVersion,
      uptime: Math.round((Date.now() - startedAt) / 1000),
      connectedClients: getConnectedClientCount(),
      workspaces: sessionManager.getWorkspaces().map((workspace) => ({
        id: workspace.id,
        name: workspace.name,
        slug: workspace.slug,
        activeSessions: sessionManager.getActiveSessionCount(workspace.id),
        ...sessionManager.getWorkspaceAutomationSummary(workspace),
      })),
      memory: { heapUsed, heapTotal, rss },
    };
  });

  server.handle('server:getHealth', (): ServerHealthReport => {
    const checks = [checkSessionManager(() => sessionManager.getWorkspaces().length), checkMemory()];
    return { status: checks.every(({ status }) => status === 'pass') ? 'ok' : 'unhealthy', checks };
  });

  server.handle('server:getActiveSessions', () => sessionManager.getActiveSessionsInfo());
  server.handle('server:homeDir', () => homedir());
}

/** Other machines have no use for this one's paths, and its keys to further servers are not theirs. */
function toWorkspaceInfo({ rootPath: _, createdAt: __, remoteServer: ___, ...info }: Workspace): WorkspaceInfo {
  return info;
}

function findFreeFolder(name: string): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  const first = join(DEFAULT_WORKSPACES_DIR, slug || 'workspace');
  let folder = first;
  for (let number = 1; existsSync(folder); number++) folder = `${first}-${number}`;
  return folder;
}

type HealthCheck = ServerHealthReport['checks'][number];

function checkSessionManager(countWorkspaces: () => number): HealthCheck {
  const name = 'session_manager';
  try {
    return { name, status: 'pass', message: `${countWorkspaces()} workspace(s) loaded` };
  } catch {
    return { name, status: 'fail', message: 'SessionManager not initialized' };
  }
}

function checkMemory(): HealthCheck {
  const heap = process.memoryUsage().heapUsed / GB;
  return {
    name: 'memory',
    status: heap < MAX_HEALTHY_HEAP_GB ? 'pass' : 'fail',
    message: `Heap: ${heap.toFixed(2)} GB`,
  };
}
