import { expect, test } from 'vitest';
import { classifyClaudeTaskNotification, classifyClaudeTaskProgress } from './task-notices.ts';

const notice = { type: 'system', subtype: 'task_notification', task_id: 't1' };

test.each([
  [
    { status: 'stopped', output_file: '', summary: ' done ' },
    { status: 'stopped', summary: ' done ' },
  ],
  [
    { status: 'exploded', tool_use_id: 'u', output_file: '/o' },
    { status: 'completed', toolUseId: 'u', outputFile: '/o' },
  ],
  [{}, { status: 'completed' }],
])('the notice %j is read as %j', (fields, expected) => {
  const notification = { taskId: 't1', ...expected };
  expect(classifyClaudeTaskNotification({ ...notice, ...fields })).toEqual({ kind: 'valid', notification });
});

test('what is no notice is told from a notice without a task', () => {
  expect(classifyClaudeTaskNotification({ ...notice, task_id: 5 }).kind).toBe('missing-task-id');
  expect(classifyClaudeTaskNotification({ ...notice, task_id: '' }).kind).toBe('missing-task-id');
  expect(classifyClaudeTaskNotification({ ...notice, subtype: 'init' }).kind).toBe('not-task-notification');
});

test('progress is reduced to what it says', () => {
  const progress = { type: 'system', subtype: 'task_progress', task_id: 't1', summary: '  ', last_tool_name: 'Read' };
  expect(classifyClaudeTaskProgress({ ...progress, usage: { tool_uses: 3 } })).toEqual({
    taskId: 't1',
    lastToolName: 'Read',
    toolUses: 3,
  });
  expect(classifyClaudeTaskProgress({ ...progress, summary: ' busy ', usage: { tool_uses: '3' } })).toEqual({
    taskId: 't1',
    summary: 'busy',
    lastToolName: 'Read',
  });
  expect(classifyClaudeTaskProgress({ ...progress, task_id: undefined })).toBeUndefined();
});
