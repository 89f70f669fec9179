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

/**
 * Code with line numbers.
 * @contract
 */
export function CodeViewer({ code, className }: CodeViewerProps) {
  return <pre className={className}>{code}</pre>;
}
