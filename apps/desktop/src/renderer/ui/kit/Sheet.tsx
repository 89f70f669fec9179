import type { ReactNode } from 'react';
import { Drawer } from 'vaul';
import { useReturnFocus } from '../focus/return-focus.ts';
import { useRadixLayer } from '../layers/use-layer.ts';

export interface SheetProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  children: ReactNode;
}

/** Comes up from the lower edge of a narrow window, in place of a menu or popover. A swipe down closes it. */
export function Sheet({ open, onOpenChange, title, children }: SheetProps) {
  const onEscapeKeyDown = useRadixLayer(open, () => onOpenChange(false), 'radix-dialog');
  const onCloseAutoFocus = useReturnFocus(open);
  return (
    <Drawer.Root open={open} onOpenChange={onOpenChange}>
      <Drawer.Portal>
        <Drawer.Overlay className="scrim" />
        <Drawer.Content
          className="sheet"
          aria-describedby={undefined}
          onEscapeKeyDown={onEscapeKeyDown}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          <div className="sheet-handle" />
          <Drawer.Title>{title}</Drawer.Title>
          <div className="sheet-body">{children}</div>
        </Drawer.Content>
      </Drawer.Portal>
    </Drawer.Root>
  );
}
