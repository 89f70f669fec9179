/*
 * Compares reading and writing the configuration with plain file operations on similar data. It
 * first sets up 50 workspaces, then 300 credentials, and measures after each setup. The steps
 * build on each other: the last comparison rewrites the plain file that the second one reads.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import {
  addWorkspace,
  ensureConfigDir,
  getWorkspaceByNameOrId,
  getWorkspaces,
  saveConfig,
} from '@orvik/shared/config/storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { compare } from '../compare.ts';

ensureConfigDir();
// Starts from an empty list, so that exactly the 50 workspaces below are in it.
saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
/**
 * The application's own file and one for each workspace, 51 in the end.
 */
const files = [join(CONFIG_DIR, 'config.json')];
let newest = '';
for (let index = 0; index < 50; index++) {
  const { id, rootPath } = await addWorkspace({
    name: `W${index}`,
    rootPath: join(DEFAULT_WORKSPACES_DIR, `w${index}`),
  });
  files.push(join(rootPath, 'config.json'));
  newest = id;
}
await compare(
  {
    name: 'Plain read and parse of the files of 50 workspaces',
    times: 10,
    run: () => files.map((file) => JSON.parse(readFileSync(file, 'utf8'))),
  },
  [
    { name: 'List the workspaces', times: 10, run: getWorkspaces },
    { name: 'Find the last one by its id', times: 10, run: () => getWorkspaceByNameOrId(newest) },
  ],
);

const credentials = getCredentialManager();
const entries = Array.from({ length: 300 }, (_, index) => [`connection-${index}`, 'k'.repeat(100)] as const);
for (const [slug, key] of entries) await credentials.setLlmApiKey(slug, key);
/**
 * The floor for credentials: the same 300 names and keys of 100 characters as ordinary JSON.
 */
const plainFile = join(CONFIG_DIR, 'plain.json');
writeFileSync(plainFile, JSON.stringify(Object.fromEntries(entries)));
await compare(
  {
    name: 'Plain read and parse of a file with 300 entries',
    times: 50,
    run: () => JSON.parse(readFileSync(plainFile, 'utf8')),
  },
  [{ name: 'Get one of 300 credentials', times: 50, run: () => credentials.getLlmApiKey('connection-7') }],
);
await compare(
  {
    name: 'Two plain writes of such a file, flushed to the disk',
    times: 5,
    // One run makes two complete writes, and `flush` has each forced to the disk before the call
    // returns. Without it the floor would measure little more than the system's cache.
    run: () => {
      for (let copy = 0; copy < 2; copy++)
        writeFileSync(plainFile, JSON.stringify(Object.fromEntries(entries)), { flush: true });
    },
  },
  [{ name: 'Set one of 300 credentials', times: 5, run: () => credentials.setLlmApiKey('connection-7', 'other') }],
);
