/*
 * Tests the modules that turn a session's messages and tool calls into what the chat shows: names,
 * groups, sections, change counts, previews, and the transcript itself. Most tests feed small
 * made-up calls or messages to one function and compare plain values. The helpers call and message
 * fill in the fields a test does not care about. The last test also writes to a temporary folder,
 * to follow a picture from a large result back to its file.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { guardLargeResult } from '@orvik/shared/utils/large-response';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { WindowMessage } from '../../app/session/types.ts';
import { groupSubagentActivities, turnActivityFromToolMessage } from './activities.ts';
import {
  buildActivitySections,
  buildCommandPreview,
  findReadImage,
  formatDecisionResult,
  grepOutputText,
} from './activity-sections.ts';
import { countFileChanges, extractFileChanges, getEditWriteChangeCounts } from './file-changes.ts';
import { decideStreamBuffering } from './stream-buffer.ts';
import { getActivityLabel, getToolDisplayName, summarizeToolInput } from './tool-names.ts';
import { createTranscriptBuilder } from './transcript-entries.ts';
import { buildTurnDetailsMarkdown } from './turn-details.ts';
import type { TranscriptEntry, TurnActivity } from './types.ts';
import { computeWorkLogPreview, stripMarkdown } from './work-log-preview.ts';

// Several expectations are translated texts, such as "1 step" or "Starting...", so the language
// has to be set before any test runs.
beforeAll(async () => {
  await setupI18n().changeLanguage('en');
});
// Runs after a failed test too, so fake time cannot leak into the next one.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * A finished Read whose tool use id equals its id, so that a child's parentId can simply name it.
 * All calls share timestamp 1; a test about order sets its own.
 */
const call = (id: string, fields: Partial<TurnActivity> = {}): TurnActivity => {
  return { id, type: 'tool', status: 'completed', toolName: 'Read', toolUseId: id, timestamp: 1, ...fields };
};
/**
 * The content is the id, so an assistant message is never blank by default and thus counts as an
 * answer unless a field says otherwise.
 */
const message = (id: string, role: WindowMessage['role'], fields: Partial<WindowMessage> = {}): WindowMessage => {
  return { id, role, content: id, timestamp: 1, ...fields };
};

// The second name stays raw because its server name has an underscore, which the prefix pattern
// does not accept.
it('names tools for people', () => {
  expect(['mcp__tools__TodoWrite', 'mcp__my_server__list_sessions', 'Grep'].map(getToolDisplayName)).toEqual([
    'Todo List Updated',
    'mcp__my_server__list_sessions',
    'Grep',
  ]);
  const source = { displayName: 'Tracker', category: 'source' as const };
  const program = { displayName: 'npm', category: 'native' as const };
  const terminal = { displayName: 'Terminal', category: 'native' as const };
  // The same command gets the program's name in front for npm but not for a plain terminal. The
  // last skill begins with its colon, so nothing is cut off.
  const labels = [
    { toolName: 'mcp__tracker__create_issue', toolDisplayMeta: source },
    { toolName: 'Bash', displayName: 'Run tests', toolDisplayMeta: program },
    { toolName: 'Bash', displayName: 'Run tests', toolDisplayMeta: terminal },
    { toolName: 'Skill', toolInput: { skill: 'office:report' } },
    { toolName: 'Skill', toolInput: { skill: ':x' } },
  ].map((activity) => getActivityLabel(activity).name);
  expect(labels).toEqual(['Tracker: create_issue', 'npm: Run tests', 'Run tests', 'report', ':x']);
});

// The session folder is "/sessions/s1" in every row; "/sessions/s10" begins with the same letters
// but is another folder and keeps its full path.
it.each<[string, Record<string, unknown>, string]>([
  ['Grep', { _intent: 'x', pattern: 'foo   bar', path: 'src', glob: '*.ts' }, 'foo bar src'],
  ['Bash', { description: 'x', _intent: 'y' }, ''],
  ['Bash', { command: './run.sh' }, './run.sh'],
  ['Read', { file_path: './src/a.ts' }, 'src/a.ts'],
  ['Edit', { file_path: './src/a.ts' }, 'src/a.ts'],
  ['Edit', { old_string: 'a', file_path: '/sessions/s1/notes/a.md' }, 'notes/a.md'],
  ['Edit', { changes: [{ path: '/sessions/s10/a.md' }] }, '/sessions/s10/a.md'],
  ['mcp__session__call_llm', { prompt: 'long' }, ''],
])('sums up the input of %s %o', (toolName, input, expected) => {
  expect(summarizeToolInput(input, toolName, '/sessions/s1')).toBe(expected);
});

// The call a2 launches an agent too, but gets no group of its own: it stays a row below a, with
// its child a2x one level deeper.
it('puts the calls of sub-agents below the outermost call that launched one', () => {
  const agent = { toolName: 'Task' };
  // The usage row belongs to a through "w1", the agent id at the end of a's content. The parent of
  // late1 and late2 is not in the list at all.
  const rows = [
    call('a', { ...agent, content: 'Done. agentId: w1' }),
    call('a1', { parentId: 'a', depth: 1, timestamp: 3 }),
    call('a2', { ...agent, parentId: 'a', depth: 1, timestamp: 2 }),
    call('a2x', { parentId: 'a2', depth: 2, timestamp: 4 }),
    call('usage', {
      toolName: 'TaskOutput',
      toolInput: { task_id: 'w1' },
      content: '{"duration_ms":5,"usage":{"input_tokens":7}}',
    }),
    call('late1', { parentId: 'gone', depth: 1, status: 'running' }),
    call('late2', { parentId: 'gone', depth: 1 }),
    call('plain'),
  ];
  const summary = groupSubagentActivities(rows).map((item) =>
    item.type === 'group'
      ? [item.parent.id, item.parent.status, item.children.map(({ id, depth }) => `${id}:${depth}`).join(' ')]
      : item.id,
  );
  // Children are sorted by time, so a2 at 2 comes before a1 at 3, and depths start again from 0
  // below the group. A missing parent is replaced by one named "continued:gone", which counts as
  // running since late1 still runs. The usage row is gone from the list.
  expect(summary).toEqual([
    ['a', 'completed', 'a2:0 a1:0 a2x:1'],
    ['continued:gone', 'running', 'late1:0 late2:0'],
    'plain',
  ]);
  // What the usage row reported is now attached to the group of the agent it asked about.
  expect(groupSubagentActivities(rows)[0]).toMatchObject({ taskOutputData: { durationMs: 5, inputTokens: 7 } });
});

it('nests a call below its parent and says what went wrong', () => {
  const failed = message('m', 'tool', {
    toolResult: '[ERROR] No such file',
    isError: true,
    toolStatus: 'error',
    parentToolUseId: 'p',
  });
  expect(turnActivityFromToolMessage(failed)).toMatchObject({ depth: 1, status: 'error', error: 'No such file' });
  // Depth is the parent's plus one when the parent is among the earlier activities; without it, as
  // above, a nested call gets 1.
  expect(turnActivityFromToolMessage(failed, [call('p', { depth: 2 })]).depth).toBe(3);
});

// 1000 ms lies between the shortest and the longest wait, so there the text itself decides. The
// code row has 9 words where 8 are needed, and the same two words that are held at 1000 ms pass at
// 2000 ms.
it.each<[string, number | undefined, boolean, string]>([
  ['Hello', undefined, false, 'min_time'],
  ['Hello there', 1000, false, 'buffering'],
  ['Hello there', 2000, true, 'timeout'],
  ['```ts\nconst one = two + three; four(five, six, seven)', 1000, true, 'code_block'],
  // One word when counted by blanks.
  ['导入程序逐行发送数据，因此昨晚的运行时间比平时长得多。', 1000, true, 'threshold_met'],
])('holds back the beginning of an answer: %j after %s ms', (text, elapsed, shouldShow, reason) => {
  // Fake time stands still, so the elapsed time is exactly the number in the row.
  vi.useFakeTimers();
  const startedAt = elapsed === undefined ? undefined : Date.now() - elapsed;
  expect(decideStreamBuffering(text, true, startedAt)).toMatchObject({ shouldShow, reason });
  // Once streaming has ended, every text is shown, however short.
  expect(decideStreamBuffering(text, false)).toMatchObject({ shouldShow: true, reason: 'complete' });
});

const idle = { isLive: false, hasResponseText: false, isComplete: true };
const live = { isLive: true, hasResponseText: false, isComplete: false };
/**
 * Four calls on purpose: the preview names three and shows the rest as dots.
 */
const running = ['Grep', 'Read', 'Bash', 'Glob'].map((toolName) => call(toolName, { toolName, status: 'running' }));

// The rows differ in state as much as in activities: a finished turn is headed by its first intent
// or by nothing, a live one by what happens at the moment.
it.each<[string, TurnActivity[], typeof idle, string | undefined]>([
  ['a finished turn', [call('a')], idle, undefined],
  ['its first intent', [call('a'), call('b', { intent: 'Find it' }), call('c', { intent: 'Fix it' })], idle, 'Find it'],
  ['what runs', running, live, 'Grep, Read, Bash...'],
  ['a beginning', [], live, 'Starting...'],
  ['the answer', [call('a')], { ...live, hasResponseText: true }, 'Responding...'],
  ['commentary', [call('a', { type: 'intermediate', content: '**Now** the `tests`' })], live, 'Now the tests'],
])('heads the work log with %s', (_name, activities, state, expected) => {
  expect(computeWorkLogPreview(activities, state).text).toBe(expected);
});

it('makes one line of Markdown', () => {
  // The picture and the rule vanish, the link leaves its text, and code stays without its fence.
  const text = '## A\n\n![chart](x.png) word [link](http://x)\n\n> **bold** _it_\n\n---\n```js\ncode\n```';
  expect(stripMarkdown(text)).toBe('A word link bold it code');
});

// In the first row "a" is common to both texts, "b" goes, "c" and "d" come: +2 -1. A final line
// break does not count as a line, so "a\nb\n" written is +2. A diff of context lines only and an
// empty file give no counts at all, rather than zeros.
it.each<[string, Record<string, unknown>, string | undefined]>([
  ['Edit', { old_string: 'a\nb\n', new_string: 'a\nc\nd\n' }, '+2 -1'],
  [
    'Edit',
    {
      changes: [
        { path: 'a', diff: '@@ -1 +1 @@\n-a\n+b' },
        { path: 'b', diff: '@@ -0,0 +1 @@\n+b' },
      ],
    },
    '+2 -1',
  ],
  ['Edit', { changes: [{ path: 'a', diff: '@@ -1 +1 @@\n a' }] }, undefined],
  ['Write', { content: 'a\nb\n' }, '+2 -0'],
  ['Write', { content: '' }, undefined],
  ['Read', { content: 'a' }, undefined],
])('counts the changed lines of %s %o', (toolName, input, expected) => {
  const counts = getEditWriteChangeCounts(toolName, input);
  // The guard lets undefined through unformatted, for the rows that expect no counts.
  expect(counts && `+${counts.additions} -${counts.deletions}`).toBe(expected);
});

it('lists every change of a call', () => {
  const edits = [
    { oldText: 'a', newText: 'b' },
    { oldText: 'c', newText: 'd' },
  ];
  // Three shapes of input: a list of edits for one file, a list of diffs by path, and a whole
  // file. The fourth call is a Read and changes nothing.
  const changes = extractFileChanges([
    call('1', { toolName: 'Edit', toolInput: { path: 'x.ts', edits } }),
    call('2', { toolName: 'Edit', toolInput: { changes: [{ path: 'y.ts', diff: '+a' }] }, error: 'No' }),
    call('3', { toolName: 'Write', toolInput: { file_path: 'z.ts', content: 'z' } }),
    call('4'),
  ]);
  expect(changes).toMatchObject([
    { filePath: 'x.ts', original: 'a', modified: 'b' },
    { filePath: 'x.ts', original: 'c', modified: 'd' },
    { id: '2-y.ts', unifiedDiff: '+a', error: 'No' },
    { original: '', modified: 'z' },
  ]);
  // The first two changes share both call and path, and still need ids that differ.
  expect(new Set(changes.map(({ id }) => id)).size).toBe(4);
  // Added are b, d and z, removed are a and c. The failed second call adds nothing to the sum.
  expect(countFileChanges(changes)).toEqual({ additions: 3, deletions: 2 });
});

it('shows what a call was given and what came of it', () => {
  const input = { b: 2, a: true, c: false, _intent: 'x' };
  // Arguments are sorted by name, true becomes a bare flag while false is written out, and the
  // intent is left out.
  expect(buildCommandPreview('mcp__x__do', input)).toBe('do --a --b 2 --c false');
  // Without input there is no input section, and empty content is replaced by a sentence that says
  // so.
  expect(buildActivitySections(call('x', { toolName: 'Foo', content: '' }))).toMatchObject([
    { id: 'output', data: { type: 'generic', content: 'No output captured for this tool call.' } },
  ]);
  const read = call('r', {
    toolInput: { file_path: 'a.ts' },
    content: '    10→<system-reminder>\n    11→\tb\n\n<system-reminder>x',
  });
  // The numbers in front are removed, and the first of them becomes startLine. The tab after the
  // arrow belongs to the file.
  expect(buildActivitySections(read)).toMatchObject([
    { id: 'input', data: { type: 'json', data: { file_path: 'a.ts' } } },
    { id: 'output', data: { type: 'file', content: '<system-reminder>\n\tb', startLine: 10, numLines: 2 } },
  ]);
  const empty = '<system-reminder>The file is empty</system-reminder>';
  expect(buildActivitySections(call('r', { content: empty }))).toMatchObject([{ data: { type: 'file', content: '' } }]);
  // The JSON gives no number of lines, which is reported as 0 although there is a match in the
  // output.
  expect(grepOutputText('{"content":"a:1","numFiles":2}', 'x', 'src', 'content')).toEqual({
    output: 'a:1',
    description: 'Search for "x" (2 files, 0 lines)',
    command: 'grep "x" src --content',
  });
  // Probabilities are rounded to two digits, 0.914 to 0.91; a choice without one is shown without
  // brackets.
  expect(formatDecisionResult({ type: 'choice', choice: 'a', probabilities: { a: 0.914 } })).toBe('**a** (p 0.91)');
  expect(formatDecisionResult({ type: 'choice', choice: 'b', probabilities: {} })).toBe('**b**');
});

it('writes a turn down', () => {
  // The content begins like a list but does not parse, so it must come out as plain text. Its own
  // three backticks call for a fence of four.
  const activities = [call('x', { toolInput: { a: 1 }, content: '[no JSON\n```' })];
  const text = buildTurnDetailsMarkdown({ isComplete: true, activities, response: { text: 'Done' } });
  expect(text).toBe(
    [
      ...['# Turn Details', '', '**Status:** Complete · 1 step', '', '---', '', '## Activities', ''],
      ...['### ✅ Read', '', '**Input:**', '```json', '{\n  "a": 1\n}', '```', ''],
      ...['**Result:**', '````', '[no JSON\n```', '````', '', '---', '', '## Response', '', 'Done'],
    ].join('\n'),
  );
});

/**
 * Writes an entry as "key steps > answer", with dots at the end while it is live: "2.1 t4 > s…" is
 * a running turn with one step.
 */
const describe = (entries: readonly TranscriptEntry[]) =>
  entries.map((entry) =>
    entry.type === 'assistant'
      ? `${entry.key} ${entry.activities.map(({ id }) => id).join('+')} > ${entry.response?.text ?? ''}${entry.isLive ? '…' : ''}`
      : `${entry.key} ${entry.type}: ${entry.message.id}`,
  );

it('gathers what the agent does after a message of the user, whatever ids the messages have', () => {
  const build = createTranscriptBuilder();
  // The note c1 arrives after t1 but shares its turn id, so it is placed before that call. The
  // hidden message opens nothing, and t2 joins the same turn despite another id. The answer a1
  // closes that turn, which leaves t3 to start 1.2.
  const first = [
    message('u1', 'user'),
    message('t1', 'tool', { turnId: 'a' }),
    message('c1', 'assistant', { isIntermediate: true, turnId: 'a' }),
    message('hidden', 'user', { hidden: true }),
    message('t2', 'tool', { turnId: 'b' }),
    message('a1', 'assistant', { turnId: 'c' }),
    message('t3', 'tool', { turnId: 'd' }),
    message('e1', 'error'),
  ];
  // The queued message q stands before t4 in the list, but the agent has yet to read it, so it
  // must come last and the work goes to u2.
  const turn = [message('u2', 'user'), message('q', 'user', { isQueued: true }), message('t4', 'tool')];
  const streaming = message('s', 'assistant', { isStreaming: true, turnId: 'e' });
  const before = build({ messages: [...first, ...turn, streaming], isProcessing: true });
  expect(describe(before)).toEqual([
    '1.0 user: u1',
    '1.1 c1+t1+t2 > a1',
    '1.2 t3 > ',
    '1.3 error: e1',
    '2.0 user: u2',
    '2.1 t4 > s…',
    '3.0 user: q',
  ]);

  // Apart from the last one, the very same message objects are passed in again, which is what lets
  // the builder hand back its old entries. The last message has a new id and a longer text, yet
  // its entry keeps the key 2.1, since keys count places.
  const after = build({
    messages: [...first, ...turn, { ...streaming, id: 'final', content: 'so' }],
    isProcessing: true,
  });
  // What has not changed is not drawn again, and neither is the work log above the growing text.
  expect(after.map((entry, index) => entry === before[index])).toEqual([true, true, true, true, true, false, true]);
  // Entry 5 is the turn that streams. It is a new object for its new text, but t4 is still the
  // same message, so the list of activities must be the same array.
  const [grown, known] = [after[5], before[5]];
  expect(grown?.type === 'assistant' && known?.type === 'assistant' && grown.activities === known.activities).toBe(
    true,
  );
});

// The session is processing in every row; what differs is whether this turn is the one at work. A
// later message ends it unless that message still waits or a call is executing, and a whole answer
// ends it in any case.
it.each<[string, WindowMessage[], boolean]>([
  [
    'a call, also after a message sent into it',
    [message('t', 'tool', { toolStatus: 'executing' }), message('u2', 'user')],
    true,
  ],
  ['steps, while the next message waits', [message('t', 'tool'), message('u2', 'user', { isQueued: true })], true],
  ['steps before a new message', [message('t', 'tool'), message('u2', 'user')], false],
  [
    'a whole answer, while the next message is on its way',
    [message('a', 'assistant'), message('u2', 'user', { isPending: true })],
    false,
  ],
])('knows whether the agent is at work on %s', (_name, messages, isLive) => {
  // The first entry is the message u1, the second the turn in question.
  const [, turn] = createTranscriptBuilder()({ messages: [message('u1', 'user'), ...messages], isProcessing: true });
  expect(turn).toMatchObject({ type: 'assistant', isLive });
});

// The third list was refused and never took effect, so the second is the latest. Its item reads
// "interrupted" instead of "in_progress" because the session no longer processes.
it('shows the to-do list that the agent wrote last', () => {
  const write = (id: string, content: string, fields: Partial<WindowMessage> = {}) =>
    message(id, 'tool', {
      toolName: 'TodoWrite',
      toolInput: { todos: [{ content, status: 'in_progress' }] },
      ...fields,
    });
  const messages = [write('1', 'Old'), write('2', 'New'), write('3', 'Refused', { isError: true })];
  const [turn] = createTranscriptBuilder()({ messages, isProcessing: false });
  expect(turn).toMatchObject({ todos: [{ content: 'New', status: 'interrupted' }] });
});

it('finds the picture that the agent has read', async () => {
  // Padded to 600 hex digits, which makes 300 bytes.
  const picture = Buffer.from('89504e470d0a1a0a'.padEnd(600, '0'), 'hex');
  const source = { type: 'base64', media_type: 'image/png', data: picture.toString('base64') };
  const result = JSON.stringify([{ type: 'image', source }]);
  // The blank and the open bracket are part of the folder's name, so finding the path in the text
  // must cope with both.
  const sessionPath = mkdtempSync(join(tmpdir(), 'orvik read ('));
  // Leaves the picture in a file below the session folder and returns a text that names it; this
  // text is what the call then has as its content.
  const content = await guardLargeResult(result, { sessionPath, toolName: 'Read' });
  const path = findReadImage(call('a', { content: content ?? '' }));
  // Comparing the bytes proves that the path leads to the picture itself. If no path was found,
  // reading an empty one throws and fails the test.
  expect(readFileSync(path ?? '')).toEqual(picture);
  expect(findReadImage(call('b', { content: 'const a = 1;' }))).toBeUndefined();
});
