import { KNOWN_EXTENSIONS } from './file-types.ts';
import { findCodeRanges } from './source-ranges.ts';

/** Rewrites marks that models set and Markdown's rules read otherwise, outside of code. */
export function normalizeSource(markdown: string): string {
  const source = markdown.replaceAll('\r\n', '\n');
  if (!MAY_CHANGE.test(source)) return source;
  const prose = hideCode(source);
  const edits = RULES.flatMap(({ pattern, isMisread, open, close }) =>
    [...prose.matchAll(pattern)].flatMap(({ index, 0: match, groups = {} }) => {
      if (isMisread && !isMisread(groups)) return [];
      const { before = '', mark = '', end = mark } = groups;
      const start = index + before.length;
      return [
        { start, length: mark.length, text: open(before) },
        { start: index + match.trimEnd().length - end.length, length: end.length, text: close(before) },
      ];
    }),
  ).sort((a, b) => a.start - b.start);

  let normalized = '';
  let position = 0;
  for (const { start, length, text } of edits) {
    // Two rules can find the same mark.
    if (start < position) continue;
    normalized += source.slice(position, start) + text;
    position = start + length;
  }
  return normalized + source.slice(position);
}

const MAY_CHANGE = /\$|\\[([]|\*\*|\]\([^)\n]{0,1000} /;

interface MarkRule {
  /** With the group `mark`, `end` where the closing mark is another one, and `before` for what the match has before it. */
  pattern: RegExp;
  /** Given the groups. What Markdown reads as it is meant stays, but no other pair begins in it. */
  isMisread?: (groups: Partial<Record<string, string>>) => boolean;
  open: (before: string) => string;
  close: (before: string) => string;
}

const inlineMath = { open: () => '$$', close: () => '$$' };
const displayMath = {
  open: (indent: string) => `$$\n${indent}`,
  close: (indent: string) => `\n${indent}$$`,
};

const RULES: readonly MarkRule[] = [
  // A formula with lines of its own is meant to stand alone.
  { pattern: /^(?<before>[\t ]*)(?<mark>\$\$)(?!\$)[^$\n]+\$\$[\t ]*$/gm, ...displayMath },
  { pattern: /^(?<before>[\t ]*)(?<mark>\\\[)(?:(?!\n[\t ]*\n)[\s\S]){1,2000}?(?<end>\\\])[\t ]*$/gm, ...displayMath },
  { pattern: /(?<!\\)(?<mark>\\\[)(?:(?!\n[\t ]*\n)[\s\S]){1,2000}?(?<end>\\\])/g, ...inlineMath },
  { pattern: /(?<!\\)(?<mark>\\\()(?:(?!\n[\t ]*\n)[\s\S]){1,2000}?(?<end>\\\))/g, ...inlineMath },
  // Single dollars are mostly prices: a formula touches both of its marks, and no letter or figure stands outside.
  { pattern: /(?<![\\$\w])(?<mark>\$)(?![\s$])(?:[^$\\\n]|\\.){0,1000}(?<=[^\s\\])\$(?![\w$])/g, ...inlineMath },
  // Between letters, marks next to punctuation open or close nothing, or next to an address, which gets brackets as a
  // link. Chinese has no blanks there, and the reader would see the asterisks.
  {
    pattern:
      /(?<before>[\p{L}\p{N}]?)(?<![*\\])(?<mark>\*\*)(?=[^\s*])(?<text>(?:[^*\n]|\*(?!\*)){0,500}?[^\s*])\*\*(?!\*)(?=(?<after>[\p{L}\p{N}]?))/gu,
    isMisread: ({ before, text = '', after }) =>
      Boolean((before && /^(?:\p{P}|https?:)/u.test(text)) || (after && /(?:\p{P}|https?:\S+)$/u.test(text))),
    open: () => '<strong>',
    close: () => '</strong>',
  },
  // The target of a link has no blanks, but names of files do.
  {
    pattern: new RegExp(
      String.raw`(?<=\])(?<mark>\()(?=[^)\n]{0,1000} )(?:[^()<>\n]|\([^()<>\n]*\)){1,1000}?\.(?:${KNOWN_EXTENSIONS})(?:[:#][\w:-]+)?(?<end>\))`,
      'gi',
    ),
    open: () => '(<',
    close: () => '>)',
  },
];

/** The same length, with nothing in the code that looks like a mark. */
function hideCode(source: string): string {
  let hidden = '';
  let end = 0;
  for (const code of findCodeRanges(source)) {
    const text = source.slice(code.start, code.end);
    hidden += source.slice(end, code.start) + text.replace(/[^`\n]/g, 'x');
    end = code.end;
  }
  return hidden + source.slice(end);
}
