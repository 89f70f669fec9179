import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { listLabels } from '@orvik/shared/labels/storage';
import type { LabelNode } from '@orvik/shared/labels/types';
import { canonicalizeSessionLabels } from '@orvik/shared/labels/values';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { emitUnreadSummaryChanged } from './read-state.ts';
import { forgetHeldMetadata, notifySessionFileChange, setMetadataWriteGuard } from './workspace-watch.ts';

export function flagSession(core: SessionCore, sessionId: string): Promise<void> {
  return setFlag(core, sessionId, true);
}

export function unflagSession(core: SessionCore, sessionId: string): Promise<void> {
  return setFlag(core, sessionId, false);
}

export async function archiveSession(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return core.log.warn(`archiveSession: unknown session ${sessionId} — no-op`);
  session.isArchived = true;
  session.archivedAt = Date.now();
  await finishArchiving(core, session, 'session_archived');
}

export async function unarchiveSession(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return core.log.warn(`unarchiveSession: unknown session ${sessionId} — no-op`);
  session.isArchived = false;
  session.archivedAt = undefined;
  await finishArchiving(core, session, 'session_unarchived');
}

/** The status is not checked against the workspace's list. */
export async function setSessionStatus(core: SessionCore, sessionId: string, sessionStatus: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.sessionStatus = sessionStatus;
  forgetHeldMetadata(session, 'sessionStatus');
  setMetadataWriteGuard(session);
  await core.saveNow(session);
  core.sendEvent({ type: 'session_status_changed', sessionId, sessionStatus }, session.workspace.id);
  notifySessionFileChange(core, session);
}

/** Holds for all later turns. The window that chose it shows it, so no event tells of it. */
export function setSessionThinkingLevel(core: SessionCore, sessionId: string, level: ThinkingLevel): void {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.thinkingLevel = level;
  session.agent?.setThinkingLevel(level);
  core.log.info(`Session ${sessionId}: thinking level set to ${level}`);
  core.persistSession(session);
}

async function setFlag(core: SessionCore, sessionId: string, isFlagged: boolean): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.isFlagged = isFlagged;
  forgetHeldMetadata(session, 'isFlagged');
  await core.saveNow(session);
  core.sendEvent({ type: isFlagged ? 'session_flagged' : 'session_unflagged', sessionId }, session.workspace.id);
  notifySessionFileChange(core, session);
}

async function finishArchiving(
  core: SessionCore,
  session: ManagedSession,
  type: 'session_archived' | 'session_unarchived',
): Promise<void> {
  await core.saveNow(session);
  core.sendEvent({ type, sessionId: session.id }, session.workspace.id);
  // Archived sessions don't count as unread.
  emitUnreadSummaryChanged(core);
}

/**
 * The one form in which a session's labels are kept, so that windows, automations and agents see each label once.
 * `tree` is the workspace's label tree, read when it isn't given. Labels stay as they are when it can't be read.
 */
export function canonicalLabels<Labels extends string[] | undefined>(
  core: SessionCore,
  workspaceRootPath: string,
  labels: Labels,
  tree?: readonly LabelNode[],
): Labels | string[] {
  if (!labels?.length) return labels;
  try {
    return canonicalizeSessionLabels(labels, tree ?? listLabels(workspaceRootPath));
  } catch (error) {
    core.log.warn('Could not canonicalize session labels:', error);
    return labels;
  }
}
