import { existsSync, writeFileSync } from 'node:fs';
import { extname } from 'node:path';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from './debug.ts';
import { messageOf } from './errors.ts';
import { ICON_EXTENSIONS, isEmoji, isIconUrl, isInvalidIconValue } from './icon-constants.ts';

/** What to draw for an item that may have an icon value, an icon file, both or neither. */
export type ResolvedIcon = { type: 'emoji' | 'url' | 'file'; value: string } | { type: 'none' };

const DOWNLOAD_TIMEOUT_MS = 30_000;
const MAX_DOWNLOAD_BYTES = 5 * 1024 * 1024;

const CONTENT_TYPE_TO_EXT = new Map([
  ['image/svg+xml', '.svg'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/jpg', '.jpg'],
  ['image/x-icon', '.ico'],
  ['image/vnd.microsoft.icon', '.ico'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
]);

/** The icon value as it may be stored: an emoji or a web address. Icon files are found by their name instead. */
export function validateIconValue(value: unknown, context = 'Icon'): string | undefined {
  const icon = typeof value === 'string' ? value.trim() : '';
  if (!icon) return undefined;
  if (isInvalidIconValue(icon)) {
    debug(`[${context}] Invalid icon value (inline SVG or relative path not supported):`, icon.slice(0, 50));
    return undefined;
  }
  if (isEmoji(icon) || isIconUrl(icon)) return icon;
  debug(`[${context}] Unknown icon format, must be emoji or URL:`, icon);
  return undefined;
}

/** @contract */
export function resolveIcon(value: string | undefined, localPath: string | undefined): ResolvedIcon {
  if (value && isEmoji(value)) return { type: 'emoji', value };
  if (value && isIconUrl(value)) return { type: 'url', value };
  return localPath ? { type: 'file', value: localPath } : { type: 'none' };
}

/** The best file named "icon" in a folder. */
export function findIconFile(folder: string): string | undefined {
  return ICON_EXTENSIONS.map((extension) => joinQuenlowManagedPath(folder, `icon${extension}`)).find(existsSync);
}

/** @contract */
export function needsIconDownload(value: string | undefined, localPath: string | undefined): boolean {
  return !!value && isIconUrl(value) && !localPath;
}

/** Downloads an icon into a folder and returns its path, or null after any failure. */
export async function downloadIcon(
  folder: string,
  url: string,
  context = 'Icon',
  baseName = 'icon',
): Promise<string | null> {
  debug(`[${context}] Downloading icon from:`, url);
  try {
    const signal = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
    const response = await fetch(url, { headers: { 'User-Agent': 'Orvik-Agent/1.0' }, signal });
    if (!response.ok) {
      debug(`[${context}] Icon download failed:`, response.status, response.statusText);
      return null;
    }
    const extension = extensionOf(response.headers.get('content-type'), url);
    if (!extension) debug(`[${context}] Could not determine icon type, defaulting to .svg`);
    const path = joinQuenlowManagedPath(folder, `${baseName}${extension ?? '.svg'}`);
    writeFileSync(path, await readImage(response));
    debug(`[${context}] Icon downloaded successfully:`, path);
    return path;
  } catch (error) {
    debug(`[${context}] Icon download error:`, messageOf(error));
    return null;
  }
}

/** An answer without an end would use up the memory of the whole server. */
async function readImage({ body }: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MAX_DOWNLOAD_BYTES) throw new Error(`The image is larger than ${MAX_DOWNLOAD_BYTES} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function extensionOf(contentType: string | null, url: string): string | undefined {
  const known = CONTENT_TYPE_TO_EXT.get(contentType?.split(';')[0]?.trim() ?? '');
  if (known) return known;
  const extension = extname(new URL(url).pathname).toLowerCase();
  if (extension === '.jpeg') return '.jpg';
  return ICON_EXTENSIONS.find((candidate) => candidate === extension);
}
