/*
 * Picks the date-fns locale for the language of the texts. It is looked up at each call, so a
 * caller has to ask again after a change of language.
 */
import { isLanguageCode, type LanguageCode } from '@orvik/shared/i18n/languages';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import type { Locale } from 'date-fns';
import { de } from 'date-fns/locale/de';
import { enUS } from 'date-fns/locale/en-US';
import { es } from 'date-fns/locale/es';
import { hu } from 'date-fns/locale/hu';
import { ja } from 'date-fns/locale/ja';
import { pl } from 'date-fns/locale/pl';
import { zhCN } from 'date-fns/locale/zh-CN';

/**
 * The Record type demands a locale for each language code.
 */
const DATE_LOCALES: Record<LanguageCode, Locale> = { en: enUS, es, 'zh-Hans': zhCN, ja, hu, de, pl };

/** How `date-fns` writes dates in the language in force. */
export function dateLocale(): Locale {
  const language = setupI18n().resolvedLanguage;
  // A language that is missing or not in the list gives Chinese.
  return DATE_LOCALES[isLanguageCode(language) ? language : 'zh-Hans'];
}
