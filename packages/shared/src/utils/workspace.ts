import { join } from 'node:path';
import { readJsonObject } from './files.ts';
import { textOf } from './text.ts';
import { extractWorkspaceSlugFromPath } from './workspace-slug.ts';

/** The name in a workspace's plugin manifest, or null without a usable one. */
export function readPluginName(workspaceRoot: string): string | null {
  const { name }: { name?: unknown } = readJsonObject(join(workspaceRoot, '.claude-plugin', 'plugin.json')) ?? {};
  return textOf(name) ?? null;
}

/** The slug by which agents know a workspace: its plugin name, else its folder name. */
export function extractWorkspaceSlug(workspaceRoot: string, fallbackId: string): string {
  return readPluginName(workspaceRoot) ?? extractWorkspaceSlugFromPath(workspaceRoot, fallbackId);
}
