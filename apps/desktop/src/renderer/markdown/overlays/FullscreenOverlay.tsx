/*
 * Renders a dialog over the whole window, with an optional header above a scrolling body. While it
 * is open, a shared hook keeps the window's title-bar buttons hidden. The dialog's own close
 * request and the header's button both end in `onClose`; the overlay stays until the owner passes
 * `isOpen` as false. The focus handler and the body are exported, so that other overlays can
 * behave alike.
 */
import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';
import { DialogFrame } from '../../ui/kit/Dialog.tsx';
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
  useHiddenTitleBarButtons(isOpen);
  const { typeBadge, filePath, title, subtitle, headerActions, copyContent } = header;
  // With none of these there is no bar, and so no close button either; closing then rests on the
  // dialog's own request.
  const hasHeader = Boolean(typeBadge || filePath || title || subtitle || headerActions || copyContent);
  return (
    <DialogFrame
      isFullscreen
      open={isOpen}
      onOpenChange={(open) => !open && onClose()}
      label={accessibleTitle}
      className={cx('fullscreen-overlay fullscreen-overlay-background', className)}
      onOpenAutoFocus={focusWholeOverlay}
    >
      {hasHeader && <OverlayHeader {...header} onClose={onClose} />}
      <OverlayBody error={error}>{children}</OverlayBody>
    </DialogFrame>
  );
}

/** Keys reach the overlay, and no control of it looks chosen. */
export function focusWholeOverlay(event: Event): void {
  // Cancels the default focus move, which would otherwise compete with the focus set on the
  // container below.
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
