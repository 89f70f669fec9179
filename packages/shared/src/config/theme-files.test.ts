/*
 * Checks the shipped presets themselves and how they are installed, edited, reset and loaded from
 * the themes folder. The tests share that folder and the module's once-per-process install flag,
 * so their order matters: the second test creates the folder and triggers the install, and the
 * last one writes into the same folder.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getBundledAssetsDir } from '../utils/paths.ts';
import { CONFIG_DIR } from './paths.ts';
import {
  getAppThemesDir,
  loadAppTheme,
  loadPresetTheme,
  loadPresetThemes,
  resetPresetTheme,
  saveAppTheme,
} from './storage.ts';
import { resolveThemeRoleInput } from './theme.ts';
import { deriveThemeRoles } from './theme-roles.ts';
import { validateThemeContent } from './validators/themes.ts';

const bundled = getBundledAssetsDir('themes') ?? '';
const shipped = readdirSync(bundled);
/**
 * Text is written as it stands, which allows broken JSON content and image bytes; objects become
 * JSON.
 */
const put = (name: string, content: string | object) =>
  writeFileSync(join(getAppThemesDir(), name), typeof content === 'string' ? content : JSON.stringify(content));

test('eighteen valid presets ship, readable in light and dark', () => {
  expect(shipped).toHaveLength(18);
  for (const name of shipped) {
    const text = readFileSync(join(bundled, name), 'utf8');
    expect(validateThemeContent(text, name)).toEqual({ valid: true, errors: [], warnings: [] });
    const theme = JSON.parse(text);
    // A preset is measured only in the modes it claims to support. The lowest of the three ratios
    // decides, so one weak pair fails the preset.
    for (const mode of theme.supportedModes) {
      const { report } = deriveThemeRoles(resolveThemeRoleInput(theme, mode === 'dark'), mode);
      expect(Math.min(report.text, report.accentText, report.onAccent), `${name} ${mode}`).toBeGreaterThanOrEqual(4.5);
    }
  }
});

test('presets are installed once, and a valid edit stays', () => {
  // These files must be there before the first `loadPresetThemes`, because the install happens
  // once and decides then what to keep.
  mkdirSync(getAppThemesDir(), { recursive: true });
  put('nord.json', { name: 'My Nord', accent: 'red' });
  // Without a name this is no valid theme, so the install overwrites it with the shipped one; the
  // edited Nord above has a name and stays.
  put('dracula.json', { accent: 'red' });
  put('broken.json', 'null');
  put('a.json.json', { accent: 'red' });
  put('number.json', { name: 2026, accent: 'red' });
  const themes = loadPresetThemes();
  // The two extra entries are `a.json.json`, with the id 'a.json', and `number.json`.
  // `broken.json` is left out because null is not an object.
  expect(themes).toHaveLength(shipped.length + 2);
  // Sorted, and shown, by its id.
  const unnamed = themes.find((entry) => entry.id === 'number');
  expect(unnamed?.theme).toEqual({ accent: 'red' });
  expect(loadPresetTheme('nord')?.theme.name).toBe('My Nord');
  expect(loadPresetTheme('dracula')?.theme.name).toBe('Dracula');

  expect(resetPresetTheme('nord')).toBe(true);
  expect(loadPresetTheme('nord')?.theme.name).toBe('Nord');
  rmSync(join(getAppThemesDir(), 'nord.json'));
  // The install has already run in this process, so a deleted preset doesn't come back with the
  // next listing.
  loadPresetThemes();
  expect(existsSync(join(getAppThemesDir(), 'nord.json'))).toBe(false);
});

test('a theme id cannot lead out of the folder', () => {
  // Puts a real file where '../theme' would lead. Without it, null could simply mean that nothing
  // was found.
  saveAppTheme({ accent: 'red' });
  expect(loadAppTheme()).toEqual({ accent: 'red' });
  expect(existsSync(join(CONFIG_DIR, 'theme.json'))).toBe(true);
  for (const id of ['../theme', '..', '', '..\\theme']) {
    expect(loadPresetTheme(id)).toBeNull();
    expect(resetPresetTheme(id)).toBe(false);
  }
});

test('a background image beside the theme comes with it', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The upper-case extension must still give image/jpeg, and 'abc' is YWJj in base64.
  put('bg.JPG', 'abc');
  for (const [image, expected] of [
    ['bg.JPG', 'data:image/jpeg;base64,YWJj'],
    ['/bg.JPG', 'data:image/jpeg;base64,YWJj'],
    ['https://x/bg.png', 'https://x/bg.png'],
    ['missing.png', 'missing.png'],
  ]) {
    put('scene.json', { name: 'Scene', accent: 'red', mode: 'scenic', backgroundImage: image });
    expect(loadPresetTheme('scene')?.theme.backgroundImage).toBe(expected);
  }
  // Only the missing image warns. The leading slash is taken relative to the theme's folder, and
  // an address with a scheme is passed through without a look at the disk.
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
