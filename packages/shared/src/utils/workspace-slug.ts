/** The folder name of a workspace's root path, with either kind of slash. */
export function extractWorkspaceSlugFromPath(rootPath: string, fallbackId: string): string {
  return rootPath.split(/[/\\]+/).findLast(Boolean) ?? fallbackId;
}
