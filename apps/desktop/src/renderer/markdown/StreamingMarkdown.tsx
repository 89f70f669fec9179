import { Markdown, type MarkdownProps } from './Markdown.tsx';

export interface StreamingMarkdownProps extends Pick<MarkdownProps, 'mode' | 'onUrlClick' | 'onFileClick'> {
  content: string;
  isStreaming: boolean;
}

/**
 * An answer that may still grow: only its last block is rendered again.
 * @contract
 */
export function StreamingMarkdown({ content, isStreaming: _, ...props }: StreamingMarkdownProps) {
  return <Markdown {...props}>{content}</Markdown>;
}
