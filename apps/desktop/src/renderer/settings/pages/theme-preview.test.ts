/*
 * Previews three themes built from the same colours in light mode and checks whether the paper
 * colour comes out dark. Two of them must be dark although light was asked for.
 */
import { backgroundIsDark } from '@orvik/shared/config/theme-roles';
import { expect, test } from 'vitest';
import { getThemePreview } from './theme-preview.ts';

const colors = { background: '#fefefe', foreground: '#111111', dark: { background: '#101010', foreground: '#eeeeee' } };

test.each([
  { what: 'a light theme', theme: colors, isDark: false },
  { what: 'a theme that is only dark', theme: { ...colors, supportedModes: ['dark' as const] }, isDark: true },
  {
    what: 'a picture behind the window',
    theme: { ...colors, mode: 'scenic' as const, backgroundImage: 'x.jpg' },
    isDark: true,
  },
])('the preview of $what in light mode', ({ theme, isDark }) => {
  const preview = getThemePreview(theme, 'light', { accent: '#ff0000' });
  expect(backgroundIsDark(preview?.paper ?? '')).toBe(isDark);
});
