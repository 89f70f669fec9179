/*
 * Keeps a workspace's sessions on disk: creates, loads, lists, changes and deletes them. Writes go
 * through `sessionPersistenceQueue`, and the async functions wait for its flush, so a settled
 * promise means that the file was written. Edits of a stored session share one path: a small
 * function from old session to new one is handed to `changeSession`, which the metadata setters
 * reach through `applyMetadataUpdates` and the plan steps through `changePendingPlan`. Lists go
 * another way and read just the header of each session file, then filter by archive flag, flag or
 * status category. A pending plan has an order of calls: set it, mark the compaction complete,
 * mark it dispatched, clear it.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { loadStatusConfig, resolveSessionStatus } from '../statuses/storage.ts';
import type { SessionStatusDef, StatusCategory } from '../statuses/types.ts';
import { debug } from '../utils/debug.ts';
import { expandPath } from '../utils/paths.ts';
import { perf } from '../utils/perf.ts';
import { assertQuenlowWorkingDirectoryAllowed } from '../workspaces/external-working-directory.ts';
import { getWorkspaceSessionsPath } from '../workspaces/paths.ts';
import { generateUniqueSessionId } from './ids.ts';
import { copySessionField, emptyTokenUsage, readSession, readSessionHeader } from './jsonl.ts';
import {
  ensureSessionDir,
  ensureSessionsDir,
  getExistingSessionIds,
  getSessionFilePath,
  getSessionPath,
} from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import { countPlanFiles } from './plans.ts';
import type {
  PendingPlanExecution,
  SessionFields,
  SessionHeader,
  SessionMetadata,
  SessionMetadataUpdates,
  StoredSession,
} from './types.ts';

/**
 * What a caller may choose for a new session. Id, times and `sdkCwd` are absent because
 * `createSession` sets them itself.
 */
export type CreateSessionOptions = Partial<
  Pick<
    SessionFields,
    | 'name'
    | 'workingDirectory'
    | 'permissionMode'
    | 'enabledSourceSlugs'
    | 'model'
    | 'llmConnection'
    | 'hidden'
    | 'sessionStatus'
    | 'labels'
    | 'isFlagged'
    | 'projectId'
    | 'parentSessionId'
    | 'taskSlug'
    | 'taskRunId'
    | 'taskNodeId'
    | 'taskDraft'
  >
>;

const DAY_MS = 86_400_000;

/** Updates of these count only with a value. */
const SETTABLE_FIELDS = [
  'isFlagged',
  'name',
  'sessionStatus',
  'labels',
  'enabledSourceSlugs',
  'workingDirectory',
  'sdkCwd',
  'permissionMode',
  'model',
  'llmConnection',
  'isArchived',
] as const satisfies readonly (keyof SessionMetadataUpdates)[];

/** Naming one of these without a value clears it. */
const CLEARABLE_FIELDS = [
  'lastReadMessageId',
  'hasUnread',
  'sharedUrl',
  'sharedId',
  'archivedAt',
  'projectId',
] as const satisfies readonly (keyof SessionMetadataUpdates)[];

/**
 * Picks an id apart from the existing ones but reserves nothing: it is taken only once the
 * session's folder has been made.
 */
export function generateSessionId(workspaceRootPath: string): string {
  return generateUniqueSessionId(getExistingSessionIds(workspaceRootPath));
}

export async function createSession(
  workspaceRootPath: string,
  options: CreateSessionOptions = {},
): Promise<SessionFields> {
  // Checked before anything is created, so a refused directory leaves no empty session folder
  // behind.
  const workingDirectory =
    options.workingDirectory && assertQuenlowWorkingDirectoryAllowed(workspaceRootPath, options.workingDirectory);
  ensureSessionsDir(workspaceRootPath);
  const now = Date.now();
  // No await stands between choosing the id and making its folder, so another call in this process
  // cannot slip in and choose the same one.
  const id = generateSessionId(workspaceRootPath);
  const folder = ensureSessionDir(workspaceRootPath, id);
  // The options are spread first so that the fields below win over them. Without a working
  // directory the session's own folder becomes `sdkCwd`, while `workingDirectory` stays unset.
  const session: SessionFields = {
    ...options,
    id,
    workspaceRootPath,
    createdAt: now,
    lastUsedAt: now,
    workingDirectory,
    sdkCwd: workingDirectory || folder,
  };
  await saveSession({ ...session, messages: [], tokenUsage: emptyTokenUsage() });
  return session;
}

/** The session of a given id, created empty when there is none. */
export async function getOrCreateSessionById(workspaceRootPath: string, sessionId: string): Promise<SessionFields> {
  const existing = loadSession(workspaceRootPath, sessionId);
  if (existing) {
    const { id, sdkSessionId, name, createdAt, lastUsedAt, sdkCwd, workingDirectory } = existing;
    return { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt, sdkCwd, workingDirectory };
  }
  const file = getSessionFilePath(workspaceRootPath, sessionId);
  // `loadSession` also answers null for a file that exists but cannot be read. Going on would save
  // an empty session over that transcript, so this throws instead.
  if (existsSync(file)) throw new Error(`Session file cannot be read: ${file}`);
  const now = Date.now();
  const sdkCwd = ensureSessionDir(workspaceRootPath, sessionId);
  const session: SessionFields = { id: sessionId, workspaceRootPath, sdkCwd, createdAt: now, lastUsedAt: now };
  await saveSession({ ...session, messages: [], tokenUsage: emptyTokenUsage() });
  return session;
}

/** The most recent session that is not archived, or a new one. */
export async function getOrCreateLatestSession(workspaceRootPath: string): Promise<SessionFields> {
  // The list is sorted with the last used session first, so its first entry is the latest.
  const latest = listActiveSessions(workspaceRootPath)[0];
  if (!latest) return createSession(workspaceRootPath);
  const { id, sdkSessionId, name, createdAt, lastUsedAt } = latest;
  return { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt };
}

/** Settles when the file is written. */
export async function saveSession(session: StoredSession): Promise<void> {
  sessionPersistenceQueue.enqueue(session);
  await sessionPersistenceQueue.flush(session.id);
}

/** Null when the file is missing or cannot be read. */
export function loadSession(workspaceRootPath: string, sessionId: string): StoredSession | null {
  const end = perf.start('session.loadSession', { sessionId });
  try {
    return readSession(workspaceRootPath, sessionId);
  } finally {
    end();
  }
}

/** Every session of the workspace, the last used one first. Reads no transcript. */
export function listSessions(workspaceRootPath: string): SessionMetadata[] {
  const span = perf.span('session.listSessions');
  try {
    const folder = getWorkspaceSessionsPath(workspaceRootPath);
    if (!existsSync(folder)) return [];
    // Each folder stands for one session and its name is the id; loose files beside the folders
    // are passed over.
    const ids = readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? entry.name : [],
    );
    span.mark('readdir');
    // Loaded once for the whole list and handed down, so that the status file is not read again
    // for each session.
    const { statuses } = loadStatusConfig(workspaceRootPath);
    // `readSessionMetadata` gives null for a session that it cannot read, and `flatMap` drops it:
    // with three folders and one damaged header the list has two entries.
    const sessions = ids.flatMap((id) => readSessionMetadata(workspaceRootPath, id, statuses) ?? []);
    span.mark('parsed');
    span.setMetadata('count', sessions.length);
    return sessions.sort((a, b) => b.lastUsedAt - a.lastUsedAt);
  } finally {
    span.end();
  }
}

/**
 * A session whose `isArchived` was never set counts as active.
 */
export function listActiveSessions(workspaceRootPath: string): SessionMetadata[] {
  return listSessions(workspaceRootPath).filter((session) => !session.isArchived);
}

export function listArchivedSessions(workspaceRootPath: string): SessionMetadata[] {
  return listSessions(workspaceRootPath).filter((session) => session.isArchived);
}

/** @contract */
export function listFlaggedSessions(workspaceRootPath: string): SessionMetadata[] {
  return listActiveSessions(workspaceRootPath).filter((session) => session.isFlagged);
}

/**
 * Unarchived sessions whose status belongs to an open category, whatever the workspace calls that
 * status.
 */
export function listInboxSessions(workspaceRootPath: string): SessionMetadata[] {
  return listSessionsOfCategory(workspaceRootPath, 'open');
}

/** @contract */
export function listCompletedSessions(workspaceRootPath: string): SessionMetadata[] {
  return listSessionsOfCategory(workspaceRootPath, 'closed');
}

/** Nothing happens when the session is missing. */
export async function updateSessionMetadata(
  workspaceRootPath: string,
  sessionId: string,
  updates: SessionMetadataUpdates,
): Promise<void> {
  await changeSession(workspaceRootPath, sessionId, (session) => applyMetadataUpdates(session, updates));
}

/**
 * Returns a changed copy and leaves the given session's own fields as they were. The two field
 * lists treat a missing value differently: `{ name: undefined, sharedUrl: undefined }` keeps the
 * name but clears the shared address. `false` is a value, so `{ isFlagged: false }` does take the
 * flag away.
 */
export function applyMetadataUpdates(session: Readonly<StoredSession>, updates: SessionMetadataUpdates): StoredSession {
  const changed = { ...session };
  for (const field of SETTABLE_FIELDS) {
    if (updates[field] !== undefined && updates[field] !== null) copySessionField(updates, changed, field);
  }
  for (const field of CLEARABLE_FIELDS) {
    // `in` asks whether the key is there, not whether it has a value. Testing the value instead
    // would make these fields impossible to clear.
    if (field in updates) copySessionField(updates, changed, field);
  }
  return changed;
}

/** @contract */
export function flagSession(workspaceRootPath: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRootPath, sessionId, { isFlagged: true });
}

/** @contract */
export function unflagSession(workspaceRootPath: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRootPath, sessionId, { isFlagged: false });
}

/** @contract */
export function setSessionStatus(workspaceRootPath: string, sessionId: string, status: string): Promise<void> {
  return updateSessionMetadata(workspaceRootPath, sessionId, { sessionStatus: status });
}

/** @contract */
export function setSessionLabels(workspaceRootPath: string, sessionId: string, labels: string[]): Promise<void> {
  return updateSessionMetadata(workspaceRootPath, sessionId, { labels });
}

export function setSessionProjectId(
  workspaceRootPath: string,
  sessionId: string,
  projectId: string | null,
): Promise<void> {
  // The key must be present even without a project: null becomes `{ projectId: undefined }`, which
  // clears the field, whereas an empty object would change nothing.
  return updateSessionMetadata(workspaceRootPath, sessionId, { projectId: projectId ?? undefined });
}

export function archiveSession(workspaceRootPath: string, sessionId: string): Promise<void> {
  // Flag and time are set in one update; `deleteOldArchivedSessions` measures the age of an
  // archived session from `archivedAt`.
  return updateSessionMetadata(workspaceRootPath, sessionId, { isArchived: true, archivedAt: Date.now() });
}

/** @contract */
export function unarchiveSession(workspaceRootPath: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRootPath, sessionId, { isArchived: false, archivedAt: undefined });
}

/** @contract */
export async function clearSessionMessages(workspaceRootPath: string, sessionId: string): Promise<void> {
  // The backend's conversation id goes together with the messages, so the next turn does not
  // resume the old conversation. It also makes `canUpdateSdkCwd` true again, which needs both to
  // be gone.
  await changeSession(workspaceRootPath, sessionId, (session) => ({
    ...session,
    messages: [],
    sdkSessionId: undefined,
    tokenUsage: emptyTokenUsage(),
  }));
}

/** @contract */
export async function updateSessionSdkId(
  workspaceRootPath: string,
  sessionId: string,
  sdkSessionId: string,
): Promise<void> {
  await changeSession(workspaceRootPath, sessionId, (session) => ({ ...session, sdkSessionId }));
}

/**
 * A backend finds its conversation again only in the folder in which it began.
 * @contract
 */
export function canUpdateSdkCwd(session: Pick<StoredSession, 'messages' | 'sdkSessionId'>): boolean {
  return session.messages.length === 0 && !session.sdkSessionId;
}

/**
 * Replaces any earlier plan and resets both flags, so a newly approved plan can be dispatched even
 * if the one before it already was.
 */
export async function setPendingPlanExecution(
  workspaceRootPath: string,
  sessionId: string,
  planPath: string,
  draftInputSnapshot?: string,
): Promise<void> {
  await changeSession(workspaceRootPath, sessionId, (session) => ({
    ...session,
    pendingPlanExecution: { planPath, draftInputSnapshot, awaitingCompaction: true, executionDispatched: false },
  }));
}

/**
 * Opens the way for `markPendingPlanExecutionDispatched`, which refuses while `awaitingCompaction`
 * is true. Without a pending plan nothing is written.
 */
export async function markCompactionComplete(workspaceRootPath: string, sessionId: string): Promise<void> {
  await changePendingPlan(workspaceRootPath, sessionId, (plan) => ({ ...plan, awaitingCompaction: false }));
}

/** True once for each approved plan, and only after the compaction: whoever gets it starts the execution. */
export function markPendingPlanExecutionDispatched(workspaceRootPath: string, sessionId: string): Promise<boolean> {
  // The test and the setting of the flag happen inside one change, so two callers cannot both win.
  // Before the compaction the answer is false; the first call after it stores
  // `executionDispatched: true` and gets true; a second call finds the flag set and gets false.
  return changePendingPlan(workspaceRootPath, sessionId, (plan) =>
    plan.awaitingCompaction || plan.executionDispatched ? null : { ...plan, executionDispatched: true },
  );
}

export async function clearPendingPlanExecution(workspaceRootPath: string, sessionId: string): Promise<void> {
  // Undefined drops the plan; null here would leave it in place.
  await changePendingPlan(workspaceRootPath, sessionId, () => undefined);
}

export function getPendingPlanExecution(workspaceRootPath: string, sessionId: string): PendingPlanExecution | null {
  const file = getSessionFilePath(workspaceRootPath, sessionId);
  // Windows ask for every session that they open: a long transcript must not be read for it.
  const plan = existsSync(file) ? readSessionHeader(file)?.pendingPlanExecution : undefined;
  // A header may lack `executionDispatched`; callers get a plain false then.
  return plan ? { ...plan, executionDispatched: plan.executionDispatched === true } : null;
}

/** Deletes the session with its files. No write of this process brings them back. */
export async function deleteSession(workspaceRootPath: string, sessionId: string): Promise<boolean> {
  try {
    const folder = getSessionPath(workspaceRootPath, sessionId);
    // The folder is removed inside the queue's `remove` rather than beside it, so that the
    // deletion is ordered with the queue's own writes. With `force` a folder that is already gone
    // is no error, and the result is still true.
    await sessionPersistenceQueue.remove(workspaceRootPath, sessionId, () =>
      rmSync(folder, { recursive: true, force: true }),
    );
    return true;
  } catch (error) {
    debug('[sessions] Failed to delete session:', sessionId, error);
    return false;
  }
}

/** Deletes sessions that were archived longer ago than the given number of days and says how many. */
export async function deleteOldArchivedSessions(workspaceRootPath: string, retentionDays: number): Promise<number> {
  // For 30 days the cutoff lies 30 × 86,400,000 = 2,592,000,000 ms back. A session archived
  // exactly at the cutoff is kept.
  const cutoff = Date.now() - retentionDays * DAY_MS;
  let deleted = 0;
  for (const session of listArchivedSessions(workspaceRootPath)) {
    // An archived session without an archive time is judged by its last use.
    if ((session.archivedAt ?? session.lastUsedAt) >= cutoff) continue;
    // A session that cannot be deleted is left out of the count and does not stop the others.
    if (await deleteSession(workspaceRootPath, session.id)) deleted++;
  }
  return deleted;
}

/**
 * Resolves to true when a change was made and written, and to false when there was nothing to
 * change. `change` must return a new object, since the session it gets is read-only, or undefined
 * to leave the session alone.
 */
async function changeSession(
  workspaceRootPath: string,
  sessionId: string,
  change: (session: Readonly<StoredSession>) => StoredSession | undefined,
): Promise<boolean> {
  if (!sessionPersistenceQueue.change(workspaceRootPath, sessionId, change)) return false;
  await sessionPersistenceQueue.flush(sessionId);
  return true;
}

/** `change` answers undefined to drop the plan and null to leave everything as it is. */
function changePendingPlan(
  workspaceRootPath: string,
  sessionId: string,
  change: (plan: PendingPlanExecution) => PendingPlanExecution | undefined | null,
): Promise<boolean> {
  // Two meanings of "nothing" are translated here. For `changeSession` undefined means no change,
  // so a missing plan and a null answer both become undefined. An undefined answer is instead
  // stored as the new value of the field, which removes the plan.
  return changeSession(workspaceRootPath, sessionId, (session) => {
    if (!session.pendingPlanExecution) return undefined;
    const pendingPlanExecution = change(session.pendingPlanExecution);
    return pendingPlanExecution === null ? undefined : { ...session, pendingPlanExecution };
  });
}

function listSessionsOfCategory(workspaceRootPath: string, category: StatusCategory): SessionMetadata[] {
  const { statuses } = loadStatusConfig(workspaceRootPath);
  // Several statuses may share a category, so their ids are gathered first. The comparison works
  // because listed sessions carry a status already resolved against the workspace's statuses.
  const ids = new Set(statuses.filter((status) => status.category === category).map((status) => status.id));
  return listActiveSessions(workspaceRootPath).filter((session) => ids.has(session.sessionStatus));
}

function readSessionMetadata(
  workspaceRootPath: string,
  sessionId: string,
  statuses: readonly SessionStatusDef[],
): SessionMetadata | null {
  // Errors are caught for each session, so one bad header costs its own entry and not the whole
  // list.
  try {
    const file = getSessionFilePath(workspaceRootPath, sessionId);
    const header = existsSync(file) ? readSessionHeader(file) : null;
    return header && headerToMetadata(workspaceRootPath, sessionId, header, statuses);
  } catch (error) {
    debug(`[sessions] Failed to convert header to metadata for session "${sessionId}" in ${workspaceRootPath}:`, error);
    return null;
  }
}

function headerToMetadata(
  workspaceRootPath: string,
  sessionId: string,
  header: SessionHeader,
  statuses: readonly SessionStatusDef[],
): SessionMetadata {
  // The plan is taken out because list entries do not carry it; `getPendingPlanExecution` reads it
  // from the header when needed.
  const { pendingPlanExecution: _plan, ...fields } = header;
  const workingDirectory = header.workingDirectory && expandPath(header.workingDirectory);
  return {
    ...fields,
    // A copied folder holds the id of the original.
    id: sessionId,
    workspaceRootPath,
    sessionStatus: resolveSessionStatus(header.sessionStatus ?? header.todoState, statuses),
    planCount: countPlanFiles(workspaceRootPath, sessionId) || undefined,
    workingDirectory,
    sdkCwd: header.sdkCwd ? expandPath(header.sdkCwd) : workingDirectory,
  };
}
