/*
 * Gives sessions their titles and keeps them fitting. A new message first yields a title cut from
 * its own words, then a model's title replaces it in the background, and later checks may ask for
 * another one. A name counts as automatic while it equals `autoTitle`: titles made here set both
 * fields, a rename sets `name` alone. Model calls take time, so liveness and name are looked at
 * again after them, before anything is stored. The model is reached through `withTitleAgent`,
 * which borrows the session's agent or makes a temporary one.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { createBackendFromConnection } from '@orvik/shared/agent/backend/factory';
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import { toPlainWords } from '@orvik/shared/agent/mentions';
import { selectSpreadMessages } from '@orvik/shared/agent/titles';
import { getMiniModel } from '@orvik/shared/config/llm-connections';
import { getLlmConnection } from '@orvik/shared/config/llm-storage';
import { resolveTitleLanguageName } from '@orvik/shared/config/storage';
import type { Message } from '@orvik/shared/protocol/messages';
import { messageOf } from '@orvik/shared/utils/errors';
import { cutText } from '@orvik/shared/utils/text';
import { resolveConnectionEnvironment } from './auth-requests.ts';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import type { ManagedSession } from './managed-session.ts';
import { findLastAnswer } from './managed-session.ts';
import { forgetHeldMetadata, notifySessionFileChange } from './workspace-watch.ts';

const INITIAL_TITLE_LENGTH = 50;

/** The agent that a first message starts is soon there. */
const AGENT_POLLS = 10;
/**
 * Ten polls of 100 ms make a wait of about one second at most.
 */
const AGENT_POLL_MS = 100;

/** Messages between two looks at a title, and before the first one. */
const TITLE_DRIFT_RECENT_MESSAGES = 3;

/** Errors that the user can do something about. */
const ACCOUNT_ERROR = /quota|429|401|insufficient/;

export type TitleRefreshResult = { success: true; title: string } | { success: false; error: string };

/**
 * Titles a session after its first message, or after the first that asks for something: at once with the message's own
 * beginning, a little later with a title from the model. Called for every new message that an idle session accepts,
 * once it stands in the transcript.
 */
export async function titleNewMessage(core: SessionCore, session: ManagedSession, message: Message): Promise<void> {
  // Compares by identity, so the caller must pass the very object that stands in
  // `session.messages`, not a copy of it.
  const isFirst = session.messages.find(({ role }) => role === 'user') === message;
  // The first message titles a session that has no name and no trigger. A later one does so only
  // if it is visible, a title was put off and the name is still the automatic one, so a rename
  // ends the waiting.
  const needsTitle = isFirst
    ? !session.name && !session.triggeredBy
    : !message.hidden && session.titleDeferred && session.name === session.autoTitle;
  if (!needsTitle) return;
  // Cleared before the first await, so that another message arriving during the save does not
  // title the session again.
  session.titleDeferred = false;
  const title = initialTitle(message);
  session.name = title;
  session.autoTitle = title;
  await core.saveNow(session);
  sendTitle(core, session, title);
  // The model gets the whole content, not the shortened title, and the caller does not wait for
  // its answer.
  void generateTitleUnlessSmallTalk(core, session, message.content);
}

/** Never rejects. A greeting leaves the title to a later message. */
export async function generateTitleUnlessSmallTalk(
  core: SessionCore,
  session: ManagedSession,
  message: string,
): Promise<void> {
  // A failed check resolves to undefined, which counts as no small talk, so the title is generated
  // all the same.
  const isSmallTalk = await core.ports.decisions
    .isSmallTalk(message, core.decisionOptions(session))
    .catch((error: unknown) => {
      core.log.warn(`[smart-titles] Small-talk check failed for session ${session.id}:`, error);
    });
  if (isSmallTalk) {
    // The title cut from the greeting stays for now. This flag lets a later visible message
    // through in `titleNewMessage` and keeps `refreshTitleIfDrifted` away until then.
    session.titleDeferred = true;
    core.log.info(`[smart-titles] Small talk in session ${session.id}: waiting for a request to title`);
    return;
  }
  await generateTitle(core, session, message);
}

/** Never rejects. A title that the user gives meanwhile stays. */
export async function generateTitle(core: SessionCore, session: ManagedSession, message: string): Promise<void> {
  // Ends as soon as the session has an agent. If none comes in time, `withTitleAgent` tries to
  // make a temporary one.
  for (let poll = 0; !session.agent && poll < AGENT_POLLS; poll++) await delay(AGENT_POLL_MS);
  if (!core.isLive(session)) return;
  try {
    await withTitleAgent(core, session, async (agent) => {
      const language = titleLanguage(core);
      const title = await agent.generateTitle(message, { language });
      // The session may have gone while the model was at work; it must not be saved or announced
      // then.
      if (!core.isLive(session)) return;
      if (!title) return core.log.info(`Title generation returned null for session ${session.id}`);
      // Without an `autoTitle` there is nothing to tell a rename by, so the model's title is
      // taken. With `autoTitle` "Please fix the login" and the name "Login", somebody renamed the
      // session and "Login" stays.
      if (session.autoTitle !== undefined && session.name !== session.autoTitle) {
        core.log.info(`[generateTitle] Session ${session.id} was renamed meanwhile, keeping "${session.name}"`);
        return;
      }
      session.name = title;
      session.autoTitle = title;
      await core.saveNow(session);
      sendTitle(core, session, title);
      core.log.info(`Generated title for session ${session.id}: "${title}"`);
    });
  } catch (error) {
    // Having no agent is only warned about. Other errors, from the model or from saving, are
    // logged as errors and may reach the user.
    if (error instanceof NoTitleAgentError) {
      core.log.warn(`[generateTitle] ${error.message}`, error.cause ?? '');
      return;
    }
    core.log.error(`Failed to generate title for session ${session.id}:`, error);
    const text = messageOf(error);
    // A missing title alone is no reason to disturb the user. "Request failed with status 429" is
    // shown, while "socket closed" stays in the log.
    if (ACCOUNT_ERROR.test(text)) sendAccountError(core, session, text);
  }
}

/** Gives an automatic title up when the conversation has moved on. Not awaited, never rejects. */
export async function refreshTitleIfDrifted(core: SessionCore, session: ManagedSession): Promise<void> {
  // A function, not a value, because it is asked before and after the model call, and a rename in
  // between changes the answer.
  const isAutomatic = () => session.name !== undefined && session.name === session.autoTitle && !session.titleDeferred;
  const { name } = session;
  if (!name || !isAutomatic()) return;
  const texts = session.messages.filter(({ role, hidden }) => role === 'user' && !hidden).map(({ content }) => content);
  // Without an earlier check the count starts at 1, the message behind the first title. Three
  // visible user messages give 3 - 1 = 2, too few; the fourth gives 3 and starts a check. The next
  // one then comes at seven.
  const checkedAt = session.titleCheckedAtUserCount ?? 1;
  if (texts.length - checkedAt < TITLE_DRIFT_RECENT_MESSAGES) return;
  // Moved on before the await, so a second call during the check finds too few new messages and
  // leaves. A failed check is therefore not repeated at once either.
  session.titleCheckedAtUserCount = texts.length;
  try {
    const hasDrifted = await core.ports.decisions.titleNoLongerFits(name, texts, core.decisionOptions(session));
    if (!hasDrifted || !isAutomatic() || session.isProcessing || !core.isLive(session)) return;
    core.log.info(`[smart-titles] Title of session ${session.id} no longer fits, refreshing`);
    // Handing over the current name lets `regenerate` compare once more after the next model call,
    // so that a rename during that call wins too.
    await refreshTitle(core, session.id, session.name);
  } catch (error) {
    core.log.warn(`[smart-titles] Title drift check failed for session ${session.id}:`, error);
  }
}

/** Makes a new title from the conversation; with `onlyIfName` only while the session is called so. */
export async function refreshTitle(
  core: SessionCore,
  sessionId: string,
  onlyIfName?: string,
): Promise<TitleRefreshResult> {
  const session = core.sessions.get(sessionId);
  if (!session) {
    core.log.warn(`refreshTitle: session ${sessionId} not found`);
    return { success: false, error: 'Session not found' };
  }
  // Has to come before `session.messages` is read, both for the user's texts and for the last
  // answer.
  ensureMessagesLoaded(core, session);
  const texts = session.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  const chosen = selectSpreadMessages(texts);
  // Ends before an agent is made or an event is sent.
  if (chosen.length === 0) return { success: false, error: 'No user messages to generate title from' };
  const answer = findLastAnswer(session.messages);

  try {
    return await withTitleAgent(core, session, async (agent) => {
      const send = (event: { type: 'async_operation'; isOngoing: boolean } | RegeneratingEvent) =>
        core.sendEvent({ sessionId, ...event }, session.workspace.id);
      // Set only once an agent is at hand, so a failure to get one leaves no busy state behind.
      // `regenerate` turns its own failures into results, which is why the lines that clear the
      // state need no `finally`.
      session.isAsyncOperationOngoing = true;
      send({ type: 'async_operation', isOngoing: true });
      send({ type: 'title_regenerating', isRegenerating: true });
      const result = await regenerate(core, session, onlyIfName, () =>
        agent.regenerateTitle(chosen, answer?.content ?? '', { language: titleLanguage(core) }),
      );
      // A new title ends that state by itself.
      if (!result.success) send({ type: 'title_regenerating', isRegenerating: false });
      session.isAsyncOperationOngoing = false;
      send({ type: 'async_operation', isOngoing: false });
      return result;
    });
  } catch (error) {
    // Only a missing agent becomes a result; other errors go on to the caller. The cause separates
    // the two messages: it is set when making an agent failed, and absent when there was no
    // connection or the core was shutting down.
    if (!(error instanceof NoTitleAgentError)) throw error;
    core.log.warn(`[refreshTitle] ${error.message}`, error.cause ?? '');
    return {
      success: false,
      error: error.cause ? 'Failed to create agent for title generation' : 'No agent available',
    };
  }
}

/** The user's own title: nothing automatic replaces it. */
export async function renameSession(core: SessionCore, sessionId: string, name: string): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) return;
  // `autoTitle` keeps its old value on purpose: the difference between the two is how the
  // automatic paths recognise a rename.
  session.name = name;
  forgetHeldMetadata(session, 'name');
  core.persistSession(session);
  sendTitle(core, session, name);
  notifySessionFileChange(core, session);
}

type RegeneratingEvent = { type: 'title_regenerating'; isRegenerating: boolean };

/**
 * Asks for a title and stores it. Errors come back as a result instead of being thrown, so that
 * `refreshTitle` gets to take back its busy state.
 */
async function regenerate(
  core: SessionCore,
  session: ManagedSession,
  onlyIfName: string | undefined,
  ask: () => Promise<string | null>,
): Promise<TitleRefreshResult> {
  try {
    const title = await ask();
    if (!title || !core.isLive(session)) return { success: false, error: 'Failed to generate title' };
    // Without `onlyIfName` the new title replaces whatever name the session has, even one that the
    // user gave.
    if (onlyIfName !== undefined && session.name !== onlyIfName) return { success: false, error: 'Renamed meanwhile' };
    session.name = title;
    session.autoTitle = title;
    core.persistSession(session);
    sendTitle(core, session, title);
    return { success: true, title };
  } catch (error) {
    core.log.error(`Failed to refresh title of session ${session.id}:`, error);
    return { success: false, error: (error instanceof Error && error.message) || 'Unknown error' };
  }
}

/** No agent can write a title. With a cause: making one failed. */
class NoTitleAgentError extends Error {}

/** Hands the session's agent to `use`, or one that lives only so long. */
async function withTitleAgent<Result>(
  core: SessionCore,
  session: ManagedSession,
  use: (agent: AgentBackend) => Promise<Result>,
): Promise<Result> {
  // This agent belongs to the session, so it is not destroyed after use.
  if (session.agent) return use(session.agent);
  if (!session.llmConnection || core.shuttingDown) {
    throw new NoTitleAgentError(`No agent and no connection for session ${session.id}`);
  }
  // The catch covers creation alone. Errors from `use` keep their own type and are not mistaken
  // for a missing agent.
  const agent = await createTitleAgent(core, session, session.llmConnection).catch((cause: unknown) => {
    throw new NoTitleAgentError('Failed to create temporary agent:', { cause });
  });
  try {
    // The `await` is needed: with a bare `return`, `finally` would destroy the agent while it is
    // still working.
    return await use(agent);
  } finally {
    agent.destroy();
  }
}

/**
 * Makes an agent with a session record of its own, under the id `title-` plus that of the session,
 * so it does not run under the id of the session that it titles.
 */
async function createTitleAgent(core: SessionCore, session: ManagedSession, slug: string): Promise<AgentBackend> {
  const { workspace, model } = session;
  // A connection that is not found only leaves the mini model unset; creation still goes on with
  // the slug.
  const connection = getLlmConnection(slug);
  const envOverrides = await resolveConnectionEnvironment(core, slug);
  const agent = createBackendFromConnection(
    slug,
    {
      workspace,
      ports: core.ports,
      model,
      miniModel: connection ? getMiniModel(connection) : undefined,
      session: {
        id: `title-${session.id}`,
        workspaceRootPath: workspace.rootPath,
        llmConnection: slug,
        createdAt: Date.now(),
        lastUsedAt: Date.now(),
      },
      envOverrides,
      isHeadless: true,
    },
    core.createClaudeAgent,
  );
  try {
    await agent.postInit();
    return agent;
  } catch (error) {
    // The caller never receives an agent whose start failed, so its `finally` cannot destroy it.
    // That has to happen here.
    agent.destroy();
    throw error;
  }
}

function initialTitle({ content, badges = [] }: Message): string {
  // Puts each badge's label in place of its raw text, at the first occurrence only. The label is
  // given by a function because `replace` would otherwise read signs such as `$&` in it as
  // patterns.
  const words = badges.reduce(
    (text, { rawText, label }) => (rawText && label ? text.replace(rawText, () => label) : text),
    content,
  );
  const text = toPlainWords(words);
  // A text of exactly 50 characters stays whole. From 51 on it is cut, and the ellipsis comes on
  // top of the limit.
  return text.length > INITIAL_TITLE_LENGTH ? `${cutText(text, INITIAL_TITLE_LENGTH)}…` : text;
}

function titleLanguage(core: SessionCore): string | undefined {
  const language = resolveTitleLanguageName();
  core.log.debug(`Title language: ${language ?? 'that of the message'}`);
  return language;
}

/**
 * Only announces a title. Callers set the name on the session before they call this.
 */
function sendTitle(core: SessionCore, session: ManagedSession, title: string): void {
  core.sendEvent({ type: 'title_generated', sessionId: session.id, title }, session.workspace.id);
}

function sendAccountError(core: SessionCore, session: ManagedSession, text: string): void {
  const error = {
    code: 'provider_error' as const,
    title: 'API Error',
    message: `API error: ${cutText(text, 200)}`,
    actions: [{ key: 'r', label: 'Retry', action: 'retry' as const }],
    canRetry: true,
  };
  core.sendEvent({ type: 'typed_error', sessionId: session.id, error }, session.workspace.id);
}
