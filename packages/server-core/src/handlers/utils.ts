import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { isValidThinkingLevel, THINKING_LEVEL_IDS, type ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import type { RpcRequestContext } from '@orvik/shared/protocol/rpc';
import type { HandlerDeps } from './deps.ts';

/** By id, or by name in any letter case. */
export function getWorkspaceOrThrow(workspace: string): Workspace {
  const found = getWorkspaceByNameOrId(workspace);
  if (!found) throw new Error(`Workspace not found: ${workspace}`);
  return found;
}

/** The workspace that the caller works in: what it told the server, else what its window shows. */
export function getCallerWorkspaceId(
  { workspaceId, webContentsId }: RpcRequestContext,
  { windowManager }: Pick<HandlerDeps, 'windowManager'>,
): string | null {
  if (workspaceId || webContentsId === null) return workspaceId;
  return windowManager?.getWorkspaceForWindow(webContentsId) ?? null;
}

export function assertThinkingLevel(level: unknown): asserts level is ThinkingLevel {
  if (isValidThinkingLevel(level)) return;
  const valid = THINKING_LEVEL_IDS.map((id) => `'${id}'`).join(', ');
  throw new Error(`Invalid thinking level: ${level}. Valid values: ${valid}`);
}

/** A name under which a file can be created on any system. */
export function sanitizeFilename(name: string): string {
  const safe = name
    .replace(/[/\\<>:"|?*]/g, '_')
    .replace(/[\u0000-\u001f]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, 200);
  return safe || 'unnamed';
}
