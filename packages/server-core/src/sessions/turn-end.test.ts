/*
 * Plays whole turns with a scripted agent and checks what remains when they end: the events sent,
 * the conversation in memory and on disk, the prompts that reached the agent and the completions
 * reported. Before each test a new session is made that queues messages sent in mid-turn. The
 * tests push scripts for the coming turns, hold a turn open with a promise of their own, act on
 * the session meanwhile, and then release it. They wait for states rather than for durations; only
 * the tests of a stop replace the timers, to step through the five-second limit.
 */
import { setImmediate as nextTick } from 'node:timers/promises';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { MidStreamBehavior } from '@orvik/shared/config/llm-connections';
import { addLlmConnection, setDefaultLlmConnection } from '@orvik/shared/config/llm-storage';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SessionCompletionEvent } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';
import { cancelProcessing, handOffTurn } from './turn-end.ts';

/**
 * A turn that waits for this doesn't end by itself; it takes a stop, a hand-off or the agent's
 * disposal.
 */
const never = new Promise<never>(() => {});
/**
 * isIntermediate: false makes the text a final answer, the kind that a completion carries as
 * finalText.
 */
const answer = (text: string) => [
  { type: 'text_complete', text, isIntermediate: false } as const,
  { type: 'complete' } as const,
];

let sessions: TestSessions;
let session: ManagedSession;
let completions: SessionCompletionEvent[];

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession({ name: 'Named' });
  completions = [];
  onSessionComplete(sessions.core, (event) => completions.push(event));
  // The default for all tests; a test that needs steering switches the connection itself.
  useDelivery('queue');
});
afterEach(async () => {
  // Comes first, so that disposal and the next test run on real timers even if a stop test failed
  // halfway.
  vi.useRealTimers();
  await sessions.dispose();
});

function useDelivery(midStreamBehavior: MidStreamBehavior): void {
  const fields = { name: midStreamBehavior, providerType: 'anthropic', authType: 'api_key' } as const;
  addLlmConnection({ slug: midStreamBehavior, midStreamBehavior, ...fields });
  setDefaultLlmConnection(midStreamBehavior);
}

/** Real work such as writing files goes on while time stands still. */
async function until(isDone: () => unknown): Promise<void> {
  // Date isn't among the faked functions, so this deadline passes in real time and a stuck test
  // fails with the condition in its message.
  const deadline = Date.now() + 15_000;
  while (!isDone()) {
    if (Date.now() > deadline) throw new Error(`Waited in vain: ${isDone}`);
    // The setImmediate of node:timers/promises, which the stop tests leave alone; waiting with
    // setTimeout would hang there.
    await nextTick();
  }
}

/**
 * Goes on at the acknowledgement, not at the end of the turn, so a test can act while the agent
 * works. Several texts are acknowledged one after the other, which fixes their order in the queue.
 */
async function send(...texts: string[]): Promise<void> {
  for (const text of texts) {
    await new Promise<string>((onAck, reject) => {
      sendMessage(sessions.core, session.id, text, { onAck }).catch(reject);
    });
  }
}

const eventsOf = (type: string) => sessions.events.filter((event) => event.type === type);
/**
 * Grouped by agent in order of creation, then by call. That is the order in time as long as a new
 * agent starts after the old one has finished.
 */
const asked = () => sessions.agents.flatMap((agent) => agent.callsOf('chat').map(([text]) => text));
/**
 * Narrower than isProcessing, which is already true while a turn is being prepared. A stop reaches
 * the agent only when this is true.
 */
const isChatting = () => session.isChatting;
const texts = () => session.messages.map(({ role, content }) => `${role}: ${content}`);

describe('a stop', () => {
  // Only these two are faked: the limit of a stopped turn is set with setTimeout, while file
  // access and setImmediate must go on.
  beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));

  test('returns what waited, keeps the half answer and ends a turn that ignores it after 5 seconds', async () => {
    const more = Promise.withResolvers<void>();
    const late = Promise.withResolvers<void>();
    // The scripted agent carries on after the stop, so only the time limit can end this turn.
    sessions.script.onAbort = 'ignore';
    // Two gates split the stream: ' answer' comes after the stop but before the forced end, and
    // 'Too late' after the forced end. Neither may reach the user.
    sessions.script.turns.push([
      { type: 'text_delta', text: 'Half an' },
      { wait: more.promise },
      { type: 'text_delta', text: ' answer' },
      { wait: late.promise },
      ...answer('Too late'),
    ]);
    await send('first');
    await until(() => session.streaming);
    await send('a', 'b');
    await cancelProcessing(sessions.core, session.id);
    more.resolve();

    // The streamed text is kept first, as an intermediate one, and then the stop is announced with
    // the queued texts. This order puts the half answer above the note in the conversation.
    expect(sessions.events.slice(-2)).toMatchObject([
      { type: 'text_complete', text: 'Half an', isIntermediate: true },
      { type: 'interrupted', queuedMessages: ['a', 'b'], message: { role: 'info', content: 'Response interrupted' } },
    ]);
    // 4999 ms are one short of the limit, and the next one reaches 5000. Together the two checks
    // pin down the exact moment.
    await vi.advanceTimersByTimeAsync(4999);
    expect(session.isProcessing).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    await until(() => completions.length > 0);
    expect(completions).toMatchObject([{ reason: 'timeout', fromUser: true }]);
    // The delta before the stop was passed on, the one released after it was not.
    expect(eventsOf('text_delta')).toHaveLength(1);
    await sessions.core.flushSession(session.id);
    const stored = loadSession(sessions.workspace.rootPath, session.id);
    // 'a' and 'b' went back to the user, so they are gone from the file as well.
    expect(stored?.messages.map(({ content }) => content)).toEqual(['first', 'Half an', 'Response interrupted']);

    // The forced end has raised the session's generation, which cuts off the rest of the old
    // stream.
    late.resolve();
    await nextTick();
    await send('next');
    await until(() => completions.length > 1);
    // The first three entries are the message, the half answer and the note. What follows shows
    // that 'Too late' was not added.
    expect(texts().slice(3)).toEqual(['user: next', 'assistant: Answer']);
    // The same agent is asked again and learns through the turn context that its last answer was
    // cut short.
    expect(sessions.agents[0]?.callsOf('chat')[1]).toEqual([
      'next',
      undefined,
      { turnContext: expect.stringContaining('was interrupted by the user') },
    ]);
  });

  test('ends a turn whose message is not saved yet, also for windows that hear of it later', async () => {
    const saved = Promise.withResolvers<void>();
    // Holds back only the first save, so the turn is already processing while its message isn't
    // yet announced.
    vi.spyOn(sessions.core, 'saveNow').mockReturnValueOnce(saved.promise);
    const sent = sendMessage(sessions.core, session.id, 'first');
    await cancelProcessing(sessions.core, session.id);
    await vi.advanceTimersByTimeAsync(5000);
    await until(() => completions.length > 0);
    saved.resolve();
    await sent;
    // The message is announced only after the turn was ended. The complete that follows it tells
    // windows that no turn is running, which they would otherwise assume from the message.
    expect(sessions.events.slice(-2)).toMatchObject([{ type: 'user_message' }, { type: 'complete' }]);
  });

  // Counted from the first stop: its timer is due at 5000, but the turn ends by itself at 1000.
  // The second turn is stopped at 4000 and so has until 9000. At 6000 the first timer has passed
  // without ending it, and a second press changes nothing. At 8999 the turn still runs, at 9000 it
  // is ended.
  test('gives each stopped turn its own 5 seconds', async () => {
    const end = Promise.withResolvers<void>();
    sessions.script.onAbort = 'ignore';
    sessions.script.turns.push([{ wait: end.promise }, { type: 'complete' }], [{ wait: never }]);
    await send('first');
    await until(isChatting);
    await cancelProcessing(sessions.core, session.id);
    await vi.advanceTimersByTimeAsync(1000);
    end.resolve();
    await until(() => completions.length > 0);

    await send('second');
    await until(isChatting);
    await vi.advanceTimersByTimeAsync(3000);
    await cancelProcessing(sessions.core, session.id);
    await vi.advanceTimersByTimeAsync(2000);
    // Pressed again out of impatience: neither a second note nor a longer wait.
    await cancelProcessing(sessions.core, session.id);
    await vi.advanceTimersByTimeAsync(2999);
    expect(session.isProcessing).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    await until(() => completions.length > 1);
    expect(completions.map(({ reason }) => reason)).toEqual(['interrupted', 'timeout']);
    // One note for each stopped turn; the repeated press finds stopRequested set and an empty
    // queue, and adds none.
    expect(texts().filter((text) => text === 'info: Response interrupted')).toHaveLength(2);
  });
});

// A silent stop leaves a note only if it hands texts back, because windows take them back with a
// message. Hidden entries are dropped and don't count.
test.each([
  { name: 'returns nothing', queued: [], note: false },
  { name: 'drops notices of the application', queued: [{ text: 'notice', hidden: true }], note: false },
  { name: "returns the user's messages, with a note", queued: [{ text: 'mine', hidden: false }], note: true },
])('a silent stop $name', async ({ queued, note }) => {
  sessions.script.turns.push([{ wait: never }]);
  await send('first');
  await until(isChatting);
  for (const { text, hidden } of queued) await sendMessage(sessions.core, session.id, text, { options: { hidden } });
  await cancelProcessing(sessions.core, session.id, true);
  await until(() => completions.length > 0);
  const [event] = eventsOf('interrupted');
  // toEqual rather than toMatchObject, so that an unexpected message or queuedMessages makes the
  // first two cases fail.
  expect(event).toEqual({
    type: 'interrupted',
    sessionId: session.id,
    ...(note && { message: expect.objectContaining({ content: 'Response interrupted' }), queuedMessages: ['mine'] }),
  });
  expect(texts()).toEqual(['user: first', ...(note ? ['info: Response interrupted'] : [])]);
  expect(asked()).toEqual(['first']);
});

test('a stop before the agent is asked ends the turn and leaves the agent alone', async () => {
  // A complete first turn, so that an agent already exists which the stop could wrongly abort.
  await send('first');
  await until(() => completions.length > 0);
  const [agent] = sessions.agents;
  const decided = Promise.withResolvers<object>();
  sessions.core.ports.decisions = {
    ...sessions.core.ports.decisions,
    // Only the thinking question is active, and its open answer holds the second turn in
    // preparation, before the agent is asked.
    isDecisionFeatureActive: (feature) => feature === 'adaptiveThinking',
    pickTurnThinkingLevel: () => decided.promise,
  };
  await send('second');
  await cancelProcessing(sessions.core, session.id);
  decided.resolve({});
  await until(() => completions.length > 1);
  expect(completions[1]?.reason).toBe('interrupted');
  expect(asked()).toEqual(['first']);
  expect(agent?.callsOf('forceAbort')).toEqual([]);
  // The user's next words may refer to it.
  await send('third');
  await until(() => completions.length > 2);
  // 'second' stayed in the conversation without reaching the agent, so it goes along with the next
  // message, joined by a blank line.
  expect(asked()).toEqual(['first', 'second\n\nthird']);
});

describe('the queue', () => {
  test('is sent turn by turn, joined where one message continues another, and reported as one piece of work', async () => {
    const go = Promise.withResolvers<void>();
    sessions.script.turns.push([{ wait: go.promise }, ...answer('One')], answer('Two'), answer('Three'));
    await send('first');
    await until(isChatting);
    await send('a', 'b', 'c');
    const [a, b] = session.messageQueue;
    // Set by hand in place of the decision model. 'b' continues 'a' and shares its turn; 'c' has
    // no link and gets its own.
    if (b) b.mergeWith = a;
    expect(eventsOf('user_message').slice(1)).toMatchObject([
      { status: 'queued' },
      { status: 'queued' },
      { status: 'queued' },
    ]);
    go.resolve();
    await until(() => completions.length > 0);

    expect(asked()).toEqual(['first', 'a\n\nb', 'c']);
    // A turn that leaves a queue behind starts the next one instead of reporting, so three turns
    // give one completion, with the last answer.
    expect(completions).toMatchObject([{ reason: 'complete', finalText: 'Three', backgroundWorkRunning: 0 }]);
    expect(eventsOf('complete')).toHaveLength(1);
    // In the order of the conversation, in which each message follows what came before its turn.
    expect(texts()).toEqual([
      'user: first',
      'assistant: One',
      'user: a',
      'user: b',
      'assistant: Two',
      'user: c',
      'assistant: Three',
    ]);
    const times = session.messages.map(({ timestamp }) => timestamp);
    // Replayed messages move to the end and get a new timestamp when their turn starts. With the
    // old ones, 'a' would sort before 'One'.
    expect(times).toEqual(times.toSorted((x, y) => x - y));
    expect(session.messages.some(({ isQueued }) => isQueued)).toBe(false);
  });

  test('gets back what the agent took and could not deliver, in its old place, however the turn ends', async () => {
    useDelivery('steer');
    // The agent accepts the steered message, but holds it as undelivered until it is taken back.
    sessions.script.steering = 'hand-back';
    const go = Promise.withResolvers<void>();
    // An error ends the turn, and a failed turn hands nothing back by itself, so the cleanup has
    // to fetch the message.
    sessions.script.turns.push([{ wait: go.promise }, { throws: new Error('Overloaded') }]);
    await send('first');
    await until(isChatting);
    await send('steered');
    expect(eventsOf('user_message').at(-1)).toMatchObject({ status: 'accepted' });
    await sendMessage(sessions.core, session.id, 'with skill', { options: { skillSlugs: ['x'] } });
    go.resolve();
    await until(() => completions.length > 0);
    // 'steered' stands before 'with skill' in the conversation, so it is put back in front of it
    // in the queue, not at the end.
    expect(asked()).toEqual(['first', 'steered', 'with skill']);
    expect(eventsOf('error')).toMatchObject([{ error: 'Overloaded' }]);
  });

  test('does not hold on disk what the agent is told', async () => {
    const go = Promise.withResolvers<void>();
    // The second turn stays open, so the file is read while the agent is working on 'a'. The
    // queued mark must be gone from it by then, not only at the end of the turn.
    sessions.script.turns.push([{ wait: go.promise }, ...answer('One')], [{ wait: never }]);
    await send('first');
    await until(isChatting);
    await send('a');
    go.resolve();
    await until(() => asked().length === 2);
    const stored = loadSession(sessions.workspace.rootPath, session.id);
    expect(stored?.messages.map(({ content, isQueued }) => [content, isQueued === true])).toEqual([
      ['first', false],
      ['One', false],
      ['a', false],
    ]);
  });

  test('outlives the server when it stops, and a message that it cannot start is reported', async () => {
    const go = Promise.withResolvers<void>();
    sessions.script.turns.push([{ wait: go.promise }, ...answer('One')]);
    await send('first');
    await until(isChatting);
    await send('a');
    // The queue entry stays while its message vanishes from the conversation, which makes the
    // replay fail.
    session.messages = session.messages.filter(({ content }) => content !== 'a');
    await send('b');
    go.resolve();
    await until(() => completions.length > 0);
    expect(eventsOf('typed_error')).toMatchObject([
      { error: { code: 'queued_message_replay_failed', canRetry: true } },
    ]);
    // The failed replay is ended like any turn, and that moves the queue on to 'b'.
    expect(asked()).toEqual(['first', 'b']);

    sessions.script.turns.push([{ wait: never }]);
    await send('last');
    await until(isChatting);
    await send('waits');
    // Set before the agents go: the end of the turn would otherwise start 'waits' at once, and it
    // would no longer be stored as queued.
    sessions.core.shuttingDown = true;
    for (const agent of sessions.agents) agent.dispose();
    await until(() => !session.isProcessing);
    await sessions.core.flushAllSessions();
    const stored = loadSession(sessions.workspace.rootPath, session.id);
    expect(stored?.messages.filter(({ isQueued }) => isQueued).map(({ content }) => content)).toEqual(['waits']);
    expect(asked()).toEqual(['first', 'b', 'last']);
  });
});

test('a message sent while an ended turn is tidied up owns the session from then on', async () => {
  const tidied = Promise.withResolvers<void>();
  const unbound: string[] = [];
  const panes = Object.create(null);
  Object.assign(panes, {
    // Holds the cleanup of the first turn at this step, after processing is already off.
    clearVisualsForSession: () => tidied.promise,
    unbindAllForSession: (id: string) => unbound.push(id),
  });
  sessions.core.browserPaneManager = panes;
  const go = Promise.withResolvers<void>();
  sessions.script.turns.push(answer('One'), [{ wait: go.promise }, ...answer('Two')]);
  await send('first');
  // Both conditions matter: the answer is there and the session is idle, while the cleanup still
  // hangs. 'second' therefore starts a turn instead of being queued.
  await until(() => session.messages.length === 2 && !session.isProcessing);
  await send('second');
  await until(isChatting);
  tidied.resolve();
  // The unread mark is set by the old turn's cleanup even though a newer turn runs, and so shows
  // that the cleanup has moved past the gate.
  await until(() => session.hasUnread);
  await sessions.core.flushSession(session.id);
  await nextTick();
  // The overtaken turn stops there: it sends no complete, reports nothing and leaves the browser
  // panes bound, since the second turn may be using them.
  expect([eventsOf('complete'), completions, unbound]).toEqual([[], [], []]);
  go.resolve();
  await until(() => completions.length > 0);
  expect(completions).toMatchObject([{ finalText: 'Two' }]);
  expect([eventsOf('complete').length, unbound]).toEqual([1, [session.id]]);
});

describe('a sign-in that has run out', () => {
  const expired: AgentEvent = {
    type: 'typed_error',
    error: { code: 'expired_oauth_token', title: 'Expired', message: 'Sign in', actions: [], canRetry: true },
  };

  test('is renewed once with a new agent, for the same message', async () => {
    sessions.script.turns.push([expired, { type: 'complete' }], answer('Done'));
    await send('first');
    await until(() => completions.length > 0);
    // The message stands there once, though two agents were asked: the repetition reuses the one
    // already in the conversation.
    expect(texts()).toEqual(['user: first', 'info: Token expired, refreshing session…', 'assistant: Done']);
    expect(sessions.agents.map(({ disposed }) => disposed)).toEqual([true, false]);
    expect(eventsOf('info')).toMatchObject([{ message: 'Token expired, refreshing session…' }]);
    expect(completions).toMatchObject([{ reason: 'complete' }]);
  });

  test('is shown when it fails again', async () => {
    sessions.script.turns.push([expired, { type: 'complete' }], [expired, { type: 'complete' }]);
    await send('first');
    await until(() => completions.length > 0);
    // The first failure appears only as the notice. The second finds the retry used up, so the
    // error itself is shown and there is no third attempt.
    expect(eventsOf('typed_error')).toHaveLength(1);
    expect(asked()).toEqual(['first', 'first']);
  });

  test('is not renewed after a stop', async () => {
    sessions.script.turns.push([expired, { type: 'complete' }]);
    sessions.script.prepare = (agent) => {
      // Runs while the old agent is being disposed for the retry, so the stop falls into the gap
      // before the new agent is asked.
      agent.disposeForRestart = async () => {
        await cancelProcessing(sessions.core, session.id);
      };
    };
    await send('first');
    await until(() => completions.length > 0);
    expect(completions).toMatchObject([{ reason: 'interrupted' }]);
    expect(asked()).toEqual(['first']);
  });
});

test('a hand-off to the user ends the turn at once and lets the queue wait for the next one', async () => {
  sessions.script.turns.push([{ wait: never }], answer('Done'));
  await send('first');
  await until(isChatting);
  await send('later');
  // Emptied so that the next check sees just what the hand-off sends.
  sessions.events.length = 0;
  handOffTurn(sessions.core, session, 'plan_submitted');
  // The queued message is announced again after the complete, because windows take a finished turn
  // to have sent all messages.
  expect(sessions.events).toMatchObject([{ type: 'complete' }, { type: 'user_message', status: 'queued' }]);
  expect(completions).toMatchObject([{ reason: 'interrupted' }]);
  await send('approved');
  await until(() => completions.length > 1);
  // The hand-off leaves the session idle with its queue intact. 'approved' therefore starts at
  // once, and 'later' follows when that turn ends.
  expect(asked()).toEqual(['first', 'approved', 'later']);
});

test('what a turn used is saved also when the agent reports it after the hand-off', async () => {
  sessions.script.onAbort = 'ignore';
  const rest = Promise.withResolvers<void>();
  sessions.script.turns.push([
    { wait: rest.promise },
    { type: 'complete', usage: { inputTokens: 5, outputTokens: 7 } },
  ]);
  await send('first');
  await until(isChatting);
  handOffTurn(sessions.core, session, 'plan_submitted');
  // Writes the state from before the usage is known, so the later check can pass only if the late
  // report is saved too.
  await sessions.manager.flushAllSessions();
  rest.resolve();
  await until(() => !session.isChatting);
  await sessions.manager.flushAllSessions();
  // 5 input and 7 output tokens make 12.
  expect(loadSession(sessions.workspace.rootPath, session.id)?.tokenUsage).toMatchObject({ totalTokens: 12 });
});

test('a turn that starts again with a new source is reported once, when that has ended', async () => {
  // Ends the turn without an answer; the message is then sent again with the new source's tools.
  const activated = { type: 'source_activated', sourceSlug: 'mail', originalMessage: 'first' } as const;
  const go = Promise.withResolvers<void>();
  sessions.script.turns.push([{ wait: go.promise }, activated], answer('Done'));
  await send('first');
  await until(isChatting);
  await send('later');
  go.resolve();
  await vi.waitFor(() => expect(completions).toHaveLength(1));
  // The repetition goes ahead of 'later': while it is pending, the ended turn neither touches the
  // queue nor reports, and once it has begun, the queue and the report are its own.
  expect(asked()).toEqual(['first', 'first\n\n[mail activated]', 'later']);
  expect(completions).toMatchObject([{ reason: 'complete', fromUser: true }]);
});
