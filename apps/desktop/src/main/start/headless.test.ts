/*
 * Runs the headless server as a separate process and judges it from outside: by its output, by the
 * answers a WebSocket RPC client gets, by its lock file and by how it exits. The first two tests
 * wait for the printed address before they connect, and later end the process with a signal. The
 * third expects the process to give up by itself.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { cleanEnvironment } from '@orvik/testkit/clean-env';
import { afterEach, expect, test } from 'vitest';

const TOKEN = 'a-token-of-this-test';
const running: ChildProcess[] = [];
// Taking the children out with splice(0) empties the list too, so a test that fails halfway leaves
// no server running and the next one starts with none.
afterEach(() => {
  for (const child of running.splice(0)) child.kill('SIGKILL');
});

function serve(env: Record<string, string>, program = 'npm', args = ['run', 'serve']) {
  const child = spawn(program, args, { cwd: APP_ROOT, env, stdio: ['ignore', 'pipe', 'pipe'] });
  running.push(child);
  // Output can arrive in pieces, so each piece is added to the rest before the search. The promise
  // stays pending if the process ends without printing an address, so a test of a failed start
  // must not wait for it.
  const url = new Promise<string>((resolve) => {
    let output = '';
    child.stdout.on('data', (data) => {
      output += data;
      const found = /^ORVIK_SERVER_URL=(.+)$/m.exec(output)?.[1];
      if (found) resolve(found);
    });
  });
  return { child, url };
}

test('serves clients until it is told to end', async () => {
  const env = cleanEnvironment({ ORVIK_SERVER_TOKEN: TOKEN, ORVIK_DEBUG: '1' });
  const { child, url } = serve(env);
  let output = '';
  // Attached before the first await, so it sees the log from the start, which the checks below
  // need.
  child.stdout.on('data', (data) => {
    output += data;
  });
  const client = new WsRpcClient(await url, { token: TOKEN, openSocket: openNodeSocket });
  client.connect();
  expect(await client.invoke('server:getStatus')).toMatchObject({ serverId: 'headless', connectedClients: 1 });
  client.destroy();
  // Its windows start in Chinese, so its agents must too.
  expect(output).toMatch(/startup hydration .*"resolvedLanguageAfterHydration":"zh-Hans"/);

  const lock = join(env.HOME ?? '', '.orvik-agent/.server.lock');
  expect(existsSync(lock)).toBe(true);
  child.kill('SIGTERM');
  // The pair is exit code and signal: 0 and null mean that the process ended in its own way and
  // was not killed by the signal.
  expect(await once(child, 'exit')).toEqual([0, null]);
  expect(existsSync(lock)).toBe(false);
  expect(output).not.toContain(TOKEN);
});

test('ends in order when its terminal closes', async () => {
  const env = cleanEnvironment({ ORVIK_SERVER_TOKEN: TOKEN, ORVIK_HEADLESS: '1' });
  // Started without npm in between, so the signal and the closed pipes reach the server process
  // itself.
  const { child, url } = serve(env, process.execPath, ['apps/desktop/src/main/index.ts']);
  const client = new WsRpcClient(await url, { token: TOKEN, openSocket: openNodeSocket });
  client.connect();
  await client.invoke('server:getWorkspaces');
  // With the reading ends gone, further writes to the output fail, as they do once a terminal has
  // closed.
  child.stdout.destroy();
  child.stderr.destroy();
  // Each of them writes a line.
  for (let call = 0; call < 3; call++) expect(await client.invoke('server:getWorkspaces')).toEqual([]);
  client.destroy();
  child.kill('SIGHUP');
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('does not start without a token', async () => {
  const { child } = serve(cleanEnvironment());
  // Both waits start together, since the exit could otherwise pass unnoticed while the errors are
  // still being read.
  const [errors, [code]] = await Promise.all([text(child.stderr), once(child, 'exit')]);
  expect(errors).toContain('Server token is required. Pass options.serverToken or set ORVIK_SERVER_TOKEN.');
  expect(code).toBe(1);
});
