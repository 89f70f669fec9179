import { PERMISSION_MODE_ORDER } from '@orvik/shared/agent/mode-types';
import type { SessionCommand } from '@orvik/shared/protocol/session-records';
import { z } from 'zod';
import type { SessionManager } from '../../sessions/SessionManager.ts';
import type { HandlerDeps } from '../deps.ts';
import { assertThinkingLevel } from '../utils.ts';

type Deps = Pick<HandlerDeps, 'sessionManager' | 'platform'>;
type Run = (deps: Deps, sessionId: string, command: unknown) => unknown;

const text = z.string();

const COMMANDS: Readonly<Record<SessionCommand['type'], Run>> = {
  flag: change({}, (sessions, id) => sessions.flagSession(id)),
  unflag: change({}, (sessions, id) => sessions.unflagSession(id)),
  archive: change({}, (sessions, id) => sessions.archiveSession(id)),
  unarchive: change({}, (sessions, id) => sessions.unarchiveSession(id)),
  rename: change({ name: text }, (sessions, id, { name }) => sessions.renameSession(id, name)),
  refreshTitle: change({}, (sessions, id) => sessions.refreshTitle(id)),
  markRead: change({}, (sessions, id) => sessions.markSessionRead(id)),
  markUnread: change({}, (sessions, id) => sessions.markSessionUnread(id)),
  setActiveViewing: change({ workspaceId: text }, (sessions, id, { workspaceId }) =>
    sessions.setActiveViewingSession(id, workspaceId),
  ),

  setSessionStatus: change({ state: text }, (sessions, id, { state }) => sessions.setSessionStatus(id, state)),
  setLabels: change({ labels: z.array(text) }, (sessions, id, { labels }) => sessions.setSessionLabels(id, labels)),
  setProjectId: change({ projectId: text.nullable() }, (sessions, id, { projectId }) =>
    sessions.setSessionProjectId(id, projectId),
  ),
  setKanbanColumn: change({ column: z.enum(['todo', 'in-progress', 'done']).nullable() }, (sessions, id, { column }) =>
    sessions.setKanbanColumn(id, column),
  ),

  setPermissionMode: change({ mode: z.unknown() }, (sessions, id, { mode }) => {
    const known = PERMISSION_MODE_ORDER.find((name) => name === mode);
    if (!known) {
      throw new Error(`Invalid permission mode: ${mode}. Valid values: ${PERMISSION_MODE_ORDER.join(', ')}`);
    }
    sessions.setSessionPermissionMode(id, known);
  }),
  setThinkingLevel: change({ level: z.unknown() }, (sessions, id, { level }) => {
    assertThinkingLevel(level);
    sessions.setSessionThinkingLevel(id, level);
  }),
  setConnection: change({ connectionSlug: text }, (sessions, id, { connectionSlug }) =>
    sessions.setSessionConnection(id, connectionSlug),
  ),
  setSources: change({ sourceSlugs: z.array(text) }, (sessions, id, { sourceSlugs }) =>
    sessions.setSessionSources(id, sourceSlugs),
  ),
  updateWorkingDirectory: change({ dir: text }, (sessions, id, { dir }) => sessions.updateWorkingDirectory(id, dir)),

  setPendingPlanExecution: change(
    { planPath: text, draftInputSnapshot: text.optional() },
    (sessions, id, { planPath, draftInputSnapshot }) =>
      sessions.setPendingPlanExecution(id, planPath, draftInputSnapshot),
  ),
  markCompactionComplete: change({}, (sessions, id) => sessions.markCompactionComplete(id)),
  markPendingPlanExecutionDispatched: change({}, (sessions, id) => sessions.markPendingPlanExecutionDispatched(id)),
  clearPendingPlanExecution: change({}, (sessions, id) => sessions.clearPendingPlanExecution(id)),

  // The session manager checks annotations whole.
  addAnnotation: change({ messageId: text, annotation: z.unknown() }, (sessions, id, { messageId, annotation }) =>
    sessions.addMessageAnnotation(id, messageId, annotation),
  ),
  removeAnnotation: change({ messageId: text, annotationId: text }, (sessions, id, { messageId, annotationId }) =>
    sessions.removeMessageAnnotation(id, messageId, annotationId),
  ),
  updateAnnotation: change(
    { messageId: text, annotationId: text, patch: z.unknown() },
    (sessions, id, { messageId, annotationId, patch }) =>
      sessions.updateMessageAnnotation(id, messageId, annotationId, patch),
  ),

  shareToViewer: change({}, (sessions, id) => sessions.shareToViewer(id)),
  updateShare: change({}, (sessions, id) => sessions.updateShare(id)),
  revokeShare: change({}, (sessions, id) => sessions.revokeShare(id)),

  showInFinder({ sessionManager, platform }, sessionId) {
    const path = sessionManager.getSessionPath(sessionId);
    if (path) platform.showItemInFolder?.(path);
  },
  copyPath({ sessionManager }, sessionId) {
    const path = sessionManager.getSessionPath(sessionId);
    return path ? { success: true, path } : { success: false };
  },
};

/** Makes one change of a session, which comes from a client unchecked. */
export function runSessionCommand(deps: Deps, sessionId: string, command: { type?: unknown }): unknown {
  const type = command?.type;
  if (!isCommandType(type)) throw new Error(`Unknown session command: ${JSON.stringify(command)}`);
  return COMMANDS[type](deps, sessionId, command);
}

function isCommandType(type: unknown): type is SessionCommand['type'] {
  return typeof type === 'string' && Object.hasOwn(COMMANDS, type);
}

function change<Fields extends z.ZodRawShape>(
  fields: Fields,
  run: (sessions: SessionManager, sessionId: string, command: z.infer<z.ZodObject<Fields>>) => unknown,
): Run {
  const schema = z.object(fields);
  return ({ sessionManager }, sessionId, command) => {
    const parsed = schema.safeParse(command);
    if (!parsed.success) throw new Error(`Invalid session command: ${z.prettifyError(parsed.error)}`);
    return run(sessionManager, sessionId, parsed.data);
  };
}
