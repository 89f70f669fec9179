/*
 * Shows JSON as a tree with two levels open, or as a code block when it gives no tree. `parseTree`
 * decides between them, and the same code block also serves as the boundary's fallback. The button
 * copies the code as written, not the tree's value, in which nested JSON has been opened.
 */
import { cx } from 'class-variance-authority';
import { Check, Copy } from 'lucide-react';
import { useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { BlockHeader } from '../overlays/BlockHeader.tsx';
import { useCopy } from '../overlays/use-copy.ts';
import { BlockBoundary } from './BlockBoundary.tsx';
import { CodeBlock } from './CodeBlock.tsx';
import { deepParseJson, parseJson } from './deep-parse-json.ts';
import { JsonTree } from './JsonTree.tsx';

export interface MarkdownJsonBlockProps {
  code: string;
  className?: string | undefined;
}

export function MarkdownJsonBlock({ code, className }: MarkdownJsonBlockProps) {
  const t = useT();
  const { isCopied, copy } = useCopy('Failed to copy JSON:');
  const value = useMemo(() => parseTree(code), [code]);
  const source = <CodeBlock code={code} language="json" className={className} />;
  // Has to stay below the hooks: code that is still growing can turn from no value to a value, and
  // React needs the same hooks in each render.
  if (!value) return source;
  return (
    <BlockBoundary message="[MarkdownJsonBlock] JsonView render failed, falling back to CodeBlock:" fallback={source}>
      <section className={cx('rich-block', className)}>
        <BlockHeader title="json">
          <IconButton label={isCopied ? t('common.copied') : t('common.copyJson')} isSmall onClick={() => copy(code)}>
            {isCopied ? <Check className="tone-success" /> : <Copy />}
          </IconButton>
        </BlockHeader>
        <JsonTree value={value} openLevels={2} />
      </section>
    </BlockBoundary>
  );
}

/** Undefined for what has no branches, and for text that is no JSON, such as one that is still being written. */
function parseTree(code: string): object | undefined {
  try {
    // `42` and `null` give undefined, the latter only through its own check, as its type is
    // "object" too. A text that holds `{"a":1}` gives the object.
    const value = deepParseJson(parseJson(code));
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
