import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { cleanEnvironment } from '@orvik/testkit/clean-env';
import { afterEach, expect, test } from 'vitest';
import { WsRpcClient } from '../../transport/client.ts';
import { openNodeSocket } from '../../transport/node-socket.ts';

const token = 'a-token-of-this-test';
let server: ChildProcess | undefined;
afterEach(() => {
  server?.kill('SIGKILL');
});

/** Runs one server over the given home folder for as long as the work takes. */
async function withServer<T>(env: Record<string, string>, work: (client: WsRpcClient) => Promise<T>): Promise<T> {
  const child = spawn(process.execPath, [join(APP_ROOT, 'apps/desktop/src/main/index.ts')], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  server = child;
  let output = '';
  const url = await new Promise<string>((resolve) => {
    child.stdout.on('data', (data) => {
      output += data;
      const found = /^ORVIK_SERVER_URL=(.+)$/m.exec(output)?.[1];
      if (found) resolve(found);
    });
  });
  const client = new WsRpcClient(url, { token, openSocket: openNodeSocket });
  client.connect();
  try {
    return await work(client);
  } finally {
    client.destroy();
    // Clients that are still there would be given time to leave.
    await wait(50);
    child.kill('SIGTERM');
    await once(child, 'exit');
  }
}

test('a key lies encrypted, and a damaged store heals at the next start', async () => {
  const env = cleanEnvironment({
    ORVIK_HEADLESS: '1',
    ORVIK_SERVER_TOKEN: token,
    ORVIK_ANTHROPIC_API_URL: 'http://127.0.0.1:1',
  });
  const folder = join(env.HOME ?? '', '.orvik-agent');
  const read = (name: string) => readFileSync(join(folder, name));
  const slug = 'anthropic-api';

  const setup = { slug, credential: 'sk-ant-test-0123456789' };
  expect(await withServer(env, (client) => client.invoke('settings:setupLlmConnection', setup))).toEqual({
    success: true,
  });
  const stored = read('credentials.enc');
  expect(stored.subarray(0, 8).toString('latin1')).toBe('ORVIK01\0');
  expect(`${stored.toString('latin1')}${read('config.json')}`).not.toContain('sk-ant-test');
  expect(statSync(join(folder, 'credentials.enc')).mode & 0o777).toBe(0o600);

  const damaged = Buffer.from(stored);
  damaged.writeUInt8(damaged.readUInt8(100) ^ 0xff, 100);
  writeFileSync(join(folder, 'credentials.enc'), damaged);
  expect(await withServer(env, (client) => client.invoke('LLM_Connection:getApiKey', slug))).toBe(
    'sk-ant-••••••••6789',
  );
  const files = readdirSync(folder).filter((name) => name.startsWith('credentials.enc'));
  expect(files.filter((name) => /^credentials\.enc\.corrupt-\d+-[0-9a-f]{8}$/.test(name))).toHaveLength(1);
  const lastGood = files.find((name) => name.includes('last-good')) ?? '';
  expect(read('credentials.enc')).toEqual(read(lastGood));
});
