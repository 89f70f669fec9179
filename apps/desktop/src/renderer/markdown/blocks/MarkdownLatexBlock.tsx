import { cx } from 'class-variance-authority';
import katex from 'katex';
import { useMemo } from 'react';
import { KATEX_OPTIONS } from './katex-options.ts';

export interface MarkdownLatexBlockProps {
  code: string;
  className?: string | undefined;
}

/** A formula on a line of its own. */
export function MarkdownLatexBlock({ code, className }: MarkdownLatexBlockProps) {
  const html = useMemo(() => katex.renderToString(code, { ...KATEX_OPTIONS, displayMode: true }), [code]);
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter escapes the source, and no command in it is trusted
  return <div className={cx('formula-block', className)} dangerouslySetInnerHTML={{ __html: html }} />;
}
