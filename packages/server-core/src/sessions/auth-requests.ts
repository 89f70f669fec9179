/*
 * Lets an agent stop its turn to ask for a source's credentials or a sign-in, and lets it go on
 * once the user has answered. A question becomes a card in the messages plus a pending request on
 * the session. A typed answer is stored first and then settles the card, while a finished sign-in
 * settles the cards of the sessions waiting for it; both end in completeAuthRequest, which sends
 * the agent a message about the outcome. The card's status in the messages and pendingAuthRequest
 * are the shared state that keeps a request from being settled twice. The code also works out the
 * environment that carries a connection's credentials to agent processes.
 */
import { serializeHeaderCredential } from '@orvik/session-tools-core/api-auth';
import { isolateClaudeEnv, resolveAuthEnvVars } from '@orvik/shared/config/claude-auth-env';
import { getDefaultLlmConnection, getLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { CredentialType } from '@orvik/shared/credentials/types';
import type { CredentialInputResponse, Message, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import { messageOf } from '@orvik/shared/utils/errors';
import { extractWorkspaceSlugFromPath } from '@orvik/shared/utils/workspace-slug';
import { appendMessage } from './append-message.ts';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import { expireAgentsOfConnection } from './runtime-config.ts';
import { sendAcknowledged } from './send-acknowledged.ts';
import { handOffTurn } from './turn-end.ts';

/** How a credential card or a sign-in ended. */
export interface AuthCompletionResult {
  requestId: string;
  sourceSlug: string;
  success: boolean;
  cancelled?: boolean | undefined;
  /**
   * Shown on the card and told to the agent, which reads "Unknown error" when there is none.
   */
  error?: string | undefined;
  email?: string | undefined;
  /**
   * Only text for the card, the event and the agent's message; the session's own workspace is read
   * from the session.
   */
  workspace?: string | undefined;
}

/** A card that started a sign-in or joined it. */
export interface BoundAuthRequest {
  sessionId: string;
  authRequestId: string;
}

/**
 * The source's name is put behind the text, as in "OAuth authentication for CRM". The Record type
 * demands a text for each request type, so a new type does not compile without one.
 */
const CARD_TEXTS: Readonly<Record<SourceAuthRequest['type'], string>> = {
  credential: 'Authentication required for',
  oauth: 'OAuth authentication for',
  'oauth-google': 'Sign in with Google for',
  'oauth-slack': 'Sign in with Slack for',
  'oauth-microsoft': 'Sign in with Microsoft for',
};

/** The agent needs the user to enter a source's credentials or to sign in; the turn ends with the question. */
export function onAuthRequest(core: SessionCore, session: ManagedSession, request: SourceAuthRequest): void {
  core.log.info(`Auth request in session ${session.id}: ${request.type} for ${request.sourceSlug}`);
  // Appended as pending, which is the status findOpenCard looks for. The details of the input form
  // are added for typed credentials only.
  const message = appendMessage(core, session, {
    role: 'auth-request',
    content: `${CARD_TEXTS[request.type]} ${request.sourceName}`,
    authRequestId: request.requestId,
    authRequestType: request.type,
    authSourceSlug: request.sourceSlug,
    authSourceName: request.sourceName,
    authStatus: 'pending',
    ...(request.type === 'credential' && {
      authCredentialMode: request.mode,
      authLabels: request.labels,
      authDescription: request.description,
      authHint: request.hint,
      authHeaderName: request.headerName,
      authHeaderNames: request.headerNames,
      authSourceUrl: request.sourceUrl,
      authPasswordRequired: request.passwordRequired,
    }),
  });
  // Replaces an earlier request that is still unanswered. The earlier card stays open in the
  // messages and can be settled by its id without touching this one.
  session.pendingAuthRequest = request;
  // Comes before the event, so that clients see the turn end first and the question after it.
  handOffTurn(core, session, 'auth_request');
  core.sendEvent({ type: 'auth_request', sessionId: session.id, message, request }, session.workspace.id);
  core.persistSession(session);
}

/** Takes the user's answer to a card. False when the session does not wait for it, or not any more. */
export async function respondToCredential(
  core: SessionCore,
  sessionId: string,
  requestId: string,
  response: CredentialInputResponse,
): Promise<boolean> {
  const session = core.sessions.get(sessionId);
  const request = session?.pendingAuthRequest;
  // An unknown session, an answered card and a card replaced by a newer one all end here, before
  // anything is stored.
  if (!session || request?.requestId !== requestId) {
    core.log.warn(`Cannot respond to credential - no pending request for ${requestId}`);
    return false;
  }
  core.log.info(`Credential response for ${requestId}: cancelled=${response.cancelled === true}`);
  // Before the first wait: a second answer to the card finds nothing.
  session.pendingAuthRequest = undefined;
  const { sourceSlug } = request;
  // Saving reports a failure as text and does not throw, so a failed save settles the card like
  // the other outcomes. A cancelled card skips the store.
  const failure = response.cancelled ? undefined : await acceptCredential(core, session, request, response);
  // The pending request is already cleared, so the card is now found by its open message alone.
  await completeAuthRequest(core, sessionId, {
    requestId,
    sourceSlug,
    success: !response.cancelled && failure === undefined,
    cancelled: response.cancelled,
    error: failure,
  });
  // True means that the answer was taken, even if saving it failed or the user cancelled.
  return true;
}

/** Settles a card, and lets the agent go on with a message that says how it went. */
export async function completeAuthRequest(
  core: SessionCore,
  sessionId: string,
  result: AuthCompletionResult,
): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return core.log.warn(`Cannot complete auth request - session ${sessionId} not found`);
  // The card is searched for in the messages, so they have to be loaded before the lookup.
  ensureMessagesLoaded(core, session);

  const { requestId, sourceSlug, success, cancelled, error, email, workspace } = result;
  const card = findOpenCard(session, requestId);
  const isPending = session.pendingAuthRequest?.requestId === requestId;
  // Either trace of the request is enough to go on. With neither, it was settled earlier, and a
  // second message to the agent would start it again for nothing.
  if (!card && !isPending) return core.log.info(`Auth request ${requestId} was settled before`);
  if (card) {
    const authStatus = success ? 'completed' : cancelled ? 'cancelled' : 'failed';
    // Changes the message in place. Leaving the pending status is what makes a repeated result for
    // the same id find no open card.
    Object.assign(card, { authStatus, authError: error, authEmail: email, authWorkspace: workspace });
  }
  // A result for an older request must not clear a newer one that the user has yet to answer.
  if (isPending) session.pendingAuthRequest = undefined;
  const outcome = { requestId, success, cancelled, error, email, workspace };
  core.sendEvent({ type: 'auth_completed', sessionId, ...outcome }, session.workspace.id);

  if (success && sourceSlug) {
    const enabled = session.enabledSourceSlugs ?? [];
    if (!enabled.includes(sourceSlug)) {
      // Builds a new list, so an array that others may hold is not changed under them.
      session.enabledSourceSlugs = [...enabled, sourceSlug];
      core.log.info(`Auto-enabled source ${sourceSlug} in session ${sessionId} after auth`);
    }
    // Done even if the source was enabled before, since new credentials make an earlier pause in
    // token refreshes pointless.
    session.tokenRefreshManager.clearCooldown(sourceSlug);
  }
  core.persistSession(session);
  // The first wait in this function. All the state above is settled and handed to persistence by
  // then, so a caller that doesn't await the result can still rely on the card being closed when
  // the call returns.
  await sendAcknowledged(core, sessionId, formatAuthResultMessage(result));
  core.log.info(`Auth request completed for ${sourceSlug}: ${success ? 'success' : 'failed'}`);
}

/** After a sign-in: resumes every session of the workspace that waits for the source, and returns their ids. */
export function completeAuthRequestsForSource(
  core: SessionCore,
  workspaceId: string,
  sourceSlug: string,
  result: Partial<AuthCompletionResult>,
  boundRequests: readonly BoundAuthRequest[],
): string[] {
  // Holds one card for each session; if a session is listed twice, the last one counts.
  const bound = new Map(boundRequests.map(({ sessionId, authRequestId }) => [sessionId, authRequestId]));
  const resumed: string[] = [];
  // Walks over a copy, so that sessions added or removed meanwhile do not change the walk.
  for (const session of [...core.sessions.values()]) {
    if (session.workspace.id !== workspaceId) continue;
    // Applies to every session of the workspace, waiting or not, because the sign-in renewed the
    // source for all of them.
    session.tokenRefreshManager.clearCooldown(sourceSlug);
    const requestId = findWaitingRequest(session, sourceSlug, bound.get(session.id));
    if (!requestId) continue;
    resumed.push(session.id);
    // Not awaited, so one session's turn does not hold up the others, and a failure is logged for
    // that session alone. Its id is returned either way. Fields in the given result override the
    // ones before them, success included.
    completeAuthRequest(core, session.id, { requestId, sourceSlug, success: true, ...result }).catch(
      (error: unknown) => {
        core.log.error(`Failed to resume session ${session.id} after ${sourceSlug} sign-in:`, error);
      },
    );
  }
  return resumed;
}

/**
 * What the processes of a Claude agent need to reach a connection, the default one without a slug. For the environment of
 * such a process alone, never for this one's: a variable without a value is blank, so that nothing is inherited.
 */
export async function resolveConnectionEnvironment(
  core: SessionCore,
  connectionSlug?: string,
): Promise<Record<string, string>> {
  const slug = connectionSlug ?? getDefaultLlmConnection();
  if (!slug) core.log.warn('No LLM connection is set up');
  const connection = slug ? getLlmConnection(slug) : null;
  if (!connection) {
    if (slug) core.log.error(`No LLM connection found for slug: ${slug}`);
    // A missing connection does not reject: the caller gets the same variables without values, and
    // the log tells why.
    return isolateClaudeEnv({});
  }
  const { getValidClaudeOAuthToken } = core.ports.signIns;
  // The token getter is handed over as a bare function, so an implementation of the port cannot
  // count on its own "this" here.
  const auth = await resolveAuthEnvVars(connection, getCredentialManager(), getValidClaudeOAuthToken);
  if (auth.success) return isolateClaudeEnv(auth.envVars);
  core.log.error(`Auth resolution failed for ${slug}: ${auth.warning}`);
  return isolateClaudeEnv({});
}

/** The user set up a connection anew, or chose another default: agents must not go on with old credentials. */
export async function reinitializeAuth(core: SessionCore, connectionSlug?: string): Promise<void> {
  // Agents of other connections are kept. The next request for an agent of this one creates a new
  // agent with the new credentials.
  if (connectionSlug) expireAgentsOfConnection(core, connectionSlug);
  // Tells the log at once when the connection has no usable credentials.
  await resolveConnectionEnvironment(core, connectionSlug);
}

/** Stores what the user entered. Returns why that failed. */
async function acceptCredential(
  core: SessionCore,
  session: ManagedSession,
  { mode, headerName, sourceSlug }: SourceAuthRequest,
  response: CredentialInputResponse,
): Promise<string | undefined> {
  const { id, rootPath } = session.workspace;
  const { value = '', username, password, headers = {} } = response;
  // All three forms are built before one is chosen, so each must cope with fields that the answer
  // lacks. For a basic card without a password, JSON.stringify drops the key and {"username":"u"}
  // remains.
  const secrets: Partial<Record<string, { type: CredentialType; value: string }>> = {
    basic: { type: 'source_basic', value: JSON.stringify({ username, password }) },
    bearer: { type: 'source_bearer', value },
    'multi-header': { type: 'source_apikey', value: serializeHeaderCredential(headers, headerName) },
  };
  // A mode outside the table, such as query, and a request without a mode both store the plain
  // value as an API key.
  const secret = secrets[mode ?? ''] ?? { type: 'source_apikey' as const, value };
  const workspaceId = extractWorkspaceSlugFromPath(rootPath, id);
  try {
    // Stored before the source is marked, so that a failed save does not leave a source marked
    // without its credential. If the marking throws, the credential stays stored, yet the card is
    // reported as failed.
    await getCredentialManager().set(
      { type: secret.type, workspaceId, sourceId: sourceSlug },
      { value: secret.value },
      { replaceUnreadableStore: true },
    );
    core.ports.sources.markSourceAuthenticated(rootPath, sourceSlug);
    session.agent?.markSourceUnseen(sourceSlug);
    return undefined;
  } catch (error) {
    core.log.error(`Failed to save credentials for ${sourceSlug}:`, error);
    return messageOf(error) || 'Failed to save credentials';
  }
}

function findWaitingRequest(
  session: ManagedSession,
  sourceSlug: string,
  boundRequestId: string | undefined,
): string | undefined {
  const pending = session.pendingAuthRequest;
  if (pending) {
    // A pending request decides alone, and a bound card is then not looked at. A card for typed
    // credentials does not count as waiting for a sign-in, even for the same source.
    return pending.type !== 'credential' && pending.sourceSlug === sourceSlug ? pending.requestId : undefined;
  }
  // Without a pending request, the card that joined the sign-in still counts, but only while it is
  // open; this keeps a settled card from resuming its session again.
  return boundRequestId && findOpenCard(session, boundRequestId) ? boundRequestId : undefined;
}

function findOpenCard(session: ManagedSession, requestId: string): Message | undefined {
  return session.messages.find(
    ({ role, authRequestId, authStatus }) =>
      role === 'auth-request' && authRequestId === requestId && authStatus === 'pending',
  );
}

function formatAuthResultMessage(result: AuthCompletionResult): string {
  const { sourceSlug, success, cancelled, error, email, workspace } = result;
  if (success) {
    // Absent parts are filtered out before joining, so a result without an account or a workspace
    // leaves just the first and the last sentence, with no double spaces.
    return [
      `Authentication completed for ${sourceSlug}.`,
      email && `Signed in as ${email}.`,
      workspace && `Connected to workspace: ${workspace}.`,
      'Credentials have been saved.',
    ]
      .filter(Boolean)
      .join(' ');
  }
  if (cancelled) return `Authentication cancelled for ${sourceSlug}.`;
  return `Authentication failed for ${sourceSlug}: ${error || 'Unknown error'}`;
}
