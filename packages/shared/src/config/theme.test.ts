/*
 * Checks how theme layers merge and which CSS declarations follow from them. No files are read.
 * The CSS tests split the text at the separator `themeToCSS` joins with, a newline and two spaces.
 */
import { expect, test } from 'vitest';
import { getShikiTheme, resolveTheme, themeToCSS } from './theme.ts';

/**
 * The colon keeps `--accent` from also finding `--accent-solid`; a name that is not declared gives
 * undefined.
 */
const declaration = (css: string, name: string) => css.split('\n  ').find((line) => line.startsWith(`${name}:`));

test('an empty theme is the default theme', () => {
  const lines = themeToCSS({}).split('\n  ');
  expect(lines.slice(0, 7)).toEqual([
    '--background: #fcfdfe;',
    '--foreground: #1a1c1e;',
    '--accent: oklch(0.52 0.19 292);',
    '--info: oklch(0.76 0.15 72);',
    '--success: oklch(0.62 0.15 150);',
    '--destructive: oklch(0.58 0.21 27);',
    '--surface-navigator: #f2f3f4;',
  ]);
});

test('colours that do not parse give way to what would stand there without them', () => {
  const broken = { accent: 'red; } * { display: none', paper: 'nope', input: 'nope' };
  expect(themeToCSS(broken)).toBe(themeToCSS({}));
  expect(declaration(themeToCSS({ input: 'red' }), '--surface-input')).toBe('--surface-input: red;');
});

test('a light theme without dark colours stays light in dark mode', () => {
  // White and black also serve dark mode here, so the roles are derived as light. The accent,
  // which the theme does not name, still comes from the dark defaults.
  const css = themeToCSS({ background: 'white', foreground: 'black' }, true);
  expect(declaration(css, '--accent')).toBe('--accent: oklch(0.70 0.15 292);');
  expect(declaration(css, '--text')).toBe('--text: #000000;');
});

test('layers give colours, mode and image, but not the name', () => {
  const preset = { name: 'Base', accent: 'red', dark: { accent: 'pink', info: 'blue' }, shikiTheme: { light: 'x' } };
  const override = { name: 'Other', accent: 'green', mode: 'solid' as const, dark: { accent: 'lime' } };
  expect(resolveTheme(preset, undefined, override)).toEqual({
    name: 'Base',
    accent: 'green',
    mode: 'solid',
    dark: { accent: 'lime', info: 'blue' },
    shikiTheme: { light: 'x' },
  });
  // The undefined layer turns into an empty base, so the preset counts as an upper layer and loses
  // its name and `shikiTheme`.
  expect(resolveTheme(undefined, preset)).toEqual({ accent: 'red', dark: { accent: 'pink', info: 'blue' } });
});

test('a highlighter theme is found for every mode', () => {
  expect(getShikiTheme({ light: 'x' }, false)).toBe('x');
  expect(getShikiTheme({ light: 'x' }, true)).toBe('github-dark');
});
