/*
 * Starts a new session from a chosen message of an existing one. findBranchPoint checks the
 * request against the stored source and throws before anything of the branch is written. What it
 * returns is later handed to copyToBranch along with the new session's own fields. That step moves
 * the messages over, copies the files they mention and saves the result, so the two have to run in
 * this order. The provider travels with the branch point, because Omni sessions also need their
 * turn anchors copied.
 */
import { constants } from 'node:fs';
import { copyFile, mkdir, readdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { type ResolvedBackendContext, resolveBackendContext } from '@orvik/shared/agent/backend/factory';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { CreateSessionOptions } from '@orvik/shared/protocol/session-records';
import { relocateBundleMessages } from '@orvik/shared/sessions/bundle';
import { emptyTokenUsage } from '@orvik/shared/sessions/jsonl';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { loadSession, saveSession } from '@orvik/shared/sessions/storage';
import type { SessionFields, StoredMessage, StoredSession } from '@orvik/shared/sessions/types';
import { normalizePath } from '@orvik/shared/utils/paths';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import type { SessionCore } from './core.ts';
import { copyOmniTurnAnchorsForBranch, getClaudeTurnAnchor, getOmniTurnAnchor } from './turn-anchors.ts';
import { isClaudeMessageUuid } from './turn-rules.ts';

/** Where a new session branches off another one. */
export interface BranchPoint {
  provider: ResolvedBackendContext['provider'];
  sourcePath: string;
  /** The source's messages up to and including the one at which it branches off. */
  messages: StoredMessage[];
  /** What the branch's file says of it. */
  fields: Pick<
    SessionFields,
    | 'branchFromMessageId'
    | 'branchFromSdkSessionId'
    | 'branchFromSessionPath'
    | 'branchFromSdkCwd'
    | 'branchFromSdkTurnId'
  >;
}

/** Undefined when no branch is wanted. `target` is what the branch will run on. */
export async function findBranchPoint(
  core: SessionCore,
  workspace: Workspace,
  { branchFromSessionId: sourceId, branchFromMessageId: messageId }: CreateSessionOptions,
  target: ResolvedBackendContext,
): Promise<BranchPoint | undefined> {
  // Neither id means an ordinary new session. Just one of them is a broken request and throws
  // below, so the caller doesn't get an unbranched session by mistake.
  if (!sourceId && !messageId) return undefined;
  if (!sourceId || !messageId) {
    core.log.warn('Branch validation failed: missing branchFromSessionId or branchFromMessageId');
    throw new Error('Invalid branch request: both branchFromSessionId and branchFromMessageId are required');
  }
  const { rootPath } = workspace;
  const live = core.sessions.get(sourceId);
  // Sessions in memory are found by id alone, so the workspace has to be compared here. One that
  // isn't in memory is loaded from this workspace's own root below.
  if (live && live.workspace.rootPath !== rootPath) {
    throw new Error('Invalid branch request: source session belongs to a different workspace');
  }
  // The source is read from disk next, so what a live session holds only in memory must be written
  // first. Otherwise the chosen message could be missing from the loaded copy.
  if (live) await core.saveNow(live);
  const source = loadSession(rootPath, sourceId);
  if (!source) throw new Error(`Invalid branch request: source session ${sourceId} not found`);

  const context = resolveBackendContext({
    sessionConnectionSlug: source.llmConnection,
    workspaceDefaultConnectionSlug: loadWorkspaceConfig(rootPath)?.defaults?.defaultLlmConnection,
    managedModel: source.model,
  });
  // The branch continues a conversation that the backend itself keeps, so the source's backend,
  // resolved from its stored connection and model, must match the target's.
  if (!isSameBackend(context, target)) {
    core.log.warn('Branch refused, the backends differ:', { source: describe(context), target: describe(target) });
    throw new Error(
      'Branching is only supported within the same provider/backend. Switch this panel connection and try again.',
    );
  }
  // The chosen message belongs to the branch: if it stands at index 4, slice(0, 5) keeps five
  // messages.
  const index = source.messages.findIndex(({ id }) => id === messageId);
  if (index === -1) throw new Error(`Invalid branch request: message ${messageId} not found in source session`);
  const { sdkSessionId, sdkCwd } = source;
  // The branch refers to the backend's conversation by this id, so a source without one is refused
  // even though its messages were found.
  if (!sdkSessionId) {
    throw new Error(
      'Cannot create branch yet: parent session SDK context is not initialized. Send one message in the parent session and try again.',
    );
  }
  const sourcePath = getSessionPath(rootPath, sourceId);
  core.log.info(`Branch validation succeeded: ${index + 1} messages of session ${sourceId}`);
  return {
    provider: context.provider,
    sourcePath,
    messages: source.messages.slice(0, index + 1),
    fields: {
      branchFromMessageId: messageId,
      branchFromSdkSessionId: sdkSessionId,
      branchFromSessionPath: sourcePath,
      branchFromSdkCwd: sdkCwd,
      branchFromSdkTurnId: findCutPoint(core, context.provider, { sourcePath, messageId, sdkSessionId }),
    },
  };
}

/** Fills a new session with the messages of its branch and the files that they name, and saves it. */
export async function copyToBranch(core: SessionCore, branch: BranchPoint, created: SessionFields) {
  const { sourcePath } = branch;
  const folder = getSessionPath(created.workspaceRootPath, created.id);
  const bundle = { sourceFolder: sourcePath, session: { messages: branch.messages } };
  // What waits to be sent waits in the source alone.
  const messages = relocateBundleMessages(bundle, folder).map(({ isQueued: _queued, ...message }) => message);
  // This needs the relocated messages, since it searches them for paths below the new folder. It
  // also comes before the save, so a failed copy rejects before the session is stored.
  await copyNamedFiles(messages, sourcePath, folder);
  // The branch fields are spread after the created ones and win over them. Token usage starts
  // empty instead of taking over the source's count.
  const session: StoredSession = { ...created, ...branch.fields, messages, tokenUsage: emptyTokenUsage() };
  await saveSession(session);
  if (branch.provider === 'omni') {
    // Message ids are kept in the branch, so the copied anchors still fit. Without them the
    // session is usable, and a later branch from it falls back to the full history, so a failure
    // is only logged.
    try {
      const ids = messages.map(({ id }) => id);
      copyOmniTurnAnchorsForBranch(sourcePath, folder, ids);
    } catch (error) {
      core.log.warn('Failed to copy Omni turn-anchors sidecar to branch:', error);
    }
  }
  return session;
}

/** The place in the backend's own conversation; without one the branch remembers all of it. */
function findCutPoint(
  core: SessionCore,
  provider: BranchPoint['provider'],
  { sourcePath, messageId, sdkSessionId }: { sourcePath: string; messageId: string; sdkSessionId: string },
): string | undefined {
  // Logs and yields undefined instead of throwing, so a missing or unusable anchor doesn't stop
  // the branch.
  const reject = (fault: string): undefined => {
    core.log.info(`${fault}: falling back to full-history fork for this branch`);
  };
  if (provider === 'omni') return getOmniTurnAnchor(sourcePath, messageId) ?? reject('Omni branch anchor missing');
  const anchor = getClaudeTurnAnchor(sourcePath, messageId);
  if (!anchor) return reject('Claude branch anchor missing');
  if (!isClaudeMessageUuid(anchor.sdkMessageUuid)) return reject('Claude branch anchor malformed');
  // A message uuid only means something within the SDK session it was recorded in. If the source
  // has since moved to another session, the anchor no longer applies.
  if (anchor.sdkSessionId !== sdkSessionId) return reject('Claude branch anchor lineage mismatch');
  return anchor.sdkMessageUuid;
}

/** `messages` name the files in the folder `to` already. */
async function copyNamedFiles(messages: readonly StoredMessage[], from: string, to: string): Promise<void> {
  // Splitting at the folder leaves pieces that each begin with a relative path. With the folder
  // `/b`, the text `see /b/files/a.png now` gives `see ` and `files/a.png now`; slice(1) drops
  // what precedes the first mention.
  const mentions = messages.flatMap((message) =>
    JSON.stringify(message)
      .split(jsonPath(`${to}/`))
      .slice(1),
  );
  if (mentions.length === 0) return;
  for (const entry of await readdir(from, { recursive: true, withFileTypes: true })) {
    const path = relative(from, join(entry.parentPath, entry.name));
    const text = jsonPath(path);
    // More text follows the path in a piece, so only its start is compared; a mention of
    // `notes.md.bak` thus also brings `notes.md` along. The source's session.jsonl is skipped
    // because the branch is saved with its own content.
    if (!entry.isFile() || path === 'session.jsonl' || !mentions.some((mention) => mention.startsWith(text))) continue;
    const copy = join(to, path);
    await mkdir(dirname(copy), { recursive: true });
    // Clones the file by copy-on-write where the file system can, and makes a plain copy
    // elsewhere.
    await copyFile(join(from, path), copy, constants.COPYFILE_FICLONE);
  }
}

/** A path as it stands in a message's JSON. */
function jsonPath(path: string): string {
  // Keeps JSON's escaping but strips the outer quotes, so a name such as `a"b` becomes `a\"b` and
  // is found inside the serialized message.
  return JSON.stringify(normalizePath(path)).slice(1, -1);
}

/**
 * The auth provider counts for Omni alone; for other providers a difference there doesn't prevent
 * a branch.
 */
function isSameBackend(a: ResolvedBackendContext, b: ResolvedBackendContext): boolean {
  const [one, other] = [describe(a), describe(b)];
  return (
    one.provider === other.provider &&
    one.providerType === other.providerType &&
    (one.provider !== 'omni' || one.omniAuthProvider === other.omniAuthProvider)
  );
}

function describe({ provider, connection }: ResolvedBackendContext) {
  // A context without a connection takes its provider as the type, so two such contexts match when
  // their providers do.
  const { providerType = provider, omniAuthProvider } = connection ?? {};
  return { provider, providerType, omniAuthProvider };
}
