/*
 * Shows a Markdown text as a card in a fullscreen overlay. The text takes two paths: it is
 * rendered in the card, and it is handed over unrendered as what the overlay copies. Children
 * replace only the rendering, so the copied text is still `content`.
 */
import { ListChecks } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Markdown } from '../Markdown.tsx';
import { FullscreenOverlay } from '../overlays/FullscreenOverlay.tsx';
import type { OverlayTypeBadge } from '../overlays/OverlayHeader.tsx';

export interface DocumentOverlayProps {
  isOpen: boolean;
  onClose: () => void;
  /** Markdown. */
  content: string;
  /**
   * A plan gets a header above its text; nothing else depends on this.
   */
  variant?: 'response' | 'plan' | undefined;
  /**
   * Reaches only the built-in rendering, as does `onOpenFile`; children have to handle their own
   * links.
   */
  onOpenUrl?: ((url: string) => void) | undefined;
  onOpenFile?: ((path: string) => void) | undefined;
  filePath?: string | undefined;
  typeBadge?: OverlayTypeBadge | undefined;
  /**
   * An empty string still counts as a failure, since only undefined means that there is none.
   */
  error?: string | undefined;
  /** Stands in the place of the rendered content: a view of it that takes annotations. */
  children?: ReactNode;
}

/** A whole answer or plan to read. */
export function DocumentOverlay(props: DocumentOverlayProps) {
  const { isOpen, onClose, content, variant = 'response', onOpenUrl, onOpenFile, filePath, typeBadge, error } = props;
  const t = useT();
  return (
    <FullscreenOverlay
      isOpen={isOpen}
      onClose={onClose}
      filePath={filePath}
      typeBadge={typeBadge}
      copyContent={content}
      error={error === undefined ? undefined : { label: 'Read Failed', message: error }}
    >
      <article className="document-card">
        {variant === 'plan' && (
          <header className="tone-success">
            <ListChecks />
            {t('turnCard.plan')}
          </header>
        )}
        <div className="document-text">
          {props.children ?? (
            <Markdown onUrlClick={onOpenUrl} onFileClick={onOpenFile} hideFirstMermaidExpand={false}>
              {content}
            </Markdown>
          )}
        </div>
      </article>
    </FullscreenOverlay>
  );
}
