import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { reorderStatuses } from '@orvik/shared/statuses/edit';
import { listStatuses } from '@orvik/shared/statuses/storage';
import { getWorkspaceOrThrow } from '../utils.ts';

/** Changes are announced by whoever watches the workspace's files. */
export function registerStatusesHandlers(server: RpcServer): void {
  server.handle('statuses:list', (_context, workspace) => listStatuses(getWorkspaceOrThrow(workspace).rootPath));
  server.handle('statuses:reorder', (_context, workspace, orderedIds) =>
    reorderStatuses(getWorkspaceOrThrow(workspace).rootPath, orderedIds),
  );
}
