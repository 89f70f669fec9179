/*
 * Keeps track of which sessions have unread answers and which session each workspace is showing,
 * and reports the counts and the running sessions. The viewing map in `core` decides whether a new
 * answer leaves its session read or unread. Changes are written through `core.writeFields`, after
 * which `emitUnreadSummaryChanged` counts afresh from the sessions in memory; no running total is
 * kept. Sessions with a turn in progress are passed over when marking as read.
 */
import { getWorkspaces } from '@orvik/shared/config/storage';
import type { ActiveSessionInfo } from '@orvik/shared/protocol/areas/server';
import type { UnreadSummary } from '@orvik/shared/protocol/session-records';
import type { SessionMetadataUpdates } from '@orvik/shared/sessions/types';
import type { SessionCore } from './core.ts';
import { findLastAnswer, type ManagedSession } from './managed-session.ts';

/** Says which session a workspace's windows show, or that they show none. Looking at an idle session reads it. */
export function setActiveViewingSession(core: SessionCore, sessionId: string | null, workspaceId: string): void {
  if (!sessionId) {
    clearActiveViewingSession(core, workspaceId);
    return;
  }
  // Recorded even when the session is busy and nothing can be marked yet: at the end of the turn
  // `settleReadState` finds it here.
  core.activeViewingSession.set(workspaceId, sessionId);
  const session = core.sessions.get(sessionId);
  if (!session?.hasUnread || session.isProcessing) return;
  // The caller doesn't wait, so a failed save has to be caught and logged here.
  markSessionRead(core, sessionId).catch((error: unknown) => {
    core.log.error(`Failed to mark session ${sessionId} as read:`, error);
  });
}

export function clearActiveViewingSession(core: SessionCore, workspaceId: string): void {
  core.activeViewingSession.delete(workspaceId);
}

export function isSessionBeingViewed(core: SessionCore, sessionId: string, workspaceId: string): boolean {
  return core.activeViewingSession.get(workspaceId) === sessionId;
}

/** Does nothing while a turn runs: its end settles what is read. */
export async function markSessionRead(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session || session.isProcessing) return;
  const updates: SessionMetadataUpdates = {};
  const lastMessageId = findLastAnswer(session.messages)?.id;
  // A session without an answer has no id to remember; its unread flag is still cleared below.
  if (lastMessageId && lastMessageId !== session.lastReadMessageId) updates.lastReadMessageId = lastMessageId;
  if (session.hasUnread) updates.hasUnread = false;
  // Nothing has changed, so neither a write nor a message to the windows is due.
  if (Object.keys(updates).length === 0) return;
  await writeReadState(core, session, updates);
}

export async function markSessionUnread(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  await writeReadState(core, session, { hasUnread: true, lastReadMessageId: undefined });
}

export async function markAllSessionsRead(core: SessionCore, workspaceId: string): Promise<void> {
  // Hidden and archived sessions keep their flag, as they aren't counted anyway.
  const unread = [...core.sessions.values()].filter(
    (session) => session.workspace.id === workspaceId && countsAsUnread(session) && !session.isProcessing,
  );
  if (unread.length === 0) return;
  // The flags fall before the first wait, so a summary that is counted during the slow writes
  // already leaves these sessions out.
  for (const session of unread) session.hasUnread = false;
  // One by one: each file is read for it, and others must get their turn in between.
  const failures: unknown[] = [];
  for (const session of unread) {
    // By now the session may have a new answer.
    const { hasUnread } = session;
    // A session that can't be saved doesn't stop those after it.
    await core.writeFields(session, { hasUnread }).catch((error: unknown) => failures.push(error));
  }
  emitUnreadSummaryChanged(core);
  // Thrown last, when every session has had its try and the windows know the new counts. The
  // caller learns of the first failure only.
  if (failures.length > 0) throw failures[0];
}

/**
 * A turn has brought a new final answer: it is read when the user looks at the session, else the session is unread.
 */
export async function settleReadState(core: SessionCore, session: ManagedSession): Promise<void> {
  if (isSessionBeingViewed(core, session.id, session.workspace.id)) {
    // Has no effect while `isProcessing` is set, so the turn must have given up the session before
    // this is called.
    await markSessionRead(core, session.id);
  } else if (!session.hasUnread) {
    await writeReadState(core, session, { hasUnread: true });
  }
}

export function getUnreadSummary(core: SessionCore): UnreadSummary {
  // Listed workspaces start at 0, so that one without unread sessions shows up as 0 instead of
  // being absent.
  const byWorkspace = Object.fromEntries(getWorkspaces().map((workspace) => [workspace.id, 0]));
  for (const session of core.sessions.values()) {
    if (!countsAsUnread(session)) continue;
    // The fallback covers a session whose workspace is not on the list. With workspaces A and B
    // and two unread sessions in A, the result is A: 2, B: 0 and a total of 2.
    byWorkspace[session.workspace.id] = (byWorkspace[session.workspace.id] ?? 0) + 1;
  }
  const counts = Object.entries(byWorkspace);
  return {
    totalUnreadSessions: counts.reduce((total, [, count]) => total + count, 0),
    byWorkspace,
    hasUnreadByWorkspace: Object.fromEntries(counts.map(([id, count]) => [id, count > 0])),
  };
}

/** Tells the host and all windows. */
export function emitUnreadSummaryChanged(core: SessionCore): void {
  const summary = getUnreadSummary(core);
  core.hooks.updateBadgeCount(summary.totalUnreadSessions);
  core.eventSink?.('sessions:unreadSummaryChanged', { to: 'all' }, summary);
}

/**
 * Sets the host's badge from a fresh count without sending the windows an event.
 */
export function refreshBadge(core: SessionCore): void {
  core.hooks.updateBadgeCount(getUnreadSummary(core).totalUnreadSessions);
}

/**
 * Lists sessions with a turn in progress. One that was asked to stop is still listed until its
 * turn ends, but already reported as idle.
 */
export function getActiveSessionsInfo(core: SessionCore): ActiveSessionInfo[] {
  return [...core.sessions.values()]
    .filter((session) => session.isProcessing)
    .map(({ id, workspace, name, stopRequested, triggeredBy, lastMessageAt }) => ({
      sessionId: id,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      title: name || undefined,
      status: stopRequested ? 'idle' : 'processing',
      triggeredBy: triggeredBy && {
        automationName: triggeredBy.automationName ?? 'Unknown',
        timestamp: triggeredBy.timestamp ?? 0,
      },
      createdAt: lastMessageAt,
    }));
}

/**
 * Without a workspace id the count runs over all workspaces.
 */
export function getActiveSessionCount(core: SessionCore, workspaceId?: string): number {
  return [...core.sessions.values()].filter(
    (session) => session.isProcessing && (workspaceId === undefined || session.workspace.id === workspaceId),
  ).length;
}

/** What can't be saved counts all the same while the server runs, and windows must show it. */
async function writeReadState(
  core: SessionCore,
  session: ManagedSession,
  updates: SessionMetadataUpdates,
): Promise<void> {
  // A failed save still reaches the caller, after the summary has gone out.
  try {
    await core.writeFields(session, updates);
  } finally {
    emitUnreadSummaryChanged(core);
  }
}

/**
 * The flag itself stays on a hidden or archived session, so it counts again once the session is
 * back.
 */
function countsAsUnread(session: ManagedSession): boolean {
  return Boolean(session.hasUnread) && !session.hidden && !session.isArchived;
}
