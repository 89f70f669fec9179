/*
 * Turns the English texts into a TypeScript interface that maps each key to the values its text
 * needs, or to null.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const folder = join(import.meta.dirname, '../packages/shared/src/i18n');

// Only for a direct start; importers call the function themselves. Must stay below `folder`, which
// the call reads.
if (import.meta.main) generateTextTypes();

/** Writes the type that tells the compiler every key and its placeholders. */
export function generateTextTypes(): void {
  const messages: Record<string, string> = JSON.parse(readFileSync(join(folder, 'locales/en.json'), 'utf8'));
  writeFileSync(join(folder, 'text-types.ts'), textTypes(messages));
}

export function textTypes(messages: Record<string, string>): string {
  const texts = new Map<string, Map<string, string>>();
  for (const [key, text] of Object.entries(messages)) {
    // `files_one` and `files_other` share the stem `files`, so they become one key with the
    // placeholders of both.
    const stem = key.replace(/_(one|few|many|other)$/, '');
    const values = texts.get(stem) ?? new Map<string, string>();
    for (const [, name = ''] of text.matchAll(/\{\{(\w+)\}\}/g)) values.set(name, 'string | number');
    // Set after the placeholders, so a `{{count}}` in the text ends up as `number`, not `string |
    // number`.
    if (stem !== key) values.set('count', 'number');
    texts.set(stem, values);
  }
  const lines = [...texts].map(([key, values]) => {
    const fields = [...values].sort().map(([name, type]) => `${name}: ${type}`);
    return `  '${key}': ${fields.length > 0 ? `{ ${fields.join('; ')} }` : 'null'};`;
  });
  return [
    '// biome-ignore-all format: written by `npm run texts` from locales/en.json',
    '/** Every text key with the values that its text needs. */',
    'export interface Texts {',
    ...lines,
    '}\n',
  ].join('\n');
}
