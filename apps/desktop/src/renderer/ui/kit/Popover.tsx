import { cx } from 'class-variance-authority';
import { Popover as Radix } from 'radix-ui';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { useRadixLayer } from '../layers/use-layer.ts';
import { useOpenState } from './open-state.ts';

export interface PopoverProps {
  /** The button that opens it: one element that takes a ref. */
  trigger: ReactElement;
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined;
  align?: 'start' | 'center' | 'end' | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** Replaces the padding and width of the sheet. */
  className?: string | undefined;
  onOpenAutoFocus?: ComponentProps<typeof Radix.Content>['onOpenAutoFocus'];
  onCloseAutoFocus?: ComponentProps<typeof Radix.Content>['onCloseAutoFocus'];
  'aria-label'?: string | undefined;
  children: ReactNode;
}

/** Any content above the page, tied to a button. For a list of commands take a `Menu`, for a choice a `Picker`. */
export function Popover(props: PopoverProps) {
  const { trigger, side, align, className, onOpenAutoFocus, onCloseAutoFocus, children } = props;
  const [isOpen, setOpen] = useOpenState(props.open, props.onOpenChange);
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  return (
    <Radix.Root open={isOpen} onOpenChange={setOpen}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={cx('popover', className)}
          side={side ?? 'bottom'}
          align={align ?? 'start'}
          sideOffset={4}
          collisionPadding={8}
          aria-label={props['aria-label']}
          onEscapeKeyDown={onEscapeKeyDown}
          onFocusOutside={(event) => {
            // A dialog or menu that it opened lies above it.
            if (event.target instanceof Element && event.target.closest('.scrim, .sheet, .menu'))
              event.preventDefault();
          }}
          {...(onOpenAutoFocus && { onOpenAutoFocus })}
          {...(onCloseAutoFocus && { onCloseAutoFocus })}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
