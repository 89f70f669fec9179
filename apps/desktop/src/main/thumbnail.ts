/*
 * Answers image requests for local files with PNG previews. A request's URL becomes a path, whose
 * form, extension and file state are checked before the cached preview is used or a new one made:
 * by the system first, then, for image types, by decoding the file. The cache belongs to one
 * registration and is shared by its requests. Refusals are status codes, and whatever throws is
 * logged and becomes a 500.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import type { ImageResponse, ShellHost } from '@orvik/desktop-shell/shell-host';
import { encodeImage } from '@orvik/server-core/utils/image';
import { mainLog } from './logger.ts';

const SCHEME = 'thumbnail';
const EDGE = 64;
const MAX_CACHED = 200;
const IMAGES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'tiff', 'tif', 'ico', 'heic', 'heif'];
/** Previewed by the system alone. */
const DOCUMENTS = ['pdf', 'svg', 'psd', 'ai'];

/**
 * Serves small previews of local files to the windows, as `thumbnail://file/<absolute path, encoded>`. Call it before any
 * window opens.
 */
export function serveThumbnails(shell: Pick<ShellHost, 'serveImages' | 'systemThumbnail'>): void {
  /** By path, the oldest first. */
  const cache = new Map<string, { mtime: number; png: Uint8Array }>();

  const answer = async (url: string): Promise<ImageResponse> => {
    const path = decodeURIComponent(new URL(url).pathname.slice(1));
    if (!isAbsolute(path)) return { status: 400 };
    const type = extname(path).slice(1).toLowerCase();
    if (!IMAGES.includes(type) && !DOCUMENTS.includes(type)) return { status: 404 };
    const file = await stat(path).catch(() => null);
    if (!file?.isFile()) return { status: 404 };

    // A file edited since has another modification time, so its old preview is passed over.
    const cached = cache.get(path);
    if (cached?.mtime === file.mtimeMs) return found(cached.png);
    const png = (await systemPreview(shell, path)) ?? (IMAGES.includes(type) ? await drawPreview(path) : null);
    if (!png) return { status: 404 };
    // Setting an existing key would keep its old place in the Map; deleting it first makes a
    // redrawn file the last to be evicted.
    cache.delete(path);
    cache.set(path, { mtime: file.mtimeMs, png });
    // With 201 entries the first pass drops the oldest key and the second stops.
    for (const oldest of cache.keys()) {
      if (cache.size <= MAX_CACHED) break;
      cache.delete(oldest);
    }
    return found(png);
  };

  shell.serveImages(SCHEME, async (url) => {
    try {
      return await answer(url);
    } catch (error) {
      mainLog.error('Thumbnail protocol error:', error);
      return { status: 500 };
    }
  });
}

function found(png: Uint8Array): ImageResponse {
  return { status: 200, headers: { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }, body: png };
}

async function systemPreview(shell: Pick<ShellHost, 'systemThumbnail'>, path: string): Promise<Uint8Array | null> {
  const png = await shell.systemThumbnail(path, EDGE).catch(() => null);
  // An empty result counts as none, so an image file still gets drawn.
  return png?.length ? png : null;
}

/** Null for a file that is no image, or one of a kind that can't be decoded. */
async function drawPreview(path: string): Promise<Uint8Array | null> {
  const content = await readFile(path);
  const image = await encodeImage(content, { width: EDGE, height: EDGE }, { isPhoto: false }).catch(() => null);
  return image?.buffer ?? null;
}
