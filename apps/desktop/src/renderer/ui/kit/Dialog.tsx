import { cx } from 'class-variance-authority';
import { Dialog as Radix } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { useReturnFocus } from '../focus/return-focus.ts';
import { useT } from '../i18n.ts';
import { useRadixLayer } from '../layers/use-layer.ts';
import { Button } from './Button.tsx';

export interface DialogProps {
  open: boolean;
  /** Escape, a click beside the dialog, or its owner's buttons. */
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  /** Before the title; give it a tone when the dialog warns. */
  icon?: ReactNode;
  /** Buttons, the one that acts last. */
  footer?: ReactNode;
  isWide?: boolean | undefined;
  className?: string | undefined;
  /** Where the focus goes first; by default to the first control. */
  onOpenAutoFocus?: ComponentProps<typeof Radix.Content>['onOpenAutoFocus'];
  /** Something inside is the library's description, which screen readers read with the title. */
  isDescribed?: boolean | undefined;
  children?: ReactNode;
}

/** Takes over the window until it is answered. */
export function Dialog(props: DialogProps) {
  const { title, icon, footer, isWide, className, children, ...frame } = props;
  return (
    <DialogFrame {...frame} className={cx('dialog', isWide && 'dialog-wide', className)}>
      <header data-slot="dialog-header">
        <Radix.Title data-slot="dialog-title">
          {icon}
          {title}
        </Radix.Title>
      </header>
      {children}
      {footer && <footer data-slot="dialog-footer">{footer}</footer>}
    </DialogFrame>
  );
}

export interface DialogFrameProps
  extends Pick<DialogProps, 'open' | 'onOpenChange' | 'onOpenAutoFocus' | 'isDescribed'> {
  /** For screen readers, where no title shows. */
  label?: string;
  /** Leaves nothing of the window in sight. */
  isFullscreen?: boolean;
  className: string;
  children: ReactNode;
}

/** What every dialog does, without a look of its own: one Escape closes it, and the focus goes back. */
export function DialogFrame(props: DialogFrameProps) {
  const { open, onOpenChange, onOpenAutoFocus, isDescribed, label, isFullscreen, className, children } = props;
  const onEscapeKeyDown = useRadixLayer(open, () => onOpenChange(false), 'radix-dialog');
  const onCloseAutoFocus = useReturnFocus(open);
  const content = (
    <Radix.Content
      className={className}
      {...(!isDescribed && { 'aria-describedby': undefined })}
      onEscapeKeyDown={onEscapeKeyDown}
      onCloseAutoFocus={onCloseAutoFocus}
      {...(onOpenAutoFocus && { onOpenAutoFocus })}
    >
      {label && <Radix.Title className="sr-only">{label}</Radix.Title>}
      {children}
    </Radix.Content>
  );
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        {isFullscreen ? (
          content
        ) : (
          <Radix.Overlay className="scrim" data-slot="dialog-overlay">
            {content}
          </Radix.Overlay>
        )}
      </Radix.Portal>
    </Radix.Root>
  );
}

export interface ConfirmDialogProps extends Omit<DialogProps, 'footer' | 'isDescribed'> {
  confirmLabel: ReactNode;
  onConfirm: () => void;
  /** What is confirmed destroys something. */
  isDanger?: boolean | undefined;
  isLoading?: boolean | undefined;
  disabled?: boolean | undefined;
}

/** Asks before something happens. The owner closes it after `onConfirm`. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { confirmLabel, onConfirm, isDanger, isLoading = false, disabled, children, ...dialog } = props;
  const t = useT();
  return (
    <Dialog
      {...dialog}
      isDescribed
      footer={
        <>
          <Button onClick={() => dialog.onOpenChange(false)}>{t('common.cancel')}</Button>
          <Button
            variant={isDanger ? 'danger' : 'primary'}
            isLoading={isLoading}
            disabled={disabled}
            onClick={onConfirm}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      <Radix.Description asChild>
        <div data-slot="dialog-description">{children}</div>
      </Radix.Description>
    </Dialog>
  );
}
