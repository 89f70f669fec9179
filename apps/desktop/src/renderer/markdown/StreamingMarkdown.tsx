import { memo, useMemo } from 'react';
import { Markdown, type MarkdownProps } from './Markdown.tsx';
import { splitStreamingMarkdown } from './split-streaming.ts';

export interface StreamingMarkdownProps extends Pick<MarkdownProps, 'mode' | 'onUrlClick' | 'onFileClick'> {
  content: string;
  isStreaming: boolean;
}

/**
 * An answer that may still grow: only its last block is rendered again. Give it stable handlers.
 * @contract
 */
export function StreamingMarkdown({ content, isStreaming, ...props }: StreamingMarkdownProps) {
  const blocks = useMemo(() => (isStreaming ? splitStreamingMarkdown(content) : []), [content, isStreaming]);
  if (!isStreaming) return <Markdown {...props}>{content}</Markdown>;
  return (
    <div className="streaming-markdown">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks only join at the end, and equal ones must differ
        <Block key={index} {...props}>
          {block.content}
        </Block>
      ))}
    </div>
  );
}

const Block = memo(Markdown);
