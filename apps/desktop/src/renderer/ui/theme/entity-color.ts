import type { EntityColor } from '@orvik/shared/colors/types';

const THEME_COLORS: Readonly<Record<string, string>> = {
  accent: 'var(--accent-raw)',
  info: 'var(--info-raw)',
  success: 'var(--success-raw)',
  destructive: 'var(--destructive-raw)',
  foreground: 'var(--fg-base)',
};

/** The colour of a label, status or view as a CSS value for the mode in force. */
export function entityColorToCss(color: EntityColor | undefined): string | undefined {
  if (typeof color === 'object') return `light-dark(${color.light}, ${color.dark ?? color.light})`;
  const [, name = '', percent] = /^(\w+)(?:\/(\d+))?$/.exec(color ?? '') ?? [];
  const value = THEME_COLORS[name];
  if (!value) return color;
  return percent ? `color-mix(in srgb, ${value} ${percent}%, transparent)` : value;
}
