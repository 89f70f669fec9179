/*
 * Types the channels for reading, searching and attaching files. File content crosses as text, a
 * data URL, bytes or base64, depending on the channel. Some results include null, which a caller
 * must handle, while the plain reads have no such value.
 */
import type { FileAttachment } from '../../utils/files.ts';
import type { StoredAttachment } from '../messages.ts';

export interface FileSearchResult {
  name: string;
  path: string;
  type: 'directory' | 'file';
  /** Segments joined by "/". */
  relativePath: string;
}

/**
 * Entries carry no file or directory type, unlike `FileSearchResult`. Check `truncated` before
 * treating `entries` as the complete folder; `totalEntries` is a separate count.
 */
export interface DirectoryListing {
  currentPath: string;
  /** Null at the root of a file system. */
  parentPath: string | null;
  breadcrumbs: { name: string; path: string }[];
  platform: string;
  truncated: boolean;
  totalEntries: number;
  entries: { name: string; path: string; isSymlink: boolean }[];
}

/**
 * Both content fields are optional, so the type also admits an attachment with neither; code that
 * stores one must test which is present.
 */
export interface AttachmentToStore {
  type: FileAttachment['type'];
  name: string;
  mimeType: string;
  size: number;
  base64?: string | undefined;
  text?: string | undefined;
}

export interface FileRequests {
  'file:read': (path: string) => string;
  'file:readDataUrl': (path: string) => string;
  'file:readPreviewDataUrl': (path: string, edge?: number) => string;
  'file:readBinary': (path: string) => Uint8Array;
  'file:openDialog': () => string[];
  'file:readAttachment': (path: string) => FileAttachment | null;
  'file:readUserAttachment': (path: string) => FileAttachment | null;
  'file:readUserAttachmentBytes': (path: string) => { name: string; size: number; base64: string } | null;
  'file:storeAttachment': (sessionId: string, attachment: AttachmentToStore) => StoredAttachment;
  'file:generateThumbnail': (base64: string, mimeType: string) => string | null;
  'fs:search': (basePath: string, query: string) => FileSearchResult[];
  'fs:listDirectory': (path: string) => DirectoryListing;
  'dialog:openFolder': () => string | null;
}
