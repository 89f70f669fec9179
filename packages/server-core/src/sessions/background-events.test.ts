/*
 * Feeds agent events into a session and checks how background work is recorded, when its end wakes
 * the agent, and how a message is repeated once a source is activated. The first two groups play
 * events directly through processEvent and look at the registry, the events for clients and the
 * messages. The last group runs whole turns of the scripted agent, with promises or short waits
 * holding a turn open while the test acts. Reports and repetitions are sent without the test
 * awaiting them, so it polls for them.
 */
import type { AgentEvent, TaskCompletedEvent } from '@orvik/shared/agent/backend/events';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SessionCompletionEvent } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { processEvent } from './process-event.ts';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';
import { cancelProcessing } from './turn-end.ts';

let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession();
});
afterEach(() => sessions.dispose());

/**
 * Waits for each event before the next, because what an event does depends on what earlier ones
 * left in the registry.
 */
async function play(...events: AgentEvent[]): Promise<void> {
  for (const event of events) await processEvent(sessions.core, session, event);
}

const task = (taskId = 'task') => session.backgroundTaskRegistry.get(taskId);
/**
 * By default the successful end of work that the session launched itself; a test overrides what
 * differs.
 */
const completed = (fields: Partial<TaskCompletedEvent> = {}): TaskCompletedEvent => {
  return { type: 'task_completed', taskId: 'task', status: 'completed', launchedHere: true, ...fields };
};

describe('registry of background work', () => {
  // A busy session is not woken by the end of background work, so these tests see the registry and
  // the events without a further turn in between.
  beforeEach(() => {
    session.isProcessing = true;
  });

  test('a workflow is followed to its end, under either of its ids', async () => {
    await play(
      { type: 'task_backgrounded', taskId: 'task', toolUseId: 'call', kind: 'workflow', workflowId: 'wf_1' },
      { type: 'workflow_agent_completed', workflowId: 'wf_1', agentId: 'a' },
      { type: 'task_progress', toolUseId: 'call', elapsedSeconds: 7 },
    );
    // The progress came under the call's id and the finished agent under the workflow's id, yet
    // both are found in the entry of the task.
    expect(task()).toMatchObject({ status: 'running', kind: 'workflow', agentsCompleted: 1, elapsedSeconds: 7 });
    await play(completed({ taskId: 'wf_1', status: 'failed' }));
    expect(task()).toMatchObject({ status: 'failed', completedAt: expect.any(Number) });
    // The end was reported under the workflow's id. A size of one shows that it closed the
    // existing entry and did not add a second.
    expect(session.backgroundTaskRegistry.size).toBe(1);
    // Three events before the end and the end itself, each passed on once.
    expect(sessions.events).toHaveLength(4);
  });

  test("activity is shown for the session's own tasks only", async () => {
    const activity = { type: 'task_activity', taskId: 'task', summary: 'Reading' } as const;
    // The first activity belongs to no known task, and the second to one launched elsewhere, so
    // neither reaches the clients. The end in between leaves an entry marked as untracked.
    await play(activity, completed({ launchedHere: false }), activity);
    expect(task()).toMatchObject({ status: 'completed', untracked: true });
    expect(sessions.events.map(({ type }) => type)).toEqual(['task_completed']);
    // The start arrives after the end. It makes the task the session's own and fills in its kind
    // and intent, but must not set the finished task running again; activity is passed on from
    // then on.
    await play({ type: 'shell_backgrounded', shellId: 'task', toolUseId: 'call', command: 'sleep 1' }, activity);
    expect(task()).toMatchObject({ status: 'completed', kind: 'shell', startUnknown: true, intent: 'sleep 1' });
    expect(task()?.untracked).toBeUndefined();
    expect(sessions.events.at(-1)).toMatchObject({ type: 'task_activity', sessionId: session.id });
  });

  test('a shell without an intent is known by the beginning of its command', async () => {
    // A command of 300 characters is cut to its first 120.
    await play({ type: 'shell_backgrounded', shellId: 'task', toolUseId: 'call', command: 'x'.repeat(300) });
    expect(task()).toMatchObject({ status: 'running', kind: 'shell', intent: 'x'.repeat(120) });
  });
});

describe('the end of background work', () => {
  // Shares its call id, "call", with the shell below and with the sub-agent's tool call in a later
  // test, which is how that call is tied to this launch.
  const launch = (fields: object = {}): AgentEvent => {
    return { type: 'task_backgrounded', taskId: 'task', toolUseId: 'call', intent: 'Find bugs', ...fields };
  };
  const shell = { type: 'shell_backgrounded', shellId: 'task', toolUseId: 'call', intent: 'Build' } as const;

  // Each row plays its events in an idle session and gives the lines the agent should read. The
  // kind of work sets the wording: agent, command or task. In the second row no launch was seen,
  // so the report names the task by its id in place of an intent. An output file is mentioned only
  // where the end came with one.
  test.each([
    {
      events: [launch(), completed({ outputFile: '/tmp/o' })],
      lines: [
        '[background-task-completed] The background agent you launched ("Find bugs") has finished.',
        'Its result is in the task notification. Present it to the user now, inline. Do NOT spawn another background agent.',
        "Its output file (/tmp/o) is the agent's full transcript: do not read it whole; if the notification lacks something, read only its end.",
      ],
    },
    {
      events: [completed({ status: 'failed', outputFile: '/tmp/o' })],
      lines: [
        '[background-task-failed] The background agent you launched (task task) ended with status "failed".',
        'Any partial output is at: /tmp/o.',
        'Briefly let the user know it did not complete successfully. Do NOT spawn another background agent.',
      ],
    },
    {
      events: [shell, completed({ outputFile: '/tmp/o' })],
      lines: [
        '[background-task-completed] The background command you started ("Build") has finished.',
        'Its output is saved at: /tmp/o',
        'Read that output and report the result to the user now. Do NOT start it again.',
      ],
    },
    {
      events: [launch({ kind: 'task' }), completed({ status: 'stopped' })],
      lines: [
        '[background-task-stopped] The background task you started ("Find bugs") ended with status "stopped".',
        'Briefly let the user know it did not complete successfully.',
      ],
    },
  ])('is reported to the idle agent: $lines.0', async ({ events, lines }) => {
    await play(...events);
    // The report is a hidden user message, sent after the event was processed, so it has to be
    // waited for.
    await vi.waitFor(() => expect(session.messages[0]).toMatchObject({ role: 'user', hidden: true }));
    // Leaves out the first two lines and the last one, which frame the report, and compares what
    // lies between.
    expect(session.messages[0]?.content.split('\n').slice(2, -1)).toEqual(lines);
  });

  // A busy session stays quiet at the end of its work, unless the end comes again marked as
  // untold; then the agent is woken even though the session still counts as processing. In the
  // last row the same end arrives twice and must lead to one message, not two.
  test.each([
    { name: 'a busy session', state: { isProcessing: true }, events: [launch(), completed()], wakes: false },
    { name: 'work of a sub-agent', state: {}, events: [completed({ launchedHere: false })], wakes: false },
    {
      name: 'work whose end a turn left untold',
      state: { isProcessing: true },
      events: [launch(), completed(), completed({ isUntold: true })],
      wakes: true,
    },
    { name: 'work that had ended', state: {}, events: [launch(), completed(), completed()], wakes: true },
  ])('$name wakes the agent: $wakes', async ({ state, events, wakes }) => {
    Object.assign(session, state);
    await play(...events);
    const calls = () => session.messages.filter(({ role }) => role === 'user').length;
    if (wakes) await vi.waitFor(() => expect(calls()).toBe(1));
    // A message that should not come cannot be polled for, so this leaves time for an unwanted or
    // a second one to show up before counting.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(calls()).toBe(wakes ? 1 : 0);
  });

  test('settles the calls that a sub-agent made after the turn', async () => {
    // Has the launch's call as its parent and gets no result of its own; the end of the task is
    // what must settle it.
    const call = {
      type: 'tool_start',
      toolName: 'Read',
      toolUseId: 'read',
      parentToolUseId: 'call',
      input: {},
    } as const;
    await play(launch(), call, completed());
    const message = session.messages.find(({ toolUseId }) => toolUseId === 'read');
    expect(message).toMatchObject({ toolStatus: 'completed' });
  });

  // The two cases differ only in the task run id. With one, the agent must hear of the end even
  // though the user asked for the stop.
  test.each([undefined, 'run'])('a stop by the user wakes nobody, except a task run (%s)', async (taskRunId) => {
    session.taskRunId = taskRunId;
    await play(launch());
    // Changes the registry's own entry, so the end that follows is taken as one the user asked
    // for.
    Object.assign(task() ?? {}, { stopRequestedAt: Date.now() });
    await play(completed({ status: 'stopped' }));
    const isAwake = () => session.messages.some(({ role }) => role === 'user');
    if (taskRunId) await vi.waitFor(() => expect(isAwake()).toBe(true));
    else await new Promise((resolve) => setTimeout(resolve, 50));
    expect(isAwake()).toBe(taskRunId !== undefined);
  });
});

describe('an activated source', () => {
  const activated = { type: 'source_activated', sourceSlug: 'github' } as const;
  const texts = () => session.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  const completions: SessionCompletionEvent[] = [];
  beforeEach(() => {
    // Emptied in place, since the array is shared by all tests of this group and the listener of
    // each new core pushes into it.
    completions.length = 0;
    onSessionComplete(sessions.core, (event) => completions.push(event));
  });

  test('the message is sent again with what was steered into the turn, whose end is not reported', async () => {
    // Holds the turn open until the test has steered into it; otherwise the source could be
    // activated before there is anything to add.
    const steered = Promise.withResolvers<void>();
    sessions.script.turns.push([{ wait: steered.promise }, { ...activated, originalMessage: ' ' }]);
    const turn = sendMessage(sessions.core, session.id, 'List my issues');
    await vi.waitFor(() => expect(session.isChatting).toBe(true));
    // Set directly, as if two messages had been steered into the running turn. The blank one must
    // not show up in the repetition, and the blank original message in the event must not replace
    // the text that was sent.
    session.turnSteers = ['Only open ones', ' '];
    steered.resolve();
    await turn;
    await vi.waitFor(() => expect(completions).not.toEqual([]));
    // Two turns ran but one completion is reported, that of the repetition. It still counts as
    // coming from the user.
    expect(completions).toMatchObject([{ reason: 'complete', finalText: 'Answer', fromUser: true }]);
    // The repetition joins the first message, the steered text and the note on the source with
    // blank lines.
    expect(texts()).toEqual(['List my issues', 'List my issues\n\nOnly open ones\n\n[github activated]']);
  });

  test('what was steered too late for the turn is sent once, after the repetition', async () => {
    // Makes the scripted agent give a steered message back instead of working it into the turn.
    sessions.script.steering = 'hand-back';
    const steered = Promise.withResolvers<void>();
    sessions.script.turns.push([{ wait: steered.promise }, activated]);
    const turn = sendMessage(sessions.core, session.id, 'List my issues');
    await vi.waitFor(() => expect(session.isChatting).toBe(true));
    await sendMessage(sessions.core, session.id, 'Only open ones');
    steered.resolve();
    await turn;
    await vi.waitFor(() => expect(completions).toHaveLength(1));
    // Collected over all agents, because the turns need not run on the same one.
    const sent = sessions.agents.flatMap((agent) => agent.callsOf('chat').map(([message]) => message));
    // The message handed back is left out of the repetition and follows as a turn of its own; had
    // it been in both, the agent would read it twice.
    expect(sent).toEqual(['List my issues', 'List my issues\n\n[github activated]', 'Only open ones']);
  });

  // The actions are functions because the table is built before beforeEach runs, when there is no
  // core or session yet.
  test.each([
    ['another message', () => sendMessage(sessions.core, session.id, 'Never mind'), ['List my issues', 'Never mind']],
    ['a stop', () => cancelProcessing(sessions.core, session.id), ['List my issues']],
  ])('%s takes the place of the repetition', async (_name, act, expected) => {
    // The wait after the activation keeps the turn alive for a moment, so the test can act while
    // the repetition is scheduled but not yet sent.
    sessions.script.turns.push([activated, { wait: 50 }]);
    const turn = sendMessage(sessions.core, session.id, 'List my issues');
    await vi.waitFor(() => expect(session.autoRetryTimer).toBeDefined());
    await act();
    await turn;
    await vi.waitFor(() => expect(completions).toHaveLength(1));
    // Both the timer and the pending repetition must be gone; a leftover of either could still
    // send the old message after the user moved on.
    await vi.waitFor(() => expect(session.autoRetryTimer).toBeUndefined());
    expect(session.autoRetryPending).toBeUndefined();
    // No text ends with the note on the activated source, so the repetition was dropped and not
    // merely delayed.
    expect(texts()).toEqual(expected);
  });
});
