import i18next, { type i18n, type Module, type Newable, type NewableModule } from 'i18next';
import { SUPPORTED_LANGUAGE_CODES } from './languages.ts';
import { MESSAGES } from './registry.ts';

type Plugin = Module | NewableModule<Module> | Newable<Module>;

let isSetUp = false;

/**
 * Sets up the one translation instance of this process or page and returns it. Windows pass their language detector and
 * the binding of their components; later calls only return the instance.
 */
export function setupI18n(plugins: readonly Plugin[] = []): i18n {
  if (isSetUp) return i18next;
  isSetUp = true;
  for (const plugin of plugins) i18next.use(plugin);
  // All texts are in memory, so the instance is ready when this returns.
  void i18next.init({
    resources: Object.fromEntries(Object.entries(MESSAGES).map(([code, translation]) => [code, { translation }])),
    fallbackLng: ['zh-Hans', 'en'],
    supportedLngs: SUPPORTED_LANGUAGE_CODES,
    keySeparator: false,
    nsSeparator: false,
    interpolation: { escapeValue: false },
    initAsync: false,
    detection: { order: ['localStorage'], caches: ['localStorage'], lookupLocalStorage: 'i18nextLng' },
  });
  return i18next;
}
