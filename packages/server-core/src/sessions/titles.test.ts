/*
 * Checks how sessions get their titles: one cut from the first message at once, a better one from
 * the model, and new ones when the conversation moves on or a refresh is asked for. The decisions
 * port is an object that tests override, and the model's titles come from the script's
 * miniAnswers. The model's part goes on after titleNewMessage has resolved, so tests wait for its
 * effect with vi.waitFor. A name given by the user has to win over all of this.
 */
import { addLlmConnection } from '@orvik/shared/config/llm-storage';
import { noDecisions } from '@orvik/shared/ports/decisions';
import type { Message } from '@orvik/shared/protocol/messages';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { sendMessage } from './send.ts';
import { refreshTitle, refreshTitleIfDrifted, renameSession, titleNewMessage } from './titles.ts';

/**
 * A copy, so overriding a decision doesn't touch the shared noDecisions.
 */
const decisions = { ...noDecisions };
let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  // The port keeps this same object for all tests, so what the previous test overrode has to be
  // put back.
  Object.assign(decisions, noDecisions);
  sessions = await createTestSessions({ ports: { decisions } });
  session = sessions.addSession();
  session.agent = sessions.core.createClaudeAgent({ workspace: sessions.workspace, ports: sessions.core.ports });
});

afterEach(() => sessions.dispose());

/**
 * In the order sent, with the quick titles and those of the model alike.
 */
const titles = () => sessions.events.flatMap((event) => (event.type === 'title_generated' ? event.title : []));

async function send(content: string, fields: Partial<Message> = {}): Promise<void> {
  const message: Message = { id: `m${session.messages.length}`, role: 'user', content, timestamp: 1, ...fields };
  // The message joins the conversation before it is titled, and the ids count up from the length:
  // m0, m1 and so on.
  session.messages.push(message);
  await titleNewMessage(sessions.core, session, message);
}

test('a first message gives a title at once and a better one soon', async () => {
  sessions.script.miniAnswers = ['Login Form'];
  const words = 'Please look at the <b>login</b> form of @app, [file:/a/b.ts] which fails for some people';
  await send(words, { badges: [{ rawText: '@app', label: 'the app' }] });
  await vi.waitFor(() => expect(titles()).toHaveLength(2));
  expect(titles()).toEqual(['Please look at the login form of the app, which fa…', 'Login Form']);
  await send('Another one');
  // Only the first message gives a title; the second adds none to the two before.
  expect(titles()).toHaveLength(2);
});

test('the first of two messages that come at once gives the title', async () => {
  // Both are started before either has finished, so the second must not take the title from the
  // first.
  await Promise.all([
    sendMessage(sessions.core, session.id, 'Fix it'),
    sendMessage(sessions.core, session.id, 'Please'),
  ]);
  expect(titles()).toEqual(['Fix it']);
});

test('a greeting leaves the title to the next message', async () => {
  decisions.isSmallTalk = async (message) => message === 'hi';
  sessions.script.miniAnswers = ['Bug Report'];
  await send('hi');
  // The verdict on the greeting comes in the background. The next message must wait for it, or it
  // would arrive before the title was deferred.
  await vi.waitFor(() => expect(session.titleDeferred).toBe(true));
  // A hidden message neither gives a title nor uses up the deferral.
  await send('hidden', { hidden: true });
  await send('There is a bug');
  // The greeting still gives a quick title, but the model is heard only after the first real
  // message.
  await vi.waitFor(() => expect(titles()).toEqual(['hi', 'There is a bug', 'Bug Report']));
});

test('a name that the user gives while the model thinks stays', async () => {
  decisions.isSmallTalk = async () => {
    // Renames while the decision is pending, which is after the quick title and before the model's
    // title could be set.
    await renameSession(sessions.core, session.id, 'Mine');
    return false;
  };
  sessions.script.miniAnswers = ['From the model'];
  await send('Do something');
  // A title that is dropped sends no event, so the log line is the sign that the work is over.
  await vi.waitFor(() => expect(sessions.logs.at(-1)).toContain('was renamed meanwhile, keeping "Mine"'));
  expect(session.name).toBe('Mine');
});

test('an automatic title follows the conversation, looked at after every three messages', async () => {
  const titleNoLongerFits = vi.fn(async () => true);
  Object.assign(decisions, { titleNoLongerFits });
  // The name equals the automatic title, as it does when the user hasn't changed it.
  Object.assign(session, { name: 'Old', autoTitle: 'Old' });
  for (let count = 1; count <= 7; count++) {
    session.messages.push({ id: `m${count}`, role: 'user', content: `Message ${count}`, timestamp: count });
    sessions.script.miniAnswers = [`Title ${count}`];
    await refreshTitleIfDrifted(sessions.core, session);
  }
  // The checks fall on messages 4 and 7, three apart, counted from the first. Each takes the
  // answer that was scripted for that round.
  expect(titles()).toEqual(['Title 4', 'Title 7']);
  await renameSession(sessions.core, session.id, 'Mine');
  // Puts the last check six messages back, so a new one is due by count. The number of calls stays
  // at two, because the name is now the user's.
  session.titleCheckedAtUserCount = 1;
  await refreshTitleIfDrifted(sessions.core, session);
  expect(titleNoLongerFits).toHaveBeenCalledTimes(2);
});

test('a refresh without a result ends what it began, and ends the agent that it made', async () => {
  expect(await refreshTitle(sessions.core, session.id)).toEqual({
    success: false,
    error: 'No user messages to generate title from',
  });
  session.messages = [{ id: 'm1', role: 'user', content: 'Hello there', timestamp: 1 }];
  // There is a message now, but neither an agent nor a connection to make one with.
  session.agent = null;
  expect(await refreshTitle(sessions.core, session.id)).toEqual({ success: false, error: 'No agent available' });
  // Both failures come before anything is announced, so nothing has to be ended either.
  expect(sessions.events).toEqual([]);

  // With a connection an agent can be made for the refresh. No answer is scripted for it, so it
  // gives no title.
  addLlmConnection({ slug: 'claude', name: 'Claude', providerType: 'anthropic', authType: 'api_key' });
  session.llmConnection = 'claude';
  const result = await refreshTitle(sessions.core, session.id);
  expect(result).toEqual({ success: false, error: 'Failed to generate title' });
  // The two pairs are nested: what began last ends first, even though the refresh failed.
  expect(sessions.events).toMatchObject([
    { type: 'async_operation', isOngoing: true },
    { type: 'title_regenerating', isRegenerating: true },
    { type: 'title_regenerating', isRegenerating: false },
    { type: 'async_operation', isOngoing: false },
  ]);
  // The agent was made for this refresh alone, so it runs headless and is disposed afterwards.
  expect(sessions.agents.at(-1)).toMatchObject({ disposed: true, config: { isHeadless: true } });
});
