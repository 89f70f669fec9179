import { cx } from 'class-variance-authority';
import { Dialog } from 'radix-ui';
import { createContext, type ReactNode, useContext } from 'react';
import { useReturnFocus } from '../../ui/focus/return-focus.ts';
import { useRadixLayer } from '../../ui/layers/use-layer.ts';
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
  if (embedded) {
    return (
      <section className={cx('embedded-overlay', className)}>
        <OverlayHeader {...header} onClose={onClose} />
        <OverlayBody error={error}>{children}</OverlayBody>
      </section>
    );
  }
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

function ModalOverlay({
  onClose,
  error,
  className,
  children,
  isOpen: _,
  embedded: __,
  ...header
}: PreviewOverlayProps) {
  const onEscapeKeyDown = useRadixLayer(true, onClose, 'radix-dialog');
  const onCloseAutoFocus = useReturnFocus(true);
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="scrim">
          <Dialog.Content
            className={cx('modal-overlay', className)}
            aria-describedby={undefined}
            onEscapeKeyDown={onEscapeKeyDown}
            onOpenAutoFocus={focusWholeOverlay}
            onCloseAutoFocus={onCloseAutoFocus}
          >
            <Dialog.Title className="sr-only">{accessibleTitle(header)}</Dialog.Title>
            <OverlayHeader {...header} onClose={onClose} />
            <OverlayBody error={error}>{children}</OverlayBody>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function accessibleTitle({ title, filePath, typeBadge }: OverlayHeaderFields): string {
  return title || filePath || typeBadge?.label || 'Overlay';
}
