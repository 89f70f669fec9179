/*
 * Checks the event adapter in two ways. The earlier tests send prompts through the real
 * executable, which talks to a scripted local model endpoint, and gather the adapter's events turn
 * by turn. The later ones hand the adapter messages built here, for cases that a real run seldom
 * gives. In both, a turn must be started on the adapter before its messages go in, because text,
 * calls, failures and a compaction are kept per turn. The expected lists thus fix the order of
 * events as well as their content.
 */
import { createRequire } from 'node:module';
import { type Query, query, type SDKMessage, type SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import { cleanEnvironment } from '@orvik/testkit/clean-env';
import { type ModelStep, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { expect, test } from 'vitest';
import { noInterceptor } from '../../../ports/interceptor.ts';
import type { AgentEvent } from '../events.ts';
import { buildWindowsSkillsDirError, ClaudeEventAdapter } from './event-adapter.ts';

/**
 * Stands for whatever error code the adapter passes to the mapper, so a test can tell a mapped
 * error from one whose message the adapter writes itself, such as "Query failed".
 */
const MAPPED_ERROR: AgentEvent = { type: 'error', message: 'mapped' };

function newAdapter(onAuthenticationFailed = () => {}): ClaudeEventAdapter {
  const mapSDKError = async () => MAPPED_ERROR;
  return new ClaudeEventAdapter({ mapSDKError, onAuthenticationFailed, toolMetadata: noInterceptor.toolMetadataStore });
}

/** Runs the prompts in one conversation of the real executable and gives the events of each turn. */
async function runTurns(
  prompts: string[],
  steps: Parameters<Awaited<ReturnType<typeof startModelEndpoint>>['script']>,
  act?: (message: SDKMessage, running: Query) => void,
): Promise<AgentEvent[][]> {
  const endpoint = await startModelEndpoint();
  endpoint.script(...steps);
  // Gives `turnEnded` a value until the generator below makes a promise for its first prompt.
  // Nothing awaits this one.
  const next = Promise.withResolvers<void>();
  let turnEnded = next;
  async function* input(): AsyncGenerator<SDKUserMessage> {
    for (const content of prompts) {
      // Made before the prompt is handed over, so that the reading loop, on the result of this
      // turn, resolves the promise of this prompt and not the one before.
      turnEnded = Promise.withResolvers<void>();
      yield { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null };
      // Holds back the next prompt until the result has been read, and keeps the input from ending
      // while the turn still runs.
      await turnEnded.promise;
    }
  }
  // The base URL leads the executable to the scripted endpoint. Partial messages must be on, since
  // `text_delta` events come from stream events alone. Permissions are bypassed because nobody is
  // there to answer a question, and the empty setting sources keep the settings files of the
  // machine out of the run.
  const running = query({
    prompt: input(),
    options: {
      env: cleanEnvironment({ ANTHROPIC_BASE_URL: endpoint.url, ANTHROPIC_API_KEY: 'test-key' }),
      pathToClaudeCodeExecutable: agentExecutable(),
      includePartialMessages: true,
      permissionMode: 'bypassPermissions',
      allowDangerouslySkipPermissions: true,
      settingSources: [],
    },
  });
  // Does what the option asks of its owner: without the interrupt, the executable would go on
  // repeating a refused request.
  const adapter = newAdapter(() => void running.interrupt());
  const turns: AgentEvent[][] = [];
  // The order matters. Starting a turn replaces the turn's state, so the compaction must be
  // announced after it. `turns.length` is still the index of the new turn, as its list is pushed
  // last: for ['hi', '/compact', 'after'] the second call sees 1 and finds "/compact".
  const startTurn = () => {
    adapter.startTurn();
    if (prompts[turns.length] === '/compact') adapter.expectManualCompaction();
    turns.push([]);
  };
  // The first turn has to be open before the loop reads anything, or early messages would find no
  // list to go to.
  startTurn();
  for await (const message of running) {
    // Runs before the message is adapted, so a test can interrupt on a message whose events are
    // recorded afterwards.
    act?.(message, running);
    turns.at(-1)?.push(...(await adapter.adapt(message)));
    // The events of the result are already in the list by now, which makes `complete` the last
    // event of its own turn and not the first of the next.
    if (message.type !== 'result') continue;
    if (turns.length === prompts.length) break;
    // The adapter and the new list are ready before the next prompt is released.
    startTurn();
    turnEnded.resolve();
  }
  // After the last result the generator is still waiting; this lets it finish.
  turnEnded.resolve();
  await endpoint.close();
  return turns;
}

/**
 * The executable lies in a package of its own for each platform, for example one ending in
 * "-linux-x64". It is resolved from the place of the SDK because it is the SDK's dependency, and
 * need not be reachable from this package.
 */
function agentExecutable(): string {
  const fromSdk = createRequire(import.meta.resolve('@anthropic-ai/claude-agent-sdk'));
  return fromSdk.resolve(`@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/claude`);
}

/**
 * Drops `usage_update`, `context_usage`, `task_progress` and `task_activity`, which would clutter
 * the expected lists. `complete` stays, although it carries usage.
 */
const withoutUsage = (events: AgentEvent[] = []) => events.filter(({ type }) => !/usage|progress|activity/.test(type));

// The thinking block gives no event. Both text blocks belong to one message, so they are joined,
// and the start of the tool call completes them as intermediate. The call starts twice: with empty
// input when its block opens, then with the whole input once the block has arrived.
test('a turn gives its text once per model message and each tool call with its result', async () => {
  const [events] = await runTurns(
    ['hi'],
    [
      {
        reply: [
          { thinking: 'hm' },
          { text: ['Let me ', 'look. '] },
          { text: 'Second block.' },
          {
            tool: 'Bash',
            input: { command: 'sleep 0.3; echo hello', description: 'Greet' },
            id: 'toolu_1',
          },
        ],
      },
      { reply: [{ text: 'Done.' }], usage: { input_tokens: 7, cache_read_input_tokens: 3 } },
    ],
  );
  // The adapter takes the id from `message_start` as turn id, so the two replies have different
  // ones. The pattern fits both.
  const turnId = expect.stringMatching(/^msg_/);
  // `inputTokens` is that of the last reply, 7 + 3 cached = 10, while the cumulative count goes
  // beyond that reply.
  expect(withoutUsage(events)).toEqual([
    { type: 'text_delta', text: 'Let me ', turnId },
    { type: 'text_delta', text: 'look. ', turnId },
    { type: 'text_delta', text: 'Second block.', turnId },
    { type: 'text_complete', text: 'Let me look. Second block.', isIntermediate: true, turnId },
    { type: 'tool_start', toolUseId: 'toolu_1', toolName: 'Bash', input: {}, turnId },
    {
      type: 'tool_start',
      toolUseId: 'toolu_1',
      toolName: 'Bash',
      input: { command: 'sleep 0.3; echo hello', description: 'Greet' },
      intent: 'Greet',
      turnId,
    },
    expect.objectContaining({
      type: 'tool_result',
      toolUseId: 'toolu_1',
      toolName: 'Bash',
      result: 'hello',
      isError: false,
    }),
    { type: 'text_delta', text: 'Done.', turnId },
    { type: 'text_complete', text: 'Done.', isIntermediate: false, turnId },
    expect.objectContaining({
      type: 'complete',
      usage: expect.objectContaining({ inputTokens: 10, cacheReadTokens: 3, cumulativeInputTokens: 110 }),
    }),
  ]);
});

// No whole block of the first answer arrives, so nothing is pending when the second message
// starts. The adapter then discards what was streamed under the old id.
test('text of an answer that broke off goes when the answer is sent again', async () => {
  const broken = { text: ['Hel', 'p'], delayMs: 100 };
  const [events = []] = await runTurns(['hi'], [{ cut: [broken] }, { reply: [{ text: 'Hello' }] }]);
  const turnId = events.flatMap((event) => (event.type === 'text_delta' ? event.turnId : []))[0];
  const texts = withoutUsage(events).filter(({ type }) => type.startsWith('text'));
  // Comparing the last three leaves open how many pieces of the broken text came through.
  expect(texts.slice(-3)).toEqual([
    { type: 'text_discard', turnId },
    { type: 'text_delta', text: 'Hello', turnId: expect.not.stringMatching(`^${turnId}$`) },
    expect.objectContaining({ type: 'text_complete', text: 'Hello', isIntermediate: false }),
  ]);
});

test('only the calls of a sub-agent stand under it, and work that was waited for is not reported as background work', async () => {
  const main: ModelStep[] = [
    {
      reply: [
        {
          tool: 'Agent',
          input: { description: 'look', prompt: 'SUB', subagent_type: 'general-purpose', run_in_background: false },
          id: 'toolu_agent',
        },
        { tool: 'Bash', input: { command: 'echo beside' }, id: 'toolu_beside' },
      ],
    },
    { reply: [{ text: 'Main answer.' }] },
  ];
  const sub: ModelStep[] = [
    { reply: [{ tool: 'Bash', input: { command: 'echo inside' }, id: 'toolu_inside' }] },
    { reply: [{ text: 'Sub answer.' }] },
  ];
  // Four requests are expected, two from each agent, and their order is not fixed. Each step
  // therefore chooses its queue when the request comes.
  const [events = []] = await runTurns(
    ['hi'],
    Array.from({ length: 4 }, () => (request) => {
      // Only the sub-agent's conversation opens with the prompt "SUB". In the main one that word
      // appears later, within the tool call, so the first message tells them apart.
      const steps = JSON.stringify(request.messages?.[0]).includes('SUB') ? sub : main;
      return steps.shift() ?? { status: 400, message: 'no step left' };
    }),
  );
  // A call may start twice; `Object.fromEntries` keeps the parent from the later start.
  const parents = events.flatMap((event) =>
    event.type === 'tool_start' ? [[event.toolUseId, event.parentToolUseId]] : [],
  );
  expect(Object.fromEntries(parents)).toEqual({
    toolu_agent: undefined,
    toolu_beside: undefined,
    toolu_inside: 'toolu_agent',
  });
  // The task starts with `is_backgrounded: false`, so it counts as foreground and its end is
  // swallowed: the tool call itself brings the result.
  expect(events.filter(({ type }) => type === 'task_completed' || type === 'task_backgrounded')).toEqual([]);
});

test('a manual compaction is reported when its turn has ended', async () => {
  const turns = await runTurns(
    ['hi', '/compact', 'after'],
    [
      { reply: [{ text: 'Hello.' }] },
      { reply: [{ text: '<summary>They met.</summary>' }] },
      { reply: [{ text: 'Yes.' }] },
    ],
  );
  // The boundary message yields just the usage and marks the compaction as done. The `info` event
  // waits for a successful result, which is why it stands directly before `complete`.
  expect(turns[1]).toEqual([
    { type: 'status', message: 'Compacting conversation...' },
    { type: 'context_usage', contextUsage: expect.objectContaining({ isStale: false }) },
    { type: 'info', message: 'Compacted Conversation', compactionTrigger: 'manual' },
    expect.objectContaining({ type: 'complete' }),
  ]);
  // The compaction state went with its turn, so the next one reports neither success nor failure
  // of it.
  expect(withoutUsage(turns[2]).map(({ type }) => type)).toEqual(['text_delta', 'text_complete', 'complete']);
});

// The start of a task and a later update can both say that it runs in the background; the task's
// `announced` flag lets one event through. The command is looked up in the input of the tool call.
test('a shell command in the background is reported once', async () => {
  const input = { command: 'sleep 30', run_in_background: true, description: 'Wait' };
  const [events = []] = await runTurns(
    ['hi'],
    [{ reply: [{ tool: 'Bash', input, id: 'toolu_1' }] }, { reply: [{ text: 'Started.' }] }],
  );
  expect(events.filter(({ type }) => type === 'shell_backgrounded')).toEqual([
    {
      type: 'shell_backgrounded',
      toolUseId: 'toolu_1',
      shellId: expect.any(String),
      intent: 'Wait',
      command: 'sleep 30',
      turnId: expect.any(String),
    },
  ]);
});

// The first retry notice gives the mapped error and interrupts the turn. Later notices are silent,
// and the result of an interrupted turn adds no error.
test('a refused key ends the turn at once, with one error', async () => {
  const refusal: ModelStep = { status: 401, errorType: 'authentication_error', message: 'invalid x-api-key' };
  const [events] = await runTurns(['hi'], [refusal, refusal, refusal]);
  expect(events).toEqual([MAPPED_ERROR, expect.objectContaining({ type: 'complete' })]);
});

test('a request that is repeated shows why the user waits', async () => {
  const [events] = await runTurns(
    ['hi'],
    [{ status: 529, errorType: 'overloaded_error', message: 'Overloaded' }, { reply: [{ text: 'Hello.' }] }],
  );
  // No wait is named because it is shorter than 30 s. A delay of 45 s would add " in 45 s", one of
  // 150 s " in 3 min".
  expect(events?.[0]).toEqual({
    type: 'status',
    message: 'The AI provider is overloaded. Trying again (1 of 10)...',
  });
  expect(events?.at(-1)?.type).toBe('complete');
});

test('an interrupted turn ends without an error', async () => {
  const [events] = await runTurns(
    ['hi'],
    [{ reply: [{ text: ['One ', 'two ', 'three'], delayMs: 300 }] }],
    (message, running) => {
      const isFirstText = message.type === 'stream_event' && message.event.type === 'content_block_start';
      // A rejected interrupt is swallowed here, as an unhandled rejection would fail the test run.
      if (isFirstText) running.interrupt().catch(() => {});
    },
  );
  // How much text comes before the executable has heard of it is open.
  const types = withoutUsage(events).map(({ type }) => type);
  expect(types.filter((type) => !type.startsWith('text'))).toEqual(['complete']);
});

/** Messages that are hard to provoke. */
const sdk = (message: object): SDKMessage => JSON.parse(JSON.stringify({ parent_tool_use_id: null, ...message }));
/**
 * `more` is spread last, so it can replace the null parent and turn the message into one of a
 * sub-agent.
 */
const assistant = (id: string, content: object[], more: object = {}) =>
  sdk({ type: 'assistant', message: { id, content }, ...more });
const toolUse = (id: string, name = 'Bash') => ({ type: 'tool_use', id, name, input: {} });
const failed = (more: object) =>
  sdk({ type: 'result', subtype: 'error_during_execution', usage: {}, total_cost_usd: 0, ...more });

test('the text of a sub-agent does not mix with that of the session', async () => {
  const adapter = newAdapter();
  adapter.startTurn();
  // This text gives no event yet: it waits until the adapter knows whether a tool call follows.
  await adapter.adapt(assistant('msg_1', [{ type: 'text', text: 'Mine.' }]));
  const sub = assistant('msg_2', [{ type: 'text', text: 'Theirs.' }], { parent_tool_use_id: 'toolu_agent' });
  expect(await adapter.adapt(sub)).toEqual([
    { type: 'text_complete', text: 'Theirs.', isIntermediate: true, turnId: 'msg_2', parentToolUseId: 'toolu_agent' },
  ]);
  // Flushing treats the text as the answer and empties the store, so a second flush has nothing.
  // `turnId` is undefined without a `message_start`, and `toEqual` ignores undefined fields.
  expect(adapter.flushPending()).toEqual({ type: 'text_complete', text: 'Mine.', isIntermediate: false });
  expect(adapter.flushPending()).toBeUndefined();
});

test('after a message that broke off its whole blocks stay, and only the failure that ends the turn is told', async () => {
  const adapter = newAdapter();
  adapter.startTurn();
  const stream = (event: object) => sdk({ type: 'stream_event', event });
  const startMessage = (id: string) => stream({ type: 'message_start', message: { id } });
  const streamText = (text: string) => stream({ type: 'content_block_delta', delta: { type: 'text_delta', text } });
  // The `error` field sends the message down the failure path, where its text is never read.
  const failure = assistant('x', [{ type: 'text', text: 'API Error' }], { error: 'server_error' });
  // Three messages break off: the first within a tool call, the second within its second text
  // block, the third before its end is streamed. No `message_delta` comes, which would mark an
  // end.
  const messages = [
    startMessage('msg_1'),
    streamText('Let me.'),
    assistant('msg_1', [{ type: 'text', text: 'Let me.' }]),
    stream({ type: 'content_block_start', content_block: toolUse('t') }),
    failure,
    startMessage('msg_2'),
    streamText('First part.'),
    assistant('msg_2', [{ type: 'text', text: 'First part.' }]),
    streamText('Sec'),
    startMessage('msg_3'),
    streamText('Third'),
    assistant('msg_cut', [{ type: 'text', text: 'Third' }]),
    failure,
    sdk({ type: 'result', subtype: 'success', is_error: true, usage: {}, total_cost_usd: 0 }),
  ];
  const events: AgentEvent[] = [];
  for (const message of messages) events.push(...(await adapter.adapt(message)));
  // The start of msg_2 fails call `t`, discards msg_1 and forgets the first failure. The start of
  // msg_3 finds "First part." pending, so that is kept and "Sec" needs no discard. The last
  // failure is still set when the result comes, hence a single mapped error after "Third".
  expect(events.filter(({ type }) => type !== 'text_delta')).toMatchObject([
    { type: 'text_complete', text: 'Let me.', isIntermediate: true, turnId: 'msg_1' },
    { type: 'tool_start', toolUseId: 't' },
    { type: 'tool_result', toolUseId: 't', isError: true },
    { type: 'text_discard', turnId: 'msg_1' },
    { type: 'text_complete', text: 'First part.', isIntermediate: false, turnId: 'msg_2' },
    { type: 'text_complete', text: 'Third', turnId: 'msg_3' },
    MAPPED_ERROR,
    { type: 'complete' },
  ]);
});

// The heartbeat rows turn on the id: "p-heartbeat-3" is a heartbeat if its parent is "p", while
// under "q" it passes for a call of its own and starts one.
test.each<[string, SDKMessage, Partial<AgentEvent>[]]>([
  ['a repeated message', assistant('m', [toolUse('t')], { isReplay: true }), []],
  ['a failure', failed({ errors: ['a', 'b'] }), [{ type: 'error', message: 'a, b' }, { type: 'complete' }]],
  ['an unexplained failure', failed({}), [{ type: 'error', message: 'Query failed' }, { type: 'complete' }]],
  [
    'a refused sign-in',
    sdk({ type: 'auth_status', error: 'expired' }),
    [{ type: 'error', message: 'Auth error: expired. Try running /auth to re-authenticate.' }],
  ],
  [
    'progress of a call without a start',
    sdk({
      type: 'tool_progress',
      tool_use_id: 't',
      tool_name: 'Bash',
      parent_tool_use_id: 'p',
      elapsed_time_seconds: 4,
    }),
    [
      { type: 'task_progress', toolUseId: 'p', elapsedSeconds: 4 },
      { type: 'tool_start', toolUseId: 't', parentToolUseId: 'p' },
    ],
  ],
  ['a heartbeat', sdk({ type: 'tool_progress', tool_use_id: 'p-heartbeat-3', parent_tool_use_id: 'p' }), []],
  [
    'a heartbeat of the wait for a permission',
    sdk({ type: 'tool_progress', tool_use_id: 'hook-PreToolUse-p-heartbeat-0', parent_tool_use_id: 'p' }),
    [],
  ],
  [
    "another call's heartbeat",
    sdk({ type: 'tool_progress', tool_use_id: 'p-heartbeat-3', parent_tool_use_id: 'q' }),
    [{ type: 'tool_start' }],
  ],
  [
    'an automatic compaction',
    sdk({ type: 'system', subtype: 'compact_boundary', compact_metadata: { trigger: 'auto' } }),
    [{ type: 'context_usage' }, { type: 'info', message: 'Compacted Conversation', compactionTrigger: 'auto' }],
  ],
  [
    'a call that the user denied',
    sdk({
      type: 'user',
      message: {
        role: 'user',
        content: [{ type: 'tool_result', tool_use_id: 't', content: 'PreToolUse:Edit hook error: No', is_error: true }],
      },
    }),
    [{ type: 'tool_result', result: 'No', isError: true }],
  ],
  [
    'a call that was left to run',
    sdk({
      type: 'user',
      message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't', content: 'x', is_error: true }] },
      tool_use_result: { detachedToolCall: true },
    }),
    [{ type: 'tool_result', result: expect.stringContaining('Still running'), isError: false }],
  ],
])('%s gives its events', async (_, message, expected) => {
  const adapter = newAdapter();
  adapter.startTurn();
  // Extra fields are allowed, but number and order of the events must match, so an empty list
  // demands silence.
  expect(await adapter.adapt(message)).toEqual(expected.map((event) => expect.objectContaining(event)));
});

// The result says success, yet no compaction boundary came before it, so the request is still open
// and counts as failed.
test('a failed compaction is told, whatever the reason', async () => {
  const adapter = newAdapter();
  adapter.startTurn();
  adapter.expectManualCompaction();
  const [first] = await adapter.adapt(sdk({ type: 'result', subtype: 'success', usage: {}, total_cost_usd: 0 }));
  expect(first).toEqual({ type: 'compaction_failed' });
});

test('background work belongs to whoever started it, for the latest 2000 calls and 500 tasks', async () => {
  const adapter = newAdapter();
  adapter.startTurn();
  const started = (task: string, call: string, more: object = {}) =>
    adapter.adapt(sdk({ type: 'system', subtype: 'task_started', task_id: task, tool_use_id: call, ...more }));
  const ended = (more: object) => adapter.adapt(sdk({ type: 'system', subtype: 'task_notification', ...more }));

  await adapter.adapt(assistant('m', [toolUse('mine')]));
  // A call with a parent is not noted as top-level, so work that it starts is not the main
  // agent's.
  await adapter.adapt(assistant('m', [toolUse('theirs')], { parent_tool_use_id: 'mine' }));
  await started('t1', 'mine', { is_backgrounded: true, task_type: 'local_agent' });
  await started('t2', 'theirs');
  expect(await ended({ task_id: 't1' })).toMatchObject([{ taskId: 't1', launchedHere: true }]);
  expect(await ended({ task_id: 't2' })).toMatchObject([{ taskId: 't2', launchedHere: false }]);
  // A given call id outweighs the task id: t1 is known, but "theirs" is no call of the main agent.
  expect(await ended({ task_id: 't1', tool_use_id: 'theirs' })).toMatchObject([{ launchedHere: false }]);

  expect(await started('t3', 'mine', { is_backgrounded: false, task_type: 'monitor', description: 'Watch' })).toEqual(
    [],
  );
  // Work in the foreground is denied even though its call is the main agent's own.
  expect(adapter.tasks.wasLaunchedByMainAgent('t3', 'mine')).toBe(false);
  const moved = sdk({ type: 'system', subtype: 'task_updated', task_id: 't3', patch: { is_backgrounded: true } });
  expect(await adapter.adapt(moved)).toEqual([
    { type: 'task_backgrounded', toolUseId: 'mine', taskId: 't3', kind: 'task', intent: 'Watch' },
  ]);
  expect(await adapter.adapt(moved)).toEqual([]);

  // t1, t3 and these 499 make 501 tasks, one over the limit, so the oldest, t1, is dropped. t2 was
  // never stored.
  for (let index = 0; index < 499; index++) await started(`more${index}`, 'mine');
  expect([adapter.tasks.wasLaunchedByMainAgent('t1'), adapter.tasks.wasLaunchedByMainAgent('t3')]).toEqual([
    false,
    true,
  ]);
  // With "mine" the set would hold 2001 calls, so "mine" goes and "call0" stays.
  await adapter.adapt(
    assistant(
      'm',
      Array.from({ length: 2000 }, (_, index) => toolUse(`call${index}`)),
    ),
  );
  expect(adapter.tasks.wasLaunchedByMainAgent('', 'mine')).toBe(false);
  expect(adapter.tasks.wasLaunchedByMainAgent('', 'call0')).toBe(true);
});

test('a missing folder of the executable on Windows is named', () => {
  const text = "Error: ENOENT: no such file or directory, scandir 'D:\\x\\skills'";
  expect(buildWindowsSkillsDirError(text)).toMatchObject({
    error: { message: expect.stringContaining('D:\\x\\skills —') },
  });
  // Without a quoted `scandir` path the default folder is named.
  expect(buildWindowsSkillsDirError('ENOENT skills')).toMatchObject({
    error: { message: expect.stringContaining('C:\\ProgramData\\ClaudeCode\\.claude\\skills —') },
  });
  // The match is case-sensitive. Undefined makes the adapter fall back to a plain error event.
  expect(buildWindowsSkillsDirError('enoent skills')).toBeUndefined();
});
