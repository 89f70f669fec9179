import { cx } from 'class-variance-authority';

export interface CodeBlockProps {
  code: string;
  /** As written after the fence, or a name that the highlighter knows. */
  language?: string | undefined;
  /** `minimal` has no frame: for places that bring their own. */
  mode?: 'full' | 'minimal' | undefined;
  className?: string | undefined;
  /** The window's when absent. */
  forcedTheme?: 'light' | 'dark' | undefined;
}

/** @contract */
export function CodeBlock({ code, className }: CodeBlockProps) {
  return (
    <div className={cx('rich-block', className)}>
      <pre>{code}</pre>
    </div>
  );
}
