import { join } from 'node:path';
import { readJsonFileSync } from './files.ts';
import { extractWorkspaceSlugFromPath } from './workspace-slug.ts';

/**
 * The name in a workspace's plugin manifest, or null without a usable one.
 * @contract
 */
export function readPluginName(workspaceRoot: string): string | null {
  let manifest: unknown;
  try {
    manifest = readJsonFileSync(join(workspaceRoot, '.claude-plugin', 'plugin.json'));
  } catch {
    return null;
  }
  if (typeof manifest !== 'object' || manifest === null || !('name' in manifest)) return null;
  return typeof manifest.name === 'string' && manifest.name ? manifest.name : null;
}

/** The slug by which agents know a workspace: its plugin name, else its folder name. */
export function extractWorkspaceSlug(workspaceRoot: string, fallbackId: string): string {
  return readPluginName(workspaceRoot) ?? extractWorkspaceSlugFromPath(workspaceRoot, fallbackId);
}
