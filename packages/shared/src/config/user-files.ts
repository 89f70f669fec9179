import { existsSync, renameSync } from 'node:fs';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { ensureConfigDir } from './config-dir.ts';

/** The JSON object in a file that the user may edit; undefined when it is missing or holds none. */
export function readUserFile(path: string): object | undefined {
  try {
    const value = readJsonFileSync(path);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Replaces the file. One that cannot be read is kept under another name: a typing error must not cost its content. */
export function writeUserFile(path: string, content: object): void {
  ensureConfigDir();
  if (existsSync(path) && !readUserFile(path)) renameSync(path, `${path}.unreadable-${Date.now()}`);
  atomicWriteFileSync(path, JSON.stringify(content, null, 2));
}
