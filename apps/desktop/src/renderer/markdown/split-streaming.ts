import { closesFence, matchFence } from './source-ranges.ts';

export interface StreamedBlock {
  content: string;
  isCodeBlock: boolean;
}

/** Cuts a text that still grows into blocks of which only the last can change. */
export function splitStreamingMarkdown(text: string): StreamedBlock[] {
  const blocks: StreamedBlock[] = [];
  let block: string[] = [];
  /** Marks of the open fence, which is the block itself or lies inside of a list or quote. */
  let fence: string | undefined;
  let isCodeBlock = false;
  const endBlock = () => {
    const content = block.join('\n');
    if (isCodeBlock || content.trim() !== '')
      blocks.push({ content: isCodeBlock ? content : content.trimEnd(), isCodeBlock });
    block = [];
    isCodeBlock = false;
  };

  for (const line of text.split('\n')) {
    const marks = matchFence(line);
    if (fence) {
      block.push(line);
      if (!marks || !closesFence(fence, marks)) continue;
      fence = undefined;
      if (isCodeBlock) endBlock();
      continue;
    }
    if (line.trim() === '') {
      if (block.length > 0) block.push(line);
      continue;
    }
    const startsCode = marks !== null && /^[`~]/.test(line);
    const isAfterGap = block.at(-1)?.trim() === '';
    if (startsCode || (isAfterGap && !continuesBlock(block, line))) endBlock();
    fence = marks?.[1];
    isCodeBlock = startsCode;
    block.push(line);
  }
  endBlock();
  return blocks;
}

const BULLET = /^ {0,3}[-*+]\s/;
const NUMBER = /^ {0,3}\d+[.)]\s/;

/** Whether a line behind an empty one still belongs to what stands before it: a list, a formula, or a tag's content. */
function continuesBlock(block: readonly string[], line: string): boolean {
  const [first = ''] = block;
  const marker = [BULLET, NUMBER].find((pattern) => pattern.test(first));
  if (marker) return /^(?: {2}|\t)/.test(line) || marker.test(line);
  if (block.filter((each) => each.trim() === '$$').length % 2 === 1) return true;
  const tag = /^<([a-z][\w-]*)/i.exec(first)?.[1];
  return tag !== undefined && !block.some((each) => each.toLowerCase().includes(`</${tag.toLowerCase()}`));
}
