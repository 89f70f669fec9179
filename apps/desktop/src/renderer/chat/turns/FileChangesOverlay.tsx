import { FilePen } from 'lucide-react';
import { MarkdownDiffBlock } from '../../markdown/blocks/MarkdownDiffBlock.tsx';
import { PreviewOverlay } from '../../markdown/overlays/PreviewOverlay.tsx';
import { ContentFrame } from '../../markdown/viewers/ContentFrame.tsx';
import { DiffViewer } from '../../markdown/viewers/DiffViewer.tsx';
import { useT } from '../../ui/i18n.ts';
import type { FileChange } from './file-changes.ts';

export interface FileChangesOverlayProps {
  changes: readonly FileChange[];
  error?: string | undefined;
  onClose: () => void;
}

/** What calls have changed in files, one diff below the other. */
export function FileChangesOverlay({ changes, error, onClose }: FileChangesOverlayProps) {
  const t = useT();
  const paths = new Set(changes.map(({ filePath }) => filePath));
  const [path] = paths;
  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      typeBadge={{ icon: <FilePen />, label: 'Edit', variant: 'amber' }}
      filePath={paths.size === 1 ? path : undefined}
      title={paths.size > 1 ? t('chat.filesCount', { count: paths.size }) : undefined}
      error={error ? { label: 'Edit Failed', message: error } : undefined}
    >
      {changes.map((change) => (
        <ContentFrame key={change.id} title={paths.size > 1 ? change.filePath : undefined}>
          {change.unifiedDiff === undefined ? (
            <DiffViewer {...change} original={endLine(change.original)} modified={endLine(change.modified)} />
          ) : (
            <MarkdownDiffBlock code={change.unifiedDiff} />
          )}
        </ContentFrame>
      ))}
    </PreviewOverlay>
  );
}

/** Texts of a call are parts of a file: that their last line has no end says nothing. */
function endLine(text: string): string {
  return text === '' || text.endsWith('\n') ? text : `${text}\n`;
}
