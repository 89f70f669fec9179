import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { extname } from 'node:path';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { downloadIcon } from '../utils/icon.ts';
import { ICON_EXTENSIONS, isIconUrl } from '../utils/icon-constants.ts';
import { STATUS_ICONS_DIR } from './storage.ts';
import type { SessionStatusDef } from './types.ts';

/** The icon file of a status; undefined when there is none. */
export function findStatusIcon(workspaceRootPath: string, statusId: string): string | undefined {
  return iconFiles(workspaceRootPath, statusId).find((file) => existsSync(file));
}

export function statusNeedsIconDownload(workspaceRootPath: string, status: SessionStatusDef): boolean {
  if (!status.icon || !isIconUrl(status.icon) || !isFileSafe(status.id)) return false;
  return findStatusIcon(workspaceRootPath, status.id) === undefined;
}

/** Fetches the image of a status in place of the one it had. Null when that fails. */
export async function downloadStatusIcon(
  workspaceRootPath: string,
  statusId: string,
  url: string,
): Promise<string | null> {
  if (!isFileSafe(statusId)) return null;
  const folder = joinQuenlowManagedPath(workspaceRootPath, STATUS_ICONS_DIR);
  mkdirSync(folder, { recursive: true });
  // A name of its own: the icons of several statuses are fetched at the same time.
  const downloaded = await downloadIcon(folder, url, 'Statuses', `.${statusId}.download`);
  if (!downloaded) return null;
  const target = joinQuenlowManagedPath(folder, `${statusId}${extname(downloaded)}`);
  try {
    for (const file of iconFiles(workspaceRootPath, statusId)) {
      if (file !== target) rmSync(file, { force: true });
    }
    renameSync(downloaded, target);
    debug(`[downloadStatusIcon] Icon saved for ${statusId}: ${target}`);
    return target;
  } catch (error) {
    debug(`[downloadStatusIcon] Failed to rename icon for ${statusId}:`, error);
    return downloaded;
  }
}

/** Where the icon may be, in the order in which it is looked for. */
function iconFiles(workspaceRootPath: string, statusId: string): string[] {
  if (!isFileSafe(statusId)) return [];
  const folder = joinQuenlowManagedPath(workspaceRootPath, STATUS_ICONS_DIR);
  return ICON_EXTENSIONS.map((extension) => joinQuenlowManagedPath(folder, `${statusId}${extension}`));
}

/** Ids come unchecked from a file that anyone may edit. */
function isFileSafe(statusId: string): boolean {
  return /^[a-z0-9-]+$/.test(statusId);
}
