import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { messageOf } from './errors.ts';
import { atomicWriteFileSync } from './files.ts';

/** Reads the text files of a shipped folder, by name. What cannot be read is reported and left out. */
export function readTexts(folder: string, area: string, accept: (name: string) => boolean): Map<string, string> {
  const texts = new Map<string, string>();
  let names: string[];
  try {
    names = readdirSync(folder).filter(accept);
  } catch (error) {
    console.warn(`[${area}] Could not read ${folder}: ${messageOf(error)}`);
    return texts;
  }
  for (const name of names) {
    try {
      texts.set(name, readFileSync(join(folder, name), 'utf8'));
    } catch (error) {
      console.error(`[${area}] Failed to load ${name}: ${messageOf(error)}`);
    }
  }
  return texts;
}

/** Writes texts over the files of their names; other files stay. */
export function writeTexts(folder: string, texts: ReadonlyMap<string, string>): void {
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of texts) atomicWriteFileSync(joinQuenlowManagedPath(folder, name), text);
}
