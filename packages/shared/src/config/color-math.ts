/// <reference path="./color-name.d.ts" />
import namedColors from 'color-name';

/** A colour in OKLab. Values outside sRGB are allowed until the colour becomes channels. */
export interface OklabColor {
  /** Lightness: 0 black, 1 white. */
  L: number;
  /**
   * Runs from green (negative) to red (positive); 0 in both `a` and `b` is a grey.
   */
  a: number;
  /**
   * Runs from blue (negative) to yellow (positive).
   */
  b: number;
  /** 0 transparent, 1 opaque. */
  alpha: number;
}

/**
 * Uses the parser itself as the test, so whatever passes here is also accepted by `parseColor`.
 */
export function isParseableColor(color: string): boolean {
  try {
    parseColor(color);
    return true;
  } catch {
    return false;
  }
}

/** Reads a CSS colour: a name, hex, rgb(), hsl(), oklch(), oklab() or color(srgb ...). */
export function parseColor(input: string | OklabColor): OklabColor {
  // A colour that is already parsed comes back as the same object, unchecked.
  if (typeof input === 'object') return input;
  const text = input.trim().toLowerCase();
  const color = parseName(text) ?? parseHex(text) ?? parseFunction(text, input);
  // Missing or malformed components arrive as NaN and are caught here: `rgb(1 2)` has no blue, so
  // all three OKLab values become NaN.
  if (!color || ![color.L, color.a, color.b, color.alpha].every(Number.isFinite)) {
    throw new Error(`Unparseable color: ${input}`);
  }
  return color;
}

function parseName(text: string): OklabColor | undefined {
  if (text === 'transparent') return fromRgb([0, 0, 0], 0);
  // The own-property check keeps words such as `constructor` from finding something on the
  // prototype.
  const rgb = Object.hasOwn(namedColors, text) ? namedColors[text] : undefined;
  return rgb && fromRgb([rgb[0] / 255, rgb[1] / 255, rgb[2] / 255]);
}

function parseHex(text: string): OklabColor | undefined {
  if (!/^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/.test(text)) return undefined;
  // Short forms double each digit: `#abc` becomes `aabbcc`, and `#abcd` becomes `aabbccdd` with
  // alpha dd.
  const digits = text.length < 6 ? text.slice(1).replace(/./g, '$&$&') : text.slice(1);
  const channel = (index: number) => Number.parseInt(digits.slice(index * 2, index * 2 + 2), 16) / 255;
  return fromRgb([channel(0), channel(1), channel(2)], digits.length === 8 ? channel(3) : 1);
}

function parseFunction(text: string, input: string): OklabColor | undefined {
  // Accepted texts are written into style sheets as they are, so nothing may end the value, open a comment or escape.
  const [, name, body] = /^([a-z]+)\(([a-z0-9\s.,%/+-]*)\)$/.exec(text) ?? [];
  if (name === undefined || body === undefined) return undefined;

  // Brings comma and space syntax to one form: `1,2,3/50%` becomes `1 2 3 / 50%`.
  const normalized = body
    .replaceAll(',', ' ')
    .replace(/\s*\/\s*/, ' / ')
    .trim();
  const slash = normalized.indexOf(' / ');
  const parts = (slash < 0 ? normalized : normalized.slice(0, slash)).split(/\s+/);
  const alpha = slash < 0 ? 1 : component(normalized.slice(slash + 3).trim());

  const [first, second, third, fourth] = parts;
  // The older comma syntax puts alpha fourth, as in `rgba(0, 0, 0, 0.5)`. Only the rgb and hsl
  // cases use this value.
  const lastAlpha = fourth === undefined ? alpha : component(fourth);
  switch (name) {
    case 'rgb':
    case 'rgba':
      // Plain numbers are divided by 255 while percentages are not: 51 and 20% both give 0.2.
      return fromRgb([component(first, 1, 255), component(second, 1, 255), component(third, 1, 255)], lastAlpha);
    case 'hsl':
    case 'hsla':
      return fromRgb(hslToRgb(component(first), component(second), component(third)), lastAlpha);
    case 'oklch': {
      // 100% chroma means 0.4, so 50% gives 0.2. Chroma and hue are polar coordinates, turned into
      // `a` and `b` below.
      const chroma = component(second, 0.4);
      const hue = (Number.parseFloat(third ?? '') * Math.PI) / 180;
      return { L: component(first), a: chroma * Math.cos(hue), b: chroma * Math.sin(hue), alpha };
    }
    case 'oklab':
      return { L: component(first), a: component(second, 0.4), b: component(third, 0.4), alpha };
    case 'color':
      // Here the first part is the colour space and the fourth is blue, so alpha can only follow a
      // slash. Other spaces fall through to the error.
      if (first === 'srgb') return fromRgb([component(second), component(third), component(fourth)], alpha);
  }
  throw new Error(`Unsupported color function: ${input}`);
}

/** A percentage as a share of `full`, or the leading number of the text divided by `unit`; a unit is ignored. */
function component(text = '', full = 1, unit = 1): number {
  const number = Number.parseFloat(text);
  // `50%` with a `full` of 0.4 gives 0.2. Missing text gives NaN, which `parseColor` rejects.
  return text.endsWith('%') ? (number / 100) * full : number / unit;
}

type Rgb = [number, number, number];

function hslToRgb(hue: number, saturation: number, lightness: number): Rgb {
  // The second addition wraps negative hues, since `%` keeps the sign: -30 becomes 330.
  const h = ((hue % 360) + 360) % 360;
  const l = clamp01(lightness);
  const amplitude = clamp01(saturation) * Math.min(l, 1 - l);
  // For pure red (hue 0, saturation 1, lightness 0.5) the amplitude is 0.5, and offsets 0, 8 and 4
  // give 1, 0 and 0.
  const channel = (n: number) => {
    const k = (n + h / 30) % 12;
    return l - amplitude * Math.max(-1, Math.min(k - 3, 9 - k, 1));
  };
  return [channel(0), channel(8), channel(4)];
}

function toLinear(c: number): number {
  return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
}

function toGamma(c: number): number {
  // Negative channels from colours outside sRGB take the linear branch; a fractional power would
  // make them NaN.
  return c <= 0.0031308 ? 12.92 * c : 1.055 * c ** (1 / 2.4) - 0.055;
}

function clamp01(c: number): number {
  return Math.min(1, Math.max(0, c));
}

function fromRgb([red, green, blue]: Rgb, alpha = 1): OklabColor {
  const r = toLinear(red);
  const g = toLinear(green);
  const b = toLinear(blue);
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  return {
    L: 0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    a: 1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    b: 0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
    alpha,
  };
}

/**
 * Reverses `fromRgb` up to linear light. Results are not clamped, because `inGamut` has to see how
 * far they lie outside 0 to 1.
 */
function oklabToLinearRgb({ L, a, b }: OklabColor): Rgb {
  const l = (L + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (L - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (L - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ];
}

/**
 * Clips each channel separately, which can shift the hue of a colour outside sRGB; `gamutMap`
 * beforehand avoids that.
 */
function rgbOf(color: OklabColor): Rgb {
  const [r, g, b] = oklabToLinearRgb(color);
  return [clamp01(toGamma(r)), clamp01(toGamma(g)), clamp01(toGamma(b))];
}

/**
 * Alpha is dropped. A channel of 0.5 becomes 127.5, rounds to 128 and is written as `80`.
 */
export function toHex(color: OklabColor): string {
  const channels = rgbOf(color).map((c) =>
    Math.round(c * 255)
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${channels.join('')}`;
}

/** The colour that a reader of the style sheet sees. */
export function asWritten(color: OklabColor): OklabColor {
  // The round trip applies the clipping and the rounding to 8 bits, and the result is opaque.
  return parseColor(toHex(color));
}

/** `share` is that of `x`. */
export function mixOklab(x: OklabColor, y: OklabColor, share: number): OklabColor {
  const mix = (p: number, q: number) => share * p + (1 - share) * q;
  return { L: mix(x.L, y.L), a: mix(x.a, y.a), b: mix(x.b, y.b), alpha: 1 };
}

/** Lays a colour over another in sRGB, as browsers do. */
export function over(top: OklabColor, alpha: number, bottom: OklabColor): OklabColor {
  // Only the `alpha` argument counts: the alpha stored in either colour is ignored, and the result
  // is opaque.
  const [r, g, b] = rgbOf(top);
  const [r2, g2, b2] = rgbOf(bottom);
  const blend = (p: number, q: number) => p * alpha + q * (1 - alpha);
  return fromRgb([blend(r, r2), blend(g, g2), blend(b, b2)]);
}

export function flatten(color: OklabColor, backdrop: OklabColor): OklabColor {
  // Nearly opaque colours skip the blend and so keep values outside sRGB, which `over` would clip.
  return color.alpha >= 0.999 ? { ...color, alpha: 1 } : over(color, color.alpha, backdrop);
}

export function luminance(color: OklabColor): number {
  const [r, g, b] = rgbOf(color);
  return 0.2126 * toLinear(r) + 0.7152 * toLinear(g) + 0.0722 * toLinear(b);
}

export function contrastRatio(x: OklabColor, y: OklabColor): number {
  return ratioOf(luminance(x), luminance(y));
}

function ratioOf(x: number, y: number): number {
  // Taking the larger value first makes the order of arguments irrelevant. Black and white give
  // 1.05 / 0.05 = 21; equal luminances give 1.
  return (Math.max(x, y) + 0.05) / (Math.min(x, y) + 0.05);
}

/** Searches need no more of a surface than its luminance, and need it hundreds of times. */
export function minContrast(color: OklabColor, surfaces: number[]): number {
  const own = luminance(color);
  // With no surfaces this is Infinity, so any threshold counts as met.
  return Math.min(...surfaces.map((surface) => ratioOf(own, surface)));
}

function inGamut(color: OklabColor): boolean {
  // The small tolerance absorbs rounding in the matrices, which could otherwise push white or a
  // pure primary out.
  return oklabToLinearRgb(color).every((c) => c >= -0.0001 && c <= 1.0001);
}

/** Takes chroma away until the colour fits into sRGB; lightness and hue stay. */
export function gamutMap(color: OklabColor): OklabColor {
  if (inGamut(color)) return color;
  const at = (k: number) => ({ ...color, a: color.a * k, b: color.b * k });
  // Bisects the share of chroma to keep: `low` moves only to shares that fit, `high` only to
  // shares that don't. Twenty halvings narrow the gap to about a millionth.
  let low = 0;
  let high = 1;
  for (let step = 0; step < 20; step++) {
    const k = (low + high) / 2;
    if (inGamut(at(k))) low = k;
    else high = k;
  }
  // If no tried share fits, as with a lightness above 1, `low` is still 0 and a grey of that
  // lightness comes back.
  return at(low);
}
