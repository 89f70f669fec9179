import '@fontsource-variable/inter/wght.css';
import '@fontsource-variable/jetbrains-mono/wght.css';
import { getShikiTheme, type PresetTheme, resolveTheme, themeToCSS } from '@orvik/shared/config/theme';
import { backgroundIsDark } from '@orvik/shared/config/theme-roles';
import { createContext, type ReactNode, useContext, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { useMediaQuery } from '../media.ts';
import { keepTheme, readKeptTheme } from './kept-theme.ts';
import { readThemeChoice, storeThemeChoice, THEME_STORAGE_KEY, type ThemeChoice } from './theme-mode.ts';

export interface ThemeState {
  mode: ThemeChoice;
  setMode(mode: ThemeChoice): void;
  /** What the window shows; a theme that exists in one form only decides it alone. */
  isDark: boolean;
  /** Theme of highlighted code. */
  shikiTheme: string;
}

const ThemeContext = createContext<ThemeState | null>(null);

export interface ThemeProviderProps {
  /** The chosen colour theme; the default one when absent. */
  preset?: PresetTheme | undefined;
  /** The user's own colours, laid over it. */
  override?: PresetTheme | undefined;
  children: ReactNode;
}

/** Puts mode and colours on the page's root. */
export function ThemeProvider({ preset, override, children }: ThemeProviderProps) {
  const [mode, setMode] = useState(readThemeChoice);
  const isSystemDark = useMediaQuery('(prefers-color-scheme: dark)');
  const wantsDark = mode === 'dark' || (mode === 'system' && isSystemDark);

  // The style sheet has the default theme's colours.
  const theme = useMemo(() => (preset || override ? resolveTheme(preset, override) : null), [preset, override]);
  const css = useMemo(
    () => (theme ? themeToCSS(theme, wantsDark) : (readKeptTheme(wantsDark)?.css ?? '')),
    [theme, wantsDark],
  );
  const background = /--background: ([^;]+)/.exec(css)?.[1];
  const isDark = background ? backgroundIsDark(background) : wantsDark;

  // From here on the colours come from the style below.
  useLayoutEffect(() => document.getElementById('kept-theme')?.remove(), []);
  useEffect(() => {
    if (theme) keepTheme({ wantsDark, isDark, css });
  }, [theme, wantsDark, isDark, css]);
  useEffect(() => {
    const root = document.documentElement;
    root.classList.toggle('dark', isDark);
    root.classList.toggle('light', !isDark);
  }, [isDark]);

  useEffect(() => {
    // Another window has changed it.
    const onStorage = ({ key }: StorageEvent) => {
      if (key === THEME_STORAGE_KEY) setMode(readThemeChoice());
    };
    window.addEventListener('storage', onStorage);
    return () => window.removeEventListener('storage', onStorage);
  }, []);

  const state = useMemo<ThemeState>(
    () => ({
      mode,
      setMode(next) {
        storeThemeChoice(next);
        setMode(next);
      },
      isDark,
      shikiTheme: getShikiTheme(theme?.shikiTheme, isDark),
    }),
    [mode, isDark, theme],
  );
  return (
    <ThemeContext value={state}>
      {css && <style>{`:root { ${css} }`}</style>}
      {children}
    </ThemeContext>
  );
}

export function useTheme(): ThemeState {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error('useTheme must be used within a ThemeProvider');
  return theme;
}
