/*
 * Renders the row of small buttons that goes with an answer or a card's foot. Copying is always
 * offered, while the other buttons appear only when the caller passes their callbacks. The row
 * keeps no state of its own: clicks go straight to the callbacks, and the caller's copied flag
 * switches the icon and label. It is marked as excluded from search, so the transcript search does
 * not find matches in it.
 */
import { cx } from 'class-variance-authority';
import { Camera, Check, Copy, FileText, GitBranch, Maximize2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem } from '../../ui/kit/Menu.tsx';

export interface AnswerActionsProps {
  /** It has just been copied. */
  copied: boolean;
  onCopy: () => void;
  /** Shows the Markdown source. */
  onPopOut?: (() => void) | undefined;
  onViewFullscreen?: (() => void) | undefined;
  /**
   * Gets newPanel as true from the menu's single item; without the callback the whole menu is left
   * out.
   */
  onBranch?: ((options: { newPanel: boolean }) => void) | undefined;
  /** Both, or there is no button. */
  onCapture?: (() => void) | undefined;
  /**
   * Serves as the button's label, so an empty string hides the button just as a missing one does.
   */
  captureLabel?: string | undefined;
  /** Below an answer they wait for the pointer or the focus; a card's foot always shows them. */
  variant?: 'answer' | 'footer' | undefined;
  /** At the right end. */
  trailing?: ReactNode;
}

export function AnswerActions(props: AnswerActionsProps) {
  const { copied, onCopy, onPopOut, onViewFullscreen, onBranch, onCapture, captureLabel } = props;
  const { variant = 'answer', trailing } = props;
  const t = useT();
  // Besides adding the class, the footer variant drops the touch-reveal attribute: React leaves
  // out an attribute whose value is undefined, whereas "false" would still be there for a selector
  // on its presence.
  const isFooter = variant === 'footer';
  return (
    <footer
      className={cx('answer-actions', isFooter && 'answer-actions-footer')}
      data-touch-reveal={isFooter ? undefined : 'true'}
      data-search-exclude="true"
    >
      <IconButton isSmall label={t(copied ? 'common.copied' : 'common.copy')} onClick={onCopy}>
        {copied ? <Check className="tone-success" /> : <Copy />}
      </IconButton>
      {onPopOut && (
        <IconButton isSmall label={t('turnCard.viewAsMarkdown')} onClick={onPopOut}>
          <FileText />
        </IconButton>
      )}
      {onViewFullscreen && (
        <IconButton isSmall label={t('common.viewFullscreen')} onClick={onViewFullscreen}>
          <Maximize2 />
        </IconButton>
      )}
      {onBranch && (
        <Menu
          align="end"
          className="min-w-64"
          trigger={
            <button
              type="button"
              className="icon-button icon-button-small"
              aria-label={t('chat.branchOptions')}
              title={t('chat.branch')}
            >
              <GitBranch />
            </button>
          }
        >
          <MenuItem
            icon={<GitBranch />}
            description={t('chat.branchFromThisMessageDescription')}
            onSelect={() => onBranch({ newPanel: true })}
          >
            {t('chat.branchFromThisMessage')}
          </MenuItem>
        </Menu>
      )}
      {onCapture && captureLabel && (
        <IconButton isSmall label={captureLabel} onClick={onCapture}>
          <Camera />
        </IconButton>
      )}
      {trailing && <div className="answer-actions-trailing">{trailing}</div>}
    </footer>
  );
}
