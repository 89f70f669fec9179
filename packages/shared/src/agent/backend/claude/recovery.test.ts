import { expect, test, vi } from 'vitest';
import type { AgentEvent } from '../events.ts';
import type { ClaudeState } from './agent-state.ts';
import { absorbStartError, type RunProgress, recoverAtEnd, recoverFromFailure, type TurnRun } from './recovery.ts';
import { createTestState } from './test-host.ts';

const run: TurnRun = { text: 'Hi', isRetry: false };
const fresh: RunProgress = {
  resumed: false,
  answered: false,
  succeeded: false,
  lost: undefined,
};
/**
 * Shared between tests, so a test that lets `absorbStartError` write `lost` passes a copy.
 */
const resumed: RunProgress = { ...fresh, resumed: true };

/**
 * Builds a new state for each call, since a recovery clears `conversationId` and `fork` in place.
 * `more` is spread last and so wins over the defaults.
 */
function createState(more: Partial<ClaudeState> = {}): ClaudeState {
  // `sdkCwd` is a folder that exists, so a failed spawn is put down to the executable and not to
  // the working folder.
  const state = createTestState(
    {
      session: { id: 's', workspaceRootPath: '', sdkCwd: import.meta.dirname },
      getBranchFallbackMessages: () => [{ type: 'user', content: 'Blue' }],
      onBranchForkInvalidated: vi.fn(),
    },
    { buildRecoveryContext: () => '<recovered>\n\n', runMiniCompletion: async () => 'They spoke of blue.' },
  );
  return { ...state, conversationId: '2d401bd4-0000-4429-8402-000000000000', ...more };
}

/**
 * Steps by hand because `for await` would discard the return value, which holds the next attempt.
 */
async function outcome(recovery: AsyncGenerator<AgentEvent, TurnRun | undefined>) {
  const events: AgentEvent[] = [];
  while (true) {
    const step = await recovery.next();
    if (step.done) return { events, next: step.value };
    events.push(step.value);
  }
}

/**
 * The id contains 401, 429 and 402, but only inside the longer words 2d401bd4, 4429 and 8402,
 * where the `\b` patterns do not match.
 */
const lost = 'No conversation found with session ID: 2d401bd4-0000-4429-8402-000000000000';
const again = (notice: string) => [[{ type: 'info', message: notice }], { text: '<recovered>\n\nHi', isRetry: true }];
/**
 * The error comes first, then `complete` closes the turn, and undefined means that no attempt
 * follows.
 */
const failed = (error: object) => [[error, { type: 'complete' }], undefined];

test.each<[failure: string, progress: RunProgress, run: TurnRun, expected: unknown[]]>([
  // The digits of an id are no status codes.
  [lost, resumed, run, again('Session expired, restoring context...')],
  ['Request failed with status 401', resumed, run, failed({ type: 'typed_error', error: { code: 'invalid_api_key' } })],
  ['429 slow down', fresh, run, failed({ type: 'typed_error', error: { code: 'rate_limited' } })],
  ['Could not resume', resumed, run, again('Conversation sync failed, restoring context...')],
  ['Strange', resumed, run, again('Request failed, retrying with context...')],
  // Whatever ended the process, the conversation is as it was.
  ['Claude Code process terminated by signal SIGKILL', resumed, run, [[], { ...run, hasNewProcess: true }]],
  // The tools of the first attempt have acted.
  ['Strange', { ...resumed, answered: true }, run, failed({ type: 'error', message: 'Strange' })],
  ['Strange', resumed, { ...run, isRetry: true }, failed({ type: 'error', message: 'Strange' })],
  ['Strange', fresh, run, failed({ type: 'error', message: 'Strange' })],
])('after "%s"', async (failure, progress, attempt, expected) => {
  // A plain Error is not a `ProcessEndedError`, so the SIGKILL case is recognised by its text
  // alone. `isRetry` stays false there, which leaves the full recovery for a later failure.
  const { events, next } = await outcome(recoverFromFailure(createState(), attempt, progress, new Error(failure)));
  // Errors are matched by the fields given, but the arrays must have equal length, so a surplus
  // event fails the case.
  expect([events, next]).toMatchObject(expected);
});

test('a missing executable is waited for once, then named', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const failure = new Error('Claude Code native binary not found at /nowhere/claude. Please ensure it is installed.');
  const state = createState();
  const first = await outcome(recoverFromFailure(state, run, resumed, failure));
  vi.useRealTimers();
  expect(first).toEqual({
    events: [{ type: 'info', message: 'Reconnecting after update...' }],
    next: { text: 'Hi', isRetry: true },
  });
  // Nothing was lost, so the conversation goes on.
  expect(state.conversationId).not.toBeNull();
  // With `isRetry` set, the same failure gives the typed error instead of another wait.
  const second = await outcome(recoverFromFailure(state, { ...run, isRetry: true }, resumed, failure));
  expect(second.events[0]).toMatchObject({ type: 'typed_error', error: { code: 'sdk_binary_missing' } });
});

test('a resumed turn without an answer starts again, unless it succeeded', async () => {
  const silent = await outcome(recoverAtEnd(createState(), run, resumed));
  expect([silent.events, silent.next]).toEqual(again('Restoring conversation context...'));
  // With `fresh` there is no conversation to restore, success may be silent as after a compaction,
  // and an answer means the turn did get under way.
  for (const progress of [fresh, { ...resumed, succeeded: true }, { ...resumed, answered: true }]) {
    expect((await outcome(recoverAtEnd(createState(), run, progress))).next).toBeUndefined();
  }
});

test("the executable's own broken configuration is repaired once, and the conversation goes on", async () => {
  const message = 'Configuration error in /home/a/.claude.json: JSON Parse error: Unexpected EOF';
  const events: AgentEvent[] = [{ type: 'error', message }, { type: 'complete' }];
  const progress = { ...resumed };
  // The order matters: the error sets `lost` to `configuration`, and `complete` is absorbed only
  // because `lost` is set by then.
  expect(events.map((event) => absorbStartError(run, progress, event))).toEqual([true, true]);
  const state = createState();
  const repaired = [[{ type: 'info', message: 'Repairing configuration file...' }], { text: 'Hi', isRetry: true }];
  const atEnd = await outcome(recoverAtEnd(state, run, progress));
  // `fresh` is enough here, as a broken configuration is repaired whether or not a conversation
  // was resumed.
  const thrown = await outcome(recoverFromFailure(state, run, fresh, new Error(message)));
  expect([atEnd, thrown].map(({ events, next }) => [events, next])).toEqual([repaired, repaired]);
  expect(state.conversationId).not.toBeNull();
  expect(events.map((event) => absorbStartError({ ...run, isRetry: true }, { ...resumed }, event))).toEqual([
    false,
    false,
  ]);
});

test('a branch whose parent is gone goes on from a summary', async () => {
  const state = createState({ fork: { conversationId: 'p', cwd: undefined, turnId: undefined } });
  const { events, next } = await outcome(recoverAtEnd(state, run, { ...resumed, lost: 'conversation' }));
  expect(events).toEqual([{ type: 'info', message: 'Branch fork failed, restoring context from history...' }]);
  // The summary stands in place of the `<recovered>` text, which is used only when there is no
  // summary. The `s` flag lets `.*` cross line breaks.
  expect(next?.text).toMatch(/^<branch_context_summary>.*They spoke of blue\..*Hi$/s);
  expect(state.fork).toBeNull();
  expect(state.host.config.onBranchForkInvalidated).toHaveBeenCalledOnce();
});
