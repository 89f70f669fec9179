import type { StoredAttachment } from '@orvik/shared/protocol/messages';
import type { FileAttachment } from '@orvik/shared/utils/files';
import { bridge } from '../../ui/bridge.ts';

/** A file that goes with the message, as the window has read it. */
export interface ComposerAttachment extends Omit<FileAttachment, 'type'> {
  type: FileAttachment['type'] | 'unknown';
}

/** A message goes to the server in one piece of at most 100 MiB, and base64 makes a third more of its files. */
const SIZE_LIMIT = 70_000_000;
/** The server makes larger images smaller before they are sent. */
const IMAGE_CAP = 5_000_000;

const SLICE = 8192;
const TEXT_NAME = /\.(?:txt|md|json|js|tsx?|py|css|html)$/i;
const OFFICE_NAME = /\.(?:docx?|xlsx?|pptx?)$/i;

/** Null when the file can't be read. */
export async function readAttachment(file: File, name = file.name): Promise<ComposerAttachment | null> {
  try {
    const [path, bytes] = await Promise.all([bridge().getFilePath(file), file.arrayBuffer()]);
    const content = new Uint8Array(bytes);
    const base64 = encodeBase64(content);
    const mimeType = file.type || 'application/octet-stream';
    const type = classifyFile(name, file.type);
    const thumbnailBase64 = type === 'image' ? await makeThumbnail(base64, mimeType) : undefined;
    return {
      type,
      path: path ?? name,
      name,
      mimeType,
      base64,
      size: content.length,
      ...(type === 'text' && { text: new TextDecoder().decode(content) }),
      ...(thumbnailBase64 && { thumbnailBase64 }),
    };
  } catch (error) {
    console.error(`[Composer] Failed to read ${name}:`, error);
    return null;
  }
}

export function classifyFile(name: string, mimeType: string): ComposerAttachment['type'] {
  if (mimeType.startsWith('image/')) return 'image';
  if (mimeType === 'application/pdf') return 'pdf';
  // Not all that has "text" in its type is text: an OpenDocument file is an archive.
  if (mimeType.startsWith('text/') || TEXT_NAME.test(name)) return 'text';
  if (mimeType.includes('officedocument') || OFFICE_NAME.test(name)) return 'office';
  return 'unknown';
}

function encodeBase64(content: Uint8Array): string {
  let binary = '';
  for (let start = 0; start < content.length; start += SLICE) {
    binary += String.fromCharCode(...content.subarray(start, start + SLICE));
  }
  return btoa(binary);
}

async function makeThumbnail(base64: string, mimeType: string): Promise<string | undefined> {
  try {
    return (await bridge().generateThumbnail(base64, mimeType)) ?? undefined;
  } catch {
    // The image itself is shown.
    return undefined;
  }
}

/** Pasted pictures come without a name, or all with the same one. */
export function namePastedFiles(
  files: readonly Pick<File, 'name' | 'type'>[],
  attachments: readonly Pick<ComposerAttachment, 'name'>[],
): string[] {
  const taken = attachments.map(({ name }) => Number(/^pasted-image-(\d+)\./.exec(name)?.[1] ?? 0));
  let last = Math.max(0, ...taken);
  return files.map(({ name, type }) => {
    if (name && !/^(?:image\.(?:png|jpg)|blob)$/.test(name)) return name;
    last += 1;
    return `pasted-image-${last}.${type.split('/')[1]?.split('+')[0] || 'png'}`;
  });
}

export type SizeProblem =
  { kind: 'file'; name: string; size: number; limit: number } | { kind: 'total'; size: number; limit: number };

/** Takes files too, so that none is read that is too large anyway. */
export function checkAttachmentSizes(
  files: readonly { name: string; size: number; type: string }[],
): SizeProblem | undefined {
  const large = files.find(({ size }) => size > SIZE_LIMIT);
  if (large) return { kind: 'file', name: large.name, size: large.size, limit: SIZE_LIMIT };
  const sizes = files.map(({ type, size }) => (type.startsWith('image') ? Math.min(size, IMAGE_CAP) : size));
  const total = sizes.reduce((sum, size) => sum + size, 0);
  return total > SIZE_LIMIT ? { kind: 'total', size: total, limit: SIZE_LIMIT } : undefined;
}

export function formatSize(bytes: number): string {
  if (bytes >= 1_000_000) return `${(bytes / 1_000_000).toFixed(1)} MB`;
  return bytes >= 1000 ? `${Math.round(bytes / 1000)} KB` : `${bytes} B`;
}

export interface StoredFiles {
  attachments: FileAttachment[];
  storedAttachments: StoredAttachment[];
}

/** Copies the files into the session's folder, where the agent finds them. Rejects when one can't be kept. */
export async function storeAttachments(
  sessionId: string,
  attachments: readonly ComposerAttachment[],
): Promise<StoredFiles> {
  const stored = await Promise.all(
    attachments.map(async ({ type, base64, ...rest }) => {
      // The server knows every other file as text; it copies the bytes as they are.
      const file = { ...rest, type: type === 'unknown' ? ('text' as const) : type };
      const { name, mimeType, size } = file;
      const copy = await bridge().storeAttachment(sessionId, { type: file.type, name, mimeType, size, base64 });
      const { storedPath, markdownPath, resizedBase64 } = copy;
      const content = file.type === 'text' ? undefined : (resizedBase64 ?? base64);
      const shrunk = resizedBase64 && { mimeType: copy.mimeType, size: copy.size };
      return { copy, file: { ...file, ...shrunk, ...(content && { base64: content }), storedPath, markdownPath } };
    }),
  );
  return { attachments: stored.map(({ file }) => file), storedAttachments: stored.map(({ copy }) => copy) };
}
