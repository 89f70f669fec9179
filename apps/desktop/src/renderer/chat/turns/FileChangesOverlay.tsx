/*
 * Shows a list of file changes in one overlay, each in its own frame and in the order given. A
 * change that carries a unified diff is drawn from that patch; the others are compared from their
 * original and modified texts. The toolbar's two settings live here and apply to all compared
 * diffs at once.
 */
import { FilePen } from 'lucide-react';
import { Fragment, useMemo, useState } from 'react';
import { MarkdownDiffBlock } from '../../markdown/blocks/MarkdownDiffBlock.tsx';
import { OverlayErrorBanner } from '../../markdown/overlays/OverlayHeader.tsx';
import { PreviewOverlay } from '../../markdown/overlays/PreviewOverlay.tsx';
import { ContentFrame } from '../../markdown/viewers/ContentFrame.tsx';
import { DiffToolbar, DiffViewer } from '../../markdown/viewers/DiffViewer.tsx';
import { useT } from '../../ui/i18n.ts';
import { countFileChanges, type FileChange } from './file-changes.ts';

export interface FileChangesOverlayProps {
  changes: readonly FileChange[];
  /**
   * Concerns the overlay as a whole; a change can also have its own error, shown as a banner above
   * its diff.
   */
  error?: string | undefined;
  onClose: () => void;
}

/** What calls have changed in files, one diff below the other. */
export function FileChangesOverlay({ changes, error, onClose }: FileChangesOverlayProps) {
  const t = useT();
  // Counts files, not changes. Two edits of a.ts give one path, which heads the overlay; with an
  // edit of b.ts there are two, so the title gives the number and each frame names its file. An
  // empty list gives neither path nor title.
  const paths = new Set(changes.map(({ filePath }) => filePath));
  const [path] = paths;
  const counts = useMemo(() => countFileChanges(changes), [changes]);
  const [diffStyle, setDiffStyle] = useState<'unified' | 'split'>('unified');
  const [disableBackground, setDisableBackground] = useState(false);
  const look = { diffStyle, disableBackground };
  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      typeBadge={{ icon: <FilePen />, label: 'Edit', variant: 'amber' }}
      filePath={paths.size === 1 ? path : undefined}
      title={paths.size > 1 ? t('chat.filesCount', { count: paths.size }) : undefined}
      error={error ? { label: 'Edit Failed', message: error } : undefined}
      headerActions={
        // A patch brings its own counts, and has one look.
        changes.some(({ unifiedDiff }) => unifiedDiff === undefined) && (
          <DiffToolbar
            {...counts}
            {...look}
            onDiffStyleChange={setDiffStyle}
            onBackgroundChange={setDisableBackground}
          />
        )
      }
    >
      {changes.map((change) => (
        <Fragment key={change.id}>
          {change.error && <OverlayErrorBanner label={`${change.toolType} Failed`} message={change.error} />}
          <ContentFrame
            title={paths.size > 1 ? change.filePath : undefined}
            maxWidth={diffStyle === 'split' ? 1400 : undefined}
          >
            {change.unifiedDiff === undefined ? (
              <DiffViewer
                {...change}
                {...look}
                original={endLine(change.original)}
                modified={endLine(change.modified)}
              />
            ) : (
              <MarkdownDiffBlock code={change.unifiedDiff} />
            )}
          </ContentFrame>
        </Fragment>
      ))}
    </PreviewOverlay>
  );
}

/** Texts of a call are parts of a file: that their last line has no end says nothing. */
function endLine(text: string): string {
  // Without this, "a" against "a\nb" would also show the first line as changed, because only one
  // side ends it. An empty text stays empty, since a line break would turn it into one blank line.
  return text === '' || text.endsWith('\n') ? text : `${text}\n`;
}
