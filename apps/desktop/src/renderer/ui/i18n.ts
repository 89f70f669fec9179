import { isLanguageCode } from '@orvik/shared/i18n/languages';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import { t } from '@orvik/shared/i18n/t';
import LanguageDetector from 'i18next-browser-languagedetector';
import { useMemo } from 'react';
import { initReactI18next, useTranslation } from 'react-i18next';

export { type PlainTextKey, type TextKey, tOr } from '@orvik/shared/i18n/t';
export { t };

/** Every page calls this before its first render. With no language chosen yet, texts are Chinese. */
export function setupTexts(): void {
  const instance = setupI18n([LanguageDetector, initReactI18next]);
  const applyLanguage = () => {
    // Or Chinese and Japanese letters get each other's shapes.
    document.documentElement.lang = instance.resolvedLanguage ?? 'zh-Hans';
  };
  applyLanguage();
  instance.on('languageChanged', applyLanguage);
  // Another window has changed it.
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key === 'i18nextLng' && isLanguageCode(newValue)) void instance.changeLanguage(newValue);
  });
}

/** `t` for components: a new function when the language changes, so that every text follows at once. */
export function useT(): typeof t {
  const language = useTranslation().i18n.resolvedLanguage;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the language decides what the function answers
  return useMemo(
    () =>
      (key, ...values) =>
        t(key, ...values),
    [language],
  );
}
