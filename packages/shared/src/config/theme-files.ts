import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync, readJsonObject, toDataUrl } from '../utils/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';
import { CONFIG_DIR } from './paths.ts';
import type { PresetTheme, PresetThemeEntry, ThemeOverride } from './theme.ts';
import { writeUserFile } from './user-files.ts';
import { isValidThemeFile } from './validators/themes.ts';

const APP_THEME_FILE = join(CONFIG_DIR, 'theme.json');
const PRESETS_DIR = join(CONFIG_DIR, 'themes');

const IMAGE_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
};

let presetsInstalled = false;

/** Null when `theme.json` is missing or unreadable. */
export function loadAppTheme(): ThemeOverride | null {
  return readJsonObject(APP_THEME_FILE) ?? null;
}

export function saveAppTheme(theme: ThemeOverride): void {
  writeUserFile(APP_THEME_FILE, theme);
}

export function getAppThemesDir(): string {
  return PRESETS_DIR;
}

/** Installs the presets that ship with the application, once per process. A valid one stays: the user may have edited it. */
export function ensurePresetThemes(): void {
  if (presetsInstalled) return;
  presetsInstalled = true;
  mkdirSync(PRESETS_DIR, { recursive: true });
  const bundled = getBundledAssetsDir('themes');
  if (!bundled) return;
  for (const name of themeFiles(bundled)) {
    const installed = join(PRESETS_DIR, name);
    if (!isValidThemeFile(installed)) copyFile(join(bundled, name), installed);
  }
}

/** All presets: the default one first, the others by name. Unreadable files are left out. */
export function loadPresetThemes(): PresetThemeEntry[] {
  ensurePresetThemes();
  const nameOf = ({ id, theme }: PresetThemeEntry) => theme.name || id;
  return themeFiles(PRESETS_DIR)
    .flatMap((name) => readPreset(name.replace('.json', ''), join(PRESETS_DIR, name)) ?? [])
    .sort((a, b) => Number(b.id === 'default') - Number(a.id === 'default') || nameOf(a).localeCompare(nameOf(b)));
}

export function loadPresetTheme(id: string): PresetThemeEntry | null {
  return isThemeId(id) ? readPreset(id, join(PRESETS_DIR, `${id}.json`)) : null;
}

/** Puts the preset back as it ships. False when it doesn't ship or can't be written. */
export function resetPresetTheme(id: string): boolean {
  const bundled = isThemeId(id) && getBundledAssetsDir(`themes/${id}.json`);
  if (!bundled) return false;
  return copyFile(bundled, join(PRESETS_DIR, `${id}.json`));
}

/** Ids come from windows and become file names. */
function isThemeId(id: string): boolean {
  return id !== '' && !/[/\\]/.test(id) && id !== '.' && id !== '..';
}

function themeFiles(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.json')) : [];
}

function copyFile(from: string, to: string): boolean {
  try {
    mkdirSync(dirname(to), { recursive: true });
    atomicWriteFileSync(to, readFileSync(from));
    return true;
  } catch {
    return false;
  }
}

function readPreset(id: string, path: string): PresetThemeEntry | null {
  const theme: PresetTheme | undefined = readJsonObject(path);
  if (!theme) return null;
  // The files are the user's to edit, and lists sort by the name and show it.
  if (typeof theme.name !== 'string') delete theme.name;
  return { id, path, theme: inlineBackgroundImage(theme, path) };
}

/** Windows cannot read the image beside the theme's file, so it goes into the theme. */
function inlineBackgroundImage(theme: PresetTheme, themePath: string): PresetTheme {
  const image: unknown = theme.backgroundImage;
  if (typeof image !== 'string' || !image || /^[a-z][a-z0-9+.-]*:/i.test(image)) return theme;
  const path = join(dirname(themePath), image);
  if (!existsSync(path)) {
    console.warn(`Theme background image not found: ${path}`);
    return theme;
  }
  try {
    return { ...theme, backgroundImage: toDataUrl(getImageType(path), readFileSync(path)) };
  } catch (error) {
    console.warn(`Failed to read theme background image: ${path}`, error);
    return theme;
  }
}

function getImageType(path: string): string {
  const extension = /\.([^.]*)$/.exec(path)?.[1]?.toLowerCase() ?? '';
  return IMAGE_TYPES[extension] ?? 'application/octet-stream';
}
