/*
 * Tests the questions put to a model before and during a turn: how hard to think, what to suggest,
 * and what to do with a message that arrives while a turn runs. A scripted agent and a mocked
 * decisions port stand in for the real ones. Some tests call startPreTurnDecisions directly,
 * others go through sendMessage to see what reaches the agent.
 */
import type { DecisionLayerFeature } from '@orvik/shared/decisions/settings';
import type { DecisionsPort, SuggestionCandidate } from '@orvik/shared/ports/decisions';
import { createAbsentPorts } from '@orvik/shared/ports/ports';
import type { SendMessageOptions } from '@orvik/shared/protocol/session-records';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';
import { noteSuggestionUse, startPreTurnDecisions } from './turn-decisions.ts';

const mail: SuggestionCandidate = { kind: 'source', slug: 'mail', name: 'Mail', description: '', path: '/mail' };

let sessions: TestSessions;
let session: ManagedSession;
let features: DecisionLayerFeature[];
let decisions: DecisionsPort;

// Features, port and session are made anew each time, since tests reassign features and replace
// methods of the port.
beforeEach(async () => {
  features = ['adaptiveThinking', 'suggestions', 'midTurnMessages'];
  decisions = {
    ...createAbsentPorts().decisions,
    // Reads the variable at the time of the call, so a test can switch features after the sessions
    // were created.
    isDecisionFeatureActive: (feature) => features.includes(feature),
    pickTurnThinkingLevel: vi.fn(async () => ({ level: 'low', result: { id: 'thinking' } }) as const),
    recordThinkingFollowUp: vi.fn(),
    pickSuggestion: vi.fn(async () => ({ hint: mail, trace: { result: {}, hinted: true, candidates: [mail] } })),
    // Turns an activated source into a key, so mail gives source:mail, without comparing it with
    // the candidates.
    candidatesUsedBy: (_candidates, call) => (call.activatedSource ? [`source:${call.activatedSource}`] : []),
    suggestionFollowUp: vi.fn(),
  };
  sessions = await createTestSessions({ ports: { decisions } });
  session = sessions.addSession({ name: 'Named' });
});
afterEach(() => sessions.dispose());

/**
 * Runs the decisions for the shared session without sending anything to an agent.
 */
const decide = (text: string, options?: SendMessageOptions, flags?: Parameters<typeof startPreTurnDecisions>[4]) =>
  startPreTurnDecisions(sessions.core, session, text, options, flags);

test('the answers shape the turn, and what follows is recorded once', async () => {
  // The size of 3000 bytes shows up as 3 KB in the description that the model gets.
  const attachment = { type: 'text', path: '/a.txt', name: 'a.txt', mimeType: 'text/plain', size: 3000 } as const;
  await sendMessage(sessions.core, session.id, 'Check my mail', { attachments: [attachment] });
  expect(sessions.agents[0]?.callsOf('chat')[0]?.[2]).toEqual({
    thinkingOverride: 'low',
    turnContext: expect.stringContaining('the source "Mail" (slug: mail)'),
  });
  expect(decisions.pickTurnThinkingLevel).toHaveBeenCalledWith(
    { message: 'Check my mail', attachments: ['a.txt (text, 3 KB)'], previousReply: undefined },
    'medium',
    expect.anything(),
  );
  // The follow-up may come after sendMessage has returned, hence the wait.
  await vi.waitFor(() => expect(decisions.suggestionFollowUp).toHaveBeenCalledOnce());

  const next = decide('And now?');
  // Noted while the decision is still pending, so there is no new trace to add it to. The set
  // expected below holds source:mail alone.
  noteSuggestionUse(sessions.core, session, { activatedSource: 'too early' });
  await next;
  noteSuggestionUse(sessions.core, session, { activatedSource: 'mail' });
  expect(session.suggestionTrace?.used).toEqual(new Set(['source:mail']));
  // Two turns were decided, but only the first has been followed by another message.
  expect(decisions.recordThinkingFollowUp).toHaveBeenCalledOnce();
});

test('a repeated turn keeps its level, and its hint only when nothing was activated for it', async () => {
  await decide('Check my mail');
  const suggestionHint = expect.any(String);
  expect(await decide('Check my mail', {}, { authRetry: true })).toEqual({ thinkingOverride: 'low', suggestionHint });
  // A resend after an activation gets no hint again, while the retry after a sign-in problem above
  // does.
  expect(await decide('Check my mail', {}, { activationResend: true })).toEqual({ thinkingOverride: 'low' });
  // Once for three decisions: both repeats used the earlier answer.
  expect(decisions.pickSuggestion).toHaveBeenCalledOnce();
});

test.each<{ name: string; text?: string; options?: SendMessageOptions; fields?: Partial<ManagedSession>; off?: true }>([
  { name: 'a command', text: '/compact' },
  { name: 'a notice of the application', options: { hidden: true } },
  { name: 'a mini session', fields: { systemPromptPreset: 'mini' } },
  { name: 'a hidden session', fields: { hidden: true } },
  { name: 'features that are off', off: true },
])('nothing is asked for $name', ({ text = 'Check my mail', options, fields, off }) => {
  Object.assign(session, fields);
  if (off) features = [];
  // The result is null itself, not a promise of it, so a caller can tell at once that there is
  // nothing to wait for.
  expect(decide(text, options)).toBeNull();
});

test('a level that the user chose needs no question, and a failing model changes nothing', async () => {
  // The text is a command, which asks nothing, yet the chosen level still comes through.
  expect(await decide('/x', { thinkingLevel: 'max' })).toEqual({ thinkingOverride: 'max' });
  vi.mocked(decisions.pickSuggestion).mockRejectedValue(new Error('Offline'));
  vi.mocked(decisions.pickTurnThinkingLevel).mockRejectedValue(new Error('Offline'));
  // An empty object, unlike null, means that questions were asked but gave no usable answer.
  expect(await decide('Check my mail')).toEqual({});
});

describe('a message during a turn', () => {
  // Starts a turn that stays open until finish is called, so that a test can send more messages in
  // between.
  async function startTurn(): Promise<{ finish: () => Promise<unknown[]> }> {
    features = ['midTurnMessages'];
    const { promise, resolve } = Promise.withResolvers<void>();
    // Listens before the first message is sent, so that the end cannot be missed.
    const ended = new Promise((done) => onSessionComplete(sessions.core, done));
    sessions.script.turns.push([{ wait: promise }, { type: 'complete' }]);
    // Not awaited, because the turn is held open by the script and the test has to go on.
    void sendMessage(sessions.core, session.id, 'first');
    // Without this wait the next message could arrive before the turn has begun.
    await vi.waitFor(() => expect(session.isChatting).toBe(true));
    return {
      async finish() {
        resolve();
        await ended;
        // Collects the texts of the chat calls across agents. A message steered into a running
        // turn is not among them.
        return sessions.agents.flatMap((agent) => agent.callsOf('chat').map(([text]) => text));
      },
    };
  }

  test('joins the turn when the model says that it belongs there', async () => {
    decisions.decideMidTurnDelivery = async () => 'steer';
    const { finish } = await startTurn();
    await sendMessage(sessions.core, session.id, 'second');
    const statuses = () => sessions.events.flatMap((event) => (event.type === 'user_message' ? event.status : []));
    // The first accepted belongs to the message that opened the turn. The second message is queued
    // while the model decides, then accepted.
    await vi.waitFor(() => expect(statuses()).toEqual(['accepted', 'queued', 'accepted']));
    expect(session.messages.at(-1)?.isQueued).toBe(false);
    expect(await finish()).toEqual(['first']);
  });

  test('stays queued when the answer comes after the turn, or the agent cannot take it', async () => {
    // Held back by the test, so that it can be given after the turn was told to end.
    const answer = Promise.withResolvers<'steer'>();
    decisions.decideMidTurnDelivery = () => answer.promise;
    sessions.script.steering = 'refuse';
    const { finish } = await startTurn();
    await sendMessage(sessions.core, session.id, 'second');
    // Called without await: the turn is released first and the answer follows.
    const calls = finish();
    answer.resolve('steer');
    expect(await calls).toEqual(['first', 'second']);
    // The late answer must not lead to an attempt to steer; the message goes out as a turn of its
    // own.
    expect(sessions.agents[0]?.callsOf('redirect')).toEqual([]);
  });

  test('is sent together with the one that it continues', async () => {
    decisions.isContinuation = async (first, second) => `${first} ${second}` === 'second third';
    // The first of the two waits for its own answer until both are known to belong together.
    const joined = Promise.withResolvers<'queue'>();
    // The second message waits for joined, while the others are told to steer at once.
    decisions.decideMidTurnDelivery = async ({ newMessage }) => (newMessage === 'second' ? joined.promise : 'steer');
    const { finish } = await startTurn();
    for (const text of ['second', 'third', 'fourth']) await sendMessage(sessions.core, session.id, text);
    joined.resolve('queue');
    // The second and third remain. The third stays with the one it continues, despite its own
    // answer, and the fourth has left the queue.
    await vi.waitFor(() => expect(session.messageQueue).toHaveLength(2));
    // The pair becomes a single chat call, its texts parted by a blank line; the fourth needs no
    // call because it joined the running turn.
    expect(await finish()).toEqual(['first', 'second\n\nthird']);
  });
});
