import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLogger } from '@orvik/shared/utils/debug';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WsRpcClient } from '../../transport/client.ts';
import { openNodeSocket } from '../../transport/node-socket.ts';
import { WsRpcServer } from '../../transport/server.ts';
import { registerTransferHandlers } from './transfer.ts';

const temporary = mkdtempSync(join(tmpdir(), 'orvik-uploads-'));
const server = new WsRpcServer();
const clients: WsRpcClient[] = [];
const calls: unknown[][] = [];
const stops: (() => void | Promise<void>)[] = [];
let client: WsRpcClient;

const connect = () => {
  const added = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { openSocket: openNodeSocket });
  clients.push(added);
  added.connect();
  return added;
};

beforeAll(async () => {
  mkdirSync(temporary, { recursive: true });
  vi.stubEnv('TMPDIR', temporary);
  const platform = { appVersion: '1', isDebugMode: false, logger: createLogger('test') };
  registerTransferHandlers(
    server,
    { platform, onServerStop: (end) => stops.push(end) },
    {
      'sessions:import': async (context, ...args) => {
        calls.push([context.clientId, ...args]);
        return 'imported';
      },
    },
  );
  await server.listen();
  client = connect();
});
beforeEach(() => void calls.splice(0));
afterAll(() => {
  for (const each of clients) each.destroy();
  server.close();
  vi.unstubAllEnvs();
});

const payload = { text: 'Grüße '.repeat(10) };
const bytes = Buffer.from(JSON.stringify(payload));
const chunks = [0, 1, 2].map((index) => bytes.subarray(index * 30, index === 2 ? undefined : (index + 1) * 30));
const start = {
  chunkCount: 3,
  totalBytes: bytes.length,
  channel: 'sessions:import',
  args: ['workspace', null, 'fork'],
  largeArgIndex: 1,
  checksum: createHash('sha256').update(bytes).digest('hex'),
};
const send = (transferId: string, index: number, from = client) =>
  from.invoke('transfer:chunk', { transferId, index, data: chunks[index]?.toString('base64') ?? '' });

test('puts an uploaded argument together and makes the call once', async () => {
  const { transferId } = await client.invoke('transfer:start', start);
  const [folder = ''] = readdirSync(temporary);
  expect(statSync(join(temporary, folder)).mode & 0o077).toBe(0);
  await Promise.all([send(transferId, 2), send(transferId, 0)]);
  await expect(client.invoke('transfer:commit', { transferId })).rejects.toThrow('Missing 1 chunk(s): [1]');
  await expect(send(transferId, 1, connect())).rejects.toThrow('Transfer owned by different client');
  await send(transferId, 1);

  const outcomes = await Promise.allSettled([
    client.invoke('transfer:commit', { transferId }),
    client.invoke('transfer:commit', { transferId }),
  ]);
  expect(outcomes).toMatchObject([
    { status: 'fulfilled', value: 'imported' },
    { status: 'rejected', reason: { message: `Unknown transfer: ${transferId}` } },
  ]);
  expect(calls).toEqual([[expect.any(String), 'workspace', payload, 'fork']]);
  expect(readdirSync(temporary)).toEqual([]);
});

test.each([
  ['size', { totalBytes: 5 }, /Payload size mismatch: expected 5 bytes/],
  ['checksum', { checksum: 'abc' }, /Checksum mismatch/],
])('an upload of another %s than announced is dropped', async (_name, change, error) => {
  const { transferId } = await client.invoke('transfer:start', { ...start, ...change });
  for (const index of [0, 1, 2]) await send(transferId, index);
  await expect(client.invoke('transfer:commit', { transferId })).rejects.toThrow(error);
  await expect(send(transferId, 0)).rejects.toThrow('Unknown transfer');
  expect(calls).toEqual([]);
  expect(readdirSync(temporary)).toEqual([]);
});

test.each([
  [{ channel: 'sessions:create' }, 'Channel sessions:create does not support chunked transfer'],
  [{ channel: 'constructor' }, 'Channel constructor does not support chunked transfer'],
  [{ chunkCount: 0 }, 'Invalid chunkCount'],
  [{ largeArgIndex: 3 }, 'Invalid largeArgIndex'],
])('refuses to start with %j', async (change, error) => {
  await expect(client.invoke('transfer:start', { ...start, ...change })).rejects.toThrow(error);
});

test('an upload ends by itself, by its client and with the server', async () => {
  vi.stubEnv('ORVIK_TRANSFER_TTL_MS', '50');
  await client.invoke('transfer:start', start);
  await vi.waitFor(() => expect(readdirSync(temporary)).toEqual([]));
  vi.stubEnv('ORVIK_TRANSFER_TTL_MS', '-1');

  const { transferId } = await client.invoke('transfer:start', start);
  expect(await client.invoke('transfer:abort', { transferId })).toEqual({ aborted: true });
  expect(await client.invoke('transfer:abort', { transferId })).toEqual({ aborted: false });
  expect(readdirSync(temporary)).toEqual([]);

  await client.invoke('transfer:start', start);
  const [folder = ''] = readdirSync(temporary);
  for (const end of stops) await end();
  expect(existsSync(join(temporary, folder))).toBe(false);
});
