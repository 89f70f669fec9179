import { join } from 'node:path';
import { addWorkspace, getWorkspaceByNameOrId, getWorkspaces } from '@orvik/shared/config/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { mainLog } from './logger.ts';

/** The workspaces that the windows can show. */
export interface WindowWorkspaces {
  /** Id of the one with this id or name. */
  find(idOrName: string): string | undefined;
  /** Id of the one that a window shows when nothing names another; empty when its page has to choose. */
  getFirst(): Promise<string>;
}

/** Those of this installation, which has always one. */
export const ownWorkspaces: WindowWorkspaces = {
  find: (idOrName) => getWorkspaceByNameOrId(idOrName)?.id,
  async getFirst() {
    const [first] = getWorkspaces();
    if (first) return first.id;
    mainLog.info('Creating the default workspace for the first run');
    const rootPath = join(DEFAULT_WORKSPACES_DIR, 'my-workspace');
    return (await addWorkspace({ name: 'My Workspace', rootPath })).id;
  },
};

/** Those of another server, which only the pages know. With an id, the windows are for that one. */
export function remoteWorkspaces(id = ''): WindowWorkspaces {
  return {
    find: (wanted) => (id === '' || wanted === id ? wanted : undefined),
    getFirst: async () => id,
  };
}
