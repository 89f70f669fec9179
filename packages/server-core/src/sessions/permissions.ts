/*
 * Carries an agent's question about a tool call to the user and the answer back, and keeps the
 * permission mode of a session in step between session, mode state, agent and windows. A request
 * waits in `pendingPermissionRequests`, is shown at once or after a risk assessment, and leaves
 * the map before its answer goes to the agent. Administrator commands also pass through the
 * privileged execution broker, and their approval can be remembered for a while by session and
 * command hash. For the mode, the session's own value has the last word: a mode state that differs
 * is set back to it.
 */
import type { ToolPermissionRequest } from '@orvik/shared/agent/core/pre-tool-use-types';
import {
  getPermissionMode,
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '@orvik/shared/agent/mode-manager';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import type { PermissionModeState, PermissionRequest } from '@orvik/shared/protocol/messages';
import { MAX_ADMIN_REMEMBER_MINUTES } from './constants.ts';
import type { PendingPermissionRequest, SessionCore } from './core.ts';
import { isAttendedSession, type ManagedSession } from './managed-session.ts';

export interface PermissionResponseOptions {
  /** An approved administrator command needs no new approval for so many minutes. */
  rememberForMinutes?: number | undefined;
}

/** A tool call of the agent waits for the user. The answer goes to the agent's `respondToPermission`. */
export function onPermissionRequest(core: SessionCore, session: ManagedSession, asked: ToolPermissionRequest): void {
  const { requestId, type, command } = asked;
  core.log.info(`Permission request for session ${session.id}:`, command);
  // No user is there to answer for such a session, so its call would wait without end. The denial
  // comes before the broker or the map hears of the request.
  if (!isAttendedSession(session)) {
    core.log.warn(`Denied unattended permission request for session ${session.id}:`, command);
    session.agent?.respondToPermission(requestId, false, false);
    return;
  }

  // A copy, so the hash, the lifetime and the risks that are added later do not change the object
  // that the agent passed in.
  const request: PermissionRequest = { ...asked, sessionId: session.id };
  if (type === 'admin_approval' && command) {
    // The broker's own hash counts, not one that came with the request.
    const { commandHash, approvalTtlSeconds } = core.privilegedExecutionBroker.createRequest({
      requestId,
      sessionId: session.id,
      command,
      reason: asked.reason,
      impact: asked.impact,
      approvalTtlSeconds: asked.approvalTtlSeconds,
    });
    Object.assign(request, { commandHash, approvalTtlSeconds });
  }
  // Built after the broker's hash has been put into the request, because this `commandHash` is the
  // one that `resolveApproval` is told to expect.
  const pending = { request, sessionId: session.id, type, commandHash: request.commandHash };
  // Stored before anything is shown: `showPromptWithRisks` later looks for this very entry to
  // learn whether the request is still open.
  core.pendingPermissionRequests.set(requestId, pending);
  // Administrator requests take this branch first, so they get no risk badges and do not wait for
  // any.
  if (type === 'admin_approval') {
    if (!approveFromMemory(core, session, pending)) showPrompt(core, session, pending);
  } else if (core.ports.decisions.isDecisionFeatureActive('riskBadges')) {
    // Not awaited, so the caller goes on while the risks are assessed. The prompt comes later, or
    // not at all if the turn is stopped meanwhile.
    void showPromptWithRisks(core, session, pending);
  } else {
    showPrompt(core, session, pending);
  }
}

/** Hands the user's answer to the agent. False when it counts for nothing. */
export function respondToPermission(
  core: SessionCore,
  sessionId: string,
  requestId: string,
  allowed: boolean,
  alwaysAllow: boolean,
  options: PermissionResponseOptions = {},
): boolean {
  const agent = core.sessions.get(sessionId)?.agent;
  if (!agent) {
    core.log.warn(`Cannot respond to permission - no agent for session ${sessionId}`);
    return false;
  }
  const pending = core.pendingPermissionRequests.get(requestId);
  // Returns before the entry is deleted, so the session that it belongs to can still answer.
  if (pending && pending.sessionId !== sessionId) {
    core.log.warn(`Permission request ${requestId} belongs to another session than ${sessionId}`);
    return false;
  }
  core.pendingPermissionRequests.delete(requestId);

  if (pending?.type === 'admin_approval') {
    const { commandHash } = pending;
    const result = core.privilegedExecutionBroker.resolveApproval(requestId, allowed, {
      expectedCommandHash: commandHash,
    });
    // The agent is told no even if the user said yes, for instance when the approval came too
    // late. Without an answer its call would go on waiting.
    if (!result.ok) {
      core.log.warn(`Admin approval rejected by broker for ${requestId}: ${result.reason}`);
      agent.respondToPermission(requestId, false, false);
      return false;
    }
    // Reached only when the broker has accepted the answer. A denial opens no window, and neither
    // does a missing value or 0.
    if (allowed && commandHash && options.rememberForMinutes) {
      storeAdminRememberApproval(core, sessionId, commandHash, requestId, options.rememberForMinutes);
    }
  }
  core.log.info(`Permission response for ${requestId}: allowed=${allowed}, alwaysAllow=${alwaysAllow}`);
  agent.respondToPermission(requestId, allowed, alwaysAllow);
  return true;
}

/** Shows the open prompts of a session to a client that has just loaded it. */
export function resendPendingPermissionRequests(core: SessionCore, sessionId: string, clientId: string): void {
  const session = core.sessions.get(sessionId);
  // A request has no `prompt` while its risks are being assessed. It is passed over here, and
  // `showPrompt` sends it once the assessment is done.
  for (const { request, prompt } of core.pendingPermissionRequests.values()) {
    // After a stop, and in a new agent, nobody waits for the answer any more.
    if (request.sessionId !== sessionId || !prompt || !session || !isAskedStill(session, prompt)) continue;
    core.eventSink?.('session:event', { to: 'client', clientId }, { type: 'permission_request', sessionId, request });
  }
}

/**
 * Drops the requests without an answer to the agent. An assessment that is still running finds its
 * entry gone and ends silently.
 */
export function clearPendingPermissionRequestsForSession(core: SessionCore, sessionId: string): void {
  for (const [requestId, pending] of core.pendingPermissionRequests) {
    if (pending.sessionId === sessionId) core.pendingPermissionRequests.delete(requestId);
  }
}

export function clearAdminRememberApprovalsForSession(core: SessionCore, sessionId: string): void {
  for (const key of core.adminRememberApprovals.keys()) {
    // The colon belongs to the prefix: without it, clearing session `a1` would also remove the
    // windows of session `a10`.
    if (key.startsWith(`${sessionId}:`)) core.adminRememberApprovals.delete(key);
  }
}

export function setSessionPermissionMode(core: SessionCore, sessionId: string, mode: PermissionMode): void {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // A session that has no mode yet counts as `ask`.
  const isManaged = (session.permissionMode ?? 'ask') === mode;
  // An agent that has ended took the mode with it, and the change would seem to start from the default one.
  if (!isManaged && !session.agent) restorePermissionMode(session);
  // Read after the restore above, which may have changed it. If the session has `guarded` and no
  // agent, the state is first set to `guarded`, and the change to `safe` then has `guarded` as its
  // previous mode.
  const isEffective = getPermissionMode(sessionId) === mode;
  if (isManaged && isEffective) return;

  if (isManaged) {
    const { permissionMode, modeVersion, lastChangedBy } = getPermissionModeDiagnostics(sessionId);
    core.log.warn('Permission mode drift detected on same-mode update; reconciling authoritative mode state', {
      sessionId,
      managedMode: mode,
      effectiveMode: permissionMode,
      modeVersion,
      lastChangedBy,
    });
  }
  // Set before the agent is told. When the agent reports the change back, `onPermissionModeChange`
  // finds the same mode and returns, so one change gives one event.
  session.permissionMode = mode;
  // It is a `restore` when the session had this mode already and only the state had strayed, say
  // to `allow-all` while the session kept `safe`. Otherwise the user made the change.
  if (!isEffective) setPermissionMode(sessionId, mode, { changedBy: isManaged ? 'restore' : 'user' });
  core.log.info(`Permission mode of session ${sessionId} set to ${mode}`);
  session.agent?.setPermissionMode(mode);
  announcePermissionMode(core, session, mode);
  // Comes after the announcement, because `readModeState` has by then written the previous mode
  // into the session, and that is to be saved as well.
  core.persistSession(session);
}

/** The agent changed the mode, or heard of a change; those made here are known already. */
export function onPermissionModeChange(core: SessionCore, session: ManagedSession, mode: PermissionMode): void {
  if (session.permissionMode === mode) return;
  session.permissionMode = mode;
  core.log.info('Permission mode changed (agent callback)', { sessionId: session.id, mode });
  announcePermissionMode(core, session, mode);
}

/** By which windows correct what they show; null for an unknown session. */
export function getSessionPermissionModeState(core: SessionCore, sessionId: string): PermissionModeState | null {
  const session = core.sessions.get(sessionId);
  if (!session) return null;
  const { permissionMode, previousPermissionMode } = session;
  const effective = getPermissionModeDiagnostics(sessionId);
  // Has to come before `readModeState`, which copies the previous mode from the state into the
  // session and would overwrite the kept one with undefined.
  if (previousPermissionMode && !effective.previousPermissionMode) {
    hydratePreviousPermissionMode(sessionId, previousPermissionMode);
  }
  if (permissionMode && effective.permissionMode !== permissionMode) {
    core.log.warn('Permission mode diagnostics mismatch, reconciling to managed session mode', {
      sessionId,
      managedMode: permissionMode,
      effectiveMode: effective.permissionMode,
    });
    restorePermissionMode(session);
  }
  // Reads the state anew, since `effective` was taken before the repairs above.
  return readModeState(session);
}

/** Puts the mode that the session keeps in force. */
export function restorePermissionMode({ id, permissionMode, previousPermissionMode }: ManagedSession): void {
  setPermissionMode(id, permissionMode ?? 'ask', { changedBy: 'restore' });
  if (previousPermissionMode) hydratePreviousPermissionMode(id, previousPermissionMode);
}

function announcePermissionMode(core: SessionCore, session: ManagedSession, permissionMode: PermissionMode): void {
  const event = { type: 'permission_mode_changed' as const, sessionId: session.id };
  // `permissionMode` stands after the spread, so the mode that was passed in wins over the one in
  // the state.
  core.sendEvent({ ...event, ...readModeState(session), permissionMode }, session.workspace.id);
}

function readModeState(session: ManagedSession): PermissionModeState {
  const state = getPermissionModeDiagnostics(session.id);
  const { permissionMode, previousPermissionMode, transitionDisplay, modeVersion, lastChangedAt } = state;
  // Not a mere read: the session takes over the previous mode from the state, so each caller also
  // updates the session.
  session.previousPermissionMode = previousPermissionMode;
  // An origin other than these three is reported as `unknown`.
  const changedBy = (['user', 'restore', 'system'] as const).find((origin) => origin === state.lastChangedBy);
  return {
    permissionMode,
    previousPermissionMode,
    transitionDisplay,
    modeVersion,
    changedBy: changedBy ?? 'unknown',
    changedAt: lastChangedAt,
  };
}

/** Whether the command was approved a short time ago, so that the agent has its answer. */
function approveFromMemory(core: SessionCore, session: ManagedSession, pending: PendingPermissionRequest): boolean {
  const { commandHash, request } = pending;
  const { requestId } = request;
  if (!commandHash || !hasActiveAdminRememberApproval(core, session.id, commandHash)) return false;
  // A remembered approval does not replace the broker. Each new request is resolved there under
  // its own id, and the prompt is shown if the broker refuses.
  const result = core.privilegedExecutionBroker.resolveApproval(requestId, true, { expectedCommandHash: commandHash });
  if (!result.ok || !session.agent) {
    const reason = result.ok ? 'no agent' : result.reason;
    core.log.warn(`Remember-window auto-approval skipped for ${requestId}: ${reason}`);
    return false;
  }
  core.pendingPermissionRequests.delete(requestId);
  const fields = { sessionId: session.id, requestId, commandHash };
  core.privilegedExecutionBroker.auditEvent('privileged_auto_approved_remember_window', fields);
  // `alwaysAllow` stays false, so the approval lasts no longer than the remembered window.
  session.agent.respondToPermission(requestId, true, false);
  return true;
}

function showPrompt(core: SessionCore, session: ManagedSession, pending: PendingPermissionRequest): void {
  // Marks the request as shown and notes who waits for the answer;
  // `resendPendingPermissionRequests` compares both values with the session's current ones.
  pending.prompt = { agent: session.agent, stopEpoch: session.stopEpoch };
  core.sendEvent({ type: 'permission_request', sessionId: session.id, request: pending.request }, session.workspace.id);
}

async function showPromptWithRisks(
  core: SessionCore,
  session: ManagedSession,
  pending: PendingPermissionRequest,
): Promise<void> {
  const { requestId, toolName, description, command } = pending.request;
  // Taken before the wait, because a stop or a new agent during the assessment can only be noticed
  // against the earlier values.
  const asked = { agent: session.agent, stopEpoch: session.stopEpoch };
  const risks = await core.ports.decisions.assessPermissionRisks(
    { toolName, description, command },
    core.decisionOptions(session),
  );
  // The request was answered or cleared during the wait, so nothing is left to show or deny. The
  // entry itself is compared, so another one under the same id would not pass for it.
  if (core.pendingPermissionRequests.get(requestId) !== pending) return;
  if (core.isLive(session) && isAskedStill(session, asked)) {
    if (risks?.length) pending.request.risks = risks;
    showPrompt(core, session, pending);
    return;
  }
  core.pendingPermissionRequests.delete(requestId);
  core.log.info(`Permission request ${requestId} dropped: stopped or rebuilt while risk badges were computed`);
  try {
    // Goes to the agent that asked, which may no longer be the session's agent. Nobody awaits this
    // function, so an error is caught and logged here.
    asked.agent?.respondToPermission(requestId, false, false);
  } catch (error) {
    core.log.warn(`Denying dropped permission request ${requestId} failed:`, error);
  }
}

/**
 * A new agent does not know the call, and a stop has ended the turn that made it; either one makes
 * the question void.
 */
function isAskedStill(session: ManagedSession, asked: NonNullable<PendingPermissionRequest['prompt']>): boolean {
  return session.agent === asked.agent && session.stopEpoch === asked.stopEpoch;
}

function hasActiveAdminRememberApproval(core: SessionCore, sessionId: string, commandHash: string): boolean {
  const key = adminRememberKey(sessionId, commandHash);
  const approval = core.adminRememberApprovals.get(key);
  if (!approval) return false;
  const { sourceRequestId, expiresAt } = approval;
  // The last millisecond still counts: a window of 10 minutes opened at 0 ends at 600000, so
  // 600000 passes and 600001 does not.
  if (Date.now() <= expiresAt) return true;
  // Windows have no timer; one that has run out is removed when its command is next asked for. As
  // it is gone then, its expiry is audited once.
  core.adminRememberApprovals.delete(key);
  const fields = { sessionId, commandHash, sourceRequestId, expiresAt };
  core.privilegedExecutionBroker.auditEvent('privileged_remember_window_expired', fields);
  return false;
}

function storeAdminRememberApproval(
  core: SessionCore,
  sessionId: string,
  commandHash: string,
  sourceRequestId: string,
  minutes: number,
): void {
  // Rounded down first, then kept between 1 and the maximum: 0.5 becomes 0 and then 1, and 10.9
  // becomes 10. NaN passes through both steps and is stopped by the check on `expiresAt`.
  const rememberForMinutes = Math.min(Math.max(Math.floor(minutes), 1), MAX_ADMIN_REMEMBER_MINUTES);
  const createdAt = Date.now();
  const expiresAt = createdAt + rememberForMinutes * 60_000;
  // Without an end the window would stay open for ever.
  if (!Number.isFinite(expiresAt)) return;
  // A new approval of the same command in the same session replaces the earlier window, so the
  // time is counted from the latest one.
  core.adminRememberApprovals.set(adminRememberKey(sessionId, commandHash), { createdAt, expiresAt, sourceRequestId });
  const fields = { sessionId, commandHash, sourceRequestId, rememberForMinutes, createdAt, expiresAt };
  core.privilegedExecutionBroker.auditEvent('privileged_remember_window_stored', fields);
}

/** One window for each command of each session. */
function adminRememberKey(sessionId: string, commandHash: string): string {
  return `${sessionId}:${commandHash}`;
}
