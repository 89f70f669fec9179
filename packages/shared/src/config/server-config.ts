import { randomUUID } from 'node:crypto';
import { getCredentialManager } from '../credentials/manager.ts';
import type { CredentialId } from '../credentials/types.ts';
import { scrubTokensFromConfigBackups } from './config-backups.ts';
import { loadStoredConfig, updateStoredConfig } from './config-file.ts';
import type { ServerConfig, Workspace, WorkspaceRemoteServer } from './stored-config.ts';

const DEFAULT_SERVER_CONFIG: ServerConfig = { enabled: false, port: 9100 };
const SERVER_TOKEN: CredentialId = { type: 'server_token' };

/** The settings of server mode with the token from the credential store. */
export async function getServerConfig(): Promise<ServerConfig> {
  await moveTokensToCredentialStore();
  const { token: _, ...settings } = loadStoredConfig()?.serverConfig ?? DEFAULT_SERVER_CONFIG;
  const token = (await getCredentialManager().get(SERVER_TOKEN))?.value;
  return token ? { ...settings, token } : settings;
}

/** Server mode never runs without a token: enabled without one, it gets a new one. */
export async function setServerConfig({ token: given, ...settings }: ServerConfig): Promise<void> {
  if (!loadStoredConfig()) return;
  const token = given || (settings.enabled ? randomUUID() : undefined);
  if (token) await getCredentialManager().set(SERVER_TOKEN, { value: token });
  else await getCredentialManager().delete(SERVER_TOKEN);
  updateStoredConfig((config) => {
    config.serverConfig = settings;
  });
  scrubTokensFromConfigBackups();
}

/** The remote server that a workspace is bound to, with the token that a window needs to connect. */
export async function getWorkspaceRemoteServer(workspaceId: string): Promise<WorkspaceRemoteServer | null> {
  await moveTokensToCredentialStore();
  const remote = loadStoredConfig()?.workspaces.find((entry) => entry.id === workspaceId)?.remoteServer;
  if (!remote) return null;
  const token = (await getCredentialManager().get(remoteTokenId(workspaceId)))?.value;
  return token ? { ...remote, token } : remote;
}

export async function storeRemoteServerToken(workspaceId: string, token: string): Promise<void> {
  await getCredentialManager().set(remoteTokenId(workspaceId), { value: token });
}

export async function deleteRemoteServerToken(workspaceId: string): Promise<void> {
  await getCredentialManager().delete(remoteTokenId(workspaceId));
}

/** Deleted with the workspace's other credentials. No source can have this id: slugs hold no underscore. */
function remoteTokenId(workspaceId: string): CredentialId {
  return { type: 'source_bearer', workspaceId, sourceId: 'remote_server' };
}

/** Older versions kept tokens in `config.json`. */
async function moveTokensToCredentialStore(): Promise<void> {
  const config = loadStoredConfig();
  if (config?.serverConfig?.token) {
    await getCredentialManager().set(SERVER_TOKEN, { value: config.serverConfig.token });
  }
  const bound = config?.workspaces.filter((entry) => entry.remoteServer?.token) ?? [];
  for (const { id, remoteServer } of bound) {
    if (remoteServer?.token) await storeRemoteServerToken(id, remoteServer.token);
  }
  if (config?.serverConfig?.token || bound.length > 0) {
    // Saving drops the server's own token; those of the workspaces go by their ids, for the list may have changed.
    const moved = new Set(bound.map((entry) => entry.id));
    updateStoredConfig((current) => {
      for (const entry of current.workspaces) if (moved.has(entry.id)) delete entry.remoteServer?.token;
    });
  }
  scrubTokensFromConfigBackups();
}

/** An entry as everybody may see it. */
export function withoutRemoteToken<T extends Workspace>(workspace: T): T {
  if (!workspace.remoteServer?.token) return workspace;
  const { token: _, ...remoteServer } = workspace.remoteServer;
  return { ...workspace, remoteServer };
}
