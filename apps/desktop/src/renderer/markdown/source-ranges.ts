/** Offsets into a source; `end` lies behind the last character. */
export interface SourceRange {
  start: number;
  end: number;
}

/** Fenced and inline code, in order. */
export function findCodeRanges(source: string): SourceRange[] {
  const ranges: SourceRange[] = [];
  let proseStart = 0;
  let fence: { start: number; marks: string } | null = null;
  let lineStart = 0;
  while (lineStart <= source.length) {
    const lineBreak = source.indexOf('\n', lineStart);
    const lineEnd = lineBreak === -1 ? source.length : lineBreak;
    const marks = FENCE_LINE.exec(source.slice(lineStart, lineEnd));
    if (fence && marks && closesFence(fence.marks, marks)) {
      ranges.push({ start: fence.start, end: lineEnd });
      fence = null;
      proseStart = lineEnd;
    } else if (!fence && marks?.[1]) {
      ranges.push(...findInlineCode(source, proseStart, lineStart));
      fence = { start: lineStart, marks: marks[1] };
    }
    lineStart = lineEnd + 1;
  }
  if (fence) ranges.push({ start: fence.start, end: source.length });
  else ranges.push(...findInlineCode(source, proseStart, source.length));
  return ranges;
}

/** Also inside quotes and list items. The info string of backticks holds none. */
const FENCE_LINE = /^[\t >]*(?:(?:[-*+]|\d+[.)])[\t ]+)*(`{3,}(?=[^`]*$)|~{3,})(.*)$/;

/** The fence's own marks, at least as many, and nothing else on the line. */
export function closesFence(opening: string, [, marks = '', rest = '']: RegExpExecArray): boolean {
  return marks[0] === opening[0] && marks.length >= opening.length && rest.trim() === '';
}

export function matchFence(line: string): RegExpExecArray | null {
  return FENCE_LINE.exec(line);
}

function findInlineCode(source: string, start: number, end: number): SourceRange[] {
  const prose = source.slice(start, end);
  if (!prose.includes('`')) return [];
  // Code does not reach into the next paragraph.
  return [...prose.matchAll(/(?<!`)(`+)(?!`)(?:(?!\n[\t ]*\n)[\s\S])*?(?<!`)\1(?!`)/g)].map((match) => ({
    start: start + match.index,
    end: start + match.index + match[0].length,
  }));
}

/** Links, images, definitions, and tags with what stands inside an anchor. */
export function findLinkRanges(source: string): SourceRange[] {
  return [...source.matchAll(LINK)].map((match) => ({ start: match.index, end: match.index + match[0].length }));
}

const LINK = new RegExp(
  [
    String.raw`!?\[(?:[^\[\]\\]|\\.|\[(?:[^\[\]\\]|\\.)*\])*\](?:\((?:[^()\\\n]|\\.|\((?:[^()\\\n]|\\.)*\))*\)|\[[^\]\n]*\])`,
    String.raw`^[\t ]{0,3}\[[^\]\n]+\]:.*$`,
    String.raw`<a\s[^>]*>[\s\S]{0,2000}?</a\s*>`,
    '<[a-z/][^<>]*>',
  ].join('|'),
  'gim',
);

/** For ranges in order. */
export function isInRanges(offset: number, ranges: readonly SourceRange[]): boolean {
  return ranges.some(({ start, end }) => offset >= start && offset < end);
}
