import { cx } from 'class-variance-authority';
import { useMemo } from 'react';
import { HighlightedCode } from '../blocks/HighlightedCode.tsx';
import { languageFromExtension } from '../blocks/languages.ts';

export interface CodeViewerProps {
  code: string;
  /** From the file's name when absent. */
  language?: string | undefined;
  filePath?: string | undefined;
  startLine?: number | undefined;
  /** The window's when absent. */
  theme?: 'light' | 'dark' | undefined;
  /** Name of a highlighter theme, instead of the one that goes with `theme`. */
  shikiTheme?: string | undefined;
  /** Once, when the code has its colours or has failed to get them. */
  onReady?: (() => void) | undefined;
  className?: string | undefined;
}

/** Code with line numbers, which stay in place while it scrolls sideways. */
export function CodeViewer(props: CodeViewerProps) {
  const { code, language, filePath, startLine = 1, theme, shikiTheme, onReady, className } = props;
  // The last line break ends a line and begins none.
  const text = code.endsWith('\n') ? code.slice(0, -1) : code;
  const numbers = useMemo(() => {
    const count = text.split('\n').length;
    return Array.from({ length: count }, (_, index) => startLine + index).join('\n');
  }, [text, startLine]);
  return (
    <div className={cx('code-viewer', className)} style={{ colorScheme: theme }}>
      <pre className="code-viewer-numbers" aria-hidden="true">
        {numbers}
      </pre>
      <pre>
        <HighlightedCode
          code={text}
          language={language || (filePath ? languageFromExtension(filePath) : undefined)}
          theme={theme}
          shikiTheme={shikiTheme}
          onReady={onReady}
        />
      </pre>
    </div>
  );
}
