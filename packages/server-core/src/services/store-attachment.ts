/*
 * Checks an attachment from a client, decodes it, shrinks an image that is over the limits and
 * writes the result under a fresh id. Thumbnails and the Markdown of Office files are written next
 * to it, and the returned record names these files. The paths are collected as they are written,
 * so that an error at any later step removes them all before it is passed on.
 */
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { StoredAttachment } from '@orvik/shared/protocol/messages';
import { ensureAttachmentsDir } from '@orvik/shared/sessions/paths';
import type { Logger } from '@orvik/shared/utils/debug';
import { messageOf } from '@orvik/shared/utils/errors';
import { IMAGE_LIMITS, validateImageForClaudeAPI } from '@orvik/shared/utils/files';
import { z } from 'zod';
import { sanitizeFilename } from '../handlers/utils.ts';
import { encodeImage, getImageSize, type ResizedImage, resizeIconBuffer, resizeImageForAPI } from '../utils/image.ts';
import { convertOfficeToMarkdown } from './office-markdown.ts';

const THUMBNAIL_EDGE = 200;
/** Clients round when they tell a size from its base64 text. */
const SIZE_TOLERANCE = 100;
/** File systems take 255 bytes, of which the id in front and the endings of further files need some. */
const MAX_NAME_BYTES = 200;
/**
 * Counts the dot, so .docx has 5.
 */
const MAX_EXTENSION = 20;

const attachmentSchema = z.object({
  type: z.enum(['image', 'text', 'pdf', 'office', 'audio']),
  name: z.string(),
  mimeType: z.string(),
  size: z.number(),
  base64: z.string().nullish(),
  text: z.string().nullish(),
});

type Attachment = z.infer<typeof attachmentSchema>;

/**
 * Puts an attachment into the session's folder, in a form that a model can use: images small enough, Office files with
 * their text beside them. Leaves nothing behind when it fails.
 */
export async function storeAttachment(
  workspaceRootPath: string,
  sessionId: string,
  given: unknown,
  logger: Logger,
): Promise<StoredAttachment> {
  // Malformed input and a size of 0 throw before the folder is requested, so there is nothing to
  // clean up.
  const attachment = attachmentSchema.parse(given);
  const { type, name, mimeType, size } = attachment;
  if (size === 0) throw new Error('Cannot attach empty file');
  const folder = ensureAttachmentsDir(workspaceRootPath, sessionId);
  const id = randomUUID();
  const storedPath = join(folder, `${id}_${toFilename(name)}`);
  const written: string[] = [];
  const write = async (path: string, content: Buffer | string) => {
    // Noted before the write starts, so that a file left half written is removed too.
    written.push(path);
    await writeFile(path, content);
  };
  try {
    const content = decodeContent(attachment);
    const resized = type === 'image' ? await shrinkImage(content, mimeType) : undefined;
    const stored: StoredAttachment = { id, type, name, mimeType, size, storedPath };
    if (resized) {
      // From here mimeType and size describe the stored file, while originalSize keeps what the
      // client stated.
      stored.mimeType = `image/${resized.format}`;
      stored.size = resized.buffer.length;
      stored.originalSize = size;
      stored.wasResized = true;
      stored.resizedBase64 = resized.buffer.toString('base64');
      logger.info(
        `Image resized: ${size} -> ${stored.size} bytes (${Math.round((1 - stored.size / size) * 100)}% reduction)`,
      );
    }
    // Has to come before the Office conversion, which reads the file from this path.
    await write(storedPath, resized?.buffer ?? content);

    // Made from the original image, not the shrunk one. Without a result the attachment is stored
    // with no thumbnail.
    const thumbnail = type === 'image' ? await resizeIconBuffer(content, THUMBNAIL_EDGE) : undefined;
    if (thumbnail) {
      stored.thumbnailPath = join(folder, `${id}_thumb.png`);
      stored.thumbnailBase64 = thumbnail.toString('base64');
      await write(stored.thumbnailPath, thumbnail);
    }
    if (type === 'office') {
      stored.markdownPath = `${storedPath}.md`;
      await write(stored.markdownPath, await convertOfficeFile(storedPath, name));
    }
    return stored;
  } catch (error) {
    if (written.length > 0) logger.info(`Cleaning up ${written.length} orphaned file(s) after storage error`);
    // A removal that fails neither stops the others nor hides the first error, and force accepts a
    // file that was never created.
    await Promise.allSettled(written.map((path) => rm(path, { force: true })));
    throw error;
  }
}

function decodeContent({ base64, text, size }: Attachment): Buffer {
  // An empty base64 string counts as absent, so the text is used. Text is not compared with the
  // stated size.
  if (!base64) {
    if (text) return Buffer.from(text);
    throw new Error('Attachment has no content (neither base64 nor text)');
  }
  const content = Buffer.from(base64, 'base64');
  // Node skips invalid base64 characters instead of throwing, so damage shows up in the length.
  // For a size of 1000, 900 to 1100 bytes pass and 1101 do not.
  if (Math.abs(content.length - size) > SIZE_TOLERANCE) {
    throw new Error(`Attachment corrupted: size mismatch (expected ${size}, got ${content.length})`);
  }
  return content;
}

/** Undefined for an image that can stay as it is. */
async function shrinkImage(image: Buffer, mimeType: string): Promise<ResizedImage | undefined> {
  const size = await getImageSize(image);
  if (!size) throw new Error('Invalid or unsupported image file');
  const { width, height } = size;
  const verdict = validateImageForClaudeAPI(image.length, width, height);
  if (verdict.valid && !verdict.needsResize) return undefined;
  const isPhoto = mimeType === 'image/jpeg';
  // Too many bytes call for stronger compression, whereas too many pixels are handled below with a
  // target size.
  if (verdict.errorCode === 'size_exceeded') {
    const resized = await resizeImageForAPI(image, { isPhoto });
    if (resized) return resized;
    const megabytes = (image.length / 1024 / 1024).toFixed(1);
    throw new Error(`Image too large (${megabytes}MB) and could not be compressed enough. Please use a smaller image.`);
  }
  // The longer edge becomes the limit and the other keeps the proportion: with a limit of 2000,
  // 4000x3000 gives 2000x1500. Rounding down keeps both within it.
  const scale = (edge: number) => Math.floor((edge * IMAGE_LIMITS.MAX_DIMENSION) / Math.max(width, height));
  const target = verdict.suggestedSize ?? { width: scale(width), height: scale(height) };
  try {
    const resized = await encodeImage(image, target, { isPhoto });
    if (resized) return resized;
    // Thrown inside the try so that the catch adds the dimensions and the advice to this case as
    // well.
    throw new Error('Image still too large after resize');
  } catch (cause) {
    throw new Error(
      `Image too large (${width}x${height}) and automatic resize failed: ${messageOf(cause)}. Please manually resize it before attaching.`,
      { cause },
    );
  }
}

async function convertOfficeFile(path: string, name: string): Promise<string> {
  try {
    const markdown = await convertOfficeToMarkdown(path);
    // An empty text counts as a failure, which makes the whole attachment fail.
    if (!markdown) throw new Error('Conversion returned empty result');
    return markdown;
  } catch (cause) {
    throw new Error(`Failed to convert "${name}" to readable format: ${messageOf(cause)}`, { cause });
  }
}

/** Keeps the ending, which tells what the file is; a long one is the rest of a name with a dot in it. */
function toFilename(name: string): string {
  // In "Plan v1.2 final version for the board" the ending would be everything from ".2" on, 30
  // characters, so the name is treated as having none.
  const extension = extname(name).length > MAX_EXTENSION ? '' : extname(name);
  const characters = [...name.slice(0, name.length - extension.length)];
  // Drops whole code points, since cutting bytes could split a character. A hundred 型 of 3 bytes
  // with .pdf come to 304 bytes and are cut to 65, which makes 199.
  while (characters.length > 0 && Buffer.byteLength(characters.join('') + extension) > MAX_NAME_BYTES) characters.pop();
  return sanitizeFilename(characters.join('') + extension);
}
