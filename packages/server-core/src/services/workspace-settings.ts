import { PERMISSION_MODE_ORDER } from '@orvik/shared/agent/mode-types';
import { getLlmConnection } from '@orvik/shared/config/llm-storage';
import { THINKING_LEVEL_IDS } from '@orvik/shared/config/thinking-levels';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import type { WorkspaceSessionDefaults } from '@orvik/shared/workspaces/types';
import { z } from 'zod';
import { getWorkspaceOrThrow } from '../handlers/utils.ts';
import { isValidWorkingDirectory } from '../utils/paths.ts';

const permissionMode = z.enum(PERMISSION_MODE_ORDER);

/** Null removes a default. */
const defaultsSchema = z.object({
  model: z.string(),
  enabledSourceSlugs: z.array(z.string()),
  permissionMode,
  cyclablePermissionModes: z.array(permissionMode),
  thinkingLevel: z.enum(THINKING_LEVEL_IDS),
  workingDirectory: z.string().trim(),
  defaultLlmConnection: z.string(),
});

const VALID_KEYS = [
  'name',
  'model',
  'enabledSourceSlugs',
  'permissionMode',
  'cyclablePermissionModes',
  'thinkingLevel',
  'workingDirectory',
  'localMcpEnabled',
  'defaultLlmConnection',
];

/** Changes one setting of a workspace, or fails and changes none. */
export function updateWorkspaceSetting(workspaceId: string, key: string, value: unknown): void {
  const { rootPath } = getWorkspaceOrThrow(workspaceId);
  if (!VALID_KEYS.includes(key)) {
    throw new Error(`Invalid workspace setting key: ${key}. Valid keys: ${VALID_KEYS.join(', ')}`);
  }
  const config = loadWorkspaceConfig(rootPath);
  if (!config) throw new Error(`Failed to load workspace config: ${workspaceId}`);
  if (key === 'name') config.name = String(value).trim();
  else if (key === 'localMcpEnabled') config.localMcpServers = { ...config.localMcpServers, enabled: Boolean(value) };
  else config.defaults = { ...config.defaults, ...parseDefault(key, value) };
  saveWorkspaceConfig(rootPath, config);
}

function parseDefault(key: string, value: unknown): WorkspaceSessionDefaults {
  if (value === null || value === undefined) return { [key]: undefined };
  const { data } = defaultsSchema.partial().safeParse({ [key]: value });
  if (!data) throw new Error(`Invalid value of workspace setting ${key}: ${JSON.stringify(value)}`);
  const { defaultLlmConnection: slug, workingDirectory } = data;
  if (slug !== undefined && !getLlmConnection(slug)) throw new Error(`LLM connection "${slug}" not found`);
  if (workingDirectory !== undefined) {
    const check = isValidWorkingDirectory(workingDirectory);
    if (!check.valid) throw new Error(check.reason);
  }
  return data;
}
