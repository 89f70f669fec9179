import type { LanguageCode } from './languages.ts';
import de from './locales/de.json' with { type: 'json' };
import en from './locales/en.json' with { type: 'json' };
import es from './locales/es.json' with { type: 'json' };
import hu from './locales/hu.json' with { type: 'json' };
import ja from './locales/ja.json' with { type: 'json' };
import pl from './locales/pl.json' with { type: 'json' };
import zhHans from './locales/zh-Hans.json' with { type: 'json' };

/** The texts of every language, from key to text. */
export const MESSAGES: Record<LanguageCode, Record<string, string>> = { en, es, 'zh-Hans': zhHans, ja, hu, de, pl };
