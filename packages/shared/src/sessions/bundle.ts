import { existsSync, readdirSync, readFileSync } from 'node:fs';
import {
  type BundleFile,
  collectDirectoryFiles,
  MAX_BUNDLE_SIZE_BYTES,
  measureDirectoryFiles,
} from '../utils/bundle-files.ts';
import { debug } from '../utils/debug.ts';
import { safeJsonParse } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { validateSessionId } from './ids.ts';
import { expandSessionPath, makeSessionPathPortable, parseMessagesResilient, readSessionJsonl } from './jsonl.ts';
import { getSessionFilePath, getSessionPath } from './paths.ts';
import type { SessionHeader, StoredMessage } from './types.ts';

/** A whole session in one record, to be taken to another workspace. */
export interface SessionBundle {
  version: 1;
  session: {
    /** As in the file, with home-relative paths. */
    header: SessionHeader;
    /** Paths into the session's folder begin with `sourceFolder`. */
    messages: StoredMessage[];
  };
  /** Everything else in the session's folder. */
  files: BundleFile[];
  /** Where the session lay. The importer puts its own folder in its place. Bundles of older versions lack it. */
  sourceFolder?: string | undefined;
  /** Where a copy branches off the conversation. */
  branchInfo?: { sdkSessionId?: string; sdkTurnId?: string; sdkCwd?: string } | undefined;
}

const SKIP_DIRS = new Set(['tmp']);

/** Null, with a debug line, for a session that cannot be read or is too large. The caller has saved it before. */
export function serializeSession(workspaceRootPath: string, sessionId: string): SessionBundle | null {
  const folder = getSessionPath(workspaceRootPath, sessionId);
  const file = getSessionFilePath(workspaceRootPath, sessionId);
  if (!existsSync(file)) {
    debug('[bundle] Session file not found:', file);
    return null;
  }
  const session = readSessionJsonl(file);
  const header = session && readStoredHeader(file);
  if (!header) {
    debug('[bundle] Failed to parse session JSONL:', file);
    return null;
  }
  // A save that a crash cut short leaves a copy of the transcript.
  const skipFiles = new Set(readdirSync(folder).filter((name) => name.startsWith('session.jsonl')));
  const selection = { skipDirs: SKIP_DIRS, skipFiles };
  const size = measureDirectoryFiles(folder, selection);
  if (size > MAX_BUNDLE_SIZE_BYTES) {
    debug(`[bundle] Session exceeds max bundle size: ${size} bytes > ${MAX_BUNDLE_SIZE_BYTES} bytes`);
    return null;
  }
  const files = collectDirectoryFiles(folder, selection);
  return { version: 1, session: { header, messages: session.messages }, files, sourceFolder: folder };
}

/** Whether a received value has the form of a bundle. Its files are checked when they are restored. */
export function validateBundle(value: unknown): value is SessionBundle {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.session)) return false;
  const { header, messages } = value.session;
  if (!isRecord(header) || !Array.isArray(messages)) return false;
  try {
    validateSessionId(header.id);
  } catch {
    return false;
  }
  if (value.sourceFolder !== undefined && !isSessionFolder(value.sourceFolder)) return false;
  return typeof header.createdAt === 'number' && Array.isArray(value.files);
}

/** The messages of a bundle as they read in the folder that it is restored to. */
export function relocateBundleMessages(
  bundle: Pick<SessionBundle, 'sourceFolder'> & { session: Pick<SessionBundle['session'], 'messages'> },
  folder: string,
): StoredMessage[] {
  const { sourceFolder, session } = bundle;
  if (!sourceFolder) return session.messages;
  const lines = session.messages.map((message) => makeSessionPathPortable(JSON.stringify(message), sourceFolder));
  return parseMessagesResilient(lines.map((line) => expandSessionPath(line, folder)));
}

/** Every mention of the folder is rewritten: a single letter would make a large transcript many times as large. */
function isSessionFolder(value: unknown): boolean {
  return typeof value === 'string' && /[\\/]sessions[\\/][\w-]+$/.test(value);
}

function readStoredHeader(file: string): SessionHeader | null {
  const [line = ''] = readFileSync(file, 'utf8').split('\n', 1);
  const header = line && safeJsonParse(line);
  return isHeader(header) ? header : null;
}

function isHeader(value: unknown): value is SessionHeader {
  return isRecord(value);
}
