/*
 * Pins down the text key under which a secret is stored and what that key reads back as. The third
 * column of the table differs from the first wherever the conversion drops something, such as a
 * field the type doesn't use or an incomplete address. Null marks a key that can't be read back,
 * as when a slug contains the delimiter and splits into two parts.
 */
import { expect, test } from 'vitest';
import { accountToCredentialId, type CredentialId, credentialIdToAccount } from './types.ts';

test.each<[CredentialId, string, CredentialId | null]>([
  [{ type: 'claude_oauth', workspaceId: 'w' }, 'claude_oauth::global', { type: 'claude_oauth' }],
  [{ type: 'llm_api_key', connectionSlug: 'a' }, 'llm_api_key::a', { type: 'llm_api_key', connectionSlug: 'a' }],
  [{ type: 'llm_oauth' }, 'llm_oauth::global', { type: 'llm_oauth', connectionSlug: 'global' }],
  [{ type: 'workspace_oauth' }, 'workspace_oauth::global', { type: 'workspace_oauth', workspaceId: 'global' }],
  [{ type: 'source_basic', workspaceId: 'w' }, 'source_basic::global', { type: 'source_basic' }],
  [
    { type: 'messaging_bearer', workspaceId: 'w', name: 'telegram' },
    'messaging_bearer::w::telegram',
    { type: 'messaging_bearer', workspaceId: 'w', name: 'telegram' },
  ],
  [{ type: 'decision_api_key', name: 'global' }, 'decision_api_key::global', { type: 'decision_api_key' }],
  [{ type: 'llm_api_key', connectionSlug: 'a::b' }, 'llm_api_key::a::b', null],
])('%j is stored under %s', (id, account, readBack) => {
  expect(credentialIdToAccount(id)).toBe(account);
  expect(accountToCredentialId(account)).toEqual(readBack);
});

test('rejects accounts that no identifier has', () => {
  // "source_oauth::w" has one of the two parts it needs, and "claude_oauth" lacks the closing
  // "global".
  for (const account of ['', 'password::global', 'source_oauth::w', 'decision_api_key::', 'claude_oauth']) {
    expect(accountToCredentialId(account), account).toBeNull();
  }
  // An empty slug is accepted when reading, since only the number of parts is checked for this
  // type.
  expect(accountToCredentialId('llm_oauth::')).toEqual({ type: 'llm_oauth', connectionSlug: '' });
});
