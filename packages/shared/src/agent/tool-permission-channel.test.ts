import { expect, test } from 'vitest';
import {
  requestToolPermission,
  resolveGlobalPermission,
  setGlobalPermissionHandler,
} from './tool-permission-channel.ts';

test('a question goes to the installed handler, and is refused without one', async () => {
  const ask = () => requestToolPermission('Bash', 'ls', 'List');
  expect(await ask()).toBe(false);
  const asked: string[] = [];
  setGlobalPermissionHandler(({ requestId }) => asked.push(requestId));
  const answers = [ask(), ask()];
  for (const [index, requestId] of asked.entries()) resolveGlobalPermission(requestId, index === 1);
  expect(await Promise.all(answers)).toEqual([false, true]);
  setGlobalPermissionHandler(undefined);
});
