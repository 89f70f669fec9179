import { randomBytes } from 'node:crypto';
import { readFileSync, renameSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { basename, extname, join, relative, resolve, sep } from 'node:path';
import { isRecord } from './records.ts';
import { cutText } from './text.ts';

/** A file that goes to a model with a chat message. Exactly one of `base64` and `text` is set. */
export interface FileAttachment {
  type: FileType;
  /** Absolute path. */
  path: string;
  /** Last component of the path; callers may put a display name here. */
  name: string;
  mimeType: string;
  /** Bytes of the file. */
  size: number;
  /** Contents of everything but text files. */
  base64?: string;
  /** Contents of a text file, cut when long. */
  text?: string;
  /** A small PNG picture of the file, where one could be made. */
  thumbnailBase64?: string;
  /** The copy in the session's folder, once there is one. */
  storedPath?: string | undefined;
  /** The stored copy's text as Markdown, for a file that could be converted. */
  markdownPath?: string | undefined;
}

export type FileType = 'image' | 'pdf' | 'office' | 'audio' | 'text';

export interface ImageValidationResult {
  /** False when the image breaks a hard limit. */
  valid: boolean;
  errorCode?: 'size_exceeded' | 'dimension_exceeded';
  /** For the user. */
  error?: string;
  /** The image is valid but larger than is useful; comes with `warning` and `suggestedSize`. */
  needsResize?: boolean;
  warning?: string;
  suggestedSize?: { width: number; height: number };
}

const MAX_FILE_SIZE = 20 * 1024 * 1024;
const MAX_TEXT_SIZE = 100 * 1024;
const MAX_IMAGE_SIZE = 5 * 1024 * 1024;

/** Limits of images sent to the Claude API. */
export const IMAGE_LIMITS = {
  MAX_SIZE: MAX_IMAGE_SIZE,
  /** Base64 makes data a third larger. */
  MAX_RAW_SIZE: Math.floor((MAX_IMAGE_SIZE * 3) / 4),
  MAX_DIMENSION: 8000,
  /** Longer edge above which a picture only costs tokens and time. */
  OPTIMAL_EDGE: 1568,
  JPEG_QUALITY_HIGH: 90,
  /** For the last attempt at a picture that is still too large. */
  JPEG_QUALITY_FALLBACK: 75,
} as const;

const IMAGE_EXTENSIONS = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.tiff', 'image/tiff'],
  ['.tif', 'image/tiff'],
  ['.ico', 'image/x-icon'],
  ['.icns', 'image/x-icns'],
  ['.heic', 'image/heic'],
  ['.heif', 'image/heif'],
  ['.svg', 'image/svg+xml'],
]);

const OFFICE_EXTENSIONS = new Map([
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['.doc', 'application/msword'],
  ['.xls', 'application/vnd.ms-excel'],
  ['.ppt', 'application/vnd.ms-powerpoint'],
]);

const AUDIO_EXTENSIONS = new Map([
  ['.ogg', 'audio/ogg'],
  ['.opus', 'audio/ogg'],
  ['.mp3', 'audio/mpeg'],
  ['.m4a', 'audio/mp4'],
  ['.aac', 'audio/aac'],
  ['.wav', 'audio/wav'],
  ['.flac', 'audio/flac'],
  ['.weba', 'audio/webm'],
  ['.webm', 'audio/webm'],
]);

const TEXT_EXTENSIONS = new Set(
  (
    '.txt .md .json .js .ts .tsx .jsx .py .rb .go .rs .java .c .cpp .h .css .scss .html .xml .yaml .yml .toml ' +
    '.sh .bash .zsh .fish .sql .graphql .env .gitignore .dockerfile .makefile .csv .log .conf .ini .cfg'
  ).split(' '),
);

/** Replaces a whole file in one step: a reader sees the old or the new content. The last of several writers wins. */
export function atomicWriteFileSync(path: string, data: string | Uint8Array): void {
  const temporary = `${path}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
  try {
    writeFileSync(temporary, data);
    renameSync(temporary, path);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // The first failure is the one to tell.
    }
    throw error;
  }
}

export function stripBom(text: string): string {
  return text.startsWith('\uFEFF') ? text.slice(1) : text;
}

/** Parses JSON that an editor may have saved with a byte-order mark. */
export function safeJsonParse(text: string): unknown {
  return JSON.parse(stripBom(text));
}

export function readJsonFileSync(path: string): unknown {
  return safeJsonParse(readFileSync(path, 'utf8'));
}

/** The JSON object in a file; undefined when the file is missing, can't be read or holds none. */
export function readJsonObject(path: string): object | undefined {
  try {
    const value = readJsonFileSync(path);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Classifies by extension alone; what no table knows is text. */
export function getFileType(path: string): FileType {
  const extension = extname(path).toLowerCase();
  if (IMAGE_EXTENSIONS.has(extension)) return 'image';
  if (extension === '.pdf') return 'pdf';
  if (OFFICE_EXTENSIONS.has(extension)) return 'office';
  if (AUDIO_EXTENSIONS.has(extension)) return 'audio';
  return 'text';
}

export function getMimeType(path: string): string {
  const extension = extname(path).toLowerCase();
  const known = IMAGE_EXTENSIONS.get(extension) ?? OFFICE_EXTENSIONS.get(extension) ?? AUDIO_EXTENSIONS.get(extension);
  if (known) return known;
  if (extension === '.pdf') return 'application/pdf';
  return TEXT_EXTENSIONS.has(extension) ? 'text/plain' : 'application/octet-stream';
}

export function toDataUrl(mimeType: string, data: Uint8Array): string {
  return `data:${mimeType};base64,${Buffer.from(data).toString('base64')}`;
}

/**
 * Reads a file for a chat message. Undefined when there is no such regular file or it cannot be read; throws only for a
 * file over the size limit.
 */
export function readFileAttachment(path: string): FileAttachment | undefined {
  const home = process.env.HOME || process.env.USERPROFILE || '';
  const resolved = path.startsWith('~/') ? resolve(join(home, path.slice(2))) : resolve(path);
  const name = basename(resolved);
  const stats = statOrUndefined(resolved);
  if (!stats?.isFile()) return undefined;
  if (stats.size > MAX_FILE_SIZE) {
    throw new Error(`File too large: ${name} (${Math.round(stats.size / 1024 / 1024)}MB > 20MB limit)`);
  }
  const type = getFileType(resolved);
  const attachment = { type, path: resolved, name, mimeType: getMimeType(resolved), size: stats.size };
  let data: Buffer;
  try {
    data = readFileSync(resolved);
  } catch {
    return undefined;
  }
  if (type !== 'text') return { ...attachment, base64: data.toString('base64') };
  const text = data.toString('utf8');
  if (stats.size <= MAX_TEXT_SIZE) return { ...attachment, text };
  const note = `[File truncated - showing first 100KB of ${Math.round(stats.size / 1024)}KB]`;
  return { ...attachment, text: `${cutText(text, MAX_TEXT_SIZE)}\n\n${note}` };
}

/** Undefined for what is missing, and for what lies below a plain file or out of reach. */
export function statOrUndefined(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** Checks an image against `IMAGE_LIMITS`; without both dimensions only its size. */
export function validateImageForClaudeAPI(size: number, width?: number, height?: number): ImageValidationResult {
  if (size > IMAGE_LIMITS.MAX_SIZE) {
    const megabytes = (size / 1024 / 1024).toFixed(1);
    return {
      valid: false,
      errorCode: 'size_exceeded',
      error: `Image too large (${megabytes}MB). Claude API limit is 5MB. Please resize or compress the image.`,
    };
  }
  if (width === undefined || height === undefined) return { valid: true };
  const longer = Math.max(width, height);
  if (longer > IMAGE_LIMITS.MAX_DIMENSION) {
    return {
      valid: false,
      errorCode: 'dimension_exceeded',
      error: `Image dimensions too large (${width}×${height}). Maximum is 8000×8000 pixels.`,
    };
  }
  if (longer <= IMAGE_LIMITS.OPTIMAL_EDGE) return { valid: true };
  const scale = (edge: number) => Math.round((edge * IMAGE_LIMITS.OPTIMAL_EDGE) / longer);
  return {
    valid: true,
    needsResize: true,
    warning: `Large image (${width}×${height}). Will be resized to optimize tokens and latency.`,
    suggestedSize: { width: scale(width), height: scale(height) },
  };
}

/** Absolute paths in free text, under the roots where people's files lie. */
const ABSOLUTE_PATH_REGEX = /(?<![A-Za-z0-9_./~])\/(?:Users|home|var|tmp|opt|etc)(?=[/\s:,\]})"'`]|$)[^\s:,\]})"'`]*/g;

const PATH_KEYS = new Set(['file_path', 'path', 'directory', 'folder', 'source', 'destination', 'target']);

/**
 * Shows a path inside the working directory as "./…"; any other path stays as it is.
 * @contract
 */
export function formatSinglePathToRelative(path: string, workingDirectory?: string): string {
  const base = normalizeRelativizeBase(workingDirectory);
  if (!base) return path;
  if (path !== base && !path.startsWith(`${base}/`) && !path.startsWith(base + sep)) return path;
  const inside = relative(base, path);
  if (!inside) return path;
  return inside.startsWith('..') || inside.startsWith('./') ? inside : `./${inside}`;
}

/** Rewrites the absolute paths in a text for display. */
export function formatPathsToRelative(text: string, workingDirectory?: string): string {
  if (!normalizeRelativizeBase(workingDirectory)) return text;
  return text.replace(ABSOLUTE_PATH_REGEX, (path) => formatSinglePathToRelative(path, workingDirectory));
}

/** Rewrites the paths in a tool's input for display, one level deep. */
export function formatToolInputPaths(
  input: Record<string, unknown> | undefined,
  workingDirectory?: string,
): Record<string, unknown> | undefined {
  if (!input) return input;
  const format = ([key, value]: [string, unknown]): [string, unknown] => {
    if (typeof value !== 'string') return [key, value];
    const isPath = PATH_KEYS.has(key) && value.startsWith('/');
    return [key, (isPath ? formatSinglePathToRelative : formatPathsToRelative)(value, workingDirectory)];
  };
  return Object.fromEntries(Object.entries(input).map(format));
}

/** Undefined where everything would lie inside: no directory, the root folder or a bare drive. */
function normalizeRelativizeBase(workingDirectory: string | undefined): string | undefined {
  const base = workingDirectory?.replace(/[/\\]+$/, '');
  return !base || /^[A-Za-z]:$/.test(base) ? undefined : base;
}
