/*
 * Checks the remembered approvals, the verdicts on commands in the modes 'ask' and 'safe', and the
 * label of a command. The tests share one manager, and the Bash parser has to be ready before a
 * command is judged.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from '../bash-validator/parser.ts';
import { PermissionManager } from './permission-manager.ts';

beforeAll(initBashParser);

const manager = new PermissionManager({ workspaceId: 'w', sessionId: 'manager-test', workingDirectory: '/none' });

test('approvals compare without letter case, except exact ones, and last until they are cleared', () => {
  manager.remember({ kind: 'command', key: 'Git Status' });
  // The prefix 'exact:' keeps the letter case, so the lookup with LS below has to fail.
  manager.remember({ kind: 'command', key: 'exact:["ls","-la"]' });
  manager.remember({ kind: 'domains', domains: ['A.example', 'b.example'] });
  // A function, so that the same four lookups can run before and after the clearing.
  const approved = () => [
    manager.isCommandWhitelisted('git status'),
    manager.isCommandWhitelisted('exact:["LS","-la"]'),
    manager.isDomainWhitelisted('a.example'),
    manager.isDomainWhitelisted('B.example'),
  ];
  expect(approved()).toEqual([true, false, true, true]);
  manager.clearWhitelists();
  expect(approved()).toEqual([false, false, false, false]);
});

test('a command is judged by the mode of the session', () => {
  // The first value says that the user must be asked, the second that the mode refuses. At most
  // one is true, since each belongs to a different mode.
  const judge = (command: string) => [
    manager.requiresBashPermission(command),
    Boolean(manager.checkBashCommand(command)),
  ];
  manager.setPermissionMode('ask');
  expect(['ls | head', 'rm x', 'git status'].map(judge)).toEqual([
    [true, false],
    [true, false],
    [false, false],
  ]);
  manager.setPermissionMode('safe');
  expect(judge('rm x')).toEqual([false, true]);
  expect(manager.evaluateToolCall('Write', { file_path: '/x' })).toMatchObject({ allowed: false });
});

test.each([
  ['sudo  apt install x', 'apt'],
  ['  ls -la', 'ls'],
  ['', ''],
])('the label of %j is %j', (command, label) => {
  expect(manager.getBaseCommand(command)).toBe(label);
});
