/*
 * Runs sessions through random sends, stops and agent failures, and checks rules that must hold in
 * whatever order these meet. A seeded generator makes the choices, but real timers decide how the
 * calls interleave. The wrapped chat method gives each turn a random script and records which
 * texts reached the model, while the loop records which texts were accepted or belonged to a
 * stopped turn. Once the session is quiet, these lists are compared with the events and with the
 * stored session. Finally the session is deleted during a turn, and nothing more may be heard of
 * it.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import { addLlmConnection } from '@orvik/shared/config/llm-storage';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type ScriptedAgent, type ScriptStep } from '@orvik/testkit/scripted-agent';
import { expect, test, vi } from 'vitest';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';
import { cancelProcessing } from './turn-end.ts';

const EXPIRED: AgentEvent = {
  type: 'typed_error',
  error: { code: 'expired_oauth_token', title: 'Expired', message: 'Sign in', actions: [], canRetry: true },
};

/** Numbers below 1 that are the same in every run. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // Keeps the state a 32-bit integer, so that it wraps around instead of growing until additions
    // lose precision.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The unsigned shift turns a negative result into one from 0 to 2 ** 32 - 1, so the quotient
    // stays below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

for (const behavior of ['queue', 'steer'] as const) {
  addLlmConnection({
    slug: behavior,
    name: behavior,
    providerType: 'anthropic',
    authType: 'api_key',
    midStreamBehavior: behavior,
  });
}

// Odd seeds queue and even seeds steer, six runs each.
test.concurrent.each(
  Array.from({ length: 12 }, (_, index) => ({ seed: index + 1, behavior: index % 2 ? 'steer' : 'queue' })),
)('sends, stops and slow agents at random ($behavior, seed $seed)', async ({ seed, behavior }) => {
  const random = createRandom(seed);
  // Index -1 stands for the first choice. With two choices, 0.3 gives floor(0.6) - 1 = -1, hence
  // the first, and 0.7 gives floor(1.4) - 1 = 0, hence the second. The fallback must be ?? because
  // false is a valid choice.
  const pick = <Choice>(first: Choice, ...others: Choice[]): Choice =>
    others[Math.floor(random() * (others.length + 1)) - 1] ?? first;
  let sessionsAtWork = 0;
  let turnsAtWork = 0;
  const overlaps: string[] = [];
  /** Texts that reached a model whose sign-in held. One turn may bring those of stopped ones before it. */
  const answered: string[] = [];

  const sessions = await createTestSessions({
    hooks: { onSessionStarted: () => sessionsAtWork++, onSessionStopped: () => sessionsAtWork-- },
    script: { steering: 'hand-back' },
  });
  const { core, script, events } = sessions;
  const randomTurn = (): ScriptStep[] => {
    const wait = { wait: Math.floor(random() * 8) };
    const text = { type: 'text_delta', text: 'Some', turnId: `turn-${random()}` } as const;
    const answer = { type: 'text_complete', text: 'Answer', isIntermediate: false } as const;
    // Besides turns that answer or complete without a word, one throws halfway, one ends without a
    // complete event and one meets an expired sign-in.
    return pick<ScriptStep[]>(
      [wait, text, wait, answer, { type: 'complete' }],
      [answer, { type: 'complete' }],
      [wait, { type: 'complete' }],
      [wait, text, { throws: new Error('Overloaded') }],
      [text, wait],
      [wait, EXPIRED, wait, { type: 'complete' }],
    );
  };
  script.prepare = (agent: ScriptedAgent) => {
    // Bound before the method is replaced, or the wrapper would call itself.
    const chat = agent.chat.bind(agent);
    agent.chat = async function* (message, attachments, options) {
      // The count is read before it goes up, so anything above 0 means that another turn was still
      // running.
      if (turnsAtWork++ > 0) overlaps.push(message);
      const turn = randomTurn();
      script.turns = [turn];
      script.onAbort = pick('end', 'throw');
      // An expired sign-in counts only if a retry was already made; otherwise a message that is
      // sent again would be listed twice. Texts merged into one turn are parted at the blank
      // lines.
      if (!turn.includes(EXPIRED) || session.authRetryAttempted) answered.push(...message.split('\n\n'));
      try {
        yield* chat(message, attachments, options);
      } finally {
        // In finally, so that the count also drops when the turn throws or its reader stops early.
        turnsAtWork--;
      }
    };
  };
  const session = sessions.addSession({ name: 'Named', llmConnection: behavior });
  const completions: string[] = [];
  onSessionComplete(core, ({ reason }) => completions.push(reason));

  const accepted: string[] = [];
  const stopped = new Set<string>();
  const sends: Promise<void>[] = [];
  for (let step = 0; step < 120; step++) {
    if (random() < 0.15) {
      // Noted before the stop, while lastSent still belongs to the turn that is running.
      if (session.isProcessing) for (const text of session.lastSent?.message.split('\n\n') ?? []) stopped.add(text);
      await cancelProcessing(core, session.id, pick(true, false));
    } else {
      const text = `m${step}`;
      // Not awaited here, so that later sends and stops meet this one at work.
      sends.push(sendMessage(core, session.id, text, { onAck: () => accepted.push(text) }));
    }
    if (random() < 0.7) await delay(Math.floor(random() * 6));
  }
  await Promise.all(sends);
  // The session can be idle between two queued turns, so the queue must be empty and the last
  // event a complete one too.
  const isQuiet = () => !session.isProcessing && !session.messageQueue.length && events.at(-1)?.type === 'complete';
  await vi.waitUntil(isQuiet, { timeout: 15_000 });

  // Every message was answered once, or given back, or its own turn was stopped before the model saw it.
  const returned = events.flatMap((event) => (event.type === 'interrupted' ? (event.queuedMessages ?? []) : []));
  const settled = [...answered, ...returned];
  // A text that was answered twice, or both answered and returned, makes the list longer than its
  // set.
  expect(settled).toHaveLength(new Set(settled).size);
  expect(accepted).toHaveLength(sends.length);
  expect(accepted.filter((text) => !settled.includes(text) && !stopped.has(text))).toEqual([]);
  expect([overlaps, sessionsAtWork]).toEqual([[], 0]);
  expect(completions.length).toBeGreaterThan(0);

  // Windows are told nothing of an answer outside a turn.
  let isOpen = false;
  // A queued message doesn't open a turn; it does so once it is reported again with another
  // status.
  for (const event of events) {
    if (event.type === 'user_message' && event.status !== 'queued') isOpen = true;
    if (event.type === 'complete' || event.type === 'interrupted') isOpen = false;
    if (event.type === 'text_delta' || event.type === 'text_complete') expect(isOpen).toBe(true);
  }

  await core.flushSession(session.id);
  const stored = loadSession(sessions.workspace.rootPath, session.id)?.messages ?? [];
  const asked = stored.filter(({ type }) => type === 'user');
  // Messages given back to the user must be gone from the stored session. Both sides are sorted
  // because only the content counts here.
  expect(asked.map(({ content }) => content).toSorted()).toEqual(
    accepted.filter((text) => !returned.includes(text)).toSorted(),
  );
  expect(asked.filter(({ isQueued }) => isQueued)).toEqual([]);

  // A deleted session says nothing more, whatever its turn was about to do.
  const last = sendMessage(core, session.id, 'last').catch(() => {});
  await delay(Math.floor(random() * 5));
  session.deleting = true;
  core.sessions.delete(session.id);
  // Counted after the deletion, so events that came before it are allowed.
  const heard = events.length;
  session.agent?.forceAbort('user_stop');
  await last;
  await delay(20);
  expect(events.slice(heard)).toEqual([]);
  expect(sessionsAtWork).toBe(0);
  await sessions.dispose();
});
