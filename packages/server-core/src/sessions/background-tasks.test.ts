/*
 * Checks how task output is read and how the registry of background tasks behaves. The output
 * tests write real files to a temporary folder and compare the digest or the cut text exactly. The
 * registry tests get new sessions before each case, put entries straight into the session's maps
 * and then call the functions under test, so no agent run is needed. Many expected values depend
 * on exact byte counts or on time limits.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { findLaunchOutputFile, readBackgroundTaskOutput } from './background-task-output.ts';
import {
  countRunningBackgroundWork,
  evictStaleBackgroundTasks,
  getBackgroundTaskOutput,
  markOrphanedBackgroundTasks,
  stopBackgroundTask,
} from './background-tasks.ts';
import type { BackgroundTaskInfo, ManagedSession } from './managed-session.ts';

const folder = mkdtempSync(join(tmpdir(), 'tasks-'));

/**
 * Each call overwrites the same file, so a test must read its output before writing the next.
 */
function writeOutput(content: string): string {
  const path = join(folder, 'output');
  writeFileSync(path, content);
  return path;
}

describe('output of a task', () => {
  test('a shell shows the end of its output, from the start of a line', async () => {
    // Fourteen lines of 5,000 bytes make 70,000. The last 65,536 begin inside the first line,
    // whose remaining 536 bytes are dropped, which leaves thirteen whole lines or 65,000 bytes.
    const text = `${'x'.repeat(4999)}\n`.repeat(14);
    const output = await readBackgroundTaskOutput(writeOutput(text), 'shell');
    expect(output).toEqual({ kind: 'text', text: text.slice(-65_000), truncated: true });
    // Neither text has a line break, and since nothing was cut off, nothing may be dropped from
    // the start.
    for (const short of ['', 'ten bytes!']) {
      const whole = { kind: 'text', text: short, truncated: false };
      expect(await readBackgroundTaskOutput(writeOutput(short), 'shell')).toEqual(whole);
    }
  });

  test('a text that is no transcript is cut to the same length', async () => {
    // 150,000 bytes fit the larger read limit, so the cut happens afterwards. Lines are 15
    // characters long, so the last 65,536 characters begin with a lone line break; dropping it
    // leaves 65,535.
    const text = '{"type":"log"}\n'.repeat(10_000);
    const output = await readBackgroundTaskOutput(writeOutput(text), 'task');
    expect(output).toEqual({ kind: 'text', text: text.slice(-65_535), truncated: true });
  });

  test('an agent shows its last words and its last six tool calls', async () => {
    // Seven calls, one more than is kept, so the first must vanish. The blank description must
    // give way to the first line of the command.
    const calls: [string, Record<string, unknown>][] = [
      ['Bash', { command: 'first' }],
      ['Bash', { command: 'ls -la\necho', description: ' ' }],
      ['Edit', { file_path: 'C:\\work\\notes.md' }],
      ['WebFetch', { url: 'https://example.com/page' }],
      ['WebFetch', { url: 'no address' }],
      ['mcp__x__y', { _intent: 'Look it up\nnow' }],
      ['Glob', {}],
    ];
    const say = (...content: unknown[]) =>
      JSON.stringify({ type: 'assistant', uuid: 'u', message: { role: 'assistant', content } });
    // Surrounds the good lines with ones to be ignored: broken JSON, a blank text, a tool whose
    // name is a number, and a user's line. None may change the message or the steps.
    const lines = [
      'cut off"}',
      say({ type: 'text', text: ' Almost done. ' }),
      ...calls.map(([name, input]) => say({ type: 'tool_use', name, input })),
      say({ type: 'text', text: ' ' }, { type: 'tool_use', name: 7 }),
      '{"type":"user","uuid":"u","message":{"content":[{"type":"text","text":"not the agent"}]}}',
    ];
    // The Glob call has no pattern and its label is undefined; toEqual treats that like the
    // missing key expected here.
    expect(await readBackgroundTaskOutput(writeOutput(lines.join('\n')), 'agent')).toEqual({
      kind: 'agent',
      message: 'Almost done.',
      steps: [
        { tool: 'Bash', label: 'ls -la' },
        { tool: 'Edit', label: 'notes.md' },
        { tool: 'WebFetch', label: 'example.com' },
        { tool: 'WebFetch', label: 'no address' },
        { tool: 'mcp__x__y', label: 'Look it up' },
        { tool: 'Glob' },
      ],
      truncated: false,
    });
  });

  // The accepted paths show a space in a folder and a full stop after the name. The others fail in
  // turn for a relative path, a wrong folder, a dot taken as a wildcard, a longer file name and a
  // missing announcement.
  test.each([
    ['Started.\noutput_file: /tmp/a b/tasks/t.1.output', '/tmp/a b/tasks/t.1.output'],
    ['Output is being written to: C:\\tmp\\tasks\\t.1.output. Read it later.', 'C:\\tmp\\tasks\\t.1.output'],
    ['output_file: tmp/tasks/t.1.output', undefined],
    ['output_file: /tmp/logs/t.1.output', undefined],
    ['output_file: /tmp/tasks/tx1.output', undefined],
    ['output_file: /tmp/tasks/t.1.output.key', undefined],
    ['/tmp/tasks/t.1.output', undefined],
  ])('%j names the output file %j', (result, path) => {
    expect(findLaunchOutputFile(result, 't.1')).toBe(path);
  });
});

describe('registry', () => {
  let sessions: TestSessions;
  let session: ManagedSession;
  beforeEach(async () => {
    sessions = await createTestSessions();
    session = sessions.addSession();
  });
  afterEach(() => sessions.dispose());

  // Returns the very object it stores, so a test can see later changes made to the entry in place.
  function addTask(fields: Partial<BackgroundTaskInfo> = {}): BackgroundTaskInfo {
    const taskId = fields.taskId ?? 't';
    const task: BackgroundTaskInfo = { taskId, startTime: 1, status: 'running', kind: 'agent', ...fields };
    session.backgroundTaskRegistry.set(taskId, task);
    return task;
  }

  // The marked field says whether stopRequestedAt remains set afterwards. It does when the agent
  // was asked, even if the task turned out to have ended, but not when the agent cannot stop tasks
  // or the request failed.
  test.each([
    { agent: async () => true, result: { success: true }, status: 'running', marked: true },
    { agent: async () => false, result: { success: false, error: 'not-running' }, status: 'stopped', marked: true },
    { agent: undefined, result: { success: false, error: 'not-running' }, status: 'stopped', marked: false },
    {
      // This wording is recognised as a task that has ended, so the entry becomes stopped, just as
      // when the agent answers false.
      agent: async () => Promise.reject(new Error('No task found with ID: t')),
      result: { success: false, error: 'not-running' },
      status: 'stopped',
      marked: true,
    },
    {
      // An unrecognised error proves nothing about the task, so it stays running and the mark is
      // taken back.
      agent: async () => Promise.reject(new Error('broken pipe')),
      result: { success: false, error: 'failed' },
      status: 'running',
      marked: false,
    },
  ])('a stop answers $result when the agent is $agent', async ({ agent, result, status, marked }) => {
    const task = addTask();
    const backend = sessions.core.createClaudeAgent({ workspace: sessions.workspace, ports: sessions.core.ports });
    session.agent = agent ? Object.assign(backend, { stopBackgroundTask: agent }) : backend;
    expect(await stopBackgroundTask(sessions.core, session.id, 't')).toEqual(result);
    expect(task.status).toBe(status);
    expect(task.stopRequestedAt !== undefined).toBe(marked);
  });

  test('a task that has ended is not stopped again', async () => {
    const backend = sessions.core.createClaudeAgent({ workspace: sessions.workspace, ports: sessions.core.ports });
    const stop = vi.fn(async () => true);
    session.agent = Object.assign(backend, { stopBackgroundTask: stop });
    addTask({ status: 'completed' });
    expect(await stopBackgroundTask(sessions.core, session.id, 't')).toEqual({ success: false, error: 'not-running' });
    expect(await stopBackgroundTask(sessions.core, 'gone', 't')).toEqual({
      success: false,
      error: 'Session not found',
    });
    // Covers both calls above: an ended task and an unknown session are each answered before the
    // agent is asked.
    expect(stop).not.toHaveBeenCalled();
  });

  test('only agents and workflows of the session count as running work, and end with the turn unless kept alive', () => {
    const agent = addTask();
    addTask({ taskId: 'shell', kind: 'shell' });
    addTask({ taskId: 'other', untracked: true });
    // Changes nothing yet, since background work is kept alive here; the count of 1 below confirms
    // it. The shell is left out for its kind, the other entry for being untracked.
    markOrphanedBackgroundTasks(sessions.core, session.id);
    expect(countRunningBackgroundWork(sessions.core, session)).toBe(1);

    // Inherits everything from the real core and overrides the one flag on the new object, so the
    // shared core is left as it was.
    const core = Object.assign(Object.create(sessions.core), { keepBackgroundTasksAlive: false });
    markOrphanedBackgroundTasks(core, session.id);
    expect(agent).toMatchObject({ status: 'orphaned', completedAt: expect.any(Number) });
    expect(countRunningBackgroundWork(core, session)).toBe(0);
  });

  test('ended tasks are forgotten after an hour, running ones never', () => {
    // Eviction reads the clock again later, so one millisecond past the hour is surely too old,
    // while the margin of five seconds keeps the newer entry even if the test runs slowly.
    const hourAgo = Date.now() - 3_600_000;
    // Has a startTime of 1 and still survives, because age is measured from the end and a running
    // task has none.
    addTask();
    addTask({ taskId: 'old', status: 'failed', completedAt: hourAgo - 1 });
    addTask({ taskId: 'new', status: 'failed', completedAt: hourAgo + 5000 });
    const output = { outputFile: '', summary: '', status: 'failed' };
    session.backgroundTaskOutputs.set('old', { ...output, completedAt: hourAgo - 1 });
    session.backgroundTaskOutputs.set('new', { ...output, completedAt: hourAgo + 5000 });
    evictStaleBackgroundTasks(session);
    expect([...session.backgroundTaskRegistry.keys()]).toEqual(['t', 'new']);
    expect([...session.backgroundTaskOutputs.keys()]).toEqual(['new']);
  });

  test('the output is found by the end of the task, else by the result of the call that launched it', async () => {
    const read = () => getBackgroundTaskOutput(sessions.core, session.id, 't', 'shell');
    addTask({ toolUseId: 'call' });
    expect(await read()).toBeNull();
    // The path has the accepted form, but no such file was written. Reading it fails, and the
    // failure is answered with null.
    const toolResult = `output_file: ${join(folder, 'tasks', 't.output')}`;
    session.messages.push({ id: 'm', role: 'tool', content: '', timestamp: 1, toolUseId: 'call', toolResult });
    expect(await read()).toBeNull();
    // Once an end is stored, its outputFile comes before the path in the tool result, and it need
    // not lie in a folder named tasks.
    const end = { outputFile: writeOutput('done'), summary: '', status: 'completed', completedAt: 1 };
    session.backgroundTaskOutputs.set('t', end);
    expect(await read()).toEqual({ kind: 'text', text: 'done', truncated: false });
  });
});
