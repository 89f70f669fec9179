/*
 * Writes new or changed texts into the JSON file of each supported language, then regenerates the
 * types of the text keys. The types come last because they are derived from the English file.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type LanguageCode, SUPPORTED_LANGUAGE_CODES } from '../packages/shared/src/i18n/languages.ts';
import { generateTextTypes } from './generate-text-types.ts';

const usage = `Adds or changes texts in all languages, in sorted place. A language without a text of its own gets the English one.

  npm run add-text -- KEY ENGLISH [CHINESE]
  npm run add-text -- FILE.json      { "KEY": ["ENGLISH", "CHINESE"], ... }

Of a text that depends on a number, add KEY_one and KEY_other; the other forms that a language needs follow from them.`;

type Entry = [english: string, chinese?: string];

const locales = join(import.meta.dirname, '../packages/shared/src/i18n/locales');

const [first, english, chinese] = process.argv.slice(2);
// A lone argument is accepted only as a `.json` file; a key needs its English text.
if (!first || (!english && !first.endsWith('.json'))) {
  console.log(usage);
  process.exitCode = 1;
} else {
  addTexts(english ? { [first]: [english, chinese] } : JSON.parse(readFileSync(first, 'utf8')));
  generateTextTypes();
}

function addTexts(entries: Record<string, Entry>): void {
  for (const language of SUPPORTED_LANGUAGE_CODES) {
    const file = join(locales, `${language}.json`);
    const messages: Record<string, string> = JSON.parse(readFileSync(file, 'utf8'));
    for (const [key, entry] of Object.entries(entries)) {
      for (const name of keysIn(language, key)) messages[name] = textIn(language, entry);
    }
    // Compares code units, not by locale, so the order doesn't depend on the machine's settings.
    const sorted = Object.entries(messages).sort(([a], [b]) => (a < b ? -1 : 1));
    writeFileSync(file, `${JSON.stringify(Object.fromEntries(sorted), null, 2)}\n`);
  }
}

/** The key itself; for the "other" form of a number text also the forms that only this language knows. */
function keysIn(language: LanguageCode, key: string): string[] {
  if (!key.endsWith('_other')) return [key];
  const categories = new Intl.PluralRules(language).resolvedOptions().pluralCategories;
  // In a language with the categories one, few, many and other, `files_other` gives `files_few`,
  // `files_many` and `files_other`, all with the same text. `one` is left out because it has a key
  // of its own.
  return categories.filter((category) => category !== 'one').map((category) => key.replace(/other$/, category));
}

function textIn(language: LanguageCode, [english, chinese]: Entry): string {
  return language === 'zh-Hans' ? (chinese ?? english) : english;
}
