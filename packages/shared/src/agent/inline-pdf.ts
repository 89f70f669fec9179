const MAX_INLINE_PDF_BYTES = 10 * 1024 * 1024;

interface PdfAttachment {
  name: string;
  size?: number | undefined;
  base64?: string | undefined;
}

/** Whether a PDF goes into the message itself. */
export function shouldInlinePdf(attachment: PdfAttachment): boolean {
  return Boolean(attachment.base64) && rawSize(attachment) <= MAX_INLINE_PDF_BYTES;
}

/** Stands in the message for a PDF that is too large for it. */
export function largePdfNote(attachment: PdfAttachment): string {
  const megabytes = (rawSize(attachment) / 1_000_000).toFixed(1);
  return `[${attachment.name} is too large to attach inline (${megabytes} MB). Read it from the stored path above with the Read tool, using the pages parameter for page ranges.]`;
}

function rawSize({ size, base64 = '' }: PdfAttachment): number {
  return size && size > 0 ? size : Math.floor((base64.length * 3) / 4);
}
