/*
 * Checks theme files in two forms: complete presets, and the override, which accepts no unknown
 * fields. Both share the same colour and scene fields, and both end in a pass that looks for
 * colours the application cannot parse. Those become warnings, while a breach of the schema is an
 * error.
 */
import { readFileSync } from 'node:fs';
import { z } from 'zod';
import { isParseableColor } from '../color-math.ts';
import { THEME_COLOR_KEYS } from '../theme.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import { validateJson, warningIssue } from './report.ts';

/** Any text: a colour that cannot be read only gives way to the default one. */
const Color = z.string().min(1).optional();

const colors = {
  background: Color,
  foreground: Color,
  accent: Color,
  info: Color,
  success: Color,
  destructive: Color,
  paper: Color,
  navigator: Color,
  input: Color,
  popover: Color,
  popoverSolid: Color,
};

/**
 * Only the override demands an image for "scenic"; a preset with that mode and no image passes.
 */
const scene = { mode: z.enum(['solid', 'scenic']).optional(), backgroundImage: z.string().optional() };

/**
 * Strict objects reject unknown keys, also inside dark. A theme of {} fails the first refinement,
 * but { "dark": {} } passes because the key itself counts.
 */
const ThemeOverrideSchema = z
  .strictObject({ ...colors, ...scene, dark: z.strictObject(colors).optional() })
  .refine((theme) => Object.keys(theme).length > 0, 'Theme override must include at least one supported field')
  .refine((theme) => theme.mode !== 'scenic' || theme.backgroundImage, {
    path: ['backgroundImage'],
    message: 'backgroundImage is required when mode is scenic',
  });

/**
 * Unknown keys are tolerated here. The dark part is a loose object so that its keys survive
 * parsing and its colours can still be checked for warnings. Only the six colours named in the
 * refinement count: a preset with nothing but paper, or with colours only under dark, fails.
 */
const PresetThemeSchema = z
  .object({
    name: z.string().min(1, 'Theme name is required'),
    description: z.string().optional(),
    author: z.string().optional(),
    license: z.string().optional(),
    source: z.string().optional(),
    supportedModes: z.array(z.enum(['light', 'dark'])).optional(),
    ...colors,
    ...scene,
    dark: z.looseObject({}).optional(),
    shikiTheme: z.object({ light: z.string().optional(), dark: z.string().optional() }).optional(),
  })
  .refine(
    ({ background, foreground, accent, info, success, destructive }) =>
      background || foreground || accent || info || success || destructive,
    'Theme must have at least one color property (background, foreground, accent, info, success, or destructive)',
  );

/** Validates a preset theme. */
export function validateThemeContent(text: string, file = 'theme.json'): ValidationResult {
  return validateJson(text, file, PresetThemeSchema, (theme) => colorWarnings(theme, file));
}

/** Validates the application's own theme, which lies over the chosen preset. */
export function validateThemeOverrideContent(text: string, file = 'theme.json'): ValidationResult {
  return validateJson(text, file, ThemeOverrideSchema, (theme) => colorWarnings(theme, file));
}

/**
 * A file that cannot be read counts as invalid, so the caller gets false instead of an exception
 * and cannot tell the two cases apart.
 */
export function isValidThemeFile(path: string): boolean {
  try {
    return validateThemeContent(readFileSync(path, 'utf8')).valid;
  } catch {
    return false;
  }
}

function colorWarnings(theme: { [key: string]: unknown; dark?: object | undefined }, file: string): ValidationIssue[] {
  // Spreading an absent dark part gives an empty object and so no warnings. The prefix tells the
  // two sets apart: "accent" against "dark.accent".
  return [...unreadableColors(theme, ''), ...unreadableColors({ ...theme.dark }, 'dark.')].map(([path, color]) =>
    warningIssue(
      file,
      path,
      `"${color}" is not a supported CSS color; the default theme's color is used instead`,
      'Use hex, rgb(), hsl(), oklch(), oklab() or a CSS color name',
    ),
  );
}

function unreadableColors(record: Record<string, unknown>, prefix: string): [path: string, color: string][] {
  return THEME_COLOR_KEYS.flatMap((key) => {
    const color = record[key];
    // Absent and non-string values are skipped. The pair sits in an extra array because flatMap
    // removes one level.
    return typeof color === 'string' && !isParseableColor(color) ? [[`${prefix}${key}`, color]] : [];
  });
}
