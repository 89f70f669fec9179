import { CodeBlock } from '../blocks/CodeBlock.tsx';

export interface DiffViewerProps {
  original: string;
  modified: string;
  /** "file" when absent. */
  filePath?: string | undefined;
  /** From the file's name when absent. */
  language?: string | undefined;
  diffStyle?: 'unified' | 'split' | undefined;
  /** The window's when absent. */
  theme?: 'light' | 'dark' | undefined;
  /** Name of a highlighter theme, instead of the one that goes with `theme`. */
  shikiTheme?: string | undefined;
  disableBackground?: boolean | undefined;
  /** True when absent. */
  disableFileHeader?: boolean | undefined;
  onFileHeaderClick?: ((filePath: string) => void) | undefined;
  /** Once, soon after the viewer has first shown. */
  onReady?: (() => void) | undefined;
  className?: string | undefined;
}

/** @contract */
export function DiffViewer({ modified }: DiffViewerProps) {
  return <CodeBlock code={modified} />;
}

export interface DiffToolbarProps {
  additions: number;
  deletions: number;
  diffStyle: 'unified' | 'split';
  onDiffStyleChange: (diffStyle: 'unified' | 'split') => void;
  disableBackground: boolean;
  onBackgroundChange: (disableBackground: boolean) => void;
}
