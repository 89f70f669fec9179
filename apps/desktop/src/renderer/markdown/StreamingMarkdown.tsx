/*
 * Passes a text that may still grow to `Markdown` as its children, with the other props unchanged.
 */
import { Markdown, type MarkdownProps } from './Markdown.tsx';

export interface StreamingMarkdownProps extends Pick<MarkdownProps, 'mode' | 'onUrlClick' | 'onFileClick'> {
  content: string;
  isStreaming: boolean;
}

/** An answer that may still grow. */
export function StreamingMarkdown({ content, ...props }: StreamingMarkdownProps) {
  return <Markdown {...props}>{content}</Markdown>;
}
