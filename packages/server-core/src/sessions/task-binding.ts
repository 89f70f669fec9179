/*
 * Changes the metadata that ties a session to a task: its labels, project, board column, node
 * count and the task itself. The setters find the session, change it in memory and leave the rest
 * to saveMetadata, which writes it to disk and sends the events; for an unknown session they do
 * nothing. Binding changes several fields in one go and collects their events for a single save.
 * Task labels are shared between a parent session and its children, and are given through
 * setSessionLabels like other labels.
 */
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { listLabels } from '@orvik/shared/labels/storage';
import { ensureTaskItemLabel, findTaskItemLabelId } from '@orvik/shared/labels/task-labels';
import { extractLabelId } from '@orvik/shared/labels/values';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import type { KanbanColumn } from '@orvik/shared/sessions/types';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import { type ManagedSession, resolveSupportsBranching } from './managed-session.ts';
import { canonicalLabels } from './metadata.ts';
import { setSessionPermissionMode } from './permissions.ts';
import { updateSessionModel, updateWorkingDirectory } from './session-settings.ts';
import { forgetHeldMetadata, notifySessionFileChange, setMetadataWriteGuard } from './workspace-watch.ts';

/**
 * Taken from the event's own type, so the changes that are built here can't drift from what the
 * protocol allows.
 */
type SessionMetadataChanges = Extract<SessionEvent, { type: 'session_metadata_changed' }>['changes'];

/** What a session takes over from the task to which it is bound. Absent fields stay as they are. */
export interface TaskBindingReconcile {
  name?: string | undefined;
  /** Null: no project. */
  projectId?: string | null | undefined;
  workingDirectory?: string | undefined;
  model?: string | undefined;
  /**
   * Ignored when the session's connection is locked.
   */
  llmConnection?: string | undefined;
  permissionMode?: PermissionMode | undefined;
}

export async function setSessionLabels(core: SessionCore, sessionId: string, labels: string[]): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // Both the session and the event get the canonical list, which can differ from the one that was
  // passed in.
  const canonical = canonicalLabels(core, session.workspace.rootPath, labels);
  session.labels = canonical;
  forgetHeldMetadata(session, 'labels');
  await saveMetadata(core, session, { before: [{ type: 'labels_changed', sessionId, labels: canonical }] });
}

export async function setSessionProjectId(
  core: SessionCore,
  sessionId: string,
  projectId: string | null,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // On the session "no project" is undefined, while the event keeps the null, which tells windows
  // that the project was cleared.
  session.projectId = projectId ?? undefined;
  forgetHeldMetadata(session, 'projectId');
  await saveMetadata(core, session, { before: [{ type: 'project_id_changed', sessionId, projectId }] });
}

/** Null puts the session into the board's default column. */
export async function setKanbanColumn(
  core: SessionCore,
  sessionId: string,
  column: KanbanColumn | null,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.kanbanColumn = column ?? undefined;
  forgetHeldMetadata(session, 'kanbanColumn');
  // Sent only after the save, unlike the events for labels and project, which go out ahead of it.
  await saveMetadata(core, session, { after: [changed(sessionId, { kanbanColumn: column })] });
}

export async function setTaskNodeCount(core: SessionCore, sessionId: string, taskNodeCount: number): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  session.taskNodeCount = taskNodeCount;
  await saveMetadata(core, session, { after: [changed(sessionId, { taskNodeCount })] });
}

/**
 * Gives the session the label of its task: its own, else its parent's, else a new one, which the parent gets too.
 * Resolves to the label's id, which need not be the one that its name suggests.
 */
export async function applyTaskLabel(
  core: SessionCore,
  sessionId: string,
  options: { parentSessionId?: string | undefined } = {},
): Promise<{ labelId: string } | undefined> {
  const session = core.sessions.get(sessionId);
  if (!session) return undefined;
  const { rootPath } = session.workspace;
  // A session that has its task label already is left untouched, so calling this again saves
  // nothing and sends nothing.
  const own = findTaskItemLabelId(session.labels, listLabels(rootPath));
  if (own) return { labelId: own };

  // With an id that no session has, parent stays undefined, and a new label is then named after
  // the session itself.
  const parent = core.sessions.get(options.parentSessionId ?? '');
  let labelId = parent && findTaskItemLabelId(parent.labels, listLabels(rootPath));
  if (!labelId) {
    // The parent's name comes first, so the label is about the task as a whole. Without any name
    // it is made from "task".
    labelId = ensureTaskItemLabel(rootPath, (parent ?? session).name || 'task').itemId;
    // The parent gets the new label so that later children find it there. The first child of a
    // parent creates the label, and a second one takes it over through the lookup above.
    if (parent) await addLabel(core, parent, labelId);
  }
  await addLabel(core, session, labelId);
  return { labelId };
}

/** Makes the hidden session that wrote a task's specification the task's own. False: it can't be. */
export async function adoptGeneratedTaskOrchestrator(
  core: SessionCore,
  sessionId: string,
  taskSlug: string,
  reconcile: TaskBindingReconcile,
): Promise<boolean> {
  const session = core.sessions.get(sessionId);
  // Refuses only an ordinary session. An unknown one, or one that has a task already, goes on to
  // bindExistingSessionToTask, which decides on both.
  if (session && !session.taskSlug && !session.taskDraft) {
    core.log.warn(`Cannot adopt session ${sessionId} for task ${taskSlug}: it is no draft`);
    return false;
  }
  return bindExistingSessionToTask(core, sessionId, taskSlug, reconcile);
}

/** Binds any session to a task. False for a session of another task: none is ever moved. */
export async function bindExistingSessionToTask(
  core: SessionCore,
  sessionId: string,
  taskSlug: string,
  reconcile: TaskBindingReconcile,
): Promise<boolean> {
  const session = core.sessions.get(sessionId);
  if (!session) {
    core.log.warn(`Cannot bind session ${sessionId} to task ${taskSlug}: session not found`);
    return false;
  }
  if (session.taskSlug) {
    // Binding again to the same task succeeds without changing anything; the values in reconcile
    // aren't applied a second time.
    if (session.taskSlug === taskSlug) return true;
    core.log.warn(`Cannot bind session ${sessionId} to task ${taskSlug}: it belongs to ${session.taskSlug}`);
    return false;
  }
  ensureMessagesLoaded(core, session);
  const { name, llmConnection, projectId, model, workingDirectory, permissionMode } = reconcile;
  const changes: SessionMetadataChanges = { taskDraft: false, taskSlug };
  // The event holds this same changes object, not a copy, so a projectId that is added to it
  // further down is still part of the event.
  const events: SessionEvent[] = [changed(sessionId, changes)];
  // Set before the first wait, so a second binding that arrives meanwhile finds the session taken.
  session.taskSlug = taskSlug;
  session.taskDraft = false;
  // Undefined leaves the project alone and null clears it, so the test must be for undefined and
  // not for a falsy value.
  if (projectId !== undefined) {
    session.projectId = projectId ?? undefined;
    changes.projectId = projectId;
    forgetHeldMetadata(session, 'projectId');
  }
  if (name && name !== session.name) {
    session.name = name;
    forgetHeldMetadata(session, 'name');
    events.push({ type: 'name_changed', sessionId, name });
  }
  if (llmConnection && !session.connectionLocked && llmConnection !== session.llmConnection) {
    session.llmConnection = llmConnection;
    // Worked out after the assignment, because the function gets only the session and has to see
    // its new connection.
    const supportsBranching = resolveSupportsBranching(session);
    events.push({ type: 'connection_changed', sessionId, connectionSlug: llmConnection, supportsBranching });
  }
  // Comes after the connection, so the model is changed on a session that has the new one already.
  // The model, directory and permission mode go through their own functions and add nothing to the
  // events collected here.
  if (model && model !== session.model) await updateSessionModel(core, sessionId, model);
  if (workingDirectory && workingDirectory !== session.workingDirectory) {
    updateWorkingDirectory(core, sessionId, workingDirectory);
  }
  if (permissionMode && permissionMode !== session.permissionMode) {
    setSessionPermissionMode(core, sessionId, permissionMode);
  }
  // One save covers the fields set above. The events follow it in the order they were collected:
  // the binding first, then name and connection.
  await saveMetadata(core, session, { after: events });
  core.log.info(`Session ${sessionId} belongs to task ${taskSlug}`, reconcile);
  return true;
}

/**
 * Compares ids rather than whole entries, so an entry that the session has for this label is
 * replaced instead of doubled. The label goes to the end: a and b plus a gives b, a.
 */
async function addLabel(core: SessionCore, session: ManagedSession, labelId: string): Promise<void> {
  const others = (session.labels ?? []).filter((entry) => extractLabelId(entry) !== labelId);
  await setSessionLabels(core, session.id, [...others, labelId]);
}

function changed(sessionId: string, changes: SessionMetadataChanges): SessionEvent {
  return { type: 'session_metadata_changed', sessionId, changes };
}

/** Saves a change that a person, an agent or a task made, and tells windows of it before or after it is on disk. */
async function saveMetadata(
  core: SessionCore,
  session: ManagedSession,
  events: { before?: SessionEvent[]; after?: SessionEvent[] },
): Promise<void> {
  const send = (event: SessionEvent) => core.sendEvent(event, session.workspace.id);
  // Set before saveNow touches the file. The notice about the file change comes last, when the new
  // content has been saved.
  setMetadataWriteGuard(session);
  events.before?.forEach(send);
  // If the save rejects, the events meant for afterwards and the notice are not sent, while the
  // earlier ones are out already.
  await core.saveNow(session);
  events.after?.forEach(send);
  notifySessionFileChange(core, session);
}
