/*
 * Holds the text table of every supported language against the English one: the same keys once
 * number endings are cut off, the forms that the language needs, the same placeholders and
 * elements, and sorted keys. The last test sets the generated type file against fresh output of
 * its generator, so a changed English text also needs a new run of the script.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { textTypes } from '../../../../scripts/generate-text-types.ts';
import { SUPPORTED_LANGUAGE_CODES } from './languages.ts';
import { MESSAGES } from './registry.ts';

const FORM = /_(one|few|many|other)$/;

/** Placeholders and inline elements, in any order. */
function marks(text: string | undefined): string[] {
  return [...(text ?? '').matchAll(/\{\{\w+\}\}|<\/?\w+\/?>/g)].map(([mark]) => mark).sort();
}

describe.each(SUPPORTED_LANGUAGE_CODES)('texts in %s', (language) => {
  const messages = MESSAGES[language];
  const keys = Object.keys(messages);

  test('have every key of the English texts, and no other', () => {
    const stems = (all: string[]) => [...new Set(all.map((key) => key.replace(FORM, '')))].sort();
    expect(stems(keys)).toEqual(stems(Object.keys(MESSAGES.en)));
  });

  test('have every form that the language uses for numbers', () => {
    const families = new Set(keys.filter((key) => FORM.test(key)).map((key) => key.replace(FORM, '')));
    const forms = new Intl.PluralRules(language).resolvedOptions().pluralCategories;
    // Polish has the categories one, few, many and other, so a family there needs four keys;
    // Japanese has only other and needs one.
    const needed = [...families].flatMap((stem) => forms.map((form) => `${stem}_${form}`));
    expect(needed.filter((key) => !messages[key])).toEqual([]);
  });

  test('have the placeholders and elements of the English texts', () => {
    const differing = keys.filter((key) => {
      // A form that English lacks, such as _few in Polish, is compared with the English _other.
      const english = MESSAGES.en[key] ?? MESSAGES.en[key.replace(FORM, '_other')];
      return marks(messages[key]).join() !== marks(english).join();
    });
    expect(differing).toEqual([]);
  });

  test('stand in order', () => {
    expect(keys).toEqual(keys.toSorted((a, b) => (a < b ? -1 : 1)));
  });
});

test('the types of the texts are up to date (npm run texts)', () => {
  expect(readFileSync(join(import.meta.dirname, 'text-types.ts'), 'utf8')).toBe(textTypes(MESSAGES.en));
});
