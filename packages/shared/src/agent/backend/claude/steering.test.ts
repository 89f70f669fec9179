import type { HookCallback, HookInput, SyncHookJSONOutput } from '@anthropic-ai/claude-agent-sdk';
import { expect, test } from 'vitest';
import type { AgentEvent } from '../events.ts';
import { PendingSteers } from './steering.ts';

const base = { session_id: '', transcript_path: '', cwd: '' };
const toolCall: HookInput = {
  ...base,
  hook_event_name: 'PreToolUse',
  tool_name: 'Read',
  tool_input: {},
  tool_use_id: 't',
};

async function ask(hook: HookCallback, input = toolCall): Promise<unknown> {
  return hook(input, 't', { signal: new AbortController().signal });
}

/** Runs `during` in the middle of a turn. */
async function inTurn(steers: PendingSteers, during: () => Promise<void>): Promise<AgentEvent[]> {
  const events: AgentEvent[] = [];
  async function* turn(): AsyncGenerator<AgentEvent> {
    await during();
    yield { type: 'complete' };
  }
  for await (const event of steers.runTurn(turn())) events.push(event);
  return events;
}

test('only a call of the main agent that may run carries messages', async () => {
  const steers = new PendingSteers();
  let answer: SyncHookJSONOutput = { continue: true };
  const hook = steers.wrapHook(async () => answer);
  await inTurn(steers, async () => {
    steers.enqueue({ message: 'use tabs' });
    const denied = { hookEventName: 'PreToolUse', permissionDecision: 'deny' } as const;
    const refusals: SyncHookJSONOutput[] = [{ continue: false }, { decision: 'block' }, { hookSpecificOutput: denied }];
    for (answer of refusals) expect(await ask(hook)).toBe(answer);
    answer = { continue: true };
    expect(await ask(hook, { ...toolCall, agent_id: 'sub' })).toBe(answer);

    answer = {
      continue: true,
      hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput: { a: 1 }, additionalContext: 'First this.' },
    };
    expect(await ask(hook)).toEqual({
      continue: true,
      hookSpecificOutput: {
        hookEventName: 'PreToolUse',
        updatedInput: { a: 1 },
        additionalContext:
          'First this.\n\nThe user sent the following messages while you were working. Address them in order:\n\nMessage 1:\nuse tabs',
      },
    });
    expect(await ask(hook)).toBe(answer);
  });
  expect(steers.enqueue({ message: 'late' })).toBe(false);
});

test('what a call has carried comes back when the call gets no result', async () => {
  const steers = new PendingSteers();
  const hook = steers.wrapHook(async () => ({ continue: true }));
  const events = await inTurn(steers, async () => {
    steers.enqueue({ message: 'a' });
    await ask(hook);
    steers.confirm('t');
    steers.enqueue({ message: 'b' });
    await ask(hook);
    steers.enqueue({ message: 'c' });
  });
  expect(events).toMatchObject([{ message: 'b' }, { message: 'c' }, { type: 'complete' }]);
});

test('what a call did not carry in time is handed back before the end of the turn, or at the start of the next', async () => {
  const steers = new PendingSteers();
  const slowHook = steers.wrapHook(async () => {
    steers.pause();
    return { continue: true };
  });
  const events = await inTurn(steers, async () => {
    steers.enqueue({ message: 'a', messageId: 'm1' });
    expect(await ask(slowHook)).toEqual({ continue: true });
  });
  expect(events).toEqual([{ type: 'steer_undelivered', message: 'a', messageId: 'm1' }, { type: 'complete' }]);

  async function* abandoned(): AsyncGenerator<AgentEvent> {
    steers.enqueue({ message: 'b' });
    yield { type: 'status', message: '' };
  }
  for await (const _event of steers.runTurn(abandoned())) break;
  expect((await inTurn(steers, async () => {}))[0]).toEqual({ type: 'steer_undelivered', message: 'b' });
});
