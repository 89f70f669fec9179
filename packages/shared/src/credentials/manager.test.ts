/*
 * Exercises the credential manager on a file-backed store in a temporary directory, so that
 * saving, reading and deleting run through the backend too. Each test gets a new directory and a
 * new manager, and therefore starts with no entries. The cases cover expiry, the check per way of
 * authentication, deletion by workspace and the behaviour on a damaged file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecureStorageBackend } from './backends/secure-storage.ts';
import { CredentialManager } from './manager.ts';

let directory: string;
let manager: CredentialManager;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'credentials-'));
  manager = new CredentialManager(new SecureStorageBackend(directory, () => 'm'));
});

afterEach(() => {
  // Restores the clock even after a failed test, since the next one takes its times from
  // `Date.now()`.
  vi.useRealTimers();
  rmSync(directory, { recursive: true, force: true });
});

test('a token counts as expired five minutes early', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  const margin = 300_000;
  // The comparison is strict: 1,300,000 less the margin is exactly now, so the token still counts
  // as good, and one millisecond less ends it.
  expect(manager.isExpired({ value: 't', expiresAt: 1_000_000 + margin })).toBe(false);
  expect(manager.isExpired({ value: 't', expiresAt: 1_000_000 + margin - 1 })).toBe(true);
  // Zero is treated like a missing expiry, so the refresh token alone decides.
  expect(manager.isExpired({ value: 't', expiresAt: 0, refreshToken: 'r' })).toBe(true);
  expect(manager.isExpired({ value: 'key' })).toBe(false);
});

test('knows whether a connection can authenticate', async () => {
  const past = Date.now() - 1;
  await manager.setLlmOAuth('renewable', { accessToken: 'a', expiresAt: past, refreshToken: 'r' });
  await manager.setLlmOAuth('ended', { accessToken: 'a', expiresAt: past });
  await manager.setLlmOAuth('endless', { accessToken: 'a' });
  // Written with the general `set`, because `setLlmIamCredentials` requires the access key id that
  // this record must lack.
  await manager.set({ type: 'llm_iam', connectionSlug: 'half' }, { value: 'secret' });
  await manager.setLlmIamCredentials('whole', { accessKeyId: 'AK', secretAccessKey: 's', region: 'eu-west-1' });

  expect(await manager.hasLlmCredentials('renewable', 'oauth')).toBe(true);
  expect(await manager.hasLlmCredentials('ended', 'oauth')).toBe(false);
  expect(await manager.hasLlmCredentials('endless', 'oauth')).toBe(true);
  expect(await manager.hasLlmCredentials('half', 'iam_credentials')).toBe(false);
  expect(await manager.hasLlmCredentials('whole', 'iam_credentials')).toBe(true);
  // The IAM secret lies under another type, so a lookup of an API key for the same slug finds
  // nothing.
  expect(await manager.hasLlmCredentials('whole', 'api_key')).toBe(false);
  expect(await manager.hasLlmCredentials('nobody', 'none')).toBe(true);
});

test('removes the secrets of one workspace only', async () => {
  await manager.setWorkspaceOAuth('w', { accessToken: 'a' });
  await manager.set({ type: 'source_bearer', workspaceId: 'w', sourceId: 's' }, { value: 'b' });
  await manager.set({ type: 'source_bearer', workspaceId: 'other', sourceId: 's' }, { value: 'b' });
  // The slug equals the workspace id on purpose: the connection's key must survive the deletion of
  // workspace "w".
  await manager.setLlmApiKey('w', 'key');

  await manager.deleteWorkspaceCredentials('');
  expect(await manager.list()).toHaveLength(4);
  await manager.deleteWorkspaceCredentials('w');
  expect(await manager.list()).toEqual([
    { type: 'source_bearer', workspaceId: 'other', sourceId: 's' },
    { type: 'llm_api_key', connectionSlug: 'w' },
  ]);
});

test('an unreadable store reads as empty and refuses writes', async () => {
  writeFileSync(join(directory, 'credentials.enc'), 'damaged');
  expect(await manager.getLlmApiKey('a')).toBeUndefined();
  expect(await manager.list()).toEqual([]);
  expect(await manager.deleteLlmApiKey('a')).toBe(false);
  expect(manager.deleteSync({ type: 'server_token' })).toBe(false);
  // Reads and deletions above fall back quietly, but a write has to reject, or the caller would
  // believe the key was saved.
  await expect(manager.setLlmApiKey('a', 'k')).rejects.toThrow('no valid last-good backup exists');
});
