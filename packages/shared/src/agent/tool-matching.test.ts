/*
 * Checks how tool calls and their results become events, using plain objects in place of a model's
 * messages. The start tests feed blocks through a context whose index and set of announced ids
 * carry over from one extraction to the next. The result tests register a call first and then
 * extract its result, since the tool's name and input come from the index. The last test covers
 * the path parser that the workflow events also rely on.
 */
import { expect, test } from 'vitest';
import {
  extractToolResults,
  extractToolStarts,
  parseWorkflowIdFromTranscriptPath,
  ToolIndex,
} from './tool-matching.ts';

function startContext(stored: Record<string, { intent?: string; displayName?: string }> = {}) {
  return {
    index: new ToolIndex(),
    emittedStarts: new Set<string>(),
    turnId: 'turn',
    parentToolUseId: undefined,
    // An id without an entry gives undefined, while an empty entry still gives a record with a
    // timestamp, which counts as noted.
    lookUpMetadata: (id: string) => stored[id] && { ...stored[id], timestamp: 1 },
  };
}

test('a call is announced again only when there is news of it', () => {
  const context = startContext();
  const start = (input: Record<string, unknown>) => extractToolStarts([{ id: 't', name: 'Read', input }], context);
  const input = { file_path: '/a', _intent: 'Look', _displayName: 'Read a' };
  expect(start({})).toMatchObject([{ input: {}, intent: undefined }]);
  expect(start({})).toEqual([]);
  expect(start(input)).toMatchObject([{ input: { file_path: '/a' }, intent: 'Look', displayName: 'Read a' }]);
  start({ file_path: '/b' });
  // The later `/b` input doesn't replace the first non-empty one, and the index keeps the
  // underscore fields that the event dropped.
  expect(context.index.get('t')?.input).toEqual(input);
});

// A noted record wins as a whole: for `empty` the input's `_displayName` is ignored. The Bash
// description fills in only where no intent was found, and `a|b` falls back to the record of `a`.
test.each([
  ['a', { _intent: 'In input' }, { intent: 'Stored', displayName: 'Name' }],
  ['a|b', {}, { intent: 'Stored', displayName: 'Name' }],
  ['b', { description: 'What it does' }, { intent: 'What it does', displayName: undefined }],
  ['c', { _intent: 'In input', description: 'What it does' }, { intent: 'In input', displayName: undefined }],
  [
    'empty',
    { description: 'What it does', _displayName: 'In input' },
    { intent: 'What it does', displayName: undefined },
  ],
])('the call %s with %j means %j', (id, input, expected) => {
  const context = startContext({ a: { intent: 'Stored', displayName: 'Name' }, empty: {} });
  expect(extractToolStarts([{ id, name: 'Bash', input }], context)).toEqual([expect.objectContaining(expected)]);
});

function resultsOf(
  name: string,
  input: Record<string, unknown>,
  result: { content?: unknown; is_error?: boolean },
  parentToolUseId?: string,
) {
  const index = new ToolIndex();
  index.register('t', name, input);
  return extractToolResults([{ tool_use_id: 't', ...result }], undefined, { index, turnId: 'turn', parentToolUseId });
}

// An explicit `is_error` overrides what the text suggests. Without it, an `error` key counts even
// when its value is null. A bigint makes `JSON.stringify` throw, hence the fixed text.
test.each([
  [{ content: 'Error: x' }, 'Error: x', true],
  [{ content: ' [ERROR] x' }, ' [ERROR] x', true],
  [{ content: 'Error: x', is_error: false }, 'Error: x', false],
  [{ content: { error: null } }, '{\n  "error": null\n}', true],
  [{ content: { is_error: false } }, '{\n  "is_error": false\n}', false],
  [{ content: null }, '', false],
  [{ content: { big: 1n } }, '[Result contains non-serializable data]', false],
])('the result %o is the text %j, failed: %s', (result, text, isError) => {
  expect(resultsOf('Read', {}, result)).toMatchObject([{ toolName: 'Read', result: text, isError }]);
});

/**
 * One text serves three patterns: the task id, the summary up to its line end, and the workflow
 * folder in the transcript path.
 */
const WORKFLOW =
  'Workflow launched in background. Task ID: t-9\nSummary: nightly sync\nTranscript: /s/workflows/wf_42/log.jsonl';

test.each([
  ['Task', {}, 'agentId: a1b2 (working in the background)', { type: 'task_backgrounded', taskId: 'a1b2' }],
  [
    'Agent',
    { run_in_background: true, description: 'Look' },
    'agentId: a1',
    { type: 'task_backgrounded', intent: 'Look' },
  ],
  ['Agent', {}, 'The answer. agentId: a1', undefined],
  [
    'Bash',
    { command: 'sleep 9' },
    'shell_id: sh_7',
    { type: 'shell_backgrounded', shellId: 'sh_7', command: 'sleep 9' },
  ],
  ['Bash', {}, '{"backgroundTaskId": "b1"}', { type: 'shell_backgrounded', shellId: 'b1' }],
  ['Read', {}, 'shell_id: sh_7', undefined],
  [
    'Workflow',
    {},
    WORKFLOW,
    { type: 'task_backgrounded', kind: 'workflow', taskId: 't-9', intent: 'nightly sync', workflowId: 'wf_42' },
  ],
  ['KillShell', { shell_id: 'sh_7' }, '', { type: 'shell_killed', shellId: 'sh_7' }],
])('%s %j with the result %j leaves running: %j', (name, input, content, expected) => {
  // The tool result comes first, so the second element is the background event, or undefined if
  // nothing was left running.
  const [, event] = resultsOf(name, input, { content });
  if (expected) expect(event).toMatchObject(expected);
  else expect(event).toBeUndefined();
  // `KillShell` is handled before the error check, so a failed one would still give two events.
  if (name !== 'KillShell') expect(resultsOf(name, input, { content, is_error: true })).toHaveLength(1);
  // With a parent call, background work isn't looked for at all.
  expect(resultsOf(name, input, { content }, 'parent')).toHaveLength(1);
});

test('a result without a block is told by its turn', () => {
  const context = { index: new ToolIndex(), turnId: undefined, parentToolUseId: undefined };
  expect(extractToolResults([], 'text', { ...context, turnId: 'turn' })).toMatchObject([
    { toolUseId: 'fallback-turn' },
  ]);
  expect(extractToolResults([], 'text', context)).toMatchObject([{ toolUseId: 'fallback-unknown', result: 'text' }]);
  expect(extractToolResults([], undefined, context)).toEqual([]);
});

// The third path is JSON text with doubled backslashes, so the separator after `workflows` may
// repeat; the id ends at the quote.
test.each([
  ['/s/workflows/wf_a-1/agent.jsonl', 'wf_a-1'],
  ['C:\\s\\workflows\\wf_1\\agent.jsonl', 'wf_1'],
  ['{"path":"C:\\\\s\\\\workflows\\\\wf_1"}', 'wf_1'],
  ['/s/wf_1', null],
  [undefined, null],
])('the workflow of %s is %s', (path, expected) => {
  expect(parseWorkflowIdFromTranscriptPath(path)).toBe(expected);
});
