/*
 * Carries a session out of one workspace and into another, either whole as a bundle or light as
 * its settings plus a summary written by a small model. Both exports first pass through
 * prepareExport, which refuses unsuitable sessions and saves the rest. The light import builds on
 * createSession and then attaches the summary to the live session. The bundle import validates,
 * picks an id, writes the folder and only then registers the session in core.sessions and
 * announces it. A fork and a move share that path and differ in the id and in the header fields
 * they override.
 */
import { existsSync, rmSync } from 'node:fs';
import {
  createBackendFromResolvedContext,
  resolveBackendContext,
  resolveSessionConnection,
} from '@orvik/shared/agent/backend/factory';
import { parsePermissionMode } from '@orvik/shared/agent/mode-types';
import { generateConversationSummary } from '@orvik/shared/agent/titles';
import { getMiniModel, type LlmProviderType } from '@orvik/shared/config/llm-connections';
import { getLlmConnection, getLlmConnections } from '@orvik/shared/config/llm-storage';
import { getDefaultSummarizationModel } from '@orvik/shared/config/models';
import { assertQuenlowManagedPath } from '@orvik/shared/config/paths';
import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import { THINKING_LEVEL_IDS } from '@orvik/shared/config/thinking-levels';
import type { TokenUsage } from '@orvik/shared/protocol/messages';
import type {
  ImportSessionResult,
  RemoteSessionTransferPayload,
  Session,
} from '@orvik/shared/protocol/session-records';
import {
  relocateBundleMessages,
  type SessionBundle,
  serializeSession,
  validateBundle,
} from '@orvik/shared/sessions/bundle';
import { createSessionHeader, emptyTokenUsage, storedToMessage, writeSessionJsonl } from '@orvik/shared/sessions/jsonl';
import { ensureSessionDir, getSessionFilePath, getSessionPath } from '@orvik/shared/sessions/paths';
import { generateSessionId } from '@orvik/shared/sessions/storage';
import type { SessionFields, StoredSession } from '@orvik/shared/sessions/types';
import { restoreFiles } from '@orvik/shared/utils/bundle-files';
import { expandPath } from '@orvik/shared/utils/paths';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { z } from 'zod';
import { conversationOf } from './agent-creation.ts';
import type { SessionCore } from './core.ts';
import { createSession, notifySessionCreated, registerSession } from './create.ts';
import { ensureMessagesLoaded } from './load.ts';
import { createManagedSession, type ManagedSession } from './managed-session.ts';
import { canonicalLabels } from './metadata.ts';

/** The whole session; null, with a log line, for one that is at work or can't be read. */
export async function exportSession(
  core: SessionCore,
  sessionId: string,
  workspaceId: string,
): Promise<SessionBundle | null> {
  // The save inside prepareExport has to come first: serializeSession gets a root path and an id,
  // not the live object.
  const session = await prepareExport(core, sessionId, workspaceId, 'session');
  if (!session) return null;
  const bundle = serializeSession(session.workspace.rootPath, sessionId);
  if (!bundle) core.log.error(`[dispatch] Failed to serialize session ${sessionId}`);
  return bundle;
}

/** Its settings and a summary by a small model; null, with a log line, for a session at work or without a conversation. */
export async function exportRemoteSessionTransfer(
  core: SessionCore,
  sessionId: string,
  workspaceId: string,
): Promise<RemoteSessionTransferPayload | null> {
  const session = await prepareExport(core, sessionId, workspaceId, 'remote transfer');
  if (!session) return null;
  // No error is caught here, so a rejected summary call reaches the caller; only an empty or
  // absent summary turns into null.
  const summary = await generateRemoteTransferSummary(core, session);
  if (!summary) {
    core.log.error(`[dispatch] Failed to generate remote transfer summary for ${sessionId}`);
    return null;
  }
  // Read after the summary has been awaited, so a setting changed in the meantime goes out with
  // its new value.
  const { name, sessionStatus, labels, permissionMode } = session;
  return { sourceSessionId: sessionId, name, sessionStatus, labels, permissionMode, summary };
}

/**
 * Settings may be null or absent, but the summary is trimmed before its length is checked, so one
 * of blanks alone is refused. Keys not listed here, such as sourceSessionId, are dropped by the
 * parse.
 */
const transferPayload = z.object({
  name: z.string().nullish(),
  permissionMode: z.string().nullish(),
  sessionStatus: z.string().nullish(),
  labels: z.array(z.string()).nullish(),
  summary: z.string().trim().min(1),
});

/** Begins a session whose agent hears the summary before the first message. */
export async function importRemoteSessionTransfer(
  core: SessionCore,
  workspaceIdOrName: string,
  payload: unknown,
): Promise<Session & { sessionId: string }> {
  const parsed = transferPayload.safeParse(payload);
  if (!parsed.success) throw new Error('Invalid remote session transfer payload');
  const { name, permissionMode, sessionStatus, labels, summary } = parsed.data;
  // The schema lets null through for each setting; here it becomes undefined, so that
  // createSession sees a setting that was not given.
  const created = await createSession(core, workspaceIdOrName, {
    name: name ?? undefined,
    permissionMode: permissionMode ?? undefined,
    sessionStatus: sessionStatus ?? undefined,
    labels: labels ?? undefined,
  });
  // What createSession returns is a record for the caller. The fields below must go on the live
  // object in the map, since that is what gets saved.
  const session = core.sessions.get(created.id);
  if (!session) throw new Error(`Transferred session ${created.id} was not created`);
  // The false flag marks the summary as not yet handed to the agent.
  const transfer = { transferredSessionSummary: summary, transferredSessionSummaryApplied: false };
  Object.assign(session, transfer);
  // Awaited, so the summary has been saved before the caller learns the id.
  await core.saveNow(session);
  return { ...created, ...transfer, sessionId: created.id };
}

/**
 * Makes a session of a bundle: a copy that is independent of its source, or the same session in another place. In one
 * step, so that nobody meets half a session; a failure leaves nothing behind.
 */
export function importSession(
  core: SessionCore,
  workspaceIdOrName: string,
  bundle: unknown,
  mode: 'fork' | 'move',
): ImportSessionResult {
  core.log.info(`[import] Starting import: workspace ${workspaceIdOrName}, mode ${mode}`);
  // Also narrows the type: from here on the unknown value counts as a SessionBundle.
  if (!validateBundle(bundle)) throw new Error('Invalid session bundle');
  const workspace = getWorkspaceByNameOrId(workspaceIdOrName);
  if (!workspace) throw new Error(`Workspace ${workspaceIdOrName} not found`);
  const { rootPath } = workspace;
  // Throws if id or createdAt has the wrong type; other bad fields just go missing. It runs before
  // a folder exists, so there is nothing to undo.
  const header = importedHeader.parse(bundle.session.header);
  // Both paths come from the bundle and are checked in either mode, although a fork later drops
  // the working directory.
  for (const path of [header.workingDirectory, bundle.branchInfo?.sdkCwd]) {
    if (path) assertQuenlowManagedPath(expandPath(path));
  }
  // A move keeps the id, so links between the session and its id stay intact, but that id may
  // already be taken here. A fork draws a new one.
  const id = mode === 'move' ? header.id : newSessionId(core, rootPath);
  // Looks in memory and on disk, and must come before the folder is made: the catch below deletes
  // that folder with all its content, which would otherwise hit a session that was already there.
  if (core.sessions.has(id) || existsSync(getSessionPath(rootPath, id))) {
    throw new Error(`Session ${id} already exists in target workspace`);
  }

  const warnings: string[] = [];
  const folder = ensureSessionDir(rootPath, id);
  let session: ManagedSession;
  try {
    // The order of the spreads matters. The header comes first, the fields of the mode override
    // it, and the values of this workspace win over both. A header with another sdkCwd or
    // workspaceRootPath therefore has no effect.
    const stored: StoredSession = {
      ...header,
      ...(mode === 'fork' ? forkedFields(core, rootPath, header, bundle) : movedFields(core, header, warnings)),
      id,
      workspaceRootPath: rootPath,
      sdkCwd: folder,
      lastUsedAt: Date.now(),
      labels: canonicalLabels(core, rootPath, header.labels),
      tokenUsage: header.tokenUsage ?? emptyTokenUsage(),
      // What waited to be sent waits in no queue here.
      messages: relocateBundleMessages(bundle, folder).map(({ isQueued: _queued, ...message }) => message),
    };
    // The folder must exist by now, and the session file is written after this.
    restoreFiles(folder, bundle.files);
    // Last, so that no file of the bundle can take its place.
    writeSessionJsonl(getSessionFilePath(rootPath, id), stored);
    // Built from the same stored object that was just written, so memory and disk start out equal.
    // The messages are handed over at once, hence messagesLoaded.
    session = createManagedSession(core, workspace, createSessionHeader(stored), {
      messages: stored.messages.map(storedToMessage),
      messagesLoaded: true,
      workingDirectory: stored.workingDirectory,
    });
  } catch (error) {
    // Safe to remove as a whole because the check above made sure that the folder was not there
    // before this import.
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  // Missing sources do not stop the import. Their warning goes in front of one about the
  // connection that movedFields may have added.
  const missing = findMissingSources(core, rootPath, header.enabledSourceSlugs);
  if (missing.length > 0) warnings.unshift(`Sources not available in target workspace: ${missing.join(', ')}`);

  // Registered before it is announced, so whoever reacts to the notice can find the session in the
  // map.
  registerSession(core, session);
  notifySessionCreated(core, workspace.id, id);
  core.log.info(`[import] Complete: session ${id} with ${bundle.files.length} files`, warnings);
  // The warnings key is left out altogether when there are none.
  return { sessionId: id, ...(warnings.length > 0 && { warnings }) };
}

/**
 * The catch turns a failed check into undefined instead of failing the whole header: a name of 42
 * is read as no name. Fields that are not wrapped in this still throw.
 */
const optional = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);
/**
 * A mode for which parsePermissionMode gives null becomes undefined, the same as a mode that is
 * absent.
 */
const permissionMode = z.string().transform((mode) => parsePermissionMode(mode) ?? undefined);

/** What an imported session keeps of its header. A value of a wrong kind counts as missing. */
const importedHeader = z.object({
  id: z.string(),
  createdAt: z.number(),
  lastMessageAt: optional(z.number()),
  name: optional(z.string()),
  isFlagged: optional(z.boolean()),
  permissionMode: optional(permissionMode),
  previousPermissionMode: optional(permissionMode),
  sessionStatus: optional(z.string()),
  labels: optional(z.array(z.string())),
  enabledSourceSlugs: optional(z.array(z.string())),
  model: optional(z.string()),
  hidden: optional(z.boolean()),
  transferredSessionSummary: optional(z.string()),
  transferredSessionSummaryApplied: optional(z.boolean()),
  tokenUsage: optional(z.custom<TokenUsage>(isTokenUsage)),
  sdkSessionId: optional(z.string()),
  llmConnection: optional(z.string()),
  connectionLocked: optional(z.boolean()),
  thinkingLevel: optional(z.enum(THINKING_LEVEL_IDS)),
  workingDirectory: optional(z.string()),
});

type ImportedHeader = z.infer<typeof importedHeader>;

/** A copy goes its own way: what makes sense on the source alone is left out. */
function forkedFields(
  core: SessionCore,
  rootPath: string,
  { llmConnection, sdkSessionId }: ImportedHeader,
  { branchInfo }: SessionBundle,
): Partial<SessionFields> {
  // The keys set to undefined are needed: spread over the header in importSession, they erase the
  // source's values. Leaving a key out would let the source's value through. Branch fields are
  // added only if the bundle has branchInfo.
  const fields: Partial<SessionFields> = {
    thinkingLevel: undefined,
    workingDirectory: undefined,
    llmConnection: undefined,
    sdkSessionId: undefined,
    connectionLocked: false,
    ...(branchInfo && {
      branchFromSdkSessionId: branchInfo.sdkSessionId,
      branchFromSdkTurnId: branchInfo.sdkTurnId,
      branchFromSdkCwd: branchInfo.sdkCwd,
    }),
  };
  // The slug is looked up among the connections configured here. One that is unknown gives no
  // provider type, and then no compatible connection is searched for.
  const providerType = llmConnection ? getLlmConnection(llmConnection)?.providerType : undefined;
  const compatible = providerType && findCompatibleLlmConnection(rootPath, providerType);
  // Resuming needs both a conversation id and a connection of the same provider type. The
  // connection may have another slug than in the source, so the slug found here is stored, and
  // connectionLocked stays false.
  if (compatible && sdkSessionId) {
    core.log.info(`[import] Fork: keeping conversation ${sdkSessionId} for resuming on ${compatible}`);
    return { ...fields, sdkSessionId, llmConnection: compatible };
  }
  if (llmConnection) {
    const type = providerType ?? 'unknown';
    core.log.info(`[import] Fork: no compatible ${type} connection — clearing, will use summary context`);
  }
  return fields;
}

/**
 * Returns just the fields that differ from the header, which keeps the rest in importSession. The
 * warnings array belongs to the caller and is added to in place.
 */
function movedFields(
  core: SessionCore,
  { llmConnection, workingDirectory }: ImportedHeader,
  warnings: string[],
): Partial<SessionFields> {
  // A missing directory stays undefined instead of being expanded.
  const fields = { workingDirectory: workingDirectory && expandPath(workingDirectory) };
  if (!llmConnection) {
    core.log.info('[import] No LLM connection in bundle — will use default');
    return fields;
  }
  // The connection resolves here, so the header's own slug and lock stay in force.
  if (resolveSessionConnection(llmConnection)) return fields;
  warnings.push(`LLM connection "${llmConnection}" not found in target — session will use default`);
  // The lock goes together with the connection, since it belonged to the one that is missing here.
  return { ...fields, llmConnection: undefined, connectionLocked: false };
}

/** Slug of a connection of the given kind, the workspace's default one if it is. */
function findCompatibleLlmConnection(rootPath: string, providerType: LlmProviderType): string | undefined {
  // With connections a and b of the right type, a default of b gives b, a default of another type
  // gives a, and no match at all gives undefined.
  const defaultSlug = loadWorkspaceConfig(rootPath)?.defaults?.defaultLlmConnection;
  const compatible = getLlmConnections().filter((connection) => connection.providerType === providerType);
  return (compatible.find(({ slug }) => slug === defaultSlug) ?? compatible[0])?.slug;
}

/**
 * An absent list counts as empty and returns before the workspace's sources are loaded. The result
 * keeps the order of the header.
 */
function findMissingSources(core: SessionCore, rootPath: string, slugs: readonly string[] = []): string[] {
  if (slugs.length === 0) return [];
  const known = new Set(core.ports.sources.loadWorkspaceSources(rootPath).map(({ config }) => config.slug));
  return slugs.filter((slug) => !known.has(slug));
}

/** Sessions of all workspaces share one map. */
function newSessionId(core: SessionCore, rootPath: string): string {
  // generateSessionId is told about one workspace only, so its id may belong to a session of
  // another one in the map; then a new id is drawn.
  const id = generateSessionId(rootPath);
  return core.sessions.has(id) ? newSessionId(core, rootPath) : id;
}

/**
 * Five numbers are required and further keys are allowed. If one is missing, say costUsd, the
 * header loses its whole token usage and importSession starts from emptyTokenUsage.
 */
function isTokenUsage(value: unknown): boolean {
  const counts = z.looseObject({
    inputTokens: z.number(),
    outputTokens: z.number(),
    totalTokens: z.number(),
    contextTokens: z.number(),
    costUsd: z.number(),
  });
  return counts.safeParse(value).success;
}

/** The session, saved, if it may leave: only one of the caller's workspace in which no turn runs. */
async function prepareExport(
  core: SessionCore,
  sessionId: string,
  workspaceId: string,
  what: string,
): Promise<ManagedSession | undefined> {
  // The checks run in order and the first that fails logs its own warning. The text in what serves
  // these log lines alone.
  const session = core.sessions.get(sessionId);
  if (!session) {
    core.log.warn(`[dispatch] Cannot export ${what}: ${sessionId} not found`);
  } else if (session.workspace.id !== workspaceId) {
    core.log.warn(`[dispatch] Session ${sessionId} does not belong to workspace ${workspaceId}`);
  } else if (session.isProcessing) {
    core.log.warn(`[dispatch] Cannot export ${what} ${sessionId}: still processing`);
  } else {
    // The wait ensures that the disk holds the current state before an export reads it.
    await core.saveNow(session);
    return session;
  }
  return undefined;
}

/** Asked of an agent that lives only so long: the session's own conversation stays as it is. */
async function generateRemoteTransferSummary(core: SessionCore, session: ManagedSession): Promise<string | undefined> {
  // Messages may not be in memory yet, and conversationOf reads session.messages, so the load has
  // to come first.
  ensureMessagesLoaded(core, session);
  const messages = conversationOf(session.messages);
  // Leaves before an agent is created; the export then logs the failure and returns null.
  if (messages.length === 0) return undefined;

  const { workspace, workingDirectory, sdkCwd, model, llmConnection, permissionMode, previousPermissionMode } = session;
  const { rootPath } = workspace;
  const defaults = loadWorkspaceConfig(rootPath)?.defaults;
  // The session's own connection and model are passed along with the workspace defaults, the model
  // falling back to the default one when the session has none.
  const context = resolveBackendContext({
    sessionConnectionSlug: llmConnection,
    workspaceDefaultConnectionSlug: defaults?.defaultLlmConnection,
    managedModel: model ?? defaults?.model,
  });
  const { connection } = context;
  // Without a connection, or for one without a small model, the general summarization model is
  // used.
  const miniModel = (connection && getMiniModel(connection)) || getDefaultSummarizationModel();
  // The agent gets an id of its own, such as abc-remote-transfer-summary for session abc, while
  // working directory, connection and permission modes are those of the session.
  const agent = createBackendFromResolvedContext(
    context,
    {
      workspace,
      ports: core.ports,
      session: {
        id: `${session.id}-remote-transfer-summary`,
        workspaceRootPath: rootPath,
        createdAt: Date.now(),
        lastUsedAt: Date.now(),
        ...{ workingDirectory, sdkCwd, model, llmConnection, permissionMode, previousPermissionMode },
      },
      miniModel,
      envOverrides: { ORVIK_WORKSPACE_PATH: rootPath, ANTHROPIC_DEFAULT_HAIKU_MODEL: miniModel },
      isHeadless: true,
    },
    core.createClaudeAgent,
  );
  try {
    // Brings the credentials of the session's own connection.
    await agent.postInit();
    // The await is needed: returning the bare promise would run the finally block, and destroy the
    // agent, while the summary was still being written.
    return await generateConversationSummary(messages, (prompt) => agent.runMiniCompletion(prompt));
  } finally {
    // Also runs when postInit fails, so the agent does not outlive the call.
    agent.destroy();
  }
}
