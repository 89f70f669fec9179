import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { initializeDocs } from '../docs/docs.ts';
import { DEFAULT_WORKSPACES_DIR } from '../workspaces/paths.ts';
import { backupConfigFile } from './config-backups.ts';
import { syncConfigDefaults } from './config-defaults.ts';
import { CONFIG_FILE, listLeftovers, recoverInterruptedReplace } from './config-write.ts';
import { CONFIG_DIR } from './paths.ts';
import { ensureToolIcons } from './tool-icons.ts';

let prepared = false;

/** Prepares the configuration folder, once per process: the day's backup, guides, defaults and tool icons. */
export function ensureConfigDir(): void {
  if (prepared) return;
  mkdirSync(CONFIG_DIR, { recursive: true });
  recoverInterruptedReplace();
  backupConfigFile();
  initializeDocs();
  syncConfigDefaults();
  ensureToolIcons();
  prepared = true;
}

/**
 * Full reset: removes configuration, credentials and everything in the default workspaces folder. Backups, preferences,
 * drafts and themes stay.
 */
export async function clearAllConfig(): Promise<void> {
  deleteConfigFile();
  const names = existsSync(CONFIG_DIR) ? readdirSync(CONFIG_DIR) : [];
  for (const name of names) {
    if (name === 'credentials.enc' || name.startsWith('credentials.enc.'))
      rmSync(join(CONFIG_DIR, name), { force: true });
  }
  rmSync(DEFAULT_WORKSPACES_DIR, { recursive: true, force: true });
}

/** Removes the configuration for good: nothing is left that a later start could take for an interrupted write. */
export function deleteConfigFile(): void {
  for (const path of [...listLeftovers(), CONFIG_FILE]) rmSync(path, { force: true });
}
