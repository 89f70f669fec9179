import { isParseableColor } from './color-math.ts';
import { backgroundIsDark, deriveThemeRoles, type ThemeRoleInput } from './theme-roles.ts';

const SEED_KEYS = ['background', 'foreground', 'accent', 'info', 'success', 'destructive'] as const;
const SURFACE_KEYS = ['paper', 'navigator', 'input', 'popover', 'popoverSolid'] as const;

/** Every colour that a theme can name. */
export const THEME_COLOR_KEYS = [...SEED_KEYS, ...SURFACE_KEYS] as const;

/** CSS colours as the file holds them; one that does not parse gives way to the default. */
export type ThemeColors = { [Key in (typeof THEME_COLOR_KEYS)[number]]?: string };

/** The content of `theme.json`: a partial theme that lies over the chosen one. */
export interface ThemeOverride extends ThemeColors {
  /** Scenic: `backgroundImage` shows behind the window. */
  mode?: 'solid' | 'scenic';
  /** A path relative to the theme's file, or a URL. */
  backgroundImage?: string;
  /** What differs in dark mode. */
  dark?: ThemeColors;
}

/** The content of a preset theme's file. */
export interface PresetTheme extends ThemeOverride {
  name?: string;
  description?: string;
  author?: string;
  license?: string;
  source?: string;
  supportedModes?: ('light' | 'dark')[];
  shikiTheme?: ShikiTheme;
}

/** Names of the syntax highlighter's themes. */
export interface ShikiTheme {
  light?: string;
  dark?: string;
}

export interface PresetThemeEntry {
  id: string;
  path: string;
  /** With its background image as a data URL. */
  theme: PresetTheme;
}

/** The window's background before a theme applies: the navigator that `DEFAULT_THEME` gives. */
const BACKGROUND_HEX = { light: '#f2f3f4', dark: '#0d0e10' };

const DEFAULT_SHIKI_THEME = { light: 'github-light', dark: 'github-dark' };

const DEFAULT_DARK_COLORS = {
  background: 'oklch(0.165 0.004 265)',
  foreground: 'oklch(0.945 0.003 265)',
  accent: 'oklch(0.70 0.15 292)',
  info: 'oklch(0.80 0.14 75)',
  success: 'oklch(0.74 0.15 150)',
  destructive: 'oklch(0.70 0.18 25)',
};

export const DEFAULT_THEME = {
  background: '#fcfdfe',
  foreground: '#1a1c1e',
  accent: 'oklch(0.52 0.19 292)',
  info: 'oklch(0.76 0.15 72)',
  success: 'oklch(0.62 0.15 150)',
  destructive: 'oklch(0.58 0.21 27)',
  dark: DEFAULT_DARK_COLORS,
} satisfies ThemeOverride;

/**
 * Lays themes over each other, the last one on top. Upper layers give colours, mode and image; name, credits and
 * syntax highlighting are those of the first.
 */
export function resolveTheme(...layers: (PresetTheme | undefined)[]): PresetTheme {
  return layers.reduce<PresetTheme | undefined>(mergeThemes, undefined) ?? {};
}

function mergeThemes(base: PresetTheme | undefined, override: PresetTheme | undefined): PresetTheme {
  if (!base) return override ?? {};
  if (!override) return base;
  const merged: PresetTheme = { ...base, ...pickDefined(override, [...THEME_COLOR_KEYS, 'mode', 'backgroundImage']) };
  if (override.dark) merged.dark = { ...base.dark, ...pickDefined(override.dark, THEME_COLOR_KEYS) };
  return merged;
}

function pickDefined<T extends object, K extends keyof T>(record: T, keys: readonly K[]): Partial<Pick<T, K>> {
  const picked: Partial<Pick<T, K>> = {};
  for (const key of keys) {
    if (record[key] !== undefined) picked[key] = record[key];
  }
  return picked;
}

/** The theme as CSS declarations: its own colours, then every role that follows from them. */
export function themeToCSS(theme: PresetTheme, isDark = false): string {
  const input = resolveThemeRoleInput(theme, isDark);
  const declarations: [string, string][] = SEED_KEYS.map((key) => [`--${key}`, input[key]]);
  const inputField = usableColor(colorsOf(theme, isDark).input);
  if (inputField) declarations.push(['--surface-input', inputField]);
  // A light theme without dark colours stays light in dark mode.
  const { vars } = deriveThemeRoles(input, backgroundIsDark(input.background) ? 'dark' : 'light');
  return [...declarations, ...vars].map(([name, value]) => `${name}: ${value};`).join('\n  ');
}

type ResolvedRoleInput = ThemeRoleInput & Record<(typeof SEED_KEYS)[number], string>;

/** The colours to derive roles from, with the default for each that is missing or does not parse. */
export function resolveThemeRoleInput(theme: PresetTheme, isDark: boolean): ResolvedRoleInput {
  const colors = colorsOf(theme, isDark);
  const defaults = isDark ? DEFAULT_DARK_COLORS : DEFAULT_THEME;
  const seed = (key: (typeof SEED_KEYS)[number]) => usableColor(colors[key]) ?? defaults[key];
  const input: ResolvedRoleInput = {
    background: seed('background'),
    foreground: seed('foreground'),
    accent: seed('accent'),
    info: seed('info'),
    success: seed('success'),
    destructive: seed('destructive'),
  };
  for (const key of ['paper', 'navigator', 'popover', 'popoverSolid'] as const) {
    const color = usableColor(colors[key]);
    if (color) input[key] = color;
  }
  return input;
}

function colorsOf(theme: PresetTheme, isDark: boolean): ThemeColors {
  return isDark ? { ...theme, ...theme.dark } : theme;
}

/** Theme files are read unchecked, so a colour may be anything. */
function usableColor(value: unknown): string | undefined {
  return typeof value === 'string' && isParseableColor(value) ? value : undefined;
}

export function getBackgroundColor(isDark: boolean): string {
  return isDark ? BACKGROUND_HEX.dark : BACKGROUND_HEX.light;
}

export function getShikiTheme(shikiTheme: ShikiTheme | undefined, isDark: boolean): string {
  const mode = isDark ? 'dark' : 'light';
  return shikiTheme?.[mode] || DEFAULT_SHIKI_THEME[mode];
}
