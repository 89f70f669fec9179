import { z } from 'zod';
import { isRecord } from '../utils/records.ts';
import { type EntityColor, SYSTEM_COLOR_NAMES } from './types.ts';

const SYSTEM_COLOR = /^([a-z]+)(?:\/(\d+))?$/;

const CSS_COLORS = [
  /^#(?:[\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/i,
  /^oklch\(\s*[\d.]+\s+[\d.]+\s+[\d.]+\s*(?:\/\s*[\d.]+%?\s*)?\)$/,
  /^rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+\s*(?:,\s*[\d.]+\s*)?\)$/,
  /^hsla?\(\s*\d+\s*,\s*\d+%\s*,\s*\d+%\s*(?:,\s*[\d.]+\s*)?\)$/,
];

const SYSTEM_COLOR_HINT = `System colors: ${SYSTEM_COLOR_NAMES.join(', ')} (with optional /opacity 0-100). Examples: "accent", "foreground/50".`;
const REFERENCE = 'See statuses.md for full color format reference.';

/** Reports each problem of a colour with a text that tells people and agents how to write it. */
export const EntityColorSchema = z.custom<EntityColor>().superRefine((value: unknown, context) => {
  for (const message of colorProblems(value)) context.addIssue({ code: 'custom', message });
});

/** Whether a text names a theme colour, alone or with an opacity from 0 to 100. */
export function isValidSystemColor(value: string): boolean {
  const [, name, opacity] = SYSTEM_COLOR.exec(value) ?? [];
  return SYSTEM_COLOR_NAMES.some((known) => known === name) && Number(opacity ?? 100) <= 100;
}

export function isValidCSSColor(value: string): boolean {
  return CSS_COLORS.some((form) => form.test(value));
}

function colorProblems(value: unknown): string[] {
  if (typeof value === 'string') {
    if (isValidSystemColor(value)) return [];
    return [
      `Invalid color "${value}". ${SYSTEM_COLOR_HINT} For custom hex colors use an object: { "light": "#RRGGBB" }. ${REFERENCE}`,
    ];
  }
  if (!isRecord(value)) {
    return [
      `Invalid color value (got ${typeof value}). Must be a system color string ("accent", "foreground/50") or a custom color object ({ "light": "#hex", "dark?": "#hex" }). ${REFERENCE}`,
    ];
  }
  const { light, dark } = value;
  if (typeof light !== 'string') {
    return [
      'Custom color object requires a "light" field with a valid CSS color. Example: { "light": "#EF4444", "dark": "#F87171" }. Supported formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(...), rgb(...), hsl(...).',
    ];
  }
  const problems: string[] = [];
  if (!isValidCSSColor(light)) {
    problems.push(
      `Invalid "light" color "${light}". Supported CSS formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(L C H), rgb(r, g, b), hsl(h, s%, l%). Example: "#EF4444" or "oklch(0.7 0.15 20)".`,
    );
  }
  if (dark !== undefined && (typeof dark !== 'string' || !isValidCSSColor(dark))) {
    problems.push(
      `Invalid "dark" color "${String(dark)}". Must be a valid CSS color (same formats as "light"). Omit "dark" entirely to auto-derive from light (+30% brightness).`,
    );
  }
  return problems;
}
