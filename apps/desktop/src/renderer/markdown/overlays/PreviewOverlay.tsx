/*
 * Chooses among three frames for the same header and body: a section within its parent, a modal
 * dialog, or the fullscreen overlay. `embedded` decides first, then `isOpen`, and last the
 * presentation taken from the context, which is fullscreen unless a provider says otherwise. Open
 * state stays with the owner, who learns of a close request through `onClose`.
 */
import { cx } from 'class-variance-authority';
import { createContext, type ReactNode, useContext } from 'react';
import { DialogFrame } from '../../ui/kit/Dialog.tsx';
import { FullscreenOverlay, focusWholeOverlay, OverlayBody } from './FullscreenOverlay.tsx';
import { type OverlayError, OverlayHeader, type OverlayHeaderFields } from './OverlayHeader.tsx';

/** Whether previews cover the window or stand in its middle. */
export const OverlayPresentationContext = createContext<'fullscreen' | 'modal'>('fullscreen');

export interface PreviewOverlayProps extends Omit<OverlayHeaderFields, 'copyContent'> {
  isOpen: boolean;
  onClose: () => void;
  error?: OverlayError | undefined;
  /** Fills its parent instead, and is always there. */
  embedded?: boolean | undefined;
  className?: string | undefined;
  children?: ReactNode;
}

/** Shows a file, diagram or result above the chat, or as a part of a panel. */
export function PreviewOverlay(props: PreviewOverlayProps) {
  const presentation = useContext(OverlayPresentationContext);
  const { isOpen, onClose, error, embedded, className, children, ...header } = props;
  // Comes before the check of `isOpen`, which an embedded preview ignores.
  if (embedded) {
    return (
      <section className={cx('embedded-overlay', className)}>
        <OverlayHeader {...header} onClose={onClose} />
        <OverlayBody error={error}>{children}</OverlayBody>
      </section>
    );
  }
  // Closing unmounts the frame with its children, so their state starts afresh next time. It also
  // runs the cleanup in the fullscreen frame that gives back the title-bar buttons.
  if (!isOpen) return null;
  if (presentation === 'modal') return <ModalOverlay {...props} />;
  return (
    <FullscreenOverlay
      {...header}
      isOpen
      onClose={onClose}
      error={error}
      className={className}
      accessibleTitle={accessibleTitle(header)}
    >
      {children}
    </FullscreenOverlay>
  );
}

/**
 * Rendered only while open. `isOpen` and `embedded` are taken out by name to keep them from
 * reaching the header through the rest object.
 */
function ModalOverlay({
  onClose,
  error,
  className,
  children,
  isOpen: _,
  embedded: __,
  ...header
}: PreviewOverlayProps) {
  return (
    <DialogFrame
      open
      onOpenChange={(open) => !open && onClose()}
      label={accessibleTitle(header)}
      className={cx('modal-overlay', className)}
      onOpenAutoFocus={focusWholeOverlay}
    >
      <OverlayHeader {...header} onClose={onClose} />
      <OverlayBody error={error}>{children}</OverlayBody>
    </DialogFrame>
  );
}

/**
 * Uses `||`, so an empty title falls through to the path, then to the badge's label.
 */
function accessibleTitle({ title, filePath, typeBadge }: OverlayHeaderFields): string {
  return title || filePath || typeBadge?.label || 'Overlay';
}
