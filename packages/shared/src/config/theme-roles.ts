import {
  asWritten,
  contrastRatio,
  flatten,
  gamutMap,
  luminance,
  minContrast,
  mixOklab,
  type OklabColor,
  over,
  parseColor,
  toHex,
} from './color-math.ts';

export type ThemeMode = 'light' | 'dark';

/** The colours that a theme names; every other colour of the windows follows from them. */
export interface ThemeRoleInput {
  background: string | OklabColor;
  foreground: string | OklabColor;
  accent: string | OklabColor;
  info: string | OklabColor;
  success: string | OklabColor;
  destructive: string | OklabColor;
  /** These four replace surfaces that are derived from the background otherwise. */
  paper?: string | OklabColor;
  navigator?: string | OklabColor;
  popover?: string | OklabColor;
  /** Goes before `popover`, and lies under a translucent background. */
  popoverSolid?: string | OklabColor;
}

/** What the derivation reached, as contrast ratios of the colours as written unless stated otherwise. */
export interface ThemeRoleReport {
  mode: ThemeMode;
  text: number;
  textOnPaper: number;
  secondary: number;
  tertiary: number;
  control: number;
  onAccent: number;
  accentText: number;
  focus: number;
  baseContrast: number;
  /** The foreground did not stand out enough and was moved. */
  textNudged: boolean;
  accentSolidShifted: boolean;
  status: Record<StatusKey, { text: number; onSolid: number; textOnTint: number; shifted: boolean }>;
  diff: { textOnAddWord: number; textOnDelWord: number };
  /** Hex texts. */
  surfaces: { navigator: string; paper: string; raised: string; floating: string; sunken: string };
}

const STATUS_KEYS = ['info', 'success', 'destructive'] as const;
type StatusKey = (typeof STATUS_KEYS)[number];

/** Added to a target by the searches, so that rounding to hex cannot miss it. */
const MARGIN = 0.04;
/** How much lightness a solid fill may lose for white text; beyond that it keeps its colour and gets dark text. */
const MAX_SOLID_SHIFT = 0.2;

const WHITE = parseColor('#ffffff');
const BLACK = parseColor('#000000');
const MID_GREY = parseColor('#808080');
/** What shines through a translucent background. */
const SCENIC_BACKDROP = { light: parseColor('#f4f4f5'), dark: parseColor('#18181b') };

/** Share of the foreground in each surface, and the opacity of the scrim. */
const SURFACE_MIX = {
  light: { navigator: 0.04, paper: 0, raised: 0, sunken: 0.03, floating: 0, scrimAlpha: 0.22 },
  dark: { navigator: 0, paper: 0.045, raised: 0.075, sunken: 0.02, floating: 0.1, scrimAlpha: 0.55 },
};

/** Opacities of the translucent fills that the window's style sheet lays over the surfaces; both must agree. */
const FILL_ALPHA = {
  light: { hover: 0.045, selected: 0.07, bubble: 0.055, tint: 0.1, diff: 0.12, diffWord: 0.26 },
  dark: { hover: 0.06, selected: 0.09, bubble: 0.07, tint: 0.14, diff: 0.15, diffWord: 0.3 },
};

/** Least contrast ratios. Secondary text asks for more than body text: it only softens text that has plenty. */
const CONTRAST = {
  text: 4.5,
  secondary: 7,
  tertiary: 4.6,
  disabled: 2.4,
  control: 3,
  focus: 3,
  statusText: 4.5,
  accentText: 4.5,
  onSolid: 4.5,
};

/**
 * Turns the colours of a theme into the custom properties of the windows, such that text stays readable on every
 * surface and fill it can stand on. Fails when a colour does not parse.
 */
export function deriveThemeRoles(
  theme: ThemeRoleInput,
  mode: ThemeMode,
): { vars: [name: string, value: string][]; report: ThemeRoleReport } {
  const mix = SURFACE_MIX[mode];
  const fill = FILL_ALPHA[mode];
  const dark = mode === 'dark';

  const scenic = SCENIC_BACKDROP[mode];
  const backdrop = theme.popoverSolid ? flatten(parseColor(theme.popoverSolid), scenic) : scenic;
  const background = flatten(parseColor(theme.background), backdrop);
  const seed = (color: string | OklabColor) => flatten(parseColor(color), background);
  const foreground = seed(theme.foreground);
  const surface = (share: number) => (share === 0 ? background : mixOklab(foreground, background, share));

  const navigator = theme.navigator ? seed(theme.navigator) : surface(mix.navigator);
  const paper = theme.paper ? seed(theme.paper) : surface(mix.paper);
  const raised = dark ? surface(mix.raised) : paper;
  const sunken = surface(mix.sunken);
  const floatingSeed = theme.popoverSolid || theme.popover;
  const floating = floatingSeed ? seed(floatingSeed) : surface(mix.floating);

  const bases = [navigator, paper, raised, sunken, floating];
  const selected = bases.map((base) => over(foreground, fill.selected, base));
  const hovered = bases.map((base) => over(foreground, fill.hover, base));
  // A neutral chip under the pointer, within a selected row of the navigator or the paper.
  const hoveredInSelected = selected.slice(0, 2).map((row) => over(foreground, fill.hover, row));
  const bubble = over(foreground, fill.bubble, paper);
  const textSurfaces = [...bases, ...selected, ...hovered, ...hoveredInSelected, bubble].map(luminance);
  const stateBases = [...bases, ...selected, ...hovered];
  const tinted = (color: OklabColor) => stateBases.map((base) => luminance(over(color, fill.tint, base)));

  const textNudged = minContrast(foreground, textSurfaces) < CONTRAST.text;
  const text = textNudged ? solveMix(dark ? WHITE : BLACK, foreground, textSurfaces, CONTRAST.text).color : foreground;
  const controlSurfaces = [paper, raised, floating, navigator].map(luminance);
  const secondary = solveMix(text, background, textSurfaces, CONTRAST.secondary).color;
  const tertiary = solveMix(text, background, textSurfaces, CONTRAST.tertiary).color;
  const disabled = solveMix(text, background, [luminance(paper)], CONTRAST.disabled).color;
  const control = solveMix(text, background, controlSurfaces, CONTRAST.control).color;

  const ink = dark ? background : text;
  const accent = seed(theme.accent);
  const accentSolid = solveSolid(accent, ink);
  const accentText = solveTextColor(accent, text, [...textSurfaces, ...tinted(accent)], CONTRAST.accentText);
  const focusSurfaces = bases.map(luminance);
  const focus = solveTextColor(accent, text, focusSurfaces, CONTRAST.focus);

  const deriveStatus = (key: StatusKey) => {
    const raw = seed(theme[key]);
    const diffFills = [sunken, raised].map((base) => luminance(over(raw, fill.diff, base)));
    const surfaces = [...textSurfaces, ...tinted(raw), ...diffFills];
    const statusText = solveTextColor(raw, text, surfaces, CONTRAST.statusText);
    const { solid, on } = solveSolid(raw, ink);
    return {
      vars: [
        [`--${key}-raw`, toHex(raw)],
        [`--${key}-text`, toHex(statusText)],
        [`--${key}-solid`, toHex(solid)],
        [`--on-${key}`, toHex(on)],
      ] satisfies [string, string][],
      report: {
        text: minContrast(asWritten(statusText), surfaces),
        onSolid: contrastRatio(asWritten(on), asWritten(solid)),
        textOnTint: minContrast(
          text,
          [paper, raised].map((base) => luminance(over(raw, fill.tint, base))),
        ),
        shifted: toHex(statusText) !== toHex(raw),
      },
    };
  };
  const status = {
    info: deriveStatus('info'),
    success: deriveStatus('success'),
    destructive: deriveStatus('destructive'),
  };

  const added = seed(theme.success);
  const deleted = seed(theme.destructive);
  const diffSurfaces = [sunken, raised].flatMap((base) => [
    base,
    over(added, fill.diff, base),
    over(deleted, fill.diff, base),
    over(added, fill.diffWord, base),
    over(deleted, fill.diffWord, base),
  ]);
  const diffText = solveTextColor(text, text, diffSurfaces.map(luminance), CONTRAST.text);
  const diffTextOn = (color: OklabColor) =>
    minContrast(
      asWritten(diffText),
      [raised, sunken].map((base) => luminance(over(color, fill.diffWord, base))),
    );

  const scrim = dark
    ? `rgb(0 0 0 / ${mix.scrimAlpha})`
    : `color-mix(in oklab, ${toHex(foreground)} ${mix.scrimAlpha * 100}%, transparent)`;

  return {
    vars: [
      ['--surface-navigator', toHex(navigator)],
      ['--surface-paper', toHex(paper)],
      ['--surface-raised', toHex(raised)],
      ['--surface-sunken', toHex(sunken)],
      ['--surface-floating', toHex(floating)],
      ['--scrim', scrim],
      ['--fg-base', toHex(foreground)],
      ['--text', toHex(text)],
      ['--text-secondary', toHex(secondary)],
      ['--text-tertiary', toHex(tertiary)],
      ['--text-disabled', toHex(disabled)],
      ['--border-control', toHex(control)],
      ['--accent-solid', toHex(accentSolid.solid)],
      ['--on-accent', toHex(accentSolid.on)],
      ['--accent-text', toHex(accentText)],
      ['--focus-ring', toHex(focus)],
      ['--accent-raw', toHex(accent)],
      ...status.info.vars,
      ...status.success.vars,
      ...status.destructive.vars,
      ['--diff-text', toHex(diffText)],
    ],
    report: {
      mode,
      text: minContrast(asWritten(text), textSurfaces),
      textOnPaper: contrastRatio(asWritten(text), paper),
      secondary: minContrast(asWritten(secondary), textSurfaces),
      tertiary: minContrast(asWritten(tertiary), textSurfaces),
      control: minContrast(asWritten(control), controlSurfaces),
      onAccent: contrastRatio(asWritten(accentSolid.on), asWritten(accentSolid.solid)),
      accentText: minContrast(asWritten(accentText), textSurfaces),
      focus: minContrast(asWritten(focus), focusSurfaces),
      baseContrast: contrastRatio(foreground, background),
      textNudged,
      accentSolidShifted: Math.abs(accentSolid.solid.L - accent.L) > 0.005,
      status: {
        info: status.info.report,
        success: status.success.report,
        destructive: status.destructive.report,
      },
      diff: { textOnAddWord: diffTextOn(added), textOnDelWord: diffTextOn(deleted) },
      surfaces: {
        navigator: toHex(navigator),
        paper: toHex(paper),
        raised: toHex(raised),
        floating: toHex(floating),
        sunken: toHex(sunken),
      },
    },
  };
}

/** Whether light text belongs on this background. */
export function backgroundIsDark(background: string): boolean {
  return luminance(flatten(parseColor(background), MID_GREY)) < 0.18;
}

/** The least share of `ink` in `base` that reaches the target on every surface. */
function solveMix(
  ink: OklabColor,
  base: OklabColor,
  surfaces: number[],
  target: number,
): { color: OklabColor; reached: boolean } {
  const best = minContrast(ink, surfaces);
  if (best < target) return { color: ink, reached: false };
  const goal = Math.min(target + MARGIN, best);
  let low = 0;
  let high = 1;
  for (let step = 0; step < 24; step++) {
    const share = (low + high) / 2;
    if (minContrast(mixOklab(ink, base, share), surfaces) >= goal) high = share;
    else low = share;
  }
  return { color: mixOklab(ink, base, high), reached: true };
}

/** The nearest lightness that reaches the target, or black or white where none does. */
function solveLightness(color: OklabColor, surfaces: number[], target: number, darker: boolean): OklabColor {
  if (minContrast(color, surfaces) >= target) return color;
  const at = (L: number) => gamutMap({ ...color, L });
  // `far` reaches the target if anything does, `near` does not.
  let far = darker ? 0 : 1;
  let near = color.L;
  for (let step = 0; step < 24; step++) {
    const middle = (far + near) / 2;
    if (minContrast(at(middle), surfaces) >= target + MARGIN) far = middle;
    else near = middle;
  }
  return at(far);
}

/** A version of the colour that can be read as text: another lightness, else a mix with the text colour. */
function solveTextColor(color: OklabColor, text: OklabColor, surfaces: number[], target: number): OklabColor {
  if (minContrast(color, surfaces) >= target) return color;
  const onLight = (surfaces[0] ?? 0) > 0.18;
  const shifted = solveLightness(color, surfaces, target, onLight);
  if (minContrast(shifted, surfaces) >= target) return shifted;
  const mixed = solveMix(text, color, surfaces, target);
  if (mixed.reached) return mixed.color;
  return solveMix(onLight ? BLACK : WHITE, color, surfaces, target).color;
}

/** A solid fill and the text on it: white, unless the fill would have to darken too much for that. */
function solveSolid(fill: OklabColor, ink: OklabColor): { solid: OklabColor; on: OklabColor } {
  const darkened = solveLightness(fill, [luminance(WHITE)], CONTRAST.onSolid, true);
  if (fill.L - darkened.L <= MAX_SOLID_SHIFT) return { solid: darkened, on: WHITE };
  return { solid: solveLightness(fill, [luminance(ink)], CONTRAST.onSolid, false), on: ink };
}
