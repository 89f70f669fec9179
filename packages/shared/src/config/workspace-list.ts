import { randomBytes } from 'node:crypto';
import { rmSync, statSync } from 'node:fs';
import { getCredentialManager } from '../credentials/manager.ts';
import { getOrCreateLatestSession } from '../sessions/storage.ts';
import { findIconFile } from '../utils/icon.ts';
import { extractWorkspaceSlugFromPath } from '../utils/workspace-slug.ts';
import {
  createWorkspaceAtPath,
  discoverWorkspacesInDefaultLocation,
  isValidWorkspace,
  loadWorkspaceConfig,
} from '../workspaces/storage.ts';
import { loadStoredConfig, updateStoredConfig } from './config-file.ts';
import {
  deleteRemoteServerToken,
  getWorkspaceRemoteServer,
  storeRemoteServerToken,
  withoutRemoteToken,
} from './server-config.ts';
import type { Workspace, WorkspaceRemoteServer } from './stored-config.ts';
import { getWorkspaceDataPath } from './workspace-data.ts';

/** Ids that may become folder names: those of workspace folders, and those that this list makes. */
const KNOWN_ID = /^(ws_[A-Za-z0-9_-]+|[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12})$/;

/** The workspaces as people see them: with the name that the folder's own configuration gives, and its icon. */
export function getWorkspaces(): Workspace[] {
  return (loadStoredConfig()?.workspaces ?? []).map(toDisplayForm);
}

/** By exact id, or by name in any letter case. */
export function getWorkspaceByNameOrId(nameOrId: string): Workspace | null {
  const name = nameOrId.toLowerCase();
  const found = loadStoredConfig()?.workspaces.find(
    (entry) => entry.id === nameOrId || getDisplayName(entry).toLowerCase() === name,
  );
  return found ? toDisplayForm(found) : null;
}

function toDisplayForm(entry: Workspace): Workspace {
  const iconUrl = /^https?:\/\//.test(entry.iconUrl ?? '')
    ? entry.iconUrl
    : (localIconUrl(entry.rootPath) ?? entry.iconUrl);
  return {
    ...withoutRemoteToken(entry),
    name: getDisplayName(entry),
    slug: extractWorkspaceSlugFromPath(entry.rootPath, entry.id),
    ...(iconUrl !== undefined && { iconUrl }),
  };
}

function getDisplayName({ rootPath }: Workspace): string {
  // People edit the file: a name that is a number must not keep every other workspace from being found.
  return String(loadWorkspaceConfig(rootPath)?.name || extractWorkspaceSlugFromPath(rootPath, 'Untitled'));
}

/** The query changes with the file, so that windows load a new icon. */
function localIconUrl(rootPath: string): string | undefined {
  const icon = findIconFile(rootPath);
  if (!icon) return undefined;
  const status = statSync(icon, { throwIfNoEntry: false });
  return status ? `file://${icon}?t=${status.mtimeMs}` : `file://${icon}`;
}

/** The stored entry, not the display form. */
export function getActiveWorkspace(): Workspace | null {
  const config = loadStoredConfig();
  const active = config?.workspaces.find((entry) => entry.id === config.activeWorkspaceId);
  return active ? withoutRemoteToken(active) : null;
}

/** Does nothing for an id that is not listed. */
export function setActiveWorkspace(workspaceId: string): void {
  updateStoredConfig((config) => {
    if (!config.workspaces.some((entry) => entry.id === workspaceId)) return false;
    config.activeWorkspaceId = workspaceId;
    return true;
  });
}

/**
 * Lists the workspace and creates its folder where there is none. A `rootPath` that is listed already keeps its id and
 * gets the given fields. The first workspace becomes the active one.
 */
export async function addWorkspace({
  remoteServer,
  ...given
}: Pick<Workspace, 'name' | 'rootPath' | 'remoteServer' | 'iconUrl'>): Promise<Workspace> {
  const fields = {
    ...given,
    ...(remoteServer && { remoteServer: bindingOf(remoteServer) }),
    slug: extractWorkspaceSlugFromPath(given.rootPath, ''),
  };
  let added: Workspace | undefined;
  let previous: WorkspaceRemoteServer | undefined;
  updateStoredConfig((config) => {
    const index = config.workspaces.findIndex((entry) => entry.rootPath === given.rootPath);
    const known = config.workspaces[index];
    if (known) {
      previous = known.remoteServer;
      added = { ...known, ...fields };
      config.workspaces[index] = added;
      return;
    }
    if (!isValidWorkspace(given.rootPath)) createWorkspaceAtPath(given.rootPath, given.name);
    added = { ...fields, id: generateWorkspaceId(), createdAt: Date.now() };
    config.workspaces.push(added);
    if (config.workspaces.length === 1) config.activeWorkspaceId = added.id;
  });
  if (!added) throw new Error('No config found');
  if (remoteServer) await keepToken(added.id, previous, remoteServer);
  return added;
}

/** What `config.json` keeps of a binding: not the token. */
function bindingOf({ url, remoteWorkspaceId }: WorkspaceRemoteServer): WorkspaceRemoteServer {
  return { url, remoteWorkspaceId };
}

/** A binding without a token keeps the one it had, unless it names another server: that must not get it. */
async function keepToken(
  workspaceId: string,
  previous: WorkspaceRemoteServer | null | undefined,
  next: WorkspaceRemoteServer | undefined,
): Promise<void> {
  if (next?.token) await storeRemoteServerToken(workspaceId, next.token);
  else if (next?.url !== previous?.url) await deleteRemoteServerToken(workspaceId);
}

/** Binds the workspace to one on a remote server, or unbinds it. */
export async function updateWorkspaceRemoteServer(
  workspaceId: string,
  remoteServer: WorkspaceRemoteServer | undefined,
): Promise<void> {
  const config = loadStoredConfig();
  if (!config) return;
  if (!config.workspaces.some((entry) => entry.id === workspaceId)) throw new Error('Workspace not found');
  await keepToken(workspaceId, await getWorkspaceRemoteServer(workspaceId), remoteServer);
  updateStoredConfig((current) => {
    const entry = current.workspaces.find(({ id }) => id === workspaceId);
    if (!entry) return false;
    if (remoteServer) entry.remoteServer = bindingOf(remoteServer);
    else delete entry.remoteServer;
    return true;
  });
}

/**
 * Takes the workspace off the list, with its credentials and its data folder. The workspace's own folder stays. False
 * when it is not listed.
 */
export async function removeWorkspace(workspaceId: string): Promise<boolean> {
  const removed = updateStoredConfig((config) => {
    const remaining = config.workspaces.filter((entry) => entry.id !== workspaceId);
    if (remaining.length === config.workspaces.length) return false;
    config.workspaces = remaining;
    if (config.activeWorkspaceId === workspaceId) config.activeWorkspaceId = remaining[0]?.id ?? null;
    return true;
  });
  if (!removed) return false;
  await getCredentialManager().deleteWorkspaceCredentials(workspaceId);
  deleteWorkspaceData(workspaceId);
  return true;
}

function deleteWorkspaceData(workspaceId: string): void {
  let folder = workspaceId;
  try {
    folder = getWorkspaceDataPath(workspaceId);
    // Workspace folders lie beside the data folders, and an edited list may hold one's name as an id.
    if (!isValidWorkspace(folder)) rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    console.error(`[storage] Failed to delete workspace data directory: ${folder}`, error);
  }
}

/** Lists every workspace folder of the default location that is not listed yet. */
export function syncWorkspaces(): void {
  updateStoredConfig((config) => {
    const before = config.workspaces.length;
    for (const rootPath of discoverWorkspacesInDefaultLocation()) {
      const own = loadWorkspaceConfig(rootPath);
      if (!own || config.workspaces.some((entry) => entry.rootPath === rootPath)) continue;
      // The folder's id is only a wish: it may be anything, and a copied folder brings the id of its original.
      const usable = KNOWN_ID.test(own.id) && !config.workspaces.some((entry) => entry.id === own.id);
      config.workspaces.push({
        id: usable ? own.id : generateWorkspaceId(),
        name: own.name,
        slug: extractWorkspaceSlugFromPath(rootPath, ''),
        rootPath,
        createdAt: own.createdAt || Date.now(),
      });
    }
    if (config.workspaces.length === before) return false;
    config.activeWorkspaceId ||= config.workspaces[0]?.id ?? null;
    return true;
  });
}

/**
 * Makes the workspace the active one and gives its latest session, a new one where it has none. Null for an id that is
 * not listed.
 */
export async function switchWorkspaceAtomic(workspaceId: string) {
  const listed = loadStoredConfig()?.workspaces.find((entry) => entry.id === workspaceId);
  if (!listed) return null;
  const session = await getOrCreateLatestSession(listed.rootPath);
  let workspace: Workspace | undefined;
  updateStoredConfig((config) => {
    workspace = config.workspaces.find((entry) => entry.id === workspaceId);
    if (!workspace) return false;
    workspace.lastAccessedAt = Date.now();
    config.activeWorkspaceId = workspaceId;
    return true;
  });
  return workspace ? { workspace: withoutRemoteToken(workspace), session } : null;
}

/** Shaped like a UUID, with all its bits random. */
function generateWorkspaceId(): string {
  return randomBytes(16)
    .toString('hex')
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}
