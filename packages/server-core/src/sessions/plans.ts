/*
 * Carries a plan from its submission by the agent to its execution. A submitted plan becomes a
 * message in the transcript and ends the turn; acceptance leaves the restrictive mode if need be
 * and sends the approval as a message. A plan may instead be parked until the conversation has
 * been compacted: it is set as pending, marked ready, claimed and cleared, in that order. The
 * pending state lives both on the managed session and in storage, and each step updates the two,
 * with storage deciding who wins the claim.
 */
import { readFile } from 'node:fs/promises';
import { planExecutionMode } from '@orvik/shared/agent/mode-types';
import type { Message } from '@orvik/shared/protocol/messages';
import { generateMessageId } from '@orvik/shared/sessions/jsonl';
import * as storage from '@orvik/shared/sessions/storage';
import type { PendingPlanExecution } from '@orvik/shared/sessions/types';
import { PLAN_APPROVAL_MESSAGE } from './constants.ts';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { announceClosedCall } from './open-work.ts';
import { setSessionPermissionMode } from './permissions.ts';
import { sendAcknowledged } from './send-acknowledged.ts';
import { handOffTurn } from './turn-end.ts';

const SUBMITTED = 'Plan submitted for review';

/** The agent shows the user a plan and waits for the answer. Never rejects; without a readable plan the turn goes on. */
export async function onPlanSubmitted(core: SessionCore, session: ManagedSession, planPath: string): Promise<void> {
  const { id: sessionId, workspace } = session;
  core.log.info(`Plan submitted in session ${sessionId}: ${planPath}`);
  try {
    // Taken before the read, so that the check further down can tell whether another turn has
    // begun meanwhile.
    const generation = session.processingGeneration;
    const content = await readFile(planPath, 'utf8');
    // The session may have gone while the file was being read; nothing is then added to it.
    if (!core.isLive(session)) return;

    // The name is matched in part because it can carry a prefix, as in `mcp__session__SubmitPlan`.
    const call = session.messages.find(
      ({ toolName, toolStatus }) => toolName?.includes('SubmitPlan') && toolStatus === 'executing',
    );
    // The call is closed before the plan is announced, so windows get the tool's result first.
    // Without an open call the plan is shown all the same.
    if (call) {
      Object.assign(call, { toolStatus: 'completed', content: SUBMITTED, toolResult: SUBMITTED });
      announceClosedCall(core, session, call);
    }
    const message: Message = {
      id: generateMessageId().replace(/^msg-/, 'plan-'),
      role: 'plan',
      content,
      timestamp: core.monotonic(),
      planPath,
    };
    session.messages.push(message);
    session.lastMessageRole = 'plan';
    core.sendEvent({ type: 'plan_submitted', sessionId, message }, workspace.id);
    // A turn that began during the read is not the plan's.
    if (core.isCurrent(session, generation)) handOffTurn(core, session, 'plan_submitted');
    // Needed even if the turn was not handed over, since the message has been added in both cases.
    core.persistSession(session);
  } catch (error) {
    core.log.error('Failed to read plan file:', error);
  }
}

/** Lets the session's last plan run, in a mode that lets the agent act. */
export async function acceptPlan(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return core.log.warn(`acceptPlan: session ${sessionId} not found`);
  // The mode has to change before the approval is sent, because that message sets the agent to
  // work. Example: `safe` with the previous mode `guarded` runs in `guarded`; `ask` is left alone.
  if (session.permissionMode === 'safe') {
    setSessionPermissionMode(core, sessionId, planExecutionMode(session.previousPermissionMode));
  }
  await sendAcknowledged(core, sessionId, PLAN_APPROVAL_MESSAGE);
}

/** The plan runs once the conversation has been compacted, whichever window then claims it. */
export async function setPendingPlanExecution(
  core: SessionCore,
  sessionId: string,
  planPath: string,
  draftInputSnapshot?: string,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // Set before the write to storage, so the getter sees the new plan at once. A plan that was
  // already pending is replaced, along with its claim.
  session.pendingPlanExecution = {
    planPath,
    draftInputSnapshot,
    awaitingCompaction: true,
    executionDispatched: false,
  };
  await storage.setPendingPlanExecution(session.workspace.rootPath, sessionId, planPath, draftInputSnapshot);
  core.log.info(`Session ${sessionId}: plan waits for the compaction: ${planPath}`);
}

/**
 * Storage is told even when memory holds no plan, since a pending plan may exist in storage alone.
 */
export async function markCompactionComplete(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  const { pendingPlanExecution } = session;
  if (pendingPlanExecution) session.pendingPlanExecution = { ...pendingPlanExecution, awaitingCompaction: false };
  await storage.markCompactionComplete(session.workspace.rootPath, sessionId);
  core.log.info(`Session ${sessionId}: compaction complete, a pending plan may run`);
}

/** True for the one caller that is to start the plan. */
export async function markPendingPlanExecutionDispatched(core: SessionCore, sessionId: string): Promise<boolean> {
  const session = core.sessions.get(sessionId);
  // A busy session is refused before storage is asked, so the attempt does not use up the claim
  // and a later one can still win.
  if (!session || session.isProcessing) {
    core.log.info(`Session ${sessionId}: pending plan dispatch claim rejected (missing or busy)`);
    return false;
  }
  const isMine = await storage.markPendingPlanExecutionDispatched(session.workspace.rootPath, sessionId);
  // Read after the wait, because the plan may have been replaced or cleared in the meantime; a
  // plan that is gone is not brought back.
  const { pendingPlanExecution } = session;
  if (isMine && pendingPlanExecution) {
    session.pendingPlanExecution = { ...pendingPlanExecution, executionDispatched: true };
  }
  core.log.info(`Session ${sessionId}: pending plan execution dispatch claim ${isMine ? 'accepted' : 'rejected'}`);
  return isMine;
}

/**
 * Both copies have to go. If the stored one stayed, `getPendingPlanExecution` would find it as
 * soon as memory is empty.
 */
export async function clearPendingPlanExecution(core: SessionCore, sessionId: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.pendingPlanExecution = undefined;
  await storage.clearPendingPlanExecution(session.workspace.rootPath, sessionId);
  core.log.info(`Session ${sessionId}: pending plan cleared`);
}

/**
 * The copy in memory takes precedence, and storage is read when there is none. An unknown session
 * gives null.
 */
export function getPendingPlanExecution(core: SessionCore, sessionId: string): PendingPlanExecution | null {
  const session = core.sessions.get(sessionId);
  if (!session) return null;
  const { pendingPlanExecution } = session;
  if (!pendingPlanExecution) return storage.getPendingPlanExecution(session.workspace.rootPath, sessionId);
  // A missing `executionDispatched` becomes false, so callers get a plain boolean. The spread
  // hands out a new object, and setting its fields leaves the session's plan as it was.
  return { ...pendingPlanExecution, executionDispatched: pendingPlanExecution.executionDispatched === true };
}
