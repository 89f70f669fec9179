import { mkdirSync, writeFileSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { hasErrorCode, messageOf } from './errors.ts';

/** A text that as a whole stands for binary data. */
export interface Base64Extraction {
  buffer: Buffer;
  /** Known for a data URL. */
  mimeType?: string;
  /** With its dot, or empty. */
  ext: string;
  /** The form in which the data came, for logs. */
  source: 'data URL' | 'bare base64';
}

export type FileDownloadResult =
  | {
      type: 'file_download';
      /** Absolute. */
      path: string;
      /** The name in use, with the suffix that made it unique. */
      filename: string;
      mimeType: string | undefined;
      size: number;
      sizeHuman: string;
    }
  | { type: 'file_download_error'; error: string };

/**
 * The largest response body that an API source accepts.
 * @contract
 */
export const MAX_DOWNLOAD_SIZE = 500 * 1024 * 1024;

const SAMPLE_SIZE = 8192;
const MIN_BASE64_LENGTH = 256;
const MIN_DECODED_SIZE = 128;
const MAX_NAME_TRIES = 100;

const BINARY_MIME_PREFIXES = [
  'image/',
  'audio/',
  'video/',
  'application/pdf',
  'application/zip',
  'application/gzip',
  'application/octet-stream',
];

const MAGIC_SIGNATURES: [hex: string, extension: string][] = [
  ['25504446', '.pdf'],
  ['89504e47', '.png'],
  ['ffd8ff', '.jpg'],
  ['47494638', '.gif'],
  ['504b0304', '.zip'],
  ['52617221', '.rar'],
  ['1f8b', '.gz'],
  ['424d', '.bmp'],
  ['494433', '.mp3'],
  ['fffb', '.mp3'],
  ['52494646', '.wav'],
  ['4f676753', '.ogg'],
  ['664c6143', '.flac'],
];

/** What follows at offset 8 in the other formats that begin like a ".wav" file. */
const RIFF_FORMS = new Map([
  ['WEBP', '.webp'],
  ['AVI ', '.avi'],
]);

const MIME_TO_EXT = new Map([
  ['application/pdf', '.pdf'],
  ['application/zip', '.zip'],
  ['application/gzip', '.gz'],
  ['application/x-gzip', '.gz'],
  ['application/x-tar', '.tar'],
  ['application/x-rar-compressed', '.rar'],
  ['application/x-7z-compressed', '.7z'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
  ['image/x-icon', '.ico'],
  ['image/bmp', '.bmp'],
  ['image/tiff', '.tiff'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/ogg', '.ogg'],
  ['audio/flac', '.flac'],
  ['video/mp4', '.mp4'],
  ['video/webm', '.webm'],
  ['video/quicktime', '.mov'],
  ['video/x-msvideo', '.avi'],
  ['application/msword', '.doc'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', '.docx'],
  ['application/vnd.ms-excel', '.xls'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '.xlsx'],
  ['application/vnd.ms-powerpoint', '.ppt'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', '.pptx'],
]);

/** Judges by the first bytes: a zero byte, or many control characters among the ASCII ones. */
export function looksLikeBinary(data: Uint8Array): boolean {
  let ascii = 0;
  let control = 0;
  for (const byte of data.subarray(0, SAMPLE_SIZE)) {
    if (byte === 0) return true;
    if (byte >= 128) continue;
    ascii++;
    if (byte < 9 || (byte > 13 && byte < 32)) control++;
  }
  return control * 10 > ascii;
}

/** The extension of a known file format, or the empty text. */
export function detectExtensionFromMagic(data: Uint8Array): string {
  if (data.length < 8) return '';
  const start = Buffer.from(data.subarray(0, 12));
  const hex = start.toString('hex');
  const extension = MAGIC_SIGNATURES.find(([signature]) => hex.startsWith(signature))?.[1] ?? '';
  return extension === '.wav' ? (RIFF_FORMS.get(start.toString('latin1', 8)) ?? extension) : extension;
}

/** The extension for a MIME type, else for the data's own format, else the empty text. */
export function getMimeExtension(mimeType: string | undefined, data?: Uint8Array): string {
  const plainType = mimeType?.toLowerCase().split(';')[0]?.trim() ?? '';
  return MIME_TO_EXT.get(plainType) ?? (data ? detectExtensionFromMagic(data) : '');
}

/** @contract */
export function isBinaryMime(mimeType: string): boolean {
  const type = mimeType.trim().toLowerCase();
  return BINARY_MIME_PREFIXES.some((prefix) => type.startsWith(prefix));
}

/** Decodes a text that is wholly a data URL of a binary type, or wholly the base64 form of binary data. */
export function extractBase64Binary(text: string): Base64Extraction | undefined {
  const [header, mimeType] = /^data:([^;,]{1,200});base64,/.exec(text) ?? [];
  if (header && mimeType) {
    const buffer = isBinaryMime(mimeType) ? decodeBase64(text.slice(header.length)) : undefined;
    return buffer && { buffer, mimeType, ext: getMimeExtension(mimeType, buffer), source: 'data URL' };
  }
  if (text.length < MIN_BASE64_LENGTH) return undefined;
  const buffer = decodeBase64(text);
  if (!buffer || buffer.length < MIN_DECODED_SIZE) return undefined;
  const ext = detectExtensionFromMagic(buffer);
  // Long hashes, digits and gene sequences are valid base64 as well, but of few kinds of characters.
  const isMixed = /[A-Z]/.test(text) && /[g-z]/.test(text) && /[0-9+/]/.test(text);
  return ext || (isMixed && looksLikeBinary(buffer)) ? { buffer, ext, source: 'bare base64' } : undefined;
}

function decodeBase64(text: string): Buffer | undefined {
  if (/[^A-Za-z0-9+/=\r\n]/.test(text.trim())) return undefined;
  const payload = text.trim().replace(/[\r\n]+/g, '');
  const end = payload.endsWith('==') ? -2 : payload.endsWith('=') ? -1 : payload.length;
  if (!payload || payload.length % 4 !== 0 || payload.slice(0, end).includes('=')) return undefined;
  return Buffer.from(payload, 'base64');
}

/**
 * Saves binary data in the session's downloads, under the given name or that name with a number. The name holds no path
 * separators.
 */
export function saveBinaryResponse(
  sessionPath: string,
  name: string,
  data: Uint8Array,
  mimeType?: string,
): FileDownloadResult {
  const folder = joinQuenlowManagedPath(sessionPath, 'downloads');
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    return { type: 'file_download_error', error: `Failed to create downloads directory: ${messageOf(error)}` };
  }
  try {
    const filename = createUniqueFile(folder, name, data);
    const size = data.length;
    const path = joinQuenlowManagedPath(folder, filename);
    return { type: 'file_download', path, filename, mimeType, size, sizeHuman: formatBytes(size) };
  } catch (error) {
    return { type: 'file_download_error', error: messageOf(error) };
  }
}

/** Time in UTC to the millisecond, for file names. */
export function timeStamp(): string {
  return new Date().toISOString().replace(/[:.]/g, '-').slice(0, 23);
}

/** Writes a new file, never over another one, and returns the name that was free. */
export function createUniqueFile(folder: string, name: string, data: string | Uint8Array): string {
  const dot = name.lastIndexOf('.');
  const stemEnd = dot > 0 ? dot : name.length;
  for (let number = 0; number < MAX_NAME_TRIES; number++) {
    const candidate = number === 0 ? name : `${name.slice(0, stemEnd)}-${number}${name.slice(stemEnd)}`;
    try {
      writeFileSync(joinQuenlowManagedPath(folder, candidate), data, { flag: 'wx' });
      return candidate;
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw new Error(`Failed to save file: ${messageOf(error)}`, { cause: error });
    }
  }
  throw new Error(`Failed to save file after ${MAX_NAME_TRIES} attempts - too many collisions`);
}

/** A byte count as people read it, "1.5 KB". */
export function formatBytes(bytes: number): string {
  if (bytes === 0) return '0 B';
  const units = ['B', 'KB', 'MB', 'GB'];
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1);
  return `${(bytes / 1024 ** unit).toFixed(unit === 0 ? 0 : 1)} ${units[unit]}`;
}

/** Makes a text safe as a file name. */
export function sanitizeFilename(text: string): string {
  return text
    .replace(/[/\\:*?"<>|\s]+/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 200);
}
