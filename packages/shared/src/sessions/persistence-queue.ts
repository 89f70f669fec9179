import { existsSync } from 'node:fs';
import { debug } from '../utils/debug.ts';
import { toPortablePath } from '../utils/paths.ts';
import {
  getHeaderMetadataSignature,
  getSharedMetadata,
  mergeHeaderWithExternalMetadata,
  type SharedMetadata,
  type WrittenMetadata,
} from './header-metadata.ts';
import { createSessionHeader, formatSessionFile, readSession, readSessionHeader } from './jsonl.ts';
import { ensureSessionDir, getSessionFilePath, getSessionPath } from './paths.ts';
import { replaceFile } from './replace-file.ts';
import type { StoredSession } from './types.ts';

const DEFAULT_DEBOUNCE_MS = 500;

/** A session that never pauses is written this often all the same. */
const LONGEST_WAIT_MS = 5000;

/** What the queue knows of one session's file. */
interface SessionSlot {
  sessionId: string;
  workspaceRootPath: string;
  pending?: { data: StoredSession; timer: NodeJS.Timeout; since: number } | undefined;
  /** The state being written, or one whose write failed: newer than the file. */
  unsaved?: StoredSession | undefined;
  /** The write that will take the pending snapshot, once those before it have ended. */
  next?: Promise<void> | undefined;
  /** Last of the session's writes, which run one after another. */
  writing?: Promise<void> | undefined;
  /** Of the latest failed write that no flush has reported. */
  error?: Error | undefined;
  written?: WrittenMetadata | undefined;
  signature?: string | undefined;
  /** Of the header that stands in the file until the running write has replaced it. */
  replacedSignature?: string | undefined;
  removal?: 'running' | 'done' | undefined;
}

/**
 * Writes session files: the newest state of each session, after a pause in its changes, one write at a time. What other
 * writers changed in a file's first line is kept.
 */
export class SessionPersistenceQueue {
  readonly #debounceMs: number;
  /** By session folder: two workspaces may hold sessions of one id. */
  readonly #slots = new Map<string, SessionSlot>();

  constructor(debounceMs: number = DEFAULT_DEBOUNCE_MS) {
    this.#debounceMs = debounceMs;
  }

  /** Takes over a snapshot, which must not change any more, in place of one that still waits. */
  enqueue(session: StoredSession): void {
    const slot = this.#slot(session.workspaceRootPath, session.id);
    if (isRemoved(slot)) {
      debug(`[PersistenceQueue] Refused write for deleted session ${slot.sessionId}`);
      return;
    }
    const since = slot.pending?.since ?? Date.now();
    clearTimeout(slot.pending?.timer);
    const delay = Math.max(0, Math.min(this.#debounceMs, since + LONGEST_WAIT_MS - Date.now()));
    const timer = setTimeout(() => this.#startWrite(slot), delay);
    slot.pending = { data: session, timer, since };
  }

  /**
   * Changes the newest state of a session, in memory or on disk, and enqueues the result. Everything that changes a
   * stored session without holding all of it goes this way, so that it never brings back an older transcript.
   * False when there is no such session or `change` returns undefined.
   */
  change(
    workspaceRootPath: string,
    sessionId: string,
    change: (session: Readonly<StoredSession>) => StoredSession | undefined,
  ): boolean {
    const slot = this.#slot(workspaceRootPath, sessionId);
    const waiting = this.getUnsaved(workspaceRootPath, sessionId);
    const newest = waiting ?? readSession(workspaceRootPath, sessionId);
    const changed = newest && change(newest);
    if (!changed || isRemoved(slot)) return false;
    // A change that starts from the file knows its values: foreign edits so far must not undo it.
    if (!waiting) slot.written = { file: getSharedMetadata(newest), memory: getSharedMetadata(newest) };
    this.enqueue(changed);
    return true;
  }

  /** The session as the file will have it; undefined when the file is up to date. */
  getUnsaved(workspaceRootPath: string, sessionId: string): Readonly<StoredSession> | undefined {
    const slot = this.#slots.get(getSessionPath(workspaceRootPath, sessionId));
    return slot?.pending?.data ?? slot?.unsaved;
  }

  /**
   * Another writer's header has been seen. The next write keeps its values only where this process has not changed its
   * own since the last one.
   */
  noteForeignHeader(workspaceRootPath: string, sessionId: string, header: SharedMetadata): void {
    const slot = this.#slot(workspaceRootPath, sessionId);
    if (slot.written) slot.written = { ...slot.written, file: getSharedMetadata(header) };
  }

  /** Writes what waits, and settles when the file has it; fails with what went wrong since the last flush. */
  async flush(sessionId: string): Promise<void> {
    const errors = (await Promise.all(this.#slotsOf(sessionId).map((slot) => this.#drain(slot)))).flat();
    throwErrors(errors, `Multiple persistence writes failed for session ${sessionId}`);
  }

  async flushAll(): Promise<void> {
    const errors: Error[] = [];
    for (;;) {
      const busy = [...this.#slots.values()].filter((slot) => slot.pending || slot.writing || slot.error);
      if (busy.length === 0) break;
      errors.push(...(await Promise.all(busy.map((slot) => this.#drain(slot)))).flat());
    }
    throwErrors(errors, 'Multiple session persistence writes failed');
  }

  /** Drops what waits, with the memory of earlier writes. A write that has begun goes on. */
  cancel(sessionId: string): void {
    for (const slot of this.#slotsOf(sessionId)) cancelSlot(slot);
  }

  /**
   * Deletes a session's files with no write before, during or after that could bring them back. Later snapshots are
   * refused until the session's folder exists again.
   */
  async remove(workspaceRootPath: string, sessionId: string, deleteFiles: () => void): Promise<void> {
    const slot = this.#slot(workspaceRootPath, sessionId);
    slot.removal = 'running';
    cancelSlot(slot);
    while (slot.writing) await slot.writing.catch(() => {});
    try {
      deleteFiles();
    } finally {
      cancelSlot(slot);
      slot.removal = 'done';
    }
  }

  hasPending(sessionId: string): boolean {
    return this.#slotsOf(sessionId).some((slot) => slot.pending);
  }

  get pendingCount(): number {
    return [...this.#slots.values()].filter((slot) => slot.pending).length;
  }

  /** Whether a header that was just read is this process's own: the last one, or the one that is being replaced. */
  isOwnHeader(sessionId: string, signature: string): boolean {
    return this.#slotsOf(sessionId).some(
      (slot) => slot.signature === signature || slot.replacedSignature === signature,
    );
  }

  /** Signature of the header that this process wrote last. */
  getLastWrittenSignature(sessionId: string): string | undefined {
    return this.#slotsOf(sessionId).find((slot) => slot.signature)?.signature;
  }

  #slot(workspaceRootPath: string, sessionId: string): SessionSlot {
    const folder = getSessionPath(workspaceRootPath, sessionId);
    const known = this.#slots.get(folder);
    if (known) return known;
    const slot: SessionSlot = { sessionId, workspaceRootPath };
    this.#slots.set(folder, slot);
    return slot;
  }

  #slotsOf(sessionId: string): SessionSlot[] {
    return [...this.#slots.values()].filter((slot) => slot.sessionId === sessionId);
  }

  #startWrite(slot: SessionSlot): Promise<void> {
    clearTimeout(slot.pending?.timer);
    if (slot.next) return slot.next;
    const previous = slot.writing ?? Promise.resolve();
    const write = previous
      .catch(() => {})
      .then(() => writePending(slot))
      .catch((error: unknown) => {
        slot.error = toError(error);
        throw slot.error;
      })
      .finally(() => {
        if (slot.writing === write) slot.writing = undefined;
      });
    slot.writing = write;
    slot.next = write;
    // A flush reports the failure; until then nobody may be waiting.
    write.catch(() => {});
    return write;
  }

  /**
   * Settles when the state of this moment is on disk, and returns every failure that has not been reported. Who waits
   * for it must not wait for later changes: a busy session has no end of them.
   */
  async #drain(slot: SessionSlot): Promise<Error[]> {
    const errors = new Set<Error>();
    try {
      await (slot.pending ? this.#startWrite(slot) : slot.writing);
    } catch (error) {
      errors.add(toError(error));
      slot.error = undefined;
    }
    if (slot.error) errors.add(slot.error);
    slot.error = undefined;
    return [...errors];
  }
}

/** The one queue of this process. */
export const sessionPersistenceQueue = new SessionPersistenceQueue();

async function writePending(slot: SessionSlot): Promise<void> {
  const session = slot.pending?.data;
  slot.next = undefined;
  if (!session) return;
  slot.pending = undefined;
  slot.unsaved = session;
  const { sessionId, workspaceRootPath, signature, written } = slot;
  try {
    const folder = ensureSessionDir(workspaceRootPath, sessionId);
    const file = getSessionFilePath(workspaceRootPath, sessionId);
    const local = createSessionHeader({
      ...session,
      workingDirectory: session.workingDirectory && toPortablePath(session.workingDirectory),
      sdkCwd: session.sdkCwd && toPortablePath(session.sdkCwd),
    });
    const disk = existsSync(file) ? readSessionHeader(file) : null;
    const header = disk && written ? mergeHeaderWithExternalMetadata(local, disk, written) : local;
    const localSignature = getHeaderMetadataSignature(local);
    if (disk && getHeaderMetadataSignature(disk) !== localSignature) {
      const outcome = getHeaderMetadataSignature(header) === localSignature ? 'local preserved' : 'disk preserved';
      debug(
        `[PersistenceQueue] Session ${sessionId} metadata mismatch detected (${outcome}, previousSig=${signature?.slice(0, 12) ?? '<none>'})`,
      );
    }
    // Before the file changes: whoever watches it compares the two.
    slot.signature = getHeaderMetadataSignature(header);
    slot.replacedSignature = signature;
    slot.written = { file: getSharedMetadata(header), memory: getSharedMetadata(local) };
    await replaceFile(file, formatSessionFile(header, session.messages, folder));
    if (slot.unsaved === session) slot.unsaved = undefined;
    // The file has everything again that an earlier write could not save.
    slot.error = undefined;
    debug(`[PersistenceQueue] Wrote session ${sessionId}`);
  } catch (error) {
    slot.signature = signature;
    slot.written = written;
    console.error(`[PersistenceQueue] Failed to write session ${sessionId}:`, error);
    throw error;
  } finally {
    slot.replacedSignature = undefined;
  }
}

function cancelSlot(slot: SessionSlot): void {
  if (slot.pending) {
    clearTimeout(slot.pending.timer);
    slot.pending = undefined;
    debug(`[PersistenceQueue] Cancelled pending write for session ${slot.sessionId}`);
  }
  if (!slot.writing) slot.unsaved = undefined;
  slot.error = undefined;
  slot.signature = undefined;
  slot.written = undefined;
}

function isRemoved(slot: SessionSlot): boolean {
  if (slot.removal === 'done' && existsSync(getSessionPath(slot.workspaceRootPath, slot.sessionId))) {
    slot.removal = undefined;
  }
  return slot.removal !== undefined;
}

function toError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}

function throwErrors(errors: Error[], message: string): void {
  if (errors.length > 1) throw new AggregateError(errors, message);
  if (errors[0]) throw errors[0];
}
