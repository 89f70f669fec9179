/*
 * Reads and writes the images of a workspace, such as its icon. Both directions first pass through
 * resolveImage, which limits the file types and keeps the path inside the workspace. Writing
 * shrinks raster images to MAX_EDGE and then clears away icons in other formats.
 */
import { readFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { isEqualOrDescendant } from '@orvik/shared/config/paths';
import { hasErrorCode } from '@orvik/shared/utils/errors';
import { atomicWriteFileSync, getMimeType, toDataUrl } from '@orvik/shared/utils/files';
import { createThumbnail, getImageSize } from '../utils/image.ts';

const MAX_EDGE = 256;
const ICON_PREFIX = 'icon.';
const READABLE = ['.svg', '.png', '.jpg', '.jpeg', '.webp', '.ico', '.gif'];
const WRITABLE = READABLE.filter((extension) => extension !== '.ico');

/** The text of an SVG, a data URL of any other image; null when there is none. */
export function readWorkspaceImage(rootPath: string, relativePath: string): string | null {
  const { path, extension } = resolveImage(rootPath, relativePath, READABLE);
  try {
    const content = readFileSync(path);
    if (extension === '.svg') return content.toString('utf8');
    return toDataUrl(getMimeType(path), content);
  } catch (error) {
    // Only a missing file gives null; a folder or a denied access still throws.
    if (hasErrorCode(error, 'ENOENT')) return null;
    throw error;
  }
}

/** Large images are shrunk. A workspace keeps one icon: the new one replaces those of other formats. */
export async function writeWorkspaceImage(
  rootPath: string,
  relativePath: string,
  content: Buffer,
  mimeType: string,
): Promise<void> {
  const { path, extension } = resolveImage(rootPath, relativePath, WRITABLE);
  const isVector = mimeType === 'image/svg+xml' || extension === '.svg';
  // An unreadable image throws in fitImage before the write, so the old file stays. Vector content
  // is written as it is, without that check.
  atomicWriteFileSync(path, isVector ? content : await fitImage(content));
  const name = basename(path);
  // The prefix includes the dot, so icon.png counts as the icon and icons.png does not.
  if (!name.startsWith(ICON_PREFIX)) return;
  const replaced = (await readdir(rootPath)).filter((entry) => entry.startsWith(ICON_PREFIX) && entry !== name);
  // The new icon is already in place, so a failed removal does not fail the write.
  await Promise.allSettled(replaced.map((entry) => rm(join(rootPath, entry), { force: true })));
}

async function fitImage(content: Buffer): Promise<Buffer> {
  const size = await getImageSize(content);
  if (!size) throw new Error('Invalid or unsupported image file');
  // An edge of exactly 256 stays untouched, while 512x100 is shrunk for its width.
  return Math.max(size.width, size.height) > MAX_EDGE ? createThumbnail(content, MAX_EDGE) : content;
}

function resolveImage(
  rootPath: string,
  relativePath: string,
  allowed: readonly string[],
): { path: string; extension: string } {
  // Refuses two dots anywhere, even in a name such as a..b.png.
  if (relativePath.includes('..')) throw new Error('Invalid path: directory traversal not allowed');
  // Lower case makes .PNG count as .png; the path itself keeps its spelling.
  const extension = extname(relativePath).toLowerCase();
  if (!allowed.includes(extension)) {
    throw new Error(`Invalid file type: ${extension}. Allowed: ${allowed.join(', ')}`);
  }
  const path = join(rootPath, relativePath);
  if (!isEqualOrDescendant(rootPath, path)) throw new Error('Invalid path: outside workspace directory');
  return { path, extension };
}
