import { closesFence, matchFence } from './source-ranges.ts';

export interface MarkdownBlock {
  content: string;
  /** Offset in the text. */
  start: number;
  /** When the block is a fence and nothing else. */
  fence?: { language: string | undefined; code: string } | undefined;
}

/**
 * Cuts a text into parts that can be read one by one, so that one that grows changes only the last. A part may hold more
 * than one paragraph, list or fence, but never less.
 */
export function splitMarkdown(text: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let lines: string[] = [];
  let start = 0;
  /** Marks of the open fence, which is the block itself or lies inside of a list or quote. */
  let fence: string | undefined;
  let isCode = false;
  const endBlock = () => {
    const content = lines.join('\n');
    if (isCode) blocks.push({ content, start, fence: readFence(lines, fence === undefined) });
    else if (content.trim() !== '') blocks.push({ content: content.trimEnd(), start });
    lines = [];
    isCode = false;
  };

  let offset = 0;
  for (const line of text.split('\n')) {
    const lineStart = offset;
    offset += line.length + 1;
    const marks = matchFence(line);
    if (fence) {
      lines.push(line);
      if (!marks || !closesFence(fence, marks)) continue;
      fence = undefined;
      if (isCode) endBlock();
      continue;
    }
    if (line.trim() === '') {
      if (lines.length > 0) lines.push(line);
      continue;
    }
    const startsCode = marks !== null && /^[`~]/.test(line);
    const isAfterGap = lines.at(-1)?.trim() === '';
    if (startsCode || (isAfterGap && !continuesBlock(lines, line))) endBlock();
    if (lines.length === 0) start = lineStart;
    fence = marks?.[1];
    isCode = startsCode;
    lines.push(line);
  }
  endBlock();
  return blocks;
}

function readFence([opening = '', ...body]: readonly string[], isClosed: boolean): MarkdownBlock['fence'] {
  // The last line break ends a line of the code.
  const code = isClosed || body.at(-1) === '' ? body.slice(0, -1) : body;
  return { language: /^(?:`+|~+)\s*([\w-]+)/.exec(opening)?.[1], code: code.join('\n') };
}

/** Whether parts of the text refer to each other: definitions, footnotes, and tags around several paragraphs. */
export function mustStayWhole(text: string): boolean {
  return /^ {0,3}(?:\[[^\]\n]+\]:|<(?:!--|[a-z]))/im.test(text);
}

const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/;

/** Whether a line behind an empty one belongs to what stands before it: a list, code, a formula, a tag's content. */
function continuesBlock(lines: readonly string[], line: string): boolean {
  if (lines.some((each) => LIST_ITEM.test(each))) return /^(?: {2}|\t)/.test(line) || LIST_ITEM.test(line);
  if (/^(?: {4}|\t)/.test(line)) return true;
  if (lines.filter((each) => each.trim() === '$$').length % 2 === 1) return true;
  const tag = /^<(!--|[a-z][\w-]*)/i.exec(lines[0] ?? '')?.[1]?.toLowerCase();
  const end = tag === '!--' ? '-->' : `</${tag}`;
  return tag !== undefined && !lines.some((each) => each.toLowerCase().includes(end));
}
