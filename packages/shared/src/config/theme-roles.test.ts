/*
 * Pins the colours that `deriveThemeRoles` computes from a theme's few seed colours, and the
 * colour notations that the parser accepts or refuses. The default theme is compared value by
 * value in both modes, while a poorly readable theme is checked by its contrast ratios. Accepted
 * notations are read back through the derivation; opacity and errors are checked on the parser
 * directly.
 */
import { expect, test } from 'vitest';
import { isParseableColor, parseColor } from './color-math.ts';
import { DEFAULT_THEME } from './theme.ts';
import { backgroundIsDark, deriveThemeRoles } from './theme-roles.ts';

/** Any colour as hex: as a foreground it is written out unchanged. */
function hexOf(color: string): string | undefined {
  const { vars } = deriveThemeRoles({ ...DEFAULT_THEME, foreground: color }, 'light');
  return vars.find(([name]) => name === '--fg-base')?.[1];
}

/**
 * One row for each variable: name, light value, dark value. Rows are split at white space, so a
 * value that contains spaces can't stand here. `trim` removes the leading line break, which would
 * otherwise become an empty first row. A deliberate change to the derivation has to be entered
 * here too.
 */
const DERIVED = `
--surface-navigator    #f2f3f4 #0d0e10
--surface-paper        #fcfdfe #151618
--surface-raised       #fcfdfe #1a1b1d
--surface-sunken       #f4f5f6 #111214
--surface-floating     #fcfdfe #1f2022
--fg-base              #1a1c1e #ecedef
--text                 #1a1c1e #ecedef
--text-secondary       #424446 #c3c4c6
--text-tertiary        #5d5f60 #9e9fa1
--text-disabled        #a3a4a6 #545557
--border-control       #8a8c8d #6a6b6d
--accent-solid         #6f49ca #7e66ca
--on-accent            #ffffff #ffffff
--accent-text          #6942c3 #b29fff
--focus-ring           #6f49ca #a18bf3
--accent-raw           #6f49ca #a18bf3
--info-raw             #eb9f2c #f2af48
--info-text            #865600 #f2af48
--info-solid           #a46a00 #f2af48
--on-info              #ffffff #0d0e10
--success-raw          #2e9e52 #5ac576
--success-text         #006f30 #5ac576
--success-solid        #05893e #05893e
--on-success           #ffffff #ffffff
--destructive-raw      #db2c2b #fa6863
--destructive-text     #bc0013 #ff877f
--destructive-solid    #db2c2b #d24342
--on-destructive       #ffffff #ffffff
--diff-text            #1a1c1e #ecedef`
  .trim()
  .split('\n')
  .map((line) => line.split(/\s+/));

test.each([
  ['light', DEFAULT_THEME, 1, 'color-mix(in oklab, #1a1c1e 22%, transparent)'],
  ['dark', DEFAULT_THEME.dark, 2, 'rgb(0 0 0 / 0.55)'],
] as const)('the default theme derives its known colours in %s mode', (mode, seeds, column, scrim) => {
  const expected = DERIVED.map((row) => [row[0], row[column]]);
  // The scrim values contain spaces, so they are added separately. Index 5 puts them after the
  // five surfaces and before `--fg-base`; the arrays are compared in order.
  expected.splice(5, 0, ['--scrim', scrim]);
  expect(deriveThemeRoles(seeds, mode).vars).toEqual(expected);
});

test('text that does not stand out is moved until it does', () => {
  // Mid grey text and a bright yellow accent are both too weak on the light surfaces, so the
  // derivation has to move them.
  const { report } = deriveThemeRoles({ ...DEFAULT_THEME, foreground: '#999999', accent: '#ffee00' }, 'light');
  expect(report.textNudged).toBe(true);
  for (const ratio of [report.text, report.accentText, report.onAccent, report.diff.textOnAddWord]) {
    expect(ratio).toBeGreaterThanOrEqual(4.5);
  }
});

test.each([
  ['#abc', '#aabbcc'],
  [' RGB( 255 , 0 , 0 ) ', '#ff0000'],
  ['rgb(100% 0% 0%)', '#ff0000'],
  ['hsl(480deg 100% 0.5)', '#00ff00'],
  ['oklch(52% 47.5% 292)', '#6f49ca'],
  ['color(srgb 1 0.6 0)', '#ff9900'],
  ['RebeccaPurple', '#663399'],
])('%s is a colour', (text, hex) => {
  expect(hexOf(text)).toBe(hex);
});

// In the short form the fourth digit is the opacity and is doubled like the others: d becomes dd,
// 221 of 255.
test.each([
  ['#abcd', 0xdd / 255],
  ['rgba(255, 0, 0, 0.5)', 0.5],
  ['rgb(255 0 0/50%)', 0.5],
  ['transparent', 0],
])('%s has its opacity', (text, alpha) => {
  expect(parseColor(text).alpha).toBe(alpha);
});

// The two messages separate text that can't be read as a colour from a known colour function that
// isn't supported. The text is quoted untrimmed, as the blank after 'Banana' shows.
test.each([
  ['Banana ', 'Unparseable color: Banana '],
  ['', 'Unparseable color: '],
  ['#12', 'Unparseable color: #12'],
  ['rgb(a b c)', 'Unparseable color: rgb(a b c)'],
  ['oklch(0.5 0.1)', 'Unparseable color: oklch(0.5 0.1)'],
  ['lab(50 20 30)', 'Unsupported color function: lab(50 20 30)'],
  ['color(display-p3 1 0 0)', 'Unsupported color function: color(display-p3 1 0 0)'],
])('%j is refused', (text, message) => {
  // With an Error object the whole message must match; a plain string would pass as a mere part of
  // it.
  expect(() => parseColor(text)).toThrow(new Error(message));
});

// Accepted text may end up in a style sheet. The first case starts and ends like a colour, so
// looking at both ends isn't enough. The others open a comment or escape the closing bracket,
// which would swallow what follows.
test.each(['oklch(0.5 0.1 20) } * { display: none } a { color: rgb(1 2 3)', 'rgb(1 2 3 / 1 /*)', 'rgb(1 2 3\\)'])(
  '%s cannot leave its declaration',
  (text) => {
    expect(isParseableColor(text)).toBe(false);
  },
);

test('a translucent background counts over grey', () => {
  // 'transparent' leaves just the grey, which counts as light. Black at 80% lets a fifth of the
  // grey through and is still dark.
  const dark = ['#fcfdfe', DEFAULT_THEME.dark.background, 'transparent', 'rgb(0 0 0 / 80%)'].map(backgroundIsDark);
  expect(dark).toEqual([false, true, false, true]);
});
