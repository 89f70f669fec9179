import { IMAGE_LIMITS } from '@orvik/shared/utils/files';
import sharp from 'sharp';

interface ResizedImage {
  buffer: Buffer;
  width: number;
  height: number;
  format: 'jpeg' | 'png';
}

/**
 * A copy of an image that a model accepts: no edge is longer than it can use, and it has at most `maxSizeBytes`. Undefined
 * for what is no image and for one that can't be made small enough.
 */
export async function resizeImageForAPI(
  input: Buffer,
  { maxSizeBytes = IMAGE_LIMITS.MAX_SIZE, isPhoto = false }: { maxSizeBytes?: number; isPhoto?: boolean } = {},
): Promise<ResizedImage | undefined> {
  const original = await readSize(input);
  if (!original) return undefined;
  const scale = Math.min(1, IMAGE_LIMITS.OPTIMAL_EDGE / Math.max(original.width, original.height));
  const [width, height] = [Math.round(original.width * scale), Math.round(original.height * scale)];
  // The turn that a camera noted is lost with the file's other notes, so it is applied.
  const image = sharp(input).autoOrient().resize(width, height, { fit: 'fill' });
  if (!isPhoto) {
    const buffer = await image.clone().png().toBuffer();
    if (buffer.length <= maxSizeBytes) return { buffer, width, height, format: 'png' };
  }
  for (const quality of [IMAGE_LIMITS.JPEG_QUALITY_HIGH, IMAGE_LIMITS.JPEG_QUALITY_FALLBACK]) {
    const buffer = await image.clone().flatten({ background: '#ffffff' }).jpeg({ quality }).toBuffer();
    if (buffer.length <= maxSizeBytes) return { buffer, width, height, format: 'jpeg' };
  }
  return undefined;
}

/** The image as a PNG that fits into a square; undefined for what is no image. */
export async function resizeIconBuffer(input: Buffer, size: number): Promise<Buffer | undefined> {
  try {
    return await sharp(input).resize(size, size, { fit: 'inside', withoutEnlargement: true }).png().toBuffer();
  } catch {
    return undefined;
  }
}

async function readSize(input: Buffer): Promise<{ width: number; height: number } | undefined> {
  try {
    const { autoOrient } = await sharp(input).metadata();
    return autoOrient;
  } catch {
    return undefined;
  }
}
