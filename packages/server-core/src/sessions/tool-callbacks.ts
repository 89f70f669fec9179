/*
 * Builds the functions through which an agent's tools act on sessions, tasks, pages and project
 * notes, and starts further sessions for an agent. The callbacks hold on to the calling session
 * and find other sessions by id in `core.sessions`, comparing workspace ids. Ports supply the
 * parts for sources, decisions and pages; a part that comes back undefined is left out. Spawning
 * goes in a fixed order: settle the mode, create the child, narrow its mode if its folder is
 * wider, then read the files and send the prompt.
 */
import type { SpawnSessionRequest, SpawnSessionResult } from '@orvik/shared/agent/backend/types';
import { getPermissionMode } from '@orvik/shared/agent/mode-manager';
import { clampPermissionMode } from '@orvik/shared/agent/mode-types';
import { isPathWithinDirectory } from '@orvik/shared/agent/path-containment';
import type { PagesToolCallbacks } from '@orvik/shared/ports/pages';
import type { CreateTaskInput, CreateTaskResult, SessionScopedToolCallbacks } from '@orvik/shared/ports/session-tools';
import { appendProjectMemoryEntry } from '@orvik/shared/projects/memory';
import { loadProjectById } from '@orvik/shared/projects/storage';
import { messageOf } from '@orvik/shared/utils/errors';
import { type FileAttachment, readFileAttachment } from '@orvik/shared/utils/files';
import { resolveQuenlowSpawnWorkingDirectory } from '@orvik/shared/workspaces/external-working-directory';
import { getWorkspaceAllowedDirs, validateFilePath } from '../utils/file-access.ts';
import { validateArchiveTarget } from './archive-guards.ts';
import { listBackgroundTasks } from './background-tasks.ts';
import { broadcastPagesChanged } from './broadcasts.ts';
import type { SessionCore } from './core.ts';
import { createSession } from './create.ts';
import { isAttendedSession, type ManagedSession } from './managed-session.ts';
import { archiveSession, setSessionStatus, unarchiveSession } from './metadata.ts';
import { setSessionPermissionMode } from './permissions.ts';
import { sendMessage } from './send.ts';
import {
  describeBackgroundTask,
  describeSession,
  listSessionPage,
  resolveLabels,
  resolveStatus,
} from './session-lookups.ts';
import { activateSourceInSession, setSessionSources } from './session-sources.ts';
import { applyTaskLabel, setSessionLabels } from './task-binding.ts';
import { notifyConfigFileChange } from './workspace-watch.ts';

/**
 * What the tools of a session's agent can do here. Everything is looked up when a tool calls, not before, and no tool
 * reaches beyond the session's workspace.
 */
export function buildSessionToolCallbacks(core: SessionCore, session: ManagedSession): SessionScopedToolCallbacks {
  const { sources, decisions } = core.ports;
  const { rootPath } = session.workspace;
  // Passed as functions, so that the port sees the pool and the slugs as they are at the time of a
  // call.
  const mcpSources = sources.buildMcpSourceToolCallbacks(
    () => session.mcpPool,
    () => session.enabledSourceSlugs,
  );
  const decide = decisions.buildDecisionToolCallbacks(core.decisionOptions(session));
  const pages = buildPagesCallbacks(core, session);

  // Without an id this is the caller's own session. A session of another workspace gives undefined
  // just as an unknown id does, so the agent cannot tell the two apart.
  const find = (sessionId = session.id) => {
    const found = core.sessions.get(sessionId);
    return found?.workspace.id === session.workspace.id ? found : undefined;
  };
  const findOrFail = (sessionId = session.id) => {
    const found = find(sessionId);
    if (!found) throw new Error(`Session ${sessionId} not found in this workspace`);
    return found;
  };
  return {
    setSessionLabelsFn: async (sessionId, labels) => setSessionLabels(core, findOrFail(sessionId).id, labels),
    setSessionStatusFn: async (sessionId, status) => setSessionStatus(core, findOrFail(sessionId).id, status),
    archiveSessionFn: async (sessionId, archived) => {
      // Looked up without the workspace filter, because `validateArchiveTarget` gets the caller's
      // workspace id and judges a missing or foreign target itself. It has to throw before
      // anything is changed.
      const target = core.sessions.get(sessionId);
      validateArchiveTarget(target, { callerWorkspaceId: session.workspace.id, sessionId, archived });
      await (archived ? archiveSession : unarchiveSession)(core, sessionId);
    },
    createTaskFn: (input) => createTask(core, session, input),
    // `async` turns the errors that `appendProjectMemory` throws at once into a rejected promise.
    appendProjectMemoryFn: async ({ note }) => appendProjectMemory(session, note),
    ...(pages && { pages }),
    ...(mcpSources && { mcpSources }),
    ...(decide && { decide }),
    getSessionInfoFn: (sessionId) => {
      const found = find(sessionId);
      return found ? describeSession(found) : null;
    },
    listSessionsFn: (options) => {
      // Filtered before paging, so that the total also counts this workspace alone.
      const sessions = [...core.sessions.values()].filter(({ workspace }) => workspace.id === session.workspace.id);
      return listSessionPage(sessions, options);
    },
    listBackgroundTasksFn: (sessionId) => {
      const found = find(sessionId);
      return found ? listBackgroundTasks(core, found.id).map(describeBackgroundTask) : [];
    },
    resolveLabelsFn: (labels) => resolveLabels(rootPath, labels),
    resolveStatusFn: (status) => resolveStatus(rootPath, status),
    sendAgentMessageFn: async (sessionId, message, files) => {
      const attachments = readAttachments(core, session, files);
      // Refuses a foreign session before anything is sent. The state must be read before
      // `sendMessage`, because the message itself can start a turn and the target would then look
      // busy.
      const { isProcessing: targetBusy } = findOrFail(sessionId);
      await sendMessage(core, sessionId, message, { attachments });
      return { delivery: targetBusy ? 'queued' : 'delivered', targetBusy };
    },
    activateSourceInSessionFn: (slug) => activateSourceInSession(core, session, slug),
  };
}

/**
 * Starts another session for the agent, with the agent's own settings where it asks for no others, and never with more
 * rights. Does not wait for the answer.
 */
export async function spawnSession(
  core: SessionCore,
  session: ManagedSession,
  request: SpawnSessionRequest,
): Promise<SpawnSessionResult> {
  const { id: callerId, workspace } = session;
  core.log.info(`Session ${callerId} spawns a session: ${request.name ?? '(unnamed)'}`);
  // The caller's mode at this moment is the upper limit. With `ask`, a request for `allow-all`
  // becomes `ask`, while a request for `safe` stays as it is.
  const ceiling = getPermissionMode(callerId);
  const permissionMode = clampPermissionMode(request.permissionMode, ceiling);
  if (request.permissionMode && request.permissionMode !== permissionMode) {
    core.log.warn(
      `Spawned session gets mode ${permissionMode} instead of ${request.permissionMode}: session ${callerId} has ${ceiling}`,
    );
  }
  // `??` falls back only on null and undefined, so an empty list of labels or sources is kept as
  // the agent's choice. A child of an unattended session is marked unattended too, since nobody is
  // there to answer its questions.
  const child = await createSession(core, workspace.id, {
    name: request.name,
    llmConnection: request.llmConnection ?? session.llmConnection,
    model: request.model ?? session.model,
    enabledSourceSlugs: request.enabledSourceSlugs ?? session.enabledSourceSlugs,
    permissionMode,
    thinkingLevel: request.thinkingLevel ?? session.thinkingLevel,
    labels: request.labels ?? session.labels,
    projectId: request.projectId ?? session.projectId,
    workingDirectory: resolveQuenlowSpawnWorkingDirectory(
      workspace.rootPath,
      session.workingDirectory,
      request.workingDirectory,
    ),
    parentSessionId: callerId,
    ...(!isAttendedSession(session) && { unattended: true }),
  });
  // What a guarded session writes in its folder is not judged, so a wider folder would be more rights.
  if (permissionMode === 'guarded' && !isPathWithinDirectory(folderOf(child), folderOf(session))) {
    // The folder is known for certain only once the child exists, and the mode must change before
    // the prompt is sent, so that the first turn already runs under it. A guarded caller in
    // `/tmp/work` that asks for `/tmp` gets a child in `ask`.
    setSessionPermissionMode(core, child.id, 'ask');
  }
  const attachments = readAttachments(core, session, request.attachments, request.workingDirectory);
  // Nobody awaits this promise, so a failure is caught here and logged. The child stays, and the
  // agent has been told `started` by then or will be.
  sendMessage(core, child.id, request.prompt, { attachments }).catch((error: unknown) => {
    core.log.error(`First message of spawned session ${child.id} failed:`, error);
  });
  // Read from the child and not from the request, so that the agent learns which connection and
  // model were really taken.
  const { id: sessionId, name, llmConnection: connection, model } = child;
  return { sessionId, name: name ?? request.name ?? sessionId, status: 'started', connection, model };
}

/**
 * A session without a working directory counts as working in the root of its workspace.
 */
function folderOf({
  workingDirectory,
  workspaceRootPath,
}: Pick<ManagedSession, 'workingDirectory' | 'workspaceRootPath'>) {
  return workingDirectory ?? workspaceRootPath;
}

/** Files that are missing or that the agent may not hand on are left out. */
function readAttachments(
  core: SessionCore,
  { id, workspace }: ManagedSession,
  files: SpawnSessionRequest['attachments'] = [],
  workingDirectory?: string,
): FileAttachment[] | undefined {
  const allowed = [...getWorkspaceAllowedDirs(workspace.id), ...(workingDirectory ? [workingDirectory] : [])];
  const attachments: FileAttachment[] = [];
  for (const { path, name } of files) {
    try {
      // What is read is the path that the check returns, not the one given. A refusal throws, and
      // since each file has its own `try`, the others still go through.
      const attachment = readFileAttachment(validateFilePath(path, allowed));
      if (attachment) attachments.push(name ? { ...attachment, name } : attachment);
      else core.log.warn(`Attachment of session ${id} not found: ${path}`);
    } catch (error) {
      core.log.warn(`Attachment of session ${id} blocked: ${path}: ${messageOf(error)}`);
    }
  }
  // With no file left the result is undefined, so the message goes out like one that never had
  // files.
  return attachments.length > 0 ? attachments : undefined;
}

function buildPagesCallbacks(core: SessionCore, { workspace }: ManagedSession): PagesToolCallbacks | undefined {
  const { id: workspaceId, rootPath: workspaceRootPath } = workspace;
  const { pages } = core.ports;
  return pages.buildPagesToolCallbacks({
    workspaceId,
    workspaceRootPath,
    log: (line) => core.log.info(line),
    onPagesMutated: async (slug) => {
      // The path is relative to the workspace root. The pages are loaded after the change, so the
      // broadcast carries the new list.
      notifyConfigFileChange(core, workspaceRootPath, `pages/${slug}/page.json`);
      broadcastPagesChanged(core, workspaceId, pages.loadWorkspacePages(workspaceRootPath));
    },
    // Looked up at each call; where no such function is set, nothing happens.
    onContentChanged: (slug) => core.enqueuePageThumbnailFn?.({ workspaceId, workspaceRootPath, slug }),
  });
}

/** Writes the task down without running it. */
async function createTask(
  core: SessionCore,
  session: ManagedSession,
  input: CreateTaskInput,
): Promise<CreateTaskResult> {
  const { tasks, sources, skills } = core.ports;
  const { id: workspaceId, rootPath } = session.workspace;
  const { title, description, acceptanceCriteria, workingDirectory, model, llmConnection } = input;
  const project = tasks.resolveCreateTaskProjectId(input.projectId, session.projectId);
  // Settled before parsing, because the slug is the id of the spec. If `paint` is taken, the port
  // has to find another one.
  const id = tasks.uniqueTaskSlug(title, new Set(tasks.listTaskSlugs(rootPath)));
  // Unknown slugs lead to a warning only and stay in the spec.
  const warnings = [
    ...warnOfUnknown('sources', input.sources, () =>
      sources.loadWorkspaceSources(rootPath).map(({ config }) => config.slug),
    ),
    ...warnOfUnknown('skills', input.skills, () => skills.loadAllSkills(rootPath).map(({ slug }) => slug)),
  ];
  // Optional fields are left out when they have no value, rather than set to undefined. The
  // description serves twice, as the goal and as the prompt of the single node `main`.
  const parsed = tasks.parseTaskSpec({
    id,
    title,
    goal: description,
    ...(acceptanceCriteria && { acceptance_criteria: acceptanceCriteria }),
    ...(project && { project }),
    ...(workingDirectory && { cwd: workingDirectory }),
    ...(input.sources?.length && { sources: input.sources }),
    ...(input.skills?.length && { skills: input.skills }),
    ...((model || llmConnection) && { defaults: { ...(model && { model }), ...(llmConnection && { llmConnection }) } }),
    nodes: [{ id: 'main', title, prompt: description }],
  });
  // Throws before a session or task is made, with all parse errors in one message.
  if (!parsed.success) throw new Error(`Invalid task spec: ${parsed.errors.join('; ')}`);
  // The port gets these few functions, bound to `core`, instead of `core` itself.
  const host = {
    createSession: (workspace: string, options: Parameters<typeof createSession>[2]) =>
      createSession(core, workspace, options),
    applyTaskLabel: (sessionId: string) => applyTaskLabel(core, sessionId),
    setSessionSources: (sessionId: string, slugs: string[]) => setSessionSources(core, sessionId, slugs),
  };
  const task = await tasks.createTaskFromSpec(host, workspaceId, rootPath, parsed.spec);
  // `warnings` stands after the spread, so the joined list replaces the port's own instead of
  // being overwritten by it.
  return { ...task, warnings: [...warnings, ...task.warnings] };
}

function warnOfUnknown(
  kind: 'sources' | 'skills',
  wanted: readonly string[] = [],
  listKnown: () => string[],
): string[] {
  // Returns before `listKnown` is called, so sources or skills are not loaded for a task that
  // names none.
  if (wanted.length === 0) return [];
  const known = new Set(listKnown());
  const unknown = wanted.filter((slug) => !known.has(slug));
  if (unknown.length === 0) return [];
  return [`Unknown ${kind} (kept in the spec, but they don't exist in this workspace): ${unknown.join(', ')}`];
}

function appendProjectMemory({ id, name, projectId, workspace }: ManagedSession, note: string) {
  if (!projectId) throw new Error('This session is not bound to a project.');
  // A session can hold the id of a project that cannot be loaded, so having an id is not enough.
  const project = loadProjectById(workspace.rootPath, projectId);
  if (!project) throw new Error(`Project ${projectId} not found.`);
  // A line break in the name would split the heading, so each run of white space becomes one
  // space: "Fix  the\nlogin" turns into "Fix the login". An empty name gives way to the id.
  const author = (name || id).replace(/\s+/g, ' ').trim();
  const heading = `${new Date().toISOString()} — ${author}`;
  return appendProjectMemoryEntry(workspace.rootPath, project.config.slug, heading, note);
}
