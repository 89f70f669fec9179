import type { ReactElement, ReactNode } from 'react';
import { Drawer } from 'vaul';
import { useReturnFocus } from '../focus/return-focus.ts';
import { useRadixLayer } from '../layers/use-layer.ts';
import { useOpenState } from './open-state.ts';

export interface SheetProps {
  /** The button that opens it: one element that takes a ref. */
  trigger?: ReactElement;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  title: ReactNode;
  /** The focus goes back to where it was when absent. */
  onCloseAutoFocus?: ((event: Event) => void) | undefined;
  children: ReactNode;
}

/** Comes up from the lower edge of a narrow window, in place of a menu or popover. A swipe down closes it. */
export function Sheet({ trigger, title, onCloseAutoFocus, children, ...state }: SheetProps) {
  const [isOpen, setOpen] = useOpenState(state.open, state.onOpenChange);
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false), 'radix-dialog');
  const returnFocus = useReturnFocus(isOpen);
  return (
    <Drawer.Root open={isOpen} onOpenChange={setOpen}>
      {trigger && <Drawer.Trigger asChild>{trigger}</Drawer.Trigger>}
      <Drawer.Portal>
        <Drawer.Overlay className="scrim" />
        <Drawer.Content
          className="sheet"
          aria-describedby={undefined}
          onEscapeKeyDown={onEscapeKeyDown}
          onCloseAutoFocus={onCloseAutoFocus ?? returnFocus}
        >
          <div className="sheet-handle" />
          <Drawer.Title>{title}</Drawer.Title>
          <div className="sheet-body">{children}</div>
        </Drawer.Content>
      </Drawer.Portal>
    </Drawer.Root>
  );
}
