/*
 * Maps the language of a fence to the component that draws it and wraps the result in an element
 * with two marks. One mark is derived from the code, the other from its place in the source.
 */
import { CodeBlock } from './CodeBlock.tsx';
import { MarkdownDiffBlock } from './MarkdownDiffBlock.tsx';
import { MarkdownJsonBlock } from './MarkdownJsonBlock.tsx';
import { MarkdownLatexBlock } from './MarkdownLatexBlock.tsx';
import { MarkdownMermaidBlock } from './MarkdownMermaidBlock.tsx';

export interface FenceContent {
  /** First word behind the fence. */
  language?: string | undefined;
  code: string;
  /** Where the fence stands in the source. */
  offset: number;
}

export interface FenceProps extends FenceContent {
  isFirstDiagram: boolean;
}

/** Chooses the block that shows a fence. Annotations find it by its marks. */
export function Fence({ language, code, offset, isFirstDiagram }: FenceProps) {
  const { kind, block } = createBlock(language, code, isFirstDiagram);
  // Two fences with equal code share the id and differ in the path. While a fence grows, its id
  // changes with each character, but its offset stays.
  return (
    <div data-oa-block-id={`${kind}-${hash(code)}`} data-oa-block-path={`${kind}@${offset}`}>
      {block}
    </div>
  );
}

function createBlock(language: string | undefined, code: string, isFirstDiagram: boolean) {
  // Names match exactly, so `JSON` in capitals gets the plain code block, as does a fence without
  // a language.
  switch (language) {
    case 'diff':
      return { kind: 'code', block: <MarkdownDiffBlock code={code} /> };
    case 'json':
      return { kind: 'code', block: <MarkdownJsonBlock code={code} /> };
    case 'latex':
    case 'math':
      return { kind: 'latex', block: <MarkdownLatexBlock code={code} /> };
    case 'mermaid':
      return { kind: 'mermaid', block: <MarkdownMermaidBlock code={code} showExpandButton={!isFirstDiagram} /> };
    default:
      return { kind: 'code', block: <CodeBlock code={code} language={language} /> };
  }
}

function hash(text: string): string {
  let value = 5381;
  // `| 0` wraps the value to 32 bits at each step, which keeps the product exact for long code.
  for (let index = 0; index < text.length; index += 1) value = (value * 33 + text.charCodeAt(index)) | 0;
  // The unsigned shift avoids a minus sign: "a" gives 5381 * 33 + 97 = 177670, written as `3t3a`.
  return (value >>> 0).toString(36);
}
