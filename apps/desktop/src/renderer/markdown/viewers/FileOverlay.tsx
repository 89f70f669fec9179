/*
 * Shows the content of one file in a preview overlay, with line numbers and a button to copy it.
 * The mode selects the badge and the wording of a failure, while the content is laid out the same
 * way for both. The command, when there is one, stands above the code.
 */
import { FileText, Pencil } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { CopyButton } from '../overlays/CopyButton.tsx';
import { PreviewOverlay } from '../overlays/PreviewOverlay.tsx';
import { CodeViewer } from './CodeViewer.tsx';
import { CommandBox } from './CommandBox.tsx';
import { ContentFrame } from './ContentFrame.tsx';
import type { ResultOverlayProps } from './types.ts';

export interface FileOverlayProps extends ResultOverlayProps {
  content: string;
  filePath: string;
  /**
   * Wins over the language that the viewer would take from `filePath`; an empty string counts as
   * absent.
   */
  language?: string | undefined;
  mode?: 'read' | 'write' | undefined;
  /** Number of the content's first line. */
  startLine?: number | undefined;
  /** Of the whole file. */
  totalLines?: number | undefined;
  /** Of the content. */
  numLines?: number | undefined;
  /** That read or wrote the file. */
  command?: string | undefined;
}

/** What the agent has read from a file or written into it. */
export function FileOverlay(props: FileOverlayProps) {
  // `startLine` gets no default here, because its absence has to hide the subtitle; the viewer
  // then counts from 1 by itself.
  const { content, filePath, language, mode = 'read', startLine, totalLines, numLines, command } = props;
  const { isOpen, onClose, theme, embedded, error } = props;
  const t = useT();
  const isWrite = mode === 'write';
  const hasRange = startLine !== undefined && totalLines !== undefined && numLines !== undefined;
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={
        isWrite
          ? { icon: <Pencil />, label: 'Write', variant: 'amber' }
          : { icon: <FileText />, label: 'Read', variant: 'blue' }
      }
      filePath={filePath}
      headerActions={<CopyButton content={content} title={t('common.copyAll')} />}
      subtitle={hasRange ? `Lines ${startLine}–${startLine + numLines - 1} of ${totalLines}` : undefined}
      error={error === undefined ? undefined : { label: isWrite ? 'Write Failed' : 'Read Failed', message: error }}
    >
      {command && <CommandBox command={command} />}
      <ContentFrame title={t('overlay.code')} fitContent minWidth={850}>
        <CodeViewer code={content} filePath={filePath} language={language} startLine={startLine} theme={theme} />
      </ContentFrame>
    </PreviewOverlay>
  );
}
