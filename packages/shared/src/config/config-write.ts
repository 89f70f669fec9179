import { randomBytes } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from './paths.ts';

export const CONFIG_FILE = join(CONFIG_DIR, 'config.json');

/** What a write leaves beside the file when its process dies. */
const LEFTOVER = /^config\.json\.\d+\.[0-9a-f]{12}\.(tmp|rollback)$/;

/** Like any atomic write, but readable by the owner alone and on the disk before it replaces the old file. */
export function atomicWriteConfigFile(path: string, text: string | Uint8Array): void {
  const suffix = `${process.pid}.${randomBytes(6).toString('hex')}`;
  const temporary = `${path}.${suffix}.tmp`;
  try {
    const file = openSync(temporary, 'wx', 0o600);
    try {
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    replaceRecoverably(temporary, path, `${path}.${suffix}.rollback`);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Some systems refuse to rename over a file that is open elsewhere: there the old one steps aside first. */
export function replaceRecoverably(temporary: string, target: string, rollback: string, rename = renameSync): void {
  try {
    rename(temporary, target);
    return;
  } catch (error) {
    if (!existsSync(target)) throw error;
  }
  rename(target, rollback);
  try {
    rename(temporary, target);
  } catch (error) {
    if (!existsSync(target)) rename(rollback, target);
    throw error;
  }
  rmSync(rollback, { force: true });
}

/** Finishes what a process began that died while the old file stood aside. */
export function recoverInterruptedReplace(): void {
  const rollbacks = listLeftovers().filter((path) => path.endsWith('.rollback'));
  if (!existsSync(CONFIG_FILE)) {
    const newest = rollbacks.pop();
    if (newest) renameSync(newest, CONFIG_FILE);
  }
  for (const path of rollbacks) rmSync(path, { force: true });
}

/** What interrupted writes left behind, oldest first. */
export function listLeftovers(): string[] {
  if (!existsSync(CONFIG_DIR)) return [];
  return readdirSync(CONFIG_DIR)
    .filter((name) => LEFTOVER.test(name))
    .map((name) => join(CONFIG_DIR, name))
    .map((path) => ({ path, changed: statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0 }))
    .sort((a, b) => a.changed - b.changed)
    .map(({ path }) => path);
}
