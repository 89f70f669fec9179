import { createDecipheriv, createHash, pbkdf2Sync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir, hostname, tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { encodeCredentialFile } from './credential-file.ts';
import { SecureStorageBackend } from './secure-storage.ts';

const id = { type: 'llm_api_key', connectionSlug: 'anthropic-api' } as const;
const otherId = { type: 'server_token' } as const;

let directory: string;
let file: string;
let lastGood: string;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'credentials-'));
  file = join(directory, 'credentials.enc');
  lastGood = `${file}.last-good`;
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(directory, { recursive: true, force: true });
});

const open = (machineId = 'this-machine') => new SecureStorageBackend(directory, () => machineId);
const quarantined = () => readdirSync(directory).filter((name) => name.includes('.corrupt-'));

test('writes the documented format', async () => {
  await open().set(id, { value: 'sk-ant-test-0123456789' });

  const bytes = readFileSync(file);
  expect(bytes.subarray(0, 8).toString('latin1')).toBe('ORVIK01\0');
  const digest = createHash('sha256').update('this-machineorvik-store-k2').digest();
  const key = pbkdf2Sync(digest, bytes.subarray(12, 44), 100_000, 32, 'sha256');
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(64, 76));
  decipher.setAuthTag(bytes.subarray(76, 92));
  const text = decipher.update(bytes.subarray(92), undefined, 'utf8') + decipher.final('utf8');
  expect(JSON.parse(text)).toEqual({
    version: 1,
    credentials: { 'llm_api_key::anthropic-api': { value: 'sk-ant-test-0123456789' } },
    metadata: { createdAt: expect.any(Number), updatedAt: expect.any(Number) },
  });
  expect(bytes.includes('sk-ant-test')).toBe(false);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(lastGood).equals(bytes)).toBe(true);

  await open().set(id, { value: 'sk-ant-test-0123456789' });
  const rewritten = readFileSync(file);
  expect(rewritten.subarray(12, 44).equals(bytes.subarray(12, 44))).toBe(true);
  expect(rewritten.subarray(64, 76).equals(bytes.subarray(64, 76))).toBe(false);
});

test('a damaged file is set aside and restored from its copy', async () => {
  await open().set(id, { value: 'secret' });
  const bytes = readFileSync(file);
  bytes[100] = (bytes[100] ?? 0) ^ 0xff;
  writeFileSync(file, bytes);

  expect(await open().get(id)).toEqual({ value: 'secret' });
  expect(quarantined()).toEqual([expect.stringMatching(/^credentials\.enc\.corrupt-\d+-[0-9a-f]{8}$/)]);
  expect(readFileSync(file).equals(readFileSync(lastGood))).toBe(true);

  rmSync(file);
  expect(await open().get(id)).toEqual({ value: 'secret' });
});

test('what cannot be read is neither overwritten nor removed, until the user signs in', async () => {
  await open('old-machine').set(id, { value: 'old' });
  const before = readFileSync(file);
  const store = open();

  const failure = { code: 'CREDENTIAL_STORE_CORRUPTED', message: 'Credential file and last-good backup are corrupted' };
  await expect(store.get(id)).rejects.toMatchObject(failure);
  await expect(store.set(id, { value: 'new' })).rejects.toMatchObject(failure);
  expect(() => store.deleteSync(id)).toThrow(failure.message);
  expect(readFileSync(file).equals(before)).toBe(true);
  rmSync(lastGood);
  await expect(store.get(id)).rejects.toThrow('Credential file is corrupted and no valid last-good backup exists');

  await store.set(id, { value: 'new' }, { replaceUnreadableStore: true });
  expect(await open().get(id)).toEqual({ value: 'new' });
  expect(quarantined().map((name) => readFileSync(join(directory, name)).equals(before))).toEqual([true]);
});

test.each([
  ['the first key generation', hostname() + userInfo().username + homedir(), 'orvik-store-k1'],
  ['a moment without machine id', `${userInfo().username}:${homedir()}`, 'orvik-store-k2'],
])('takes over a file from %s', async (_name, identity, label) => {
  const salt = Buffer.alloc(32, 7);
  const key = pbkdf2Sync(
    createHash('sha256')
      .update(identity + label)
      .digest(),
    salt,
    100_000,
    32,
    'sha256',
  );
  const store = {
    version: 1 as const,
    credentials: { 'llm_api_key::anthropic-api': { value: 'secret' } },
    metadata: { createdAt: 1, updatedAt: 1 },
  };
  const outdated = encodeCredentialFile(store, { salt, key });
  writeFileSync(file, outdated);

  expect(await open().get(id)).toEqual({ value: 'secret' });
  expect(readFileSync(file).equals(outdated)).toBe(false);
  expect(readFileSync(file).equals(readFileSync(lastGood))).toBe(true);
});

test("two processes over one folder keep each other's entries", async () => {
  const first = open();
  const second = open();
  await first.set(id, { value: 'one' });
  expect(await second.get(id)).toEqual({ value: 'one' });
  await Promise.all([first.set(otherId, { value: 'two' }), second.set(id, { value: 'changed' })]);
  for (const store of [first, second]) {
    expect(await store.get(id)).toEqual({ value: 'changed' });
    expect(await store.get(otherId)).toEqual({ value: 'two' });
  }
  expect(first.deleteSync(id)).toBe(true);
  expect(await second.list()).toEqual([otherId]);

  const { mtimeNs } = statSync(file, { bigint: true });
  expect(second.deleteSync(id)).toBe(false);
  expect(statSync(file, { bigint: true }).mtimeNs).toBe(mtimeNs);
});

test('a moved configuration folder takes over the default store once, also after a reset', async () => {
  const legacyFolder = join(homedir(), '.orvik-agent');
  mkdirSync(legacyFolder, { recursive: true });
  await new SecureStorageBackend(legacyFolder, () => 'this-machine').set(id, { value: 'old' });

  vi.stubEnv('ORVIK_DISABLE_LEGACY_MIGRATION', '1');
  expect(await open().get(id)).toBeUndefined();
  vi.stubEnv('ORVIK_DISABLE_LEGACY_MIGRATION', '');
  expect(await open().get(id)).toEqual({ value: 'old' });

  for (const name of readdirSync(directory)) if (name.startsWith('credentials.enc')) rmSync(join(directory, name));
  expect(await open().get(id)).toBeUndefined();
  rmSync(legacyFolder, { recursive: true });
});
