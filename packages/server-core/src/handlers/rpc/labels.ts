import { createLabel, deleteLabel } from '@orvik/shared/labels/edit';
import { listLabels } from '@orvik/shared/labels/storage';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { getWorkspaceOrThrow } from '../utils.ts';

export function registerLabelsHandlers(server: RpcServer): void {
  const announce = (workspaceId: string) =>
    server.push('labels:changed', { to: 'workspace', workspaceId }, workspaceId);

  server.handle('labels:list', (_context, workspace) => listLabels(getWorkspaceOrThrow(workspace).rootPath));
  server.handle('labels:create', (_context, workspace, input) => {
    const { id, rootPath } = getWorkspaceOrThrow(workspace);
    const label = createLabel(rootPath, input);
    announce(id);
    return label;
  });
  server.handle('labels:delete', async (_context, workspace, labelId) => {
    const { id, rootPath } = getWorkspaceOrThrow(workspace);
    const result = await deleteLabel(rootPath, labelId);
    announce(id);
    return result;
  });
}
