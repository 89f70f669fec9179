/*
 * Plays sequences of agent events through `processAgentEvent` and checks the session, the
 * transcript and the effects that result. Small builders make the events with a shared turn `t1`,
 * and `play` feeds them in one after the other, each on the session that the last one left. A test
 * that needs to look at a state halfway calls `play` again with the session from the first call.
 * The expectations name just the fields that matter, mostly through `toMatchObject`.
 */
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { describe, expect, it } from 'vitest';
import { processAgentEvent } from './process-event.ts';
import type { WindowMessage, WindowSession } from './types.ts';

const sessionId = 's1';
/**
 * Has no `contextUsage`, which the test about the known context usage relies on.
 */
const usage = { inputTokens: 10, outputTokens: 2, totalTokens: 12, contextTokens: 0, costUsd: 0 };

/**
 * `Omit` on the union itself would keep only the keys that all events share. Going through `infer`
 * gives a type parameter, over which the second condition distributes, so each event loses its
 * `sessionId` on its own and keeps its other fields.
 */
type EventFields = SessionEvent extends infer Event
  ? Event extends unknown
    ? Omit<Event, 'sessionId'>
    : never
  : never;

function session(fields: Partial<WindowSession> = {}): WindowSession {
  return {
    id: sessionId,
    createdAt: 1,
    lastUsedAt: 1,
    workspaceId: 'w',
    workspaceName: 'W',
    workspaceRootPath: '/w',
    sessionFolderPath: '/w/s1',
    supportsBranching: true,
    isProcessing: true,
    messages: [],
    ...fields,
  };
}

/**
 * Runs the events in order, passing each resulting session on to the next event and collecting the
 * effects of all of them in one flat list. It adds the `sessionId` that the builders leave out.
 * `messages` is the final session's transcript, not a history.
 */
function play(events: EventFields[], start = session()) {
  let current = start;
  const effects = events.flatMap((event) => {
    const result = processAgentEvent({ ...event, sessionId }, current);
    current = result.session;
    return result.effects;
  });
  return { session: current, messages: current.messages, effects };
}

const user = (id: string, content: string, fields: Partial<WindowMessage> = {}): WindowMessage => ({
  id,
  role: 'user',
  content,
  timestamp: 1000,
  ...fields,
});
const delta = (text: string, turnId = 't1'): EventFields => ({ type: 'text_delta', delta: text, turnId });
/**
 * A final answer of turn `t1` unless `fields` say otherwise. Passing `isIntermediate: true` makes
 * it a text between tool calls.
 */
const text = (content: string, messageId: string, fields: { isIntermediate?: boolean; turnId?: string } = {}) =>
  ({
    type: 'text_complete',
    text: content,
    messageId,
    isIntermediate: false,
    turnId: 't1',
    timestamp: 5,
    ...fields,
  }) as const;
/**
 * Without a third argument `parentToolUseId` is undefined, and the call belongs to no other one.
 */
const start = (toolUseId: string, toolName = 'Bash', parentToolUseId?: string) =>
  ({ type: 'tool_start', toolUseId, toolName, toolInput: {}, turnId: 't1', parentToolUseId, timestamp: 5 }) as const;
/**
 * `isError` is left out unless a test passes it, so that the text of the output can be what
 * decides.
 */
const result = (toolUseId: string, output: string, fields: { isError?: boolean; toolName?: string } = {}) =>
  ({ type: 'tool_result', toolUseId, toolName: 'Bash', result: output, ...fields }) as const;

describe('answers', () => {
  it('grow while they stream and are replaced by the finished text', () => {
    const streaming = play([delta('Hel'), delta('lo')]);
    expect(streaming.messages).toMatchObject([{ content: 'Hello', isStreaming: true, isPending: true }]);
    // The finished text goes on from the streaming session: the same bubble takes the id `m1` and
    // stops being pending, and no second one appears.
    const done = play([text('Hello', 'm1')], streaming.session);
    expect(done.messages).toMatchObject([{ id: 'm1', content: 'Hello', isStreaming: false, isPending: false }]);
    expect(done.session).toMatchObject({ lastFinalMessageId: 'm1', lastMessageRole: 'assistant' });
  });

  // The texts of the first case all belong to `t1`, so the turn alone can't decide what replaces
  // what. In the second case neither answer has a turn, and two missing turns must not count as
  // the same one. The third repeats the id `m1`. In the last, the stop comes after the text was
  // completed and must neither change nor double it.
  it.each<[string, EventFields[], string[]]>([
    [
      'texts between calls stand beside the answer of the same turn',
      [
        text('Look', 'm1', { isIntermediate: true }),
        text('Look again', 'm2', { isIntermediate: true }),
        text('Done', 'm3'),
      ],
      ['m1 Look', 'm2 Look again', 'm3 Done'],
    ],
    [
      'an answer without a turn leaves an older one alone',
      [
        { type: 'text_complete', text: 'A', messageId: 'm1', isIntermediate: false, timestamp: 1 },
        { type: 'text_complete', text: 'B', messageId: 'm2', isIntermediate: false, timestamp: 2 },
      ],
      ['m1 A', 'm2 B'],
    ],
    ['an answer that is told twice stands once', [text('A', 'm1'), text('A', 'm1')], ['m1 A']],
    [
      'a stopped answer stays as it was',
      [delta('Half an'), text('Half an', 'm1', { isIntermediate: true }), { type: 'interrupted' }],
      ['m1 Half an'],
    ],
  ])('%s', (_name, events, expected) => {
    expect(play(events).messages.map(({ id, content }) => `${id} ${content}`)).toEqual(expected);
  });

  it('disappear when the model takes them back', () => {
    // Only the text of `t1` goes; the one that streams in `t2` stays.
    expect(play([delta('Wrong'), delta('Other', 't2'), { type: 'text_discard', turnId: 't1' }]).messages).toMatchObject(
      [{ content: 'Other' }],
    );
  });
});

describe('tool calls', () => {
  // The columns are the output, the event's `isError` and the expected fields. Without a flag, a
  // text that starts with "Error:" after some spaces counts as a failure. The last case goes the
  // other way: the flag is true, yet output that was saved to a file ends as completed, with an
  // `errorCode` that tells why.
  it.each<[string, string, boolean | undefined, Partial<WindowMessage>]>([
    ['success', 'ok', false, { toolStatus: 'completed', isError: false }],
    ['failure', 'no such file', true, { toolStatus: 'error', isError: true }],
    ['an error in the text', '  Error: no', undefined, { toolStatus: 'error', isError: true }],
    [
      'too much output',
      'Error: too long. Output has been saved to /x',
      true,
      {
        toolStatus: 'completed',
        isError: false,
        errorCode: 'response_too_large',
      },
    ],
  ])('end with %s', (_name, output, isError, expected) => {
    // The key is left out altogether, rather than passed as undefined.
    const fields = isError === undefined ? {} : { isError };
    expect(play([start('a'), result('a', output, fields)]).messages).toMatchObject([
      { toolResult: output, ...expected },
    ]);
    // A result whose start never arrived still makes a message with the same outcome.
    expect(play([result('a', output, fields)]).messages).toMatchObject([{ toolResult: output, ...expected }]);
  });

  it('keep what the first announcement said when the second brings the input', () => {
    const events: EventFields[] = [
      { ...start('a'), toolIntent: 'List files' },
      { ...start('a'), toolInput: { command: 'ls' } },
    ];
    // One message results. The second start has no `toolIntent`, so the first one's is kept, while
    // its `toolInput` replaces the empty one.
    expect(play(events).messages).toMatchObject([{ toolIntent: 'List files', toolInput: { command: 'ls' } }]);
  });

  it('of a sub-agent end with it', () => {
    // `c` names `p` as its parent and gets no result of its own. The result of `p` closes it, with
    // an empty `toolResult`.
    const { messages } = play([start('p', 'Task'), start('c', 'Read', 'p'), result('p', 'done', { toolName: 'Task' })]);
    expect(messages).toMatchObject([{ toolStatus: 'completed' }, { toolStatus: 'completed', toolResult: '' }]);
  });

  it('go on in the background after their turn, while the server keeps them alive', () => {
    // The task gets its result right after it went to the background. That result only reports the
    // launch, so its "Error:" text must not end the call as a failure.
    const events: EventFields[] = [
      start('task', 'Task'),
      start('open'),
      { type: 'task_backgrounded', toolUseId: 'task', taskId: 'b1' },
      result('task', 'Error: launched', { toolName: 'Task' }),
    ];
    const statuses = (...more: EventFields[]) =>
      play([...events, ...more]).messages.map(({ toolStatus }) => toolStatus);
    // `open` never gets a result, so the end of the turn completes it either way. The background
    // task stays only if the server says that such tasks are alive.
    expect(statuses({ type: 'complete', backgroundTasksAlive: true })).toEqual(['backgrounded', 'completed']);
    expect(statuses({ type: 'complete', backgroundTasksAlive: false })).toEqual(['completed', 'completed']);
    // This end comes after the turn is over. It finds the call by `b1`, the id that the
    // backgrounding stored, and `failed` turns it into an error.
    const end = { type: 'task_completed', taskId: 'b1', status: 'failed', launchedHere: true } as const;
    expect(statuses({ type: 'complete' }, end)).toEqual(['error', 'completed']);
  });
});

describe('the end of a turn', () => {
  // Leaves two things open: a call without a result and a text that is still streaming.
  const running: EventFields[] = [start('a'), delta('Half')];

  // After the event come the fields expected on the open call, then the messages that the end
  // adds. A typed error joins title and message, as in "Slow down: Wait", and keeps its code and
  // whether a retry is possible. A stop that brings no message adds none.
  it.each<[string, EventFields, Partial<WindowMessage>, Partial<WindowMessage>[]]>([
    [
      'complete',
      { type: 'complete', tokenUsage: usage, hasUnread: true },
      { toolStatus: 'completed', toolResult: '' },
      [],
    ],
    [
      'error',
      { type: 'error', error: 'Broken' },
      { toolStatus: 'error', toolResult: 'Error occurred' },
      [{ role: 'error', content: 'Broken' }],
    ],
    [
      'typed error',
      {
        type: 'typed_error',
        error: { code: 'rate_limited', title: 'Slow down', message: 'Wait', canRetry: true, actions: [] },
      },
      { toolStatus: 'error' },
      [{ role: 'error', content: 'Slow down: Wait', errorCode: 'rate_limited', errorCanRetry: true }],
    ],
    ['stop', { type: 'interrupted' }, { toolStatus: 'error', toolResult: 'Interrupted' }, []],
  ])('%s closes what is open', (_name, event, tool, more) => {
    // A compaction is under way as well, so its status has to be cleared by each of the four ends.
    const compacting = { type: 'status', message: 'Compacting', statusType: 'compacting' } as const;
    const { session: ended } = play([...running, compacting, event]);
    expect(ended).toMatchObject({ isProcessing: false });
    expect(ended.currentStatus).toBeUndefined();
    expect(ended.messages).toMatchObject([tool, { content: 'Half', isStreaming: false, isPending: false }, ...more]);
    // The call and the half text make 2, and an error adds 1. A compaction line left behind would
    // make the count too high.
    expect(ended.messages).toHaveLength(2 + more.length);
  });

  it('keeps the known context usage', () => {
    const contextUsage = {
      usedTokens: 5,
      limitKind: 'context',
      isEstimate: true,
      isStale: false,
      canCompact: true,
    } as const;
    // The final usage replaces the numbers, so `inputTokens` goes from 7 to 10, but it says
    // nothing about the context. The `contextUsage` of the earlier update therefore has to
    // survive.
    const events: EventFields[] = [
      { type: 'usage_update', tokenUsage: { inputTokens: 7, contextUsage } },
      { type: 'complete', tokenUsage: usage },
    ];
    expect(play(events).session.tokenUsage).toEqual({ ...usage, contextUsage });
  });

  it('gives queued texts back after a stop', () => {
    const info: WindowMessage = { id: 'i1', role: 'info', content: 'Response interrupted', timestamp: 9 };
    const queued = session({ messages: [user('a', 'one', { isQueued: true }), user('b', 'two', { isQueued: true })] });
    // The event names the queued texts, so their bubbles leave the transcript and come back as one
    // input, joined by a blank line. Only the info message remains.
    const stopped = play([{ type: 'interrupted', message: info, queuedMessages: ['one', 'two'] }], queued);
    expect(stopped.effects).toEqual([{ type: 'restore_input', text: 'one\n\ntwo' }]);
    expect(stopped.messages).toEqual([info]);

    // Without `queuedMessages` nothing is given back, and both bubbles stay where they are, so no
    // text is lost.
    const silent = play([{ type: 'interrupted' }], queued);
    expect(silent.effects).toEqual([]);
    expect(silent.messages).toHaveLength(2);
  });
});

describe('user messages', () => {
  it('confirm the bubble that was sent, also between equal texts', () => {
    // Both texts are equal, so the content can't tell which bubble is meant.
    const sent = session({ messages: [user('l1', 'ok', { isPending: true }), user('l2', 'ok', { isPending: true })] });
    const second = {
      type: 'user_message',
      message: user('m2', 'ok'),
      status: 'accepted',
      optimisticMessageId: 'l2',
    } as const;
    // `optimisticMessageId` points to `l2`, so `l1` goes on waiting. The confirmed bubble keeps
    // its local id and gets the server's as `serverId`.
    const confirmed = play([second], sent);
    expect(confirmed.messages).toMatchObject([
      { id: 'l1', isPending: true },
      { id: 'l2', serverId: 'm2', isPending: false },
    ]);
    // This confirmation names no bubble. It goes to `l1`, the one with that text that is still
    // pending.
    const first = { type: 'user_message', message: user('m1', 'ok'), status: 'accepted' } as const;
    expect(play([first], confirmed.session).messages).toMatchObject([{ id: 'l1', isPending: false }, { id: 'l2' }]);
  });

  it('of another window stand beside an equal one on its way', () => {
    const sent = session({ messages: [user('l1', 'ok', { isPending: true })] });
    // The id `x` belongs to no bubble in this window. The message is added as a new one, and `l1`
    // must not be taken for it although the text is the same.
    const other = {
      type: 'user_message',
      message: user('m9', 'ok'),
      status: 'accepted',
      optimisticMessageId: 'x',
    } as const;
    expect(play([other], sent).messages).toMatchObject([{ id: 'l1', isPending: true }, { id: 'm9' }]);
  });

  it('wait again when a turn ends without them, and follow it when theirs begins', () => {
    // The server uses the same id in all three events, so they move one bubble about instead of
    // adding more.
    const message = user('m1', 'next');
    const events: EventFields[] = [
      { type: 'user_message', message, status: 'accepted' },
      text('Answer', 'a1'),
      { type: 'complete' },
      { type: 'user_message', message, status: 'queued' },
    ];
    // The queued message goes back to waiting in its old place before the answer, and doesn't make
    // the session busy again.
    const waiting = play(events);
    expect(waiting.session.isProcessing).toBe(false);
    expect(waiting.messages).toMatchObject([{ id: 'm1', isQueued: true }, { id: 'a1' }]);

    // Once its own turn begins, the message moves behind `a1`, takes the new timestamp and sets
    // the session to processing.
    const begun = { type: 'user_message', message: { ...message, timestamp: 2000 }, status: 'processing' } as const;
    const running = play([begun], waiting.session);
    expect(running.session.isProcessing).toBe(true);
    expect(running.messages).toMatchObject([{ id: 'a1' }, { id: 'm1', isQueued: false, timestamp: 2000 }]);
  });
});

it('shows a retry and a compaction as long as they last', () => {
  const backoff = { type: 'retry', phase: 'backoff', message: 'Busy, again in 2 s' } as const;
  // The second backoff updates the line of the first, so there is 1 message and not 2.
  const waiting = play([backoff, backoff]);
  expect(waiting.session.currentStatus).toMatchObject({ statusType: 'retrying' });
  expect(waiting.messages).toHaveLength(1);
  // The active phase means that the wait is over: both the line and the status go.
  const active = play([{ type: 'retry', phase: 'active' }], waiting.session);
  expect([active.messages, active.session.currentStatus]).toEqual([[], undefined]);

  const compacting = play([{ type: 'status', message: 'Compacting…', statusType: 'compacting' }]);
  const done = { type: 'info', message: 'Compacted', statusType: 'compaction_complete', timestamp: 7 } as const;
  // The info takes the place of the compaction line. Told twice, as in the next check, it still
  // stands once.
  expect(play([done], compacting.session).messages).toMatchObject([{ role: 'info', content: 'Compacted' }]);
  expect(play([done, done]).messages).toHaveLength(1);
});

it('follows sign-in cards, and changes of the session', () => {
  const card: WindowMessage = {
    id: 'c',
    role: 'auth-request',
    content: '',
    timestamp: 1,
    authRequestId: 'r',
    authStatus: 'pending',
  };
  const request = { type: 'credential', requestId: 'r', sessionId, sourceSlug: 'x', sourceName: 'X' } as const;
  // Covers the ways a value can be cleared: an empty status and a null in the changes. The sign-in
  // has `success` false and `cancelled` true, which makes it `cancelled` and not `failed`.
  const events: EventFields[] = [
    { type: 'auth_request', message: card, request },
    { type: 'auth_completed', requestId: 'r', success: false, cancelled: true },
    { type: 'session_status_changed', sessionStatus: '' },
    { type: 'session_metadata_changed', changes: { kanbanColumn: 'done', taskSlug: null } },
    { type: 'title_generated', title: 'Shoes' },
  ];
  // `taskNodeCount` isn't among the changes, so its 3 has to stay, while the null for `taskSlug`
  // removes the `t`.
  const { session: changed } = play(events, session({ sessionStatus: 'todo', taskSlug: 't', taskNodeCount: 3 }));
  expect(changed.messages).toMatchObject([{ authStatus: 'cancelled' }]);
  const { sessionStatus, taskSlug, taskNodeCount, kanbanColumn, name } = changed;
  expect({ sessionStatus, taskSlug, taskNodeCount, kanbanColumn, name }).toEqual({
    sessionStatus: undefined,
    taskSlug: undefined,
    taskNodeCount: 3,
    kanbanColumn: 'done',
    name: 'Shoes',
  });
});
