/*
 * Feeds agent events to `processEvent` and checks the two things that come of them: the messages
 * and state of the session, and the events pushed to windows. Most tests go through `play`, which
 * awaits one event before the next, so the order of the arguments is the order of the turn. The
 * builders fill in a matching start and result, and a test overrides just the fields it is about.
 * Where state also goes to disk, as with turn anchors and pending plans, the tests read it back
 * from there.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentEvent, ToolResultEvent, ToolStartEvent } from '@orvik/shared/agent/backend/events';
import type { AgentError } from '@orvik/shared/agent/errors';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import { getPendingPlanExecution } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { closeOpenCalls } from './open-work.ts';
import { processEvent } from './process-event.ts';

let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  sessions = await createTestSessions();
  // The session counts as processing because errors are skipped once a turn has ended. Its working
  // directory is the prefix that the tests below expect to see shortened to `.` in paths.
  session = sessions.addSession({ isProcessing: true, workingDirectory: '/home/ann/project' });
});
afterEach(() => sessions.dispose());

async function play(...events: AgentEvent[]): Promise<void> {
  for (const event of events) await processEvent(sessions.core, session, event);
}

/**
 * Start and result share the id `call` by default, so together they form one tool call unless a
 * test gives them other ids.
 */
const start = (fields: Partial<ToolStartEvent> = {}): ToolStartEvent => {
  return { type: 'tool_start', toolName: 'Read', toolUseId: 'call', input: {}, ...fields };
};
const result = (fields: Partial<ToolResultEvent> = {}): ToolResultEvent => {
  return { type: 'tool_result', toolName: 'Read', toolUseId: 'call', result: 'ok', isError: false, ...fields };
};
const answer = (text: string, fields: object = {}): AgentEvent => {
  return { type: 'text_complete', text, isIntermediate: false, ...fields };
};

describe('answers', () => {
  test('windows get all of the streamed text before the whole answer', async () => {
    // The two deltas are still queued when the answer arrives. They leave as one event, `Good
    // morning`, ahead of the complete text.
    await play(
      { type: 'text_delta', text: 'Good ', turnId: 't' },
      { type: 'text_delta', text: 'morning', turnId: 't' },
      answer('Good morning', { turnId: 't' }),
    );
    const [message] = session.messages;
    expect(sessions.events).toMatchObject([
      { type: 'text_delta', delta: 'Good morning' },
      { type: 'text_complete', text: 'Good morning', messageId: message?.id, timestamp: message?.timestamp },
    ]);
    expect(session).toMatchObject({
      messages: [{ role: 'assistant' }],
      streaming: undefined,
      lastMessageRole: 'assistant',
    });
    expect(session.lastFinalMessageId).toBe(message?.id);

    // Intermediate text is added to the transcript but does not become the session's last final
    // answer.
    await play(answer('Let me look', { isIntermediate: true }));
    expect(session.lastFinalMessageId).toBe(message?.id);
  });

  // `Theirs` comes first because the session's own text is still streaming and is not a message
  // yet. The error then ends it, and the two pieces land as one message, `Half of it`, above the
  // error text.
  test('text of a sub-agent comes between that of the session and does not end it', async () => {
    await play(
      { type: 'text_delta', text: 'Half', turnId: 't' },
      answer('Theirs', { isIntermediate: true, parentToolUseId: 'agent' }),
      { type: 'text_delta', text: ' of it', turnId: 't' },
      { type: 'error', message: 'Overloaded' },
    );
    expect(session.messages.map(({ content }) => content)).toEqual(['Theirs', 'Half of it', 'Overloaded']);
  });

  // The withdrawn delta was still waiting in the queue, so windows hear of the withdrawal but
  // never see `Wro`.
  test('a withdrawn answer is not pushed', async () => {
    await play(
      { type: 'text_delta', text: 'Wro', turnId: 't' },
      { type: 'text_discard', turnId: 't' },
      answer('Right'),
    );
    expect(sessions.events.map(({ type }) => type)).toEqual(['text_discard', 'text_complete']);
  });

  test('final answers are tied to the places where they end in the conversation of the backend', async () => {
    // Reads the anchors back from the `meta` folder of the session, as they were written to disk.
    const readAnchors = (name: string) =>
      JSON.parse(readFileSync(join(getSessionPath(sessions.workspace.rootPath, session.id), 'meta', name), 'utf8'))
        .anchors;
    // No anchor comes of this answer: the session has no `sdkSessionId` yet, and an anchor needs
    // one.
    await play(answer('Before the conversation has an id', { turnId: 'msg_0' }));
    session.sdkSessionId = 'conversation';
    await play(
      answer('One', { turnId: 'msg_1' }),
      answer('Commentary', { turnId: 'msg_2', isIntermediate: true }),
      answer('Of another backend', { turnId: 'msg_3-1' }),
    );
    // One anchor remains. `msg_2` is intermediate and `msg_3-1` does not have the form of a Claude
    // message id. Index 1 is the answer `One`, since the answer given before the conversation had
    // an id stands at 0.
    expect(readAnchors('claude-turn-anchors.json')).toEqual({
      [session.messages[1]?.id ?? '']: { sdkSessionId: 'conversation', sdkMessageUuid: 'msg_1' },
    });

    // The ids run from `sdk-0` to `sdk-256`. By the last one the oldest has been pushed out of the
    // bounded map, so the anchor for `sdk-0` is ignored while the one for `sdk-256` finds its
    // message.
    for (let index = 0; index < 257; index++) await play(answer('Answer', { sdkMessageId: `sdk-${index}` }));
    await play(
      { type: 'omni_turn_anchor', sdkMessageId: 'sdk-0', sdkTurnAnchor: 'forgotten' },
      { type: 'omni_turn_anchor', sdkMessageId: 'sdk-256', sdkTurnAnchor: 'leaf' },
    );
    expect(readAnchors('omni-turn-anchors.json')).toEqual({ [session.messages.at(-1)?.id ?? '']: 'leaf' });
  });

  test('an event that comes after the deletion changes nothing', async () => {
    // A session that is being deleted no longer counts as live, so the event is dropped before it
    // reaches the transcript or the windows.
    session.deleting = true;
    await play(answer('Late', { turnId: 'msg_1' }));
    expect(session.messages).toEqual([]);
    expect(sessions.events).toEqual([]);
  });
});

describe('tool calls', () => {
  test('repeated starts are one call, pushed when they bring its input', async () => {
    const full = start({
      input: { file_path: '/home/ann/project/a.ts', note: 'see /home/ann/project/b.ts' },
      intent: 'Look',
    });
    // Three starts with one id give one message and two events. The second start is pushed because
    // it brings the input; the third differs in its intent alone, so it is not pushed and `Look`
    // stays.
    await play(start(), full, { ...full, intent: 'Other' });
    expect(session.messages).toMatchObject([
      {
        content: 'Running Read...',
        toolStatus: 'executing',
        toolInput: { file_path: './a.ts', note: 'see ./b.ts' },
        toolIntent: 'Look',
        toolDisplayMeta: { displayName: 'Read' },
      },
    ]);
    // Both events carry the time of the one message, so the repeated start does not move the call
    // in the transcript.
    const timestamp = session.messages[0]?.timestamp;
    expect(sessions.events).toMatchObject([
      { type: 'tool_start', toolInput: {}, timestamp },
      { type: 'tool_start', toolInput: { file_path: './a.ts' }, timestamp },
    ]);
  });

  // Short names are resolved to full model ids, while a name that is not known passes through
  // unchanged.
  test.each([
    ['my-own-model', 'my-own-model'],
    ['sonnet', 'claude-sonnet-5-5'],
    ['opus 5', 'claude-opus-5'],
  ])('the model %j of a secondary query is shown as %j', async (model, id) => {
    await play(start({ toolName: 'mcp__session__call_llm', input: { model, prompt: 'Hi' } }));
    expect(session.messages[0]?.toolInput).toEqual({ model: id, prompt: 'Hi' });
  });

  // A result of 200,000 characters is kept whole; one of 250,000 is cut to the first 200,000 and
  // gets a note with the full length. Text counts as an error when `Error:` stands at its start,
  // leading spaces aside, but not when it follows on a later line. The flag `isError` makes it one
  // whatever the text says.
  test.each([
    { event: { result: 'x'.repeat(200_000) }, stored: 'x'.repeat(200_000), status: 'completed' },
    {
      event: { result: 'x'.repeat(250_000) },
      stored: `${'x'.repeat(200_000)}\n\n[Truncated for storage: ${(250_000).toLocaleString()} chars total]`,
      status: 'completed',
    },
    { event: { result: '  Error: x' }, stored: '  Error: x', status: 'error' },
    { event: { result: 'Log:\nError: x' }, stored: 'Log:\nError: x', status: 'completed' },
    { event: { result: 'no', isError: true }, stored: 'no', status: 'error' },
    { event: { result: 'In /home/ann/project/a.ts:1' }, stored: 'In ./a.ts:1', status: 'completed' },
  ])('a result is stored and pushed alike, as $status', async ({ event, stored, status }) => {
    // The result names no turn, so the `t` expected below can only have come from the start.
    await play(start({ turnId: 't' }), result(event));
    const isError = status === 'error';
    expect(session.messages).toMatchObject([{ toolResult: stored, toolStatus: status, isError, turnId: 't' }]);
    expect(sessions.events.at(-1)).toMatchObject({ type: 'tool_result', result: stored, isError });
  });

  // The start and the first result make two events. The identical result and the empty one add
  // none, and `more` makes the third.
  test('a repeated result is pushed only with news, and an empty one wipes out nothing', async () => {
    await play(start(), result(), result(), result({ result: '' }));
    expect(session.messages[0]?.toolResult).toBe('ok');
    expect(sessions.events).toHaveLength(2);
    await play(result({ result: 'more' }));
    expect(session.messages[0]?.toolResult).toBe('more');
    expect(sessions.events).toHaveLength(3);
  });

  // The call is built from the result alone. It gets a display name, `Terminal` for `Bash`, but
  // does not take over the turn id of the result.
  test('a result without a start becomes a call of its own', async () => {
    await play(result({ toolName: 'Bash', turnId: 't' }));
    expect(session.messages).toMatchObject([
      {
        role: 'tool',
        content: '',
        toolResult: 'ok',
        toolStatus: 'completed',
        toolDisplayMeta: { displayName: 'Terminal' },
      },
    ]);
    expect(session.messages[0]?.turnId).toBeUndefined();
    expect(sessions.events).toMatchObject([{ type: 'tool_result', timestamp: session.messages[0]?.timestamp }]);
  });

  test('the end of a sub-agent closes its open calls', async () => {
    const child = { parentToolUseId: 'agent' };
    await play(
      start({ toolName: 'Agent', toolUseId: 'agent' }),
      start({ toolUseId: 'done', ...child }),
      result({ toolUseId: 'done', isError: true, ...child }),
      start({ toolUseId: 'open-1', ...child }),
      start({ toolUseId: 'open-2', ...child }),
      answer('Words of the sub-agent', child),
    );
    // Emptied so that the check below sees just what the end of the sub-agent causes.
    sessions.events.length = 0;
    await play(result({ toolName: 'Agent', toolUseId: 'agent' }));
    const closed = { type: 'tool_result', toolName: 'Read', result: '', parentToolUseId: 'agent' };
    expect(sessions.events).toMatchObject([
      { toolUseId: 'agent' },
      { ...closed, toolUseId: 'open-1' },
      { ...closed, toolUseId: 'open-2' },
    ]);
    // The call that had already failed keeps its `error`, and the two open ones become completed.
    // The last entry is the sub-agent's text, which has no tool status.
    expect(session.messages.map(({ toolStatus }) => toolStatus)).toEqual([
      'completed',
      'error',
      'completed',
      'completed',
      undefined,
    ]);
  });

  test('passwords typed into pages are hidden once the result tells of them, or when it never comes', async () => {
    const browser = { toolName: 'mcp__session__browser_tool' };
    const command = 'fill @e1 ann; fill @e2 "secret word"; click @e3';
    await play(start({ ...browser, input: { command } }), result({ ...browser, result: 'Filled password field @e2' }));
    const hidden = { command: 'fill @e1 ann; fill @e2 [password: 11 characters]; click @e3' };
    expect(session.messages[0]?.toolInput).toEqual(hidden);
    expect(sessions.events.at(-1)).toMatchObject({ toolInput: hidden });

    // The command can also come as a list of words; the typed word is then replaced in its own
    // place in the list.
    const list = ['type', 'secret'];
    await play(
      start({ ...browser, toolUseId: 'stopped', input: { command } }),
      start({ ...browser, toolUseId: 'list', input: { command: list } }),
    );
    closeOpenCalls(session, 'complete');
    expect(session.messages.map(({ toolInput }) => toolInput?.command)).toEqual([
      hidden.command,
      'fill @e1 [password: 3 characters]; fill @e2 [password: 11 characters]; click @e3',
      ['type', '[password: 6 characters]'],
    ]);
  });
});

test('a browser window shows that the agent works on its page, unless the turn has ended', async () => {
  // Resolved by hand, so the test decides when the window has finished opening.
  const opened = Promise.withResolvers<string>();
  const panes = { getOrCreateForSession: vi.fn(() => opened.promise), setAgentControl: vi.fn() };
  sessions.core.browserPaneManager = Object.assign(Object.create(null), panes);
  const browse = (command: string) =>
    start({ toolName: 'mcp__session__browser_tool', toolUseId: command, input: { command }, intent: 'Buy milk' });
  // Both commands arrive while the window is still opening, and the manager is asked for it once.
  await play(browse('OPEN https://example.com'), browse('click @e1'));
  expect(panes.getOrCreateForSession).toHaveBeenCalledOnce();
  opened.resolve('window');
  const control = { displayName: 'Browser', intent: 'Buy milk' };
  const options = { workspaceId: sessions.workspace.id };
  await vi.waitFor(() => expect(panes.setAgentControl).toHaveBeenCalledWith(session.id, control, options));

  // Here the turn ends before the window is ready, so control must not be shown; the count stays
  // at the one call from before.
  const late = Promise.withResolvers<string>();
  panes.getOrCreateForSession.mockReturnValue(late.promise);
  await play(browse('scroll down'));
  session.isProcessing = false;
  late.resolve('window');
  // Lets the pending promise callbacks run first. Without this wait the check could pass simply
  // because nothing had happened yet.
  await new Promise((resolve) => setImmediate(resolve));
  expect(panes.setAgentControl).toHaveBeenCalledOnce();
});

describe('errors', () => {
  // An abort is hidden only if this side asked for a stop: `Request was aborted.` is skipped with
  // `stopRequested`, whereas a similar text without it is shown. After the end of the turn even an
  // ordinary error is skipped.
  test.each([
    { name: 'after the turn has ended', state: { isProcessing: false }, text: 'Connection lost', shown: false },
    { name: 'that reports the stop', state: { stopRequested: true }, text: 'Request was aborted.', shown: false },
    { name: 'of an abort that nobody here asked for', state: {}, text: 'The operation was aborted', shown: true },
    { name: 'of the provider', state: {}, text: 'Overloaded', shown: true },
  ])('an error $name: shown $shown', async ({ state, text, shown }) => {
    Object.assign(session, state);
    const error: AgentError = { code: 'unknown_error', title: '', message: text, actions: [], canRetry: true };
    // The same text goes in as a plain and as a typed error, because both kinds have to follow the
    // same rule.
    await play({ type: 'error', message: text }, { type: 'typed_error', error });
    const [plain, typed] = session.messages;
    const events = [
      { type: 'error', error: text, timestamp: plain?.timestamp },
      { type: 'typed_error', error, timestamp: typed?.timestamp },
    ];
    expect(sessions.events).toMatchObject(shown ? events : []);
    expect(session.messages.map(({ content }) => content)).toEqual(shown ? [text, text] : []);
  });

  // The half answer is completed as a message of its own before the error is added, and windows
  // get the events in that order.
  test('an error stands below the half answer that it has cut short', async () => {
    await play({ type: 'text_delta', text: 'Half', turnId: 't' }, { type: 'error', message: 'Overloaded' });
    expect(session.messages.map(({ content }) => content)).toEqual(['Half', 'Overloaded']);
    expect(sessions.events.map(({ type }) => type)).toEqual(['text_delta', 'text_complete', 'error']);
  });

  // Title and text are joined with a colon; when both are empty, a general sentence takes their
  // place.
  test('the content of a typed error says what there is', async () => {
    const error: AgentError = { code: 'provider_error', title: 'Title', message: 'Text', actions: [], canRetry: false };
    await play({ type: 'typed_error', error }, { type: 'typed_error', error: { ...error, title: '', message: '' } });
    expect(session.messages.map(({ content }) => content)).toEqual(['Title: Text', 'An error occurred']);
  });
});

test('a manual compaction makes a waiting plan ready to run, a failed one drops it', async () => {
  const plan = { planPath: '/plan.md', awaitingCompaction: true };
  session.pendingPlanExecution = plan;
  // The plan has to be on disk before the events are played, because the stored copy is checked
  // along with the one in memory.
  sessions.core.persistSession(session);
  await sessions.core.flushSession(session.id);
  const stored = () => getPendingPlanExecution(sessions.workspace.rootPath, session.id);

  // An automatic compaction is announced like a manual one but does not release the plan, which
  // keeps waiting.
  await play(
    { type: 'status', message: 'Compacting conversation...' },
    { type: 'info', message: 'Compacted Conversation', compactionTrigger: 'auto' },
  );
  expect(stored()?.awaitingCompaction).toBe(true);
  await play({ type: 'info', message: 'Compacted Conversation', compactionTrigger: 'manual' });
  expect(session.pendingPlanExecution.awaitingCompaction).toBe(false);
  expect(stored()?.awaitingCompaction).toBe(false);
  expect(sessions.events).toMatchObject([
    { type: 'status', statusType: 'compacting' },
    { type: 'info', statusType: 'compaction_complete', timestamp: session.messages[0]?.timestamp },
    { type: 'info', statusType: 'compaction_complete', timestamp: session.messages[1]?.timestamp },
  ]);

  // A failed compaction removes the plan from memory and from disk and pushes no event, hence the
  // count of 3 at the end.
  await play({ type: 'compaction_failed' });
  expect(session.pendingPlanExecution).toBeUndefined();
  expect(stored()).toBeNull();
  // Once a stop has been requested, status messages are no longer passed on to windows.
  session.stopRequested = true;
  await play({ type: 'status', message: 'Compacting conversation...' });
  expect(sessions.events).toHaveLength(3);
});

test('totals of the backend replace the sums of the turns', async () => {
  const turn = { inputTokens: 100, outputTokens: 10, cacheReadTokens: 5, costUsd: 0.5 };
  // Two turns of 100 input and 10 output tokens add up to 200 and 20; the third event has no usage
  // and adds nothing. `totalTokens` is 120: the 100 input tokens of the latest turn plus the 20
  // output tokens so far.
  await play(
    { type: 'complete', usage: turn },
    { type: 'complete', usage: { ...turn, contextWindow: 1000 } },
    { type: 'complete' },
  );
  expect(session.tokenUsage).toMatchObject({
    cumulativeInputTokens: 200,
    cumulativeCacheReadTokens: 10,
    outputTokens: 20,
    totalTokens: 120,
    costUsd: 1,
    contextWindow: 1000,
  });
  const totals = { cumulativeInputTokens: 50, cumulativeOutputTokens: 900, cumulativeCostUsd: 3 };
  // Reported totals win even when they are lower: cumulative input drops from 200 to 50.
  // `totalTokens` becomes 100 + 900 = 1000, and the cost is 3, not 1.5.
  await play({ type: 'complete', usage: { ...turn, ...totals } }, { type: 'usage_update', usage: { inputTokens: 70 } });
  expect(session.tokenUsage).toMatchObject({
    cumulativeInputTokens: 50,
    outputTokens: 900,
    totalTokens: 1000,
    costUsd: 3,
  });
  // The `complete` events push nothing here; the one event comes from `usage_update`.
  expect(sessions.events).toEqual([
    { type: 'usage_update', sessionId: session.id, tokenUsage: { inputTokens: 70, contextWindow: undefined } },
  ]);
});
