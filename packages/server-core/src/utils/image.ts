import { IMAGE_LIMITS } from '@orvik/shared/utils/files';
import sharp from 'sharp';

export interface ImageSize {
  width: number;
  height: number;
}

export interface ResizedImage extends ImageSize {
  buffer: Buffer;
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
  const original = await getImageSize(input);
  if (!original) return undefined;
  const scale = Math.min(1, IMAGE_LIMITS.OPTIMAL_EDGE / Math.max(original.width, original.height));
  const size = { width: Math.round(original.width * scale), height: Math.round(original.height * scale) };
  return encodeImage(input, size, { maxSizeBytes, isPhoto });
}

/** A copy in exactly this size: a PNG, or a JPEG for a photo and where a PNG gets too large. */
export async function encodeImage(
  input: Buffer,
  size: ImageSize,
  { maxSizeBytes = IMAGE_LIMITS.MAX_SIZE, isPhoto }: { maxSizeBytes?: number; isPhoto: boolean },
): Promise<ResizedImage | undefined> {
  // Scaled down, the short edge of a narrow image may be nothing.
  const width = Math.max(1, size.width);
  const height = Math.max(1, size.height);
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

/** The image as a PNG that fits into a square, never larger than it is. Rejects for what is no image. */
export function createThumbnail(input: Buffer, edge: number): Promise<Buffer> {
  return sharp(input).autoOrient().resize(edge, edge, { fit: 'inside', withoutEnlargement: true }).png().toBuffer();
}

/** The same, but undefined for what is no image. */
export async function resizeIconBuffer(input: Buffer, size: number): Promise<Buffer | undefined> {
  try {
    return await createThumbnail(input, size);
  } catch {
    return undefined;
  }
}

/** As the image is shown. Undefined for what is no image. */
export async function getImageSize(input: Buffer): Promise<ImageSize | undefined> {
  try {
    const { autoOrient } = await sharp(input).metadata();
    return autoOrient;
  } catch {
    return undefined;
  }
}
