/*
 * Checks how a permission request is worded from its description, its command and the matching
 * tool call.
 */
import { expect, test } from 'vitest';
import { describeRequest } from './describe-request.ts';

/**
 * The toolUseId t1 fits the requestId perm-t1 below, so this call is found in each case.
 */
const call = {
  id: 'm',
  role: 'tool',
  content: '',
  timestamp: 1,
  toolUseId: 't1',
  toolIntent: 'Run the tests',
} as const;

// The third row has no command, so its description comes back unchanged.
test.each([
  ['Execute: npm test', 'npm test', 'Run the tests'],
  ['Guarded mode (hard to undo) · Execute: npm test', 'npm test', 'Guarded mode (hard to undo) · Run the tests'],
  ['Write to notes.md', '', 'Write to notes.md'],
  ['Edit: notes.md', 'notes.md', 'Run the tests'],
])('"%s" says what the call is for, and no command twice', (description, command, expected) => {
  const request = {
    requestId: 'perm-t1',
    sessionId: 's',
    toolName: 'Bash',
    type: 'bash',
    description,
    command,
  } as const;
  expect(describeRequest(request, [call])).toBe(expected);
});
