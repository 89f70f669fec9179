export type ThemeChoice = 'light' | 'dark' | 'system';

export const THEME_STORAGE_KEY = 'orvik-theme';

/** What the user chose; what cannot be read follows the system. The entry pages read the same value by themselves. */
export function readThemeChoice(): ThemeChoice {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(THEME_STORAGE_KEY) ?? 'null');
    const mode = typeof stored === 'object' && stored !== null && 'mode' in stored ? stored.mode : null;
    return mode === 'light' || mode === 'dark' ? mode : 'system';
  } catch {
    return 'system';
  }
}

export function storeThemeChoice(mode: ThemeChoice): void {
  localStorage.setItem(THEME_STORAGE_KEY, JSON.stringify({ mode }));
}
