import { cx } from 'class-variance-authority';
import ReactMarkdown from 'react-markdown';
import remarkGfm from 'remark-gfm';

export type PreviewKind = 'html-preview' | 'pdf-preview' | 'image-preview' | 'markdown-preview';

export interface MarkdownProps {
  /** The source. */
  children: string;
  /** `full` has headings for a document, `minimal` for an answer. */
  mode?: 'minimal' | 'full' | undefined;
  className?: string | undefined;
  id?: string | undefined;
  onUrlClick?: ((url: string) => void) | undefined;
  onFileClick?: ((path: string) => void) | undefined;
  /** Lets the reader fold the sections below headings. */
  collapsible?: boolean | undefined;
  /** A message that begins with a diagram shows it without the button that enlarges it. */
  hideFirstMermaidExpand?: boolean | undefined;
  /** Kinds of preview that show as code. */
  disablePreviewBlocks?: ReadonlySet<PreviewKind> | undefined;
}

/** Turns Markdown into the window's rich text. Give it stable handlers: new ones render everything again. */
export function Markdown({ children, className }: MarkdownProps) {
  return (
    <div className={cx('markdown-content', className)}>
      <ReactMarkdown remarkPlugins={[remarkGfm]}>{children}</ReactMarkdown>
    </div>
  );
}
