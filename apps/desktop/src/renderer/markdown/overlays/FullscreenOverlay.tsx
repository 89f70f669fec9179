import { cx } from 'class-variance-authority';
import { Dialog } from 'radix-ui';
import type { ReactNode } from 'react';
import { useReturnFocus } from '../../ui/focus/return-focus.ts';
import { useRadixLayer } from '../../ui/layers/use-layer.ts';
import { type OverlayError, OverlayErrorBanner, OverlayHeader, type OverlayHeaderFields } from './OverlayHeader.tsx';
import { useHiddenTitleBarButtons } from './title-bar-buttons.ts';

export interface FullscreenOverlayProps extends OverlayHeaderFields {
  isOpen: boolean;
  onClose: () => void;
  /** For screen readers. */
  accessibleTitle?: string | undefined;
  error?: OverlayError | undefined;
  className?: string | undefined;
  children?: ReactNode;
}

/** Covers the whole window until it is closed. */
export function FullscreenOverlay(props: FullscreenOverlayProps) {
  const { isOpen, onClose, accessibleTitle = 'Overlay', error, className, children, ...header } = props;
  const onEscapeKeyDown = useRadixLayer(isOpen, onClose, 'radix-dialog');
  const onCloseAutoFocus = useReturnFocus(isOpen);
  useHiddenTitleBarButtons(isOpen);
  const { typeBadge, filePath, title, subtitle, headerActions, copyContent } = header;
  const hasHeader = Boolean(typeBadge || filePath || title || subtitle || headerActions || copyContent);
  return (
    <Dialog.Root open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          className={cx('fullscreen-overlay fullscreen-overlay-background', className)}
          aria-describedby={undefined}
          onEscapeKeyDown={onEscapeKeyDown}
          onOpenAutoFocus={focusWholeOverlay}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          <Dialog.Title className="sr-only">{accessibleTitle}</Dialog.Title>
          {hasHeader && <OverlayHeader {...header} onClose={onClose} />}
          <OverlayBody error={error}>{children}</OverlayBody>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** Keys reach the overlay, and no control of it looks chosen. */
export function focusWholeOverlay(event: Event): void {
  event.preventDefault();
  if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
}

/** Scrolls below the header and keeps short content in the middle. */
export function OverlayBody({ error, children }: { error?: OverlayError | undefined; children?: ReactNode }) {
  return (
    <div className="overlay-body">
      <div className="overlay-content">
        {error && <OverlayErrorBanner {...error} />}
        {children}
      </div>
    </div>
  );
}
