import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { extname } from 'node:path';
import { getMimeType, toDataUrl } from './files.ts';
import { ICON_EXTENSIONS, isEmoji } from './icon-constants.ts';

/** Fits a picture into a square of the given edge and answers PNG data, or nothing when it cannot. */
export type ResizeIcon = (data: Buffer, edge: number) => Promise<Uint8Array | undefined>;

const ICON_TARGET_SIZE = 32;
const MAX_PLAIN_SIZE = 50 * 1024;

/**
 * A small icon file as a data URL, for windows. Undefined for a missing or large file, another kind of file and an emoji,
 * which is shown as text.
 */
export function encodeIconToDataUrl(path: string): string | undefined {
  if (path.startsWith('data:')) return path;
  if (!isIconFile(path)) return undefined;
  try {
    return statSync(path).size > MAX_PLAIN_SIZE ? undefined : toDataUrl(getMimeType(path), readFileSync(path));
  } catch {
    return undefined;
  }
}

/** Like `encodeIconToDataUrl`, but pictures of any size are shown as a thumbnail, which is kept beside the icon. */
export async function encodeIconToDataUrlAsync(path: string, resize: ResizeIcon): Promise<string | undefined> {
  const extension = extname(path).toLowerCase();
  if (path.startsWith('data:') || extension === '.svg' || !isIconFile(path)) return encodeIconToDataUrl(path);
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

function isIconFile(path: string): boolean {
  const extension = extname(path).toLowerCase();
  return ICON_EXTENSIONS.some((known) => known === extension);
}

/** The configured value when it is an emoji; stands in where there is no icon file. */
export function getEmojiIcon(value: string | undefined): string | undefined {
  return value && isEmoji(value) ? value : undefined;
}
