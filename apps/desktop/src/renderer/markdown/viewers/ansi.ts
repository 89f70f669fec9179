/** Text in one style of a terminal; colours are CSS values. */
export interface AnsiSegment {
  text: string;
  fg?: string | undefined;
  bg?: string | undefined;
  bold: boolean;
}

/** Black, red, green, yellow, blue, magenta, cyan, white, and the same brighter: readable on the window's paper. */
const COLORS = [
  'light-dark(#1a1c1e, #9e9fa1)',
  'var(--destructive-text)',
  'var(--success-text)',
  'var(--info-text)',
  'light-dark(#005cc5, #79b8ff)',
  'light-dark(#6f42c1, #b392f0)',
  'light-dark(#0b6a7a, #6cd0de)',
  'light-dark(#5d5f60, #ecedef)',
  'light-dark(#5d5f60, #9e9fa1)',
  'light-dark(#cb2f3e, #ff877f)',
  'light-dark(#05803a, #85e89d)',
  'light-dark(#8a5a00, #ffd08a)',
  'light-dark(#0366d6, #9ecbff)',
  'light-dark(#7a4fd0, #c8b1f5)',
  'light-dark(#08707f, #93e2ec)',
  'light-dark(#424446, #ffffff)',
];

/** Styles, and all else by which a program moves the cursor, clears lines or names its window. */
const SEQUENCE = /\x1b\[([\d;]*)m|\x1b\[[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b[ -/]*[0-~]/g;

export function parseAnsi(output: string): AnsiSegment[] {
  const text = output.split('\n').map(dropOverwritten).join('\n');
  const segments: AnsiSegment[] = [];
  let style: Omit<AnsiSegment, 'text'> = { bold: false };
  let end = 0;
  const addUntil = (next: number) => {
    if (next > end) segments.push({ text: text.slice(end, next), ...style });
  };
  for (const { index, 0: sequence, 1: parameters } of text.matchAll(SEQUENCE)) {
    addUntil(index);
    end = index + sequence.length;
    if (parameters !== undefined) style = applyCodes(style, parameters.split(';').map(Number));
  }
  addUntil(text.length);
  return segments;
}

/** A carriage return writes over the line, as progress bars do; at its end it belongs to the line break. */
function dropOverwritten(line: string): string {
  return line.slice(line.lastIndexOf('\r', line.length - 2) + 1);
}

function applyCodes(style: Omit<AnsiSegment, 'text'>, codes: readonly number[]): Omit<AnsiSegment, 'text'> {
  let { fg, bg, bold } = style;
  for (let index = 0; index < codes.length; index += 1) {
    const code = codes[index] ?? 0;
    if (code === 0) {
      fg = undefined;
      bg = undefined;
      bold = false;
    } else if (code === 1) bold = true;
    else if (code === 22) bold = false;
    else if (code === 39) fg = undefined;
    else if (code === 49) bg = undefined;
    else if (code === 38 || code === 48) {
      const [color, length] = readColor(codes.slice(index + 1));
      if (code === 38) fg = color;
      else bg = toBackground(color);
      index += length;
    } else if ((code >= 30 && code <= 37) || (code >= 90 && code <= 97)) fg = namedColor(code, 30);
    else if ((code >= 40 && code <= 47) || (code >= 100 && code <= 107)) bg = toBackground(namedColor(code, 40));
  }
  return { fg, bg, bold };
}

function namedColor(code: number, first: number): string | undefined {
  return COLORS[code - first < 8 ? code - first : code - first - 52];
}

/** Text keeps its own colour on it. */
function toBackground(color: string | undefined): string | undefined {
  return color && `color-mix(in srgb, ${color} 25%, transparent)`;
}

/** What follows 38 or 48, and how many numbers that is. */
function readColor([kind, ...values]: readonly number[]): [color: string | undefined, length: number] {
  if (kind === 2) {
    const [red = 0, green = 0, blue = 0] = values;
    return [readable(red, green, blue), 4];
  }
  if (kind !== 5) return [undefined, 1];
  const [value = 0] = values;
  if (value < 16) return [COLORS[value], 2];
  if (value >= 232) {
    const gray = (value - 232) * 10 + 8;
    return [readable(gray, gray, gray), 2];
  }
  const part = (size: number) => {
    const level = Math.floor((value - 16) / size) % 6;
    return level === 0 ? 0 : level * 40 + 55;
  };
  return [readable(part(36), part(6), part(1)), 2];
}

/** Programs choose these for a dark terminal: moves them towards the colour of text. */
function readable(red: number, green: number, blue: number): string {
  return `color-mix(in srgb, rgb(${red} ${green} ${blue}) 60%, var(--text))`;
}
