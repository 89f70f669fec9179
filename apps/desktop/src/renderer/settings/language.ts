import { isLanguageCode, LANGUAGES, type LanguageCode, SUPPORTED_LANGUAGE_CODES } from '@orvik/shared/i18n/languages';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { useTranslation } from 'react-i18next';
import { bridge } from '../ui/bridge.ts';

/** Each under its own name. */
export const LANGUAGE_OPTIONS = SUPPORTED_LANGUAGE_CODES.map((code) => ({
  value: code,
  label: LANGUAGES[code].nativeName,
}));

/** The language in force. */
export function useLanguage(): LanguageCode {
  const { resolvedLanguage } = useTranslation().i18n;
  return isLanguageCode(resolvedLanguage) ? resolvedLanguage : 'zh-Hans';
}

/** For this window at once, then for the others and for the application's own menus. */
export async function changeLanguage(language: LanguageCode): Promise<void> {
  await setupI18n().changeLanguage(language);
  try {
    await bridge().changeLanguage(language);
  } catch (error) {
    console.error('[Settings] Failed to change the language of the application:', error);
  }
}
