/*
 * Plays scripted agent turns through a test session manager and checks that the transcript a
 * window builds from events reads like the one it builds after loading the session. The live side
 * folds the recorded events through processAgentEvent, the loaded side asks the manager again, and
 * both go through describe to become short strings. The tests share one set of sessions and one
 * list of events, so a test picks its events by session id or looks at the end of the list.
 */
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { AgentError } from '@orvik/shared/agent/errors';
import { createTestSessions, type ScriptStep, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { processAgentEvent } from '../../app/session/process-event.ts';
import type { WindowSession } from '../../app/session/types.ts';
import { createTranscriptBuilder } from './transcript-entries.ts';

let sessions: TestSessions;
beforeAll(async () => {
  sessions = await createTestSessions();
});
afterAll(() => sessions.dispose());

const turnId = 't';
const start = (toolUseId: string, toolName = 'Bash'): AgentEvent => {
  return { type: 'tool_start', toolUseId, toolName, input: { command: 'make' }, turnId };
};
const result = (toolUseId: string, text: string, isError = false): AgentEvent => {
  return { type: 'tool_result', toolUseId, result: text, isError, turnId };
};
const complete: AgentEvent = { type: 'complete' };
const error: AgentError = {
  code: 'billing_error',
  title: 'Key',
  message: 'Wrong',
  actions: [{ key: 's', label: 'Settings', action: 'settings' }],
  canRetry: false,
};

/** What a window says of the steps and messages of a session. */
function describe({ messages, isProcessing }: Pick<WindowSession, 'messages' | 'isProcessing'>): string[] {
  // A new builder for each call: neither side can reuse entries that the other has built.
  return createTranscriptBuilder()({ messages, isProcessing }).flatMap((entry) => {
    if (entry.type !== 'assistant') {
      const { content, errorActions = [] } = entry.message;
      return `${entry.key} ${entry.type}: ${[content, ...errorActions.map(({ label }) => label)].join(', ')}`;
    }
    // A failure's text takes the place of the content, so a result that merely looks like an error
    // still reads "completed Error: too long...".
    const steps = entry.activities.map(({ status, content, error: failure }) => `${status} ${failure ?? content}`);
    // The dash marks a turn without an answer: one finished call without output gives "1.1
    // completed , -".
    return `${entry.key} ${[...steps, entry.response?.text ?? '-'].join(', ')}`;
  });
}

it.each<[string, ScriptStep[], string[]]>([
  ['a call without output', [start('a'), result('a', ''), complete], ['1.1 completed , -']],
  [
    'output that went to a file',
    [start('b'), result('b', 'Error: too long. Output has been saved to /x', true), complete],
    ['1.1 completed Error: too long. Output has been saved to /x, -'],
  ],
  [
    'an error while a call runs',
    [start('c'), { type: 'typed_error', error }, complete],
    ['1.1 error Error occurred, -', '1.2 error: Key: Wrong, Settings'],
  ],
  [
    'an error without a text',
    [{ type: 'typed_error', error: { ...error, message: '' } }, complete],
    ['1.1 error: Key, Settings'],
  ],
  [
    'a notice between two steps',
    [start('h'), result('h', 'ok'), { type: 'info', message: 'Reconnecting' }, start('i'), result('i', 'ok'), complete],
    ['1.1 completed ok, -', '1.2 notice: Reconnecting', '1.3 completed ok, -'],
  ],
  ['a turn that breaks off', [start('d')], ['1.1 error Interrupted, -']],
  ['an answer of blanks', [{ type: 'text_delta', text: ' ', turnId }, complete], []],
  [
    'agents in the background',
    [
      ...['e', 'f'].flatMap((id): AgentEvent[] => [
        start(id, 'Agent'),
        { type: 'task_backgrounded', toolUseId: id, taskId: `task-${id}`, turnId },
        result(id, 'Launched'),
      ]),
      { type: 'task_completed', taskId: 'task-f', status: 'failed', launchedHere: true },
      complete,
    ],
    ['1.1 backgrounded Launched, error Launched, -'],
  ],
])('%s looks the same live and loaded', async (_name, turn, expected) => {
  const { core, manager, events, script } = sessions;
  const { id } = sessions.addSession({ name: 'Named' });
  const session = await manager.getSession(id);
  if (!session) throw new Error('No session');
  // The steps must be in the script before the message is sent, for the message sets the turn
  // going.
  script.turns.push(turn);
  await manager.sendMessage(id, 'Go');
  const heard = () => events.filter(({ sessionId }) => sessionId === id);
  // Folding before the last event would compare half a turn. The row that breaks off scripts no
  // "complete", yet this wait needs one for it too.
  await vi.waitUntil(() => heard().at(-1)?.type === 'complete');

  // Starting without messages means that even the user's own "Go" has to come from the events.
  const empty: WindowSession = { ...session, messages: [] };
  const live = heard().reduce((known, event) => processAgentEvent(event, known).session, empty);
  expect(describe(live)).toEqual(['1.0 user: Go', ...expected]);
  const loaded = await manager.getSession(id);
  // A session that failed to load makes the left side falsy, which equals no list, so the test
  // fails rather than passes by default.
  expect(loaded && describe(loaded)).toEqual(describe(live));
  core.sessions.delete(id);
});

it('a message that is sent while an answer streams stays below it', async () => {
  const { manager, events, script } = sessions;
  const { id } = sessions.addSession({ name: 'Named' });
  // Holds the script between the first words and the whole answer, so that the second message
  // surely arrives in between.
  const sent = Promise.withResolvers<void>();
  const text = { type: 'text_delta', text: 'Long', turnId } as const;
  const answer = { type: 'text_complete', text: 'Long story', isIntermediate: false, turnId } as const;
  // One script holds both answers. The second has a turn id of its own and must end up below the
  // second message.
  script.turns.push([text, { wait: sent.promise }, answer, { ...answer, text: 'Short one', turnId: 't2' }, complete]);
  const turn = manager.sendMessage(id, 'Tell me');
  // Until text streams, the second message would not interrupt anything and the test would prove
  // nothing.
  await vi.waitUntil(() => sessions.core.sessions.get(id)?.streaming);
  // A window that loads it again goes on with the same text, which it need not hold back.
  expect((await manager.getSession(id))?.messages).toEqual((await manager.getSession(id))?.messages);
  await manager.sendMessage(id, 'Shorter');
  sent.resolve();
  await turn;
  await vi.waitUntil(() => events.at(-1)?.type === 'complete');
  const loaded = await manager.getSession(id);
  // The second message was sent before "Long story" was whole, yet it opens 2.0 below it, and
  // "Short one" follows as 2.1.
  expect(loaded && describe(loaded)).toEqual([
    '1.0 user: Tell me',
    '1.1 Long story',
    '2.0 user: Shorter',
    '2.1 Short one',
  ]);
});
