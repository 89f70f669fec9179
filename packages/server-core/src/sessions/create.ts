/*
 * Turns a set of options into a session that is stored on disk, held in memory and announced.
 * Settings and the branch point are worked out first, so an unknown workspace, permission mode or
 * project throws before a session is stored. Then the stored record gets its id, a managed session
 * is built on it, empty or with the messages of a branch, and registration puts it into
 * core.sessions, where it can be looked up. The task label and the event come last, because both
 * go by the id.
 */
import {
  type ResolvedBackendContext,
  resolveBackendContext,
  resolveSessionConnection,
} from '@orvik/shared/agent/backend/factory';
import {
  PERMISSION_MODE_ORDER,
  type PermissionMode,
  parsePermissionMode,
  toCanonicalPermissionMode,
} from '@orvik/shared/agent/mode-types';
import { getMiniModel } from '@orvik/shared/config/llm-connections';
import { getDefaultThinkingLevel, getWorkspaceByNameOrId, loadConfigDefaults } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { normalizeThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { loadProjectById } from '@orvik/shared/projects/storage';
import type { LoadedProject } from '@orvik/shared/projects/types';
import type { CreateSessionOptions, Session } from '@orvik/shared/protocol/session-records';
import { createSessionHeader, storedToMessage } from '@orvik/shared/sessions/jsonl';
import {
  createSession as createStoredSession,
  deleteSession as deleteStoredSession,
} from '@orvik/shared/sessions/storage';
import type { SessionFields } from '@orvik/shared/sessions/types';
import { messageOf } from '@orvik/shared/utils/errors';
import { assertQuenlowWorkingDirectoryAllowed } from '@orvik/shared/workspaces/external-working-directory';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import type { WorkspaceSessionDefaults } from '@orvik/shared/workspaces/types';
import { getOrCreateAgent } from './agent-creation.ts';
import { type BranchPoint, copyToBranch, findBranchPoint } from './branching.ts';
import type { SessionCore } from './core.ts';
import { createManagedSession, type ManagedSession, managedToSession } from './managed-session.ts';
import { canonicalLabels } from './metadata.ts';
import { restorePermissionMode } from './permissions.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';
import { applyTaskLabel } from './task-binding.ts';
import { pickExternalMetadata } from './workspace-watch.ts';

/**
 * Creates a session, or a branch of another one. What the options leave open comes from the workspace's defaults, then from
 * the application's.
 */
export async function createSession(
  core: SessionCore,
  workspaceIdOrName: string,
  options: CreateSessionOptions = {},
  { emitCreatedEvent = true }: { emitCreatedEvent?: boolean | undefined } = {},
): Promise<Session> {
  const workspace = getWorkspaceByNameOrId(workspaceIdOrName);
  if (!workspace) throw new Error(`Workspace ${workspaceIdOrName} not found`);
  const settings = resolveSettings(core, workspace, options);
  // Needs the resolved context, and runs before storeNewSession so that a branch point that is
  // refused leaves no stored session behind.
  const branch = await findBranchPoint(core, workspace, options, settings.context);
  const created = await storeNewSession(core, workspace, options, settings);

  // Laid over the stored record. storeNewSession passes on neither model, connection nor thinking
  // level, and just the source slugs of the options, so slugs from the workspace's defaults come
  // in here. The connection is set when the options name one; a default that was resolved is not
  // pinned to the session. Its messages are complete from the start, hence messagesLoaded.
  const overrides: Partial<ManagedSession> = {
    permissionMode: settings.permissionMode,
    workingDirectory: settings.workingDirectory,
    model: settings.context.resolvedModel || undefined,
    llmConnection: options.llmConnection || undefined,
    thinkingLevel: settings.thinkingLevel,
    enabledSourceSlugs: settings.enabledSourceSlugs,
    systemPromptPreset: options.systemPromptPreset,
    messagesLoaded: true,
    ...(options.unattended && { unattended: true }),
  };
  const session = branch
    ? await createBranch(core, workspace, branch, created, overrides)
    : createManagedSession(core, workspace, created, overrides);

  // Must come before the label, since applyTaskLabel is given the id and not the session. A branch
  // gets here after its agent is ready, so one that failed is not registered.
  registerSession(core, session);
  // The branch's agent may have told of its conversation before anything could be saved.
  if (branch) core.persistSession(session);
  if (options.applyTaskLabel) {
    // The session is already stored and registered, so a label that fails is logged and the caller
    // still gets the session.
    try {
      await applyTaskLabel(core, session.id, { parentSessionId: options.parentSessionId });
    } catch (error) {
      core.log.warn('Failed to apply Task label to new session:', error);
    }
  }
  // A caller that passes false for emitCreatedEvent gets no event from here and can send it later
  // with notifySessionCreated.
  if (emitCreatedEvent) notifySessionCreated(core, workspace.id, session.id);
  return managedToSession(session, { messages: session.messages });
}

/** From here on the session is found by its id. */
export function registerSession(core: SessionCore, session: ManagedSession): void {
  const { id, permissionMode, labels, isFlagged, sessionStatus, name, workspace } = session;
  restorePermissionMode(session);
  session.fileMetadata = pickExternalMetadata(session);
  core.sessions.set(id, session);
  // Gives the automation system the session's starting values; deleteSession takes the entry out
  // again. A workspace without such a system is skipped.
  core.automationSystems
    .get(workspace.rootPath)
    ?.setInitialSessionMetadata(id, { permissionMode, labels, isFlagged, sessionStatus, sessionName: name });
}

export function notifySessionCreated(core: SessionCore, workspaceId: string, sessionId: string): void {
  core.sendEvent({ type: 'session_created', sessionId }, workspaceId);
}

interface NewSessionSettings
  extends Pick<SessionFields, 'thinkingLevel' | 'enabledSourceSlugs' | 'workingDirectory' | 'projectId'> {
  permissionMode: PermissionMode;
  /** What the session runs on. */
  context: ResolvedBackendContext;
}

/**
 * Settings fall through from the options to the workspace's defaults, and permission mode and
 * thinking level go on to the application's. With no thinking level in either of the first two,
 * getDefaultThinkingLevel() decides.
 */
function resolveSettings(core: SessionCore, workspace: Workspace, options: CreateSessionOptions): NewSessionSettings {
  const { rootPath } = workspace;
  const defaults = loadWorkspaceConfig(rootPath)?.defaults ?? {};
  const permissionMode =
    readPermissionMode(options.permissionMode) ??
    defaults.permissionMode ??
    loadConfigDefaults().workspaceDefaults.permissionMode;
  const context = resolveBackendContext({
    sessionConnectionSlug: options.llmConnection,
    workspaceDefaultConnectionSlug: defaults.defaultLlmConnection,
    managedModel: chooseModel(options, defaults),
  });
  // Comes before the directory, which may be the project's. The chosen directory is then checked
  // against the workspace's root, whether it was asked for or is a default; if there is none, the
  // check is skipped.
  const project = findProject(core, workspace, options);
  const directory = chooseWorkingDirectory(options.workingDirectory, project, defaults);
  return {
    permissionMode,
    context,
    thinkingLevel:
      normalizeThinkingLevel(options.thinkingLevel) ??
      normalizeThinkingLevel(defaults.thinkingLevel) ??
      getDefaultThinkingLevel(),
    enabledSourceSlugs: options.enabledSourceSlugs ?? defaults.enabledSourceSlugs,
    workingDirectory: directory && assertQuenlowWorkingDirectoryAllowed(rootPath, directory),
    projectId: project?.config.id,
  };
}

/**
 * An empty value counts as not given and lets the defaults decide. An unknown one throws, since a
 * silent fallback could run the session with other permissions than were asked for.
 */
function readPermissionMode(value: string | undefined): PermissionMode | undefined {
  if (!value) return undefined;
  const mode = parsePermissionMode(value);
  if (mode) return mode;
  const valid = PERMISSION_MODE_ORDER.map(toCanonicalPermissionMode).join(', ');
  throw new Error(`Invalid permission mode: ${value}. Valid values: ${valid}`);
}

/** "fast" and "default" stand for models of the connection. */
function chooseModel(options: CreateSessionOptions, defaults: WorkspaceSessionDefaults): string | undefined {
  const wanted = options.model || defaults.model;
  // A concrete name passes as it is. So does undefined, which leaves the model to
  // resolveBackendContext.
  if (wanted !== 'fast' && wanted !== 'default') return wanted;
  const connection = resolveSessionConnection(options.llmConnection, defaults.defaultLlmConnection);
  // Without a connection both words give nothing here, and the workspace's model steps in: "fast"
  // in the options, no connection and a default of "m1" end in "m1".
  const model = connection && wanted === 'fast' ? getMiniModel(connection) : connection?.defaultModel;
  return model || defaults.model;
}

/** The one that is asked for must exist; a parent's may be gone. */
function findProject(
  core: SessionCore,
  workspace: Workspace,
  { projectId, parentSessionId }: CreateSessionOptions,
): LoadedProject | undefined {
  // An id in the options wins over the project of the parent, which is looked up among the
  // sessions in memory.
  const wanted = projectId || core.sessions.get(parentSessionId ?? '')?.projectId;
  const project = wanted ? loadProjectById(workspace.rootPath, wanted) : null;
  // Tests projectId and not wanted: an inherited project that is gone leaves the new session
  // without one instead of stopping its creation.
  if (projectId && !project) throw new Error(`Project ${projectId} not found in workspace ${workspace.id}`);
  return project ?? undefined;
}

/**
 * "none" gives no directory, even if the project has one. "user_default", like no request, takes
 * the project's directory and then the workspace's. Other values are taken as they are.
 */
function chooseWorkingDirectory(
  requested: string | undefined,
  project: LoadedProject | undefined,
  defaults: WorkspaceSessionDefaults,
): string | undefined {
  if (requested === 'none') return undefined;
  if (requested && requested !== 'user_default') return requested;
  return project?.config.workingDirectory || defaults.workingDirectory || undefined;
}

async function storeNewSession(
  core: SessionCore,
  { rootPath }: Workspace,
  options: CreateSessionOptions,
  { permissionMode, workingDirectory, projectId }: NewSessionSettings,
): Promise<SessionFields> {
  const fields = {
    name: options.name,
    permissionMode,
    workingDirectory,
    hidden: options.hidden,
    sessionStatus: options.sessionStatus,
    labels: canonicalLabels(core, rootPath, options.labels),
    isFlagged: options.isFlagged,
    projectId,
    parentSessionId: options.parentSessionId,
    taskSlug: options.taskSlug,
    taskRunId: options.taskRunId,
    taskNodeId: options.taskNodeId,
    taskDraft: options.taskDraft,
    enabledSourceSlugs: options.enabledSourceSlugs,
  };
  // core.sessions holds sessions of several workspaces under bare ids, so an id that is new in
  // this folder may be taken already. Registering it would then replace the other session in the
  // map; the loop goes on until an id is free.
  for (;;) {
    const created = await createStoredSession(rootPath, fields);
    // The store knows the ids of this workspace only.
    if (!core.sessions.has(created.id)) return created;
    // Removes the record just made, in this workspace's folder, so that a rejected id leaves no
    // empty session on disk.
    await deleteStoredSession(rootPath, created.id);
  }
}

/** A branch whose agent can't continue the source's conversation leaves nothing behind. */
async function createBranch(
  core: SessionCore,
  workspace: Workspace,
  branch: BranchPoint,
  created: SessionFields,
  overrides: Partial<ManagedSession>,
): Promise<ManagedSession> {
  // Declared outside the try so that the catch can tell how far things got: while it is undefined,
  // copying failed and there is no runtime to dispose of.
  let session: ManagedSession | undefined;
  try {
    const stored = await copyToBranch(core, branch, created);
    // The branch fields follow the overrides and so win over them. The header is made from the
    // copy, not from the empty record, so it fits the copied messages.
    session = createManagedSession(core, workspace, createSessionHeader(stored), {
      ...overrides,
      messages: stored.messages.map(storedToMessage),
      branchContextStrategy: 'sdk-fork',
      branchSeedApplied: true,
    });
    // The agent is started now and not at the first message, so that a conversation which can't be
    // continued shows while the branch can still be taken back.
    const agent = await getOrCreateAgent(core, session);
    await agent.ensureBranchReady();
    return session;
  } catch (error) {
    core.log.error(`Creation of branch ${created.id} failed:`, error);
    // The runtime goes before the files, so that no agent is left working for a session whose
    // folder is gone.
    if (session) await disposeManagedAgentRuntime(core, session, 'failed branch');
    await deleteStoredSession(workspace.rootPath, created.id);
    // Stops createSession before registration, so there is neither an entry in core.sessions nor
    // an event for the failed branch.
    throw new Error(`Could not create branch: ${messageOf(error)}`, { cause: error });
  }
}
