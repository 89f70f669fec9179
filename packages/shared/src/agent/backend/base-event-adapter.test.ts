/*
 * Covers three pieces that turn a backend's output into agent events: the parser that recognises a
 * shell command as a file read, the adapter that keeps facts of a call until its result, and the
 * queue that hands events to a reader. The adapter test feeds a parsed command into the event it
 * builds, so it depends on the parser as well.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from '../bash-validator/parser.ts';
import { BaseEventAdapter } from './base-event-adapter.ts';
import { EventQueue } from './event-queue.ts';
import type { AgentEvent } from './events.ts';
import { parseReadCommand } from './read-command.ts';

// The commands are parsed synchronously, so the parser has to be loaded before the first test.
beforeAll(initBashParser);

class TestAdapter extends BaseEventAdapter {
  protected override onTurnStart(): void {}
}

/**
 * Returns only when the iteration ends, so a queue that is never completed would leave the test
 * hanging.
 */
async function collect(events: AsyncIterable<AgentEvent>): Promise<AgentEvent[]> {
  const collected: AgentEvent[] = [];
  for await (const event of events) collected.push(event);
  return collected;
}

// Undefined means that the command stays a shell command: it has an unsupported option, several
// files, a redirect to a file, a substitution or a second command. `tail -n 5` gives no line
// numbers, since they depend on the file's length.
test.each([
  ['cat notes.md', ['notes.md']],
  ['cat "my notes.md" 2>/dev/null', ['my notes.md']],
  ['cat -n a', undefined],
  ['cat a b', undefined],
  ['cat a > b', undefined],
  ['cat a &> b', undefined],
  ['cat $(touch x)', undefined],
  ["sed -n '10,20p' a", ['a', 10, 20]],
  ['sed -n 5p a', ['a', 5, 5]],
  ['sed -n /x/p a', undefined],
  ['head -n 5 a', ['a', 1, 5]],
  ['head -5 a', ['a', 1, 5]],
  ['tail -n 5 a', ['a']],
  ['tail -f a', undefined],
  ["bash -lc 'head -n 3 a'", ['a', 1, 3]],
  ["bash -c 'cat a' > b", undefined],
  ['bash script.sh', undefined],
  ['cat a | grep x', undefined],
  ['cat a; ls', undefined],
  ['cat "unterminated', undefined],
])('%s is shown as the read %j', (command, read) => {
  const info = read && { filePath: read[0], startLine: read[1], endLine: read[2], originalCommand: command };
  expect(parseReadCommand(command)).toEqual(info);
});

test('what a call learns at its start meets its result, within one turn', () => {
  const adapter = new TestAdapter('test');
  adapter.startTurn('t1');
  const read = adapter.classifyReadCommand('1', "sed -n '10,20p' a");
  expect(read && adapter.createReadToolStart('1', read)).toEqual({
    type: 'tool_start',
    toolName: 'Read',
    toolUseId: '1',
    input: { file_path: 'a', offset: 10, limit: 11, _command: "sed -n '10,20p' a" },
    displayName: 'Read File',
    turnId: 't1',
  });
  adapter.accumulateOutput('1', 'a');
  adapter.accumulateOutput('1', 'b');
  // Stored under the tool's name and asked for by id first: the second key finds it, and taking it
  // removes it.
  adapter.setBlockReason('Bash', 'no');
  expect([adapter.consumeOutput('1'), adapter.consumeOutput('1')]).toEqual(['ab', undefined]);
  expect([adapter.consumeBlockReason('1', 'Bash'), adapter.consumeBlockReason('1', 'Bash')]).toEqual(['no', undefined]);

  // The read of call `1` was never consumed, so only the new turn can have dropped it. Without an
  // argument the turn has no id either.
  adapter.startTurn();
  expect(adapter.consumeReadCommand('1')).toBeUndefined();
  expect(adapter.createToolResult('1', 'Bash', 'r', false).turnId).toBeUndefined();
});

test('pool tools carry the name of their source', () => {
  const adapter = new TestAdapter('test');
  expect(adapter.buildMcpToolName('sources', 's__t')).toBe('mcp__s__t');
  expect(adapter.buildMcpToolName('github', 'list')).toBe('mcp__github__list');
});

test('a queue hands out what came before its end, and serves the next turn', async () => {
  const queue = new EventQueue();
  const events: AgentEvent[] = [{ type: 'error', message: 'x' }, { type: 'complete' }];
  for (const event of events) queue.enqueue(event);
  queue.complete();
  expect(await collect(queue.drain())).toEqual(events);

  queue.reset();
  const received = collect(queue.drain());
  // Lets the reader begin on the empty queue, so that the event reaches one that already waits.
  await Promise.resolve();
  queue.enqueue({ type: 'complete' });
  await new Promise(setImmediate);
  queue.complete();
  expect(await received).toEqual([{ type: 'complete' }]);
});
