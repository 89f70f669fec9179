import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/files.ts';
import { atomicWriteConfigFile, CONFIG_FILE } from './config-write.ts';
import { CONFIG_DIR } from './paths.ts';

const BACKUP_NAME = /^config\.json\.bak-\d{4}-\d{2}-\d{2}$/;
const MAX_BACKUPS = 3;

/** Keeps one copy of `config.json` for each of the last days on which the application was started. Never fails. */
export function backupConfigFile(): void {
  try {
    const backup = `${CONFIG_FILE}.bak-${localDate(new Date())}`;
    if (existsSync(CONFIG_FILE) && !existsSync(backup)) {
      atomicWriteConfigFile(backup, JSON.stringify(withoutTokens(readJsonFileSync(CONFIG_FILE)), null, 2));
    }
    scrubTokensFromConfigBackups();
    for (const old of listBackups().slice(0, -MAX_BACKUPS)) rmSync(old, { force: true });
  } catch (error) {
    debug('[config] backupConfigFile failed:', error);
  }
}

/** Takes the tokens out of backups that an older version wrote. Never fails. */
export function scrubTokensFromConfigBackups(): void {
  for (const path of listBackups()) {
    try {
      const stored = readJsonFileSync(path);
      const text = JSON.stringify(withoutTokens(stored), null, 2);
      if (text !== JSON.stringify(stored, null, 2)) atomicWriteConfigFile(path, text);
    } catch (error) {
      debug(`[config] Failed to scrub tokens from backup ${path}:`, error);
    }
  }
}

/** Oldest first. */
function listBackups(): string[] {
  if (!existsSync(CONFIG_DIR)) return [];
  const names = readdirSync(CONFIG_DIR).filter((name) => BACKUP_NAME.test(name));
  return names.sort().map((name) => join(CONFIG_DIR, name));
}

/** Drops the token of this server and those of remote ones, wherever a record of either kind stands. */
function withoutTokens(config: unknown): unknown {
  return JSON.parse(JSON.stringify(config), (key, value) => {
    if ((key !== 'serverConfig' && key !== 'remoteServer') || typeof value !== 'object' || value === null) return value;
    const { token: _, ...rest } = value;
    return rest;
  });
}

function localDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${date.getFullYear()}-${month}-${day}`;
}
