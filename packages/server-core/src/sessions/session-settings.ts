/*
 * Changes the connection, model and working directory of a session while the server runs. Each
 * change is made to the session in memory, handed on for saving, and then announced to the
 * workspace's windows by an event. The transcript is loaded before a rule asks how far the session
 * has come, because that may be known from its file alone. A living agent is told of a new model
 * or directory directly.
 */
import { resolveSessionConnection } from '@orvik/shared/agent/backend/factory';
import { getLlmConnection } from '@orvik/shared/config/llm-storage';
import { invalidateContextFileCache } from '@orvik/shared/prompts/context-files';
import { messageOf } from '@orvik/shared/utils/errors';
import { assertQuenlowWorkingDirectoryAllowed } from '@orvik/shared/workspaces/external-working-directory';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { isValidWorkingDirectory } from '../utils/paths.ts';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import { resolveSupportsBranching } from './managed-session.ts';

/** Chooses the connection of a session that has no message yet. */
export async function setSessionConnection(
  core: SessionCore,
  sessionId: string,
  connectionSlug: string,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  // Callers return its result though it never comes back: that is how TypeScript learns that the
  // session exists after the check.
  const refuse = (reason: string): never => {
    core.log.warn(`setSessionConnection: ${reason}`);
    throw new Error(reason);
  };
  if (!session) return refuse(`Session ${sessionId} not found`);
  ensureMessagesLoaded(core, session);
  // An unreadable transcript may hold messages, so it counts as a session that has started.
  if (session.messages.length > 0 || session.transcriptUnreadable) {
    return refuse('Cannot change connection after session has started');
  }
  if (!getLlmConnection(connectionSlug)) return refuse(`LLM connection "${connectionSlug}" not found`);

  session.llmConnection = connectionSlug;
  await core.saveNow(session);
  core.log.info(`Connection of session ${sessionId} set to ${connectionSlug}`);
  // Worked out after the change, since the answer is to fit the new connection.
  const supportsBranching = resolveSupportsBranching(session);
  core.sendEvent({ type: 'connection_changed', sessionId, connectionSlug, supportsBranching }, session.workspace.id);
}

/** Null goes back to the default model. The connection counts only while the session has not settled on one. */
export async function updateSessionModel(
  core: SessionCore,
  sessionId: string,
  model: string | null,
  connectionSlug?: string,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // Whether the session has settled on a connection may stand in its file alone.
  ensureMessagesLoaded(core, session);
  session.model = model ?? undefined;
  if (connectionSlug && !session.connectionLocked) session.llmConnection = connectionSlug;
  await core.saveNow(session);

  // Read after the save, so an agent that was created meanwhile gets the new model as well.
  const { agent, llmConnection, workspace } = session;
  if (agent) {
    const defaults = loadWorkspaceConfig(workspace.rootPath)?.defaults;
    // The session's own model goes first, then the workspace's default, then that of the
    // connection. With null and a workspace default, the connection's is not looked at.
    const effective =
      model ?? defaults?.model ?? resolveSessionConnection(llmConnection, defaults?.defaultLlmConnection)?.defaultModel;
    // Without any the next turn's refresh gives it the right one.
    if (effective) agent.setModel(effective);
  }
  core.log.info(`Model of session ${sessionId} set to ${model ?? '(global config)'}`);
  core.sendEvent({ type: 'session_model_changed', sessionId, model }, workspace.id);
}

/** A path that can't be used is reported to the session's windows. */
export function updateWorkingDirectory(core: SessionCore, sessionId: string, path: string): void {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  const { workspace, agent } = session;
  const refuse = (error: string) => {
    core.log.warn(`Working directory refused for session ${sessionId}: ${path}: ${error}`);
    core.sendEvent({ type: 'working_directory_error', sessionId, error }, workspace.id);
  };
  let workingDirectory: string;
  try {
    // This check refuses by throwing and the next by its result; both end in the same event,
    // before anything in the session has changed.
    workingDirectory = assertQuenlowWorkingDirectoryAllowed(workspace.rootPath, path.trim());
  } catch (error) {
    refuse(messageOf(error));
    return;
  }
  const check = isValidWorkingDirectory(workingDirectory);
  if (!check.valid) {
    refuse(check.reason);
    return;
  }

  // Needed for the count of messages below: a session not yet loaded would look empty, and the
  // place of a conversation that has begun would move.
  ensureMessagesLoaded(core, session);
  session.workingDirectory = workingDirectory;
  invalidateContextFileCache(workingDirectory);
  core.ports.skills.invalidateSkillsCache();
  // A backend finds its conversation again only where it began.
  if (session.messages.length === 0 && !session.sdkSessionId && !agent) session.sdkCwd = workingDirectory;
  // An agent that exists follows to the new directory, even where the conversation's own place
  // stays behind.
  agent?.updateWorkingDirectory(workingDirectory);
  core.persistSession(session);
  core.log.info(`Working directory of session ${sessionId}: ${workingDirectory}`);
  core.sendEvent({ type: 'working_directory_changed', sessionId, workingDirectory }, workspace.id);
}
