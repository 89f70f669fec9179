import { slugifyName } from '@orvik/shared/utils/slug';
import { bridge } from '../../ui/bridge.ts';

/** A folder of its own for a new workspace: in the one that the user chose, else where workspaces lie by default. */
export async function findNewFolder(name: string, parent?: string): Promise<string> {
  const slug = slugifyName(name, 'workspace');
  if (parent) return joinPath(parent, slug);
  for (let number = 1; ; number++) {
    const { exists, path } = await bridge().checkWorkspaceSlug(number === 1 ? slug : `${slug}-${number}`);
    if (!exists) return path;
  }
}

function joinPath(parent: string, name: string): string {
  const separator = parent.includes('\\') ? '\\' : '/';
  return parent.endsWith(separator) ? `${parent}${name}` : `${parent}${separator}${name}`;
}
