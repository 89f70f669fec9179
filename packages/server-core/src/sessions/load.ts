import { existsSync } from 'node:fs';
import { removeAbandonedTestKeys } from '@orvik/shared/agent/backend/connection-ops';
import { resolveSessionConnection } from '@orvik/shared/agent/backend/factory';
import { setGuardedModeActiveResolver } from '@orvik/shared/agent/mode-manager';
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@orvik/shared/config/llm-migrations';
import { getWorkspaces } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { listLabels } from '@orvik/shared/labels/storage';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { Message, StoredAttachment } from '@orvik/shared/protocol/messages';
import { setLiveSessionEditor } from '@orvik/shared/sessions/change-sessions';
import { copySessionField, storedToMessage } from '@orvik/shared/sessions/jsonl';
import { getSessionFilePath } from '@orvik/shared/sessions/paths';
import { sessionPersistenceQueue } from '@orvik/shared/sessions/persistence-queue';
import { listSessions, loadSession } from '@orvik/shared/sessions/storage';
import { SESSION_PERSISTENT_FIELDS, type SessionMetadata, type StoredSession } from '@orvik/shared/sessions/types';
import { type FileAttachment, readFileAttachment } from '@orvik/shared/utils/files';
import { setLargeResultFilter } from '@orvik/shared/utils/large-response';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import type { SessionCore } from './core.ts';
import { registerSession } from './create.ts';
import { createLiveSessionEditor } from './live-edits.ts';
import { createManagedSession, isAttendedSession, type ManagedSession, type QueuedMessage } from './managed-session.ts';
import { canonicalLabels } from './metadata.ts';
import { closeOpenCalls } from './open-work.ts';
import { processNextQueuedMessage } from './turn-end.ts';
import { setupConfigWatcher } from './workspace-watch.ts';

/** Brings the configuration up to date and every session into memory. Nothing is loaded when a step before fails. */
export async function initialize(core: SessionCore): Promise<void> {
  try {
    const { decisions } = core.ports;
    setLiveSessionEditor(createLiveSessionEditor(core));
    setLargeResultFilter(decisions.buildLargeResultFilter({ log: (line) => core.log.info(line) }));
    setGuardedModeActiveResolver((sessionId) => {
      const session = core.sessions.get(sessionId ?? '');
      return decisions.isDecisionFeatureActive('guardedMode') && session !== undefined && isAttendedSession(session);
    });
    migrateLegacyLlmConnectionsConfig();
    migrateOrphanedDefaultConnections();
    await migrateLegacyCredentials();
    await removeAbandonedTestKeys();
    // Before the sessions: the automations must know their state to see later changes of it.
    forEachWorkspace(core, 'watch', ({ rootPath, id }) => setupConfigWatcher(core, rootPath, id));
    loadSessionsFromDisk(core);
    core.initGate.resolve();
  } catch (error) {
    core.initGate.reject(error);
    throw error;
  }
}

/** Reads the headers of all sessions; a transcript is read when somebody needs it. */
export function loadSessionsFromDisk(core: SessionCore): void {
  let count = 0;
  forEachWorkspace(core, 'load the sessions of', (workspace) => {
    count += loadWorkspaceSessions(core, workspace);
  });
  core.log.info(`Loaded ${count} sessions from disk (metadata only)`);
}

/** A folder that is on no connected disk, or that may not be read, must not keep the others from being served. */
function forEachWorkspace(core: SessionCore, task: string, work: (workspace: Workspace) => void): void {
  for (const workspace of getWorkspaces()) {
    try {
      work(workspace);
    } catch (error) {
      core.log.error(`Failed to ${task} workspace ${workspace.rootPath}:`, error);
    }
  }
}

/**
 * Reads the transcript unless it is in memory. Others may have changed the file since the session was listed, so its
 * values take the place of those in memory: load a session before you change it.
 */
export function ensureMessagesLoaded(core: SessionCore, session: ManagedSession): void {
  if (session.messagesLoaded) return;
  const stored = readTranscript(core, session);
  if (!stored) return;
  session.tokenUsage = stored.tokenUsage;
  for (const field of [...FIELDS_OF_COLD_SESSIONS, 'pendingPlanExecution', 'name'] as const) {
    copySessionField(stored, session, field);
  }
  if (stored.llmConnection) session.llmConnection = stored.llmConnection;
  if (stored.connectionLocked) session.connectionLocked = true;
  core.log.debug(`Lazy-loaded ${session.messages.length} messages for session ${session.id}`);
}

/**
 * Reads the transcript of a session that is about to be saved. What the session has in memory wins: the caller may just
 * have changed it. Synchronous, so that nothing comes between the read and the save.
 */
export function hydrateMessagesForColdPersist(core: SessionCore, session: ManagedSession): void {
  core.log.debug(`Cold-load triggered for persistSession on ${session.id}`);
  const stored = readTranscript(core, session);
  if (!stored) return;
  session.tokenUsage = stored.tokenUsage;
  session.pendingPlanExecution = stored.pendingPlanExecution;
  for (const field of FIELDS_OF_COLD_SESSIONS) {
    if (session[field] === undefined) copySessionField(stored, session, field);
  }
  core.log.debug(`Cold-hydrated ${session.messages.length} messages for session ${session.id}`);
}

/** Fields that a session list lacks or that others may have written since it was read. */
const FIELDS_OF_COLD_SESSIONS = [
  'enabledSourceSlugs',
  'lastReadMessageId',
  'hasUnread',
  'sharedUrl',
  'sharedId',
  'transferredSessionSummary',
  'transferredSessionSummaryApplied',
] as const;

/** Fills in the messages; undefined when there is no file, and when it can't be read. */
function readTranscript(core: SessionCore, session: ManagedSession): StoredSession | undefined {
  const { rootPath } = session.workspace;
  // The file may lag behind what this server has just changed without the transcript.
  const stored =
    sessionPersistenceQueue.getUnsaved(rootPath, session.id) ?? loadSession(rootPath, session.id) ?? undefined;
  session.transcriptUnreadable = !stored && existsSync(getSessionFilePath(rootPath, session.id));
  if (session.transcriptUnreadable) {
    core.log.error(`The file of session ${session.id} can't be read; the session is not saved until it can`);
    return undefined;
  }
  session.messages = stored?.messages.map(storedToMessage) ?? [];
  session.messagesLoaded = true;
  // The server that ran them was ended by force.
  closeOpenCalls(session, 'interrupted');
  recoverQueuedMessages(core, session);
  return stored;
}

/** Messages that still waited behind a turn when the server stopped wait again. */
function recoverQueuedMessages(core: SessionCore, session: ManagedSession): void {
  const waiting = session.messages.filter((message) => message.role === 'user' && message.isQueued);
  if (waiting.length === 0) return;
  core.log.info(`Recovering ${waiting.length} queued message(s) for session ${session.id}`);
  session.messageQueue.push(...waiting.map((message) => toQueuedMessage(core, message)));
  // Whoever asked for the transcript goes on first, and may start a turn, which then sends them at its end.
  setImmediate(() => processNextQueuedMessage(core, session.id));
}

function toQueuedMessage(core: SessionCore, message: Message): QueuedMessage {
  return {
    message: message.content,
    messageId: message.id,
    attachments: message.attachments?.flatMap((attachment) => readStoredAttachment(core, attachment) ?? []),
    storedAttachments: message.attachments,
    options: message.hidden ? { hidden: true } : undefined,
  };
}

function readStoredAttachment(core: SessionCore, stored: StoredAttachment): FileAttachment | undefined {
  const { name, storedPath, markdownPath } = stored;
  try {
    const attachment = readFileAttachment(storedPath);
    if (attachment) return { ...attachment, name, storedPath, markdownPath };
    core.log.warn(`Attachment of a queued message is gone: ${storedPath}`);
  } catch (error) {
    core.log.warn(`Could not read attachment of a queued message: ${storedPath}`, error);
  }
  return undefined;
}

/** Returns their number. */
export function loadWorkspaceSessions(core: SessionCore, workspace: Workspace): number {
  const { rootPath } = workspace;
  const entries = listSessions(rootPath);
  const workingDirectory = loadWorkspaceConfig(rootPath)?.defaults?.workingDirectory;
  const labels = readLabels(core, rootPath);
  // Asked once: each look reads the configuration, and the default stands in for every connection that is gone.
  const hasDefaultConnection = resolveSessionConnection() !== null;
  for (const entry of entries) {
    const session = buildSession(core, workspace, entry, { workingDirectory, labels, hasDefaultConnection });
    const known = core.sessions.get(session.id);
    // A folder that was taken off the list and added again has another id.
    if (known?.workspace.rootPath === rootPath) known.workspace = workspace;
    // A session that somebody works with is newer in memory than on disk.
    if (known && isInUse(known)) continue;
    if (known) refresh(known, session);
    registerSession(core, known ?? session);
  }
  return entries.length;
}

function buildSession(
  core: SessionCore,
  workspace: Workspace,
  entry: SessionMetadata,
  defaults: {
    workingDirectory: string | undefined;
    labels: readonly LabelNode[] | undefined;
    hasDefaultConnection: boolean;
  },
): ManagedSession {
  const session = createManagedSession(core, workspace, entry, {
    workingDirectory: entry.workingDirectory ?? defaults.workingDirectory,
  });
  if (defaults.labels) session.labels = canonicalLabels(core, workspace.rootPath, session.labels, defaults.labels);
  if (session.llmConnection && !defaults.hasDefaultConnection && !resolveSessionConnection(session.llmConnection)) {
    core.log.warn(`Session ${session.id} has orphaned llmConnection "${session.llmConnection}", clearing`);
    session.llmConnection = undefined;
    session.connectionLocked = false;
  }
  return session;
}

function readLabels(core: SessionCore, workspaceRootPath: string): LabelNode[] | undefined {
  try {
    return listLabels(workspaceRootPath);
  } catch (error) {
    core.log.warn(`Could not read labels for ${workspaceRootPath}:`, error);
    return undefined;
  }
}

function isInUse(session: ManagedSession): boolean {
  return (
    session.agent !== null ||
    session.agentReady !== undefined ||
    session.isProcessing ||
    session.messageQueue.length > 0 ||
    sessionPersistenceQueue.hasPending(session.id)
  );
}

/** Takes over what the disk says; others may hold the record, so it stays the same one. */
function refresh(session: ManagedSession, loaded: ManagedSession): void {
  for (const field of SESSION_PERSISTENT_FIELDS) copySessionField(loaded, session, field);
  const { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage, workspace } = loaded;
  Object.assign(session, { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage, workspace });
  session.messages = [];
  session.messagesLoaded = false;
}
