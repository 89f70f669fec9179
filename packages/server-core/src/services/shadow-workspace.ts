/*
 * Gives a picked folder a workspace whose own files lie under the default workspaces directory. A
 * folder that is already known leads back to its workspace; otherwise a new path is generated, the
 * folder is authorized for it, and the workspace is created, registered and made active, in that
 * order. A failure on the way goes through rollBack and then reaches the caller unchanged.
 */
import { isQuenlowSafeDev } from '@orvik/shared/config/paths';
import { addWorkspace, getWorkspaces, removeWorkspace, setActiveWorkspace } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { Logger } from '@orvik/shared/utils/debug';
import {
  authorizeQuenlowExternalWorkingDirectory,
  findWorkspaceByQuenlowExternalWorkingDirectory,
} from '@orvik/shared/workspaces/external-working-directory';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import {
  createWorkspaceAtPath,
  deleteWorkspaceFolder,
  ensureDefaultWorkspacesDir,
  generateUniqueWorkspacePath,
} from '@orvik/shared/workspaces/storage';
import { isValidWorkingDirectory } from '../utils/paths.ts';

/** An isolated development instance writes nothing into a folder that the user picks. */
export function needsShadowWorkspace(): boolean {
  return isQuenlowSafeDev();
}

/**
 * A workspace that keeps its data in the managed area and works in the picked folder. The same folder always gives the same
 * workspace. Leaves nothing behind when it fails.
 */
export async function createShadowWorkspace(picked: string, name: string, logger: Logger): Promise<Workspace> {
  const directory = picked.trim();
  const check = isValidWorkingDirectory(directory);
  if (!check.valid) throw new Error(check.reason);
  // Looked up before anything is created. On a hit the given name is ignored and the known
  // workspace keeps its own.
  const known = findWorkspaceByQuenlowExternalWorkingDirectory(getWorkspaces(), directory);
  if (known) {
    setActiveWorkspace(known.id);
    logger.info(`Reused shadow workspace "${known.name}" for explicitly selected directory ${directory}`);
    return known;
  }

  ensureDefaultWorkspacesDir();
  const rootPath = generateUniqueWorkspacePath(name, DEFAULT_WORKSPACES_DIR);
  // Declared outside the try so that the catch can tell whether the registration had been reached.
  let added: Workspace | undefined;
  try {
    const workingDirectory = authorizeQuenlowExternalWorkingDirectory(rootPath, directory);
    createWorkspaceAtPath(rootPath, name, { workingDirectory });
    added = await addWorkspace({ name, rootPath });
    setActiveWorkspace(added.id);
    logger.info(
      `Created shadow workspace "${name}" at ${rootPath} for explicitly selected directory ${workingDirectory}`,
    );
    return added;
  } catch (error) {
    await rollBack(rootPath, added, logger);
    throw error;
  }
}

/**
 * The two steps fail separately: a registry error does not keep the folder from being deleted, and
 * neither error replaces the one that the caller rethrows.
 */
async function rollBack(rootPath: string, added: Workspace | undefined, logger: Logger): Promise<void> {
  try {
    if (added) await removeWorkspace(added.id);
  } catch (error) {
    logger.error(`Failed to roll back shadow workspace registry entry ${added?.id}:`, error);
  }
  try {
    deleteWorkspaceFolder(rootPath);
  } catch (error) {
    logger.error(`Failed to remove incomplete shadow workspace ${rootPath}:`, error);
  }
}
