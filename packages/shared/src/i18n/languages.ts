/**
 * The interface languages with their own names. Apart from the texts, so that a program which needs only the codes does
 * not carry them.
 */
export const LANGUAGES = {
  en: { nativeName: 'English' },
  es: { nativeName: 'Español' },
  'zh-Hans': { nativeName: '简体中文' },
  ja: { nativeName: '日本語' },
  hu: { nativeName: 'Magyar' },
  de: { nativeName: 'Deutsch' },
  pl: { nativeName: 'Polski' },
} as const;

export type LanguageCode = keyof typeof LANGUAGES;

/** In the order in which pickers list them. */
export const SUPPORTED_LANGUAGE_CODES: readonly LanguageCode[] = ['en', 'es', 'zh-Hans', 'ja', 'hu', 'de', 'pl'];

export function isLanguageCode(value: unknown): value is LanguageCode {
  return typeof value === 'string' && Object.hasOwn(LANGUAGES, value);
}
