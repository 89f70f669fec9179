import { setupI18n } from './setupI18n.ts';
import type { Texts } from './text-types.ts';

export type TextKey = keyof Texts;

/** Keys of texts that need no values. */
export type PlainTextKey = { [Key in TextKey]: Texts[Key] extends null ? Key : never }[TextKey];

/** What a text needs: nothing, or a value for each of its placeholders. */
export type TextValues<Key extends TextKey> = Texts[Key] extends null ? [] : [values: Texts[Key]];

/** The text of a key in the language in force. A wrong key and a missing value fail the compiler. */
export function t<Key extends TextKey>(key: Key, ...[values]: TextValues<Key>): string {
  return lookUp(key, { ...values });
}

/** The text of a key that is put together at run time, from an identifier that may have no text of its own. */
export function tOr(key: string, defaultText: string, values: Record<string, string | number> = {}): string {
  return lookUp(key, { ...values, defaultValue: defaultText });
}

function lookUp(key: string, options: Record<string, string | number>): string {
  return setupI18n().t(key, options);
}
