import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_FILE } from '../config/config-write.ts';
import { CONFIG_DIR } from '../config/paths.ts';
import { checkCredentialHealth } from './health.ts';
import { getCredentialManager } from './manager.ts';

test('reports a default connection without credentials and a store that cannot be read', async () => {
  mkdirSync(CONFIG_DIR, { recursive: true });
  const connection = { slug: 'c', name: 'Mine', providerType: 'anthropic', authType: 'api_key', createdAt: 1 };
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], llmConnections: [connection] }));
  const issue = { type: 'no_default_credentials', message: 'No credentials found for default connection "Mine".' };
  expect(await checkCredentialHealth()).toEqual({ healthy: false, issues: [issue] });

  await getCredentialManager().setLlmApiKey('c', 'key');
  expect(await checkCredentialHealth()).toEqual({ healthy: true, issues: [] });

  rmSync(join(CONFIG_DIR, 'credentials.enc.last-good'));
  writeFileSync(join(CONFIG_DIR, 'credentials.enc'), 'damaged');
  expect((await checkCredentialHealth()).issues).toEqual([
    {
      type: 'file_corrupted',
      message: 'Failed to read credentials. Please re-authenticate.',
      error: 'Credential file is corrupted and no valid last-good backup exists',
    },
  ]);
});
