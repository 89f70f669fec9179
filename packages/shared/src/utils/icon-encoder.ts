import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { extname } from 'node:path';
import { isEmoji } from './icon-constants.ts';

/** Fits a picture into a square of the given edge and answers PNG data, or nothing when it cannot. */
export type ResizeIcon = (data: Buffer, edge: number) => Promise<Uint8Array | undefined>;

const ICON_TARGET_SIZE = 32;
const MAX_PLAIN_SIZE = 50 * 1024;

const EXT_TO_MIME = new Map([
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.ico', 'image/x-icon'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
]);

/**
 * A small icon file as a data URL, for windows. Undefined for a missing or large file, another kind of file and an emoji,
 * which is shown as text.
 */
export function encodeIconToDataUrl(path: string): string | undefined {
  if (path.startsWith('data:')) return path;
  const mimeType = EXT_TO_MIME.get(extname(path).toLowerCase());
  if (!mimeType) return undefined;
  try {
    return statSync(path).size > MAX_PLAIN_SIZE ? undefined : toDataUrl(mimeType, readFileSync(path));
  } catch {
    return undefined;
  }
}

/** Like `encodeIconToDataUrl`, but pictures of any size are shown as a thumbnail, which is kept beside the icon. */
export async function encodeIconToDataUrlAsync(path: string, resize: ResizeIcon): Promise<string | undefined> {
  const extension = extname(path).toLowerCase();
  if (path.startsWith('data:') || extension === '.svg' || !EXT_TO_MIME.has(extension)) return encodeIconToDataUrl(path);
  const thumbnailPath = `${path.slice(0, -extension.length)}.thumb.png`;
  const cached = readThumbnail(path, thumbnailPath);
  if (cached) return toDataUrl('image/png', cached);
  let thumbnail: Uint8Array | undefined;
  try {
    thumbnail = await resize(readFileSync(path), ICON_TARGET_SIZE);
  } catch {
    return undefined;
  }
  if (!thumbnail) return encodeIconToDataUrl(path);
  try {
    writeFileSync(thumbnailPath, thumbnail);
  } catch {
    // The folder may be read-only; the thumbnail is then made again next time.
  }
  return toDataUrl('image/png', thumbnail);
}

function readThumbnail(iconPath: string, thumbnailPath: string): Buffer | undefined {
  try {
    return statSync(thumbnailPath).mtimeMs >= statSync(iconPath).mtimeMs ? readFileSync(thumbnailPath) : undefined;
  } catch {
    return undefined;
  }
}

function toDataUrl(mimeType: string, data: Uint8Array): string {
  return `data:${mimeType};base64,${Buffer.from(data).toString('base64')}`;
}

/** The configured value when it is an emoji; stands in where there is no icon file. */
export function getEmojiIcon(value: string | undefined): string | undefined {
  return value && isEmoji(value) ? value : undefined;
}
