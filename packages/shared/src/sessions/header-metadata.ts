import { copySessionField } from './jsonl.ts';
import type { SessionFields, SessionHeader } from './types.ts';

/** Fields of a session file that people, scripts and other processes change too. */
const SHARED_FIELDS = [
  'name',
  'labels',
  'isFlagged',
  'sessionStatus',
  'permissionMode',
  'hasUnread',
  'lastReadMessageId',
] as const satisfies readonly (keyof SessionFields)[];

export type SharedMetadata = Pick<SessionFields, (typeof SHARED_FIELDS)[number]>;

/** The shared fields after this process's last write of a session. */
export interface WrittenMetadata {
  /** What the file got. */
  file: SharedMetadata;
  /** What this process had in memory: another writer's values in the file are not in it. */
  memory: SharedMetadata;
}

export function getSharedMetadata(header: SharedMetadata): SharedMetadata {
  const metadata: SharedMetadata = {};
  for (const field of SHARED_FIELDS) copySessionField(header, metadata, field);
  return metadata;
}

/** Equal for two headers exactly when their shared fields are. */
export function getHeaderMetadataSignature(header: SharedMetadata): string {
  return JSON.stringify(getSharedMetadata(header));
}

/**
 * The header to write when another writer may have changed the file. Field by field, the file's value stays where it
 * changed since the last write, and where it stayed then and this process has not changed its own since.
 */
export function mergeHeaderWithExternalMetadata(
  local: SessionHeader,
  disk: SharedMetadata,
  last: WrittenMetadata,
): SessionHeader {
  const merged = { ...local };
  for (const field of SHARED_FIELDS) {
    const changedOnDisk = !isSame(disk[field], last.file[field]);
    const keptLastTime = !isSame(last.file[field], last.memory[field]) && isSame(local[field], last.memory[field]);
    if (changedOnDisk || keptLastTime) copySessionField(disk, merged, field);
  }
  return merged;
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
