/*
 * Works out the few colours needed to draw a theme in miniature. The preset and the overrides are
 * resolved to one theme, its light or dark side is picked, and the derived roles are looked up by
 * the names of their CSS variables. A failure on the way is logged and gives undefined instead of
 * reaching the caller.
 */
import { type PresetTheme, resolveTheme, resolveThemeRoleInput } from '@orvik/shared/config/theme';
import { backgroundIsDark, deriveThemeRoles } from '@orvik/shared/config/theme-roles';

/** Colours of a small picture of the window. */
export interface ThemePreview {
  navigator: string;
  paper: string;
  text: string;
  tertiary: string;
  accent: string;
}

/**
 * Without supportedModes, or with two modes, the answer is false.
 */
export function isDarkOnly({ supportedModes }: PresetTheme): boolean {
  return supportedModes?.length === 1 && supportedModes[0] === 'dark';
}

/** Undefined for a theme whose colours can't be worked out. */
export function getThemePreview(
  preset: PresetTheme,
  mode: 'light' | 'dark',
  overrides: PresetTheme | undefined,
): ThemePreview | undefined {
  try {
    const theme = resolveTheme(preset, overrides);
    // The mode asked for is a wish: for 'light', a theme that is only dark, or a scenic one with a
    // picture, still counts as dark.
    const isDark = mode === 'dark' || isDarkOnly(theme) || (theme.mode === 'scenic' && Boolean(theme.backgroundImage));
    const input = resolveThemeRoleInput(theme, isDark);
    // The roles follow the brightness of the resolved background, not isDark, so a dark background
    // found under 'light' still gets the roles for dark.
    const roles = new Map(deriveThemeRoles(input, backgroundIsDark(input.background) ? 'dark' : 'light').vars);
    const color = (name: string) => {
      const value = roles.get(name);
      if (!value) throw new Error(`The theme has no ${name}`);
      return value;
    };
    return {
      navigator: color('--surface-navigator'),
      paper: color('--surface-paper'),
      text: color('--text'),
      tertiary: color('--text-tertiary'),
      accent: color('--accent-solid'),
    };
  } catch (error) {
    console.error('[ThemeGrid] Failed to work out the colours of a theme:', error);
    return undefined;
  }
}
