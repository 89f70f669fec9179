import { existsSync, renameSync } from 'node:fs';
import { atomicWriteFileSync, readJsonObject } from '../utils/files.ts';
import { ensureConfigDir } from './config-dir.ts';

/** Replaces a file that the user may edit. One that cannot be read is kept under another name: a typing error must not cost its content. */
export function writeUserFile(path: string, content: object): void {
  ensureConfigDir();
  if (existsSync(path) && !readJsonObject(path)) renameSync(path, `${path}.unreadable-${Date.now()}`);
  atomicWriteFileSync(path, JSON.stringify(content, null, 2));
}
