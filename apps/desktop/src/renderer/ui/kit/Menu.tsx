import { cx } from 'class-variance-authority';
import { Check, ChevronRight } from 'lucide-react';
import { DropdownMenu, ContextMenu as RadixContextMenu } from 'radix-ui';
import { createContext, type ReactElement, type ReactNode, useContext } from 'react';
import { useRadixLayer } from '../layers/use-layer.ts';
import { useOpenState } from './open-state.ts';

/** The same items serve a menu under a button and one under the pointer. */
const PartsContext = createContext<typeof DropdownMenu | typeof RadixContextMenu>(DropdownMenu);

export interface MenuProps {
  /** The button that opens it: one element that takes a ref. */
  trigger: ReactElement;
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined;
  align?: 'start' | 'center' | 'end' | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  className?: string | undefined;
  /** Prevent the default to keep the focus from going back to the button. */
  onCloseAutoFocus?: ((event: Event) => void) | undefined;
  /** `MenuItem`, `MenuCheckItem`, `SubMenu`, `MenuHeading` and `MenuSeparator`. */
  children: ReactNode;
}

export function Menu({ trigger, side, align = 'start', className, onCloseAutoFocus, children, ...state }: MenuProps) {
  const [isOpen, setOpen] = useOpenState(state.open, state.onOpenChange);
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  return (
    <DropdownMenu.Root open={isOpen} onOpenChange={setOpen}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          className={cx('menu menu-list', className)}
          side={side ?? 'bottom'}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
          {...(onCloseAutoFocus && { onCloseAutoFocus })}
        >
          <PartsContext value={DropdownMenu}>{children}</PartsContext>
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

export interface ContextMenuProps {
  /** Same as the children of a `Menu`. */
  menu: ReactNode;
  className?: string | undefined;
  /** What is clicked with the right button: one element that takes a ref. */
  children: ReactElement;
}

export function ContextMenu({ menu, className, children }: ContextMenuProps) {
  const [isOpen, setOpen] = useOpenState();
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  return (
    <RadixContextMenu.Root open={isOpen} onOpenChange={setOpen}>
      <RadixContextMenu.Trigger asChild>{children}</RadixContextMenu.Trigger>
      <RadixContextMenu.Portal>
        <RadixContextMenu.Content
          className={cx('menu menu-list', className)}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
        >
          <PartsContext value={RadixContextMenu}>{menu}</PartsContext>
        </RadixContextMenu.Content>
      </RadixContextMenu.Portal>
    </RadixContextMenu.Root>
  );
}

interface ItemProps {
  icon?: ReactNode;
  /** Second line. */
  description?: ReactNode;
  disabled?: boolean | undefined;
  children: ReactNode;
}

export interface MenuItemProps extends ItemProps {
  /** Keys that do the same. */
  keys?: string | undefined;
  isDanger?: boolean | undefined;
  /** Keep the menu open with `event.preventDefault()`. */
  onSelect?: ((event: Event) => void) | undefined;
}

export function MenuItem({ icon, description, keys, isDanger, disabled, onSelect, children }: MenuItemProps) {
  const { Item } = useContext(PartsContext);
  return (
    <Item
      className={cx('menu-item', isDanger && 'menu-item-danger')}
      disabled={disabled ?? false}
      {...(onSelect && { onSelect })}
    >
      {icon}
      <ItemText description={description}>{children}</ItemText>
      {keys && <span className="keys">{keys}</span>}
    </Item>
  );
}

export interface MenuCheckItemProps extends ItemProps {
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  /** Keep the menu open with `event.preventDefault()`. */
  onSelect?: (event: Event) => void;
}

/** Shows a check mark at its right end. */
export function MenuCheckItem({ icon, description, disabled, children, ...state }: MenuCheckItemProps) {
  const { CheckboxItem, ItemIndicator } = useContext(PartsContext);
  return (
    <CheckboxItem className="menu-item" disabled={disabled ?? false} {...state}>
      {icon}
      <ItemText description={description}>{children}</ItemText>
      <ItemIndicator>
        <Check />
      </ItemIndicator>
    </CheckboxItem>
  );
}

export interface SubMenuProps extends ItemProps {
  label: ReactNode;
}

export function SubMenu({ icon, label, description, disabled, children }: SubMenuProps) {
  const { Sub, SubTrigger, SubContent, Portal } = useContext(PartsContext);
  return (
    <Sub>
      <SubTrigger className="menu-item" disabled={disabled ?? false}>
        {icon}
        <ItemText description={description}>{label}</ItemText>
        <ChevronRight className="icon-small tone-quiet" />
      </SubTrigger>
      <Portal>
        <SubContent className="menu menu-list" sideOffset={6} alignOffset={-4} collisionPadding={8}>
          {children}
        </SubContent>
      </Portal>
    </Sub>
  );
}

/** @contract */
export function MenuHeading({ children }: { children: ReactNode }) {
  const { Label } = useContext(PartsContext);
  return <Label className="menu-heading">{children}</Label>;
}

export function MenuSeparator() {
  const { Separator } = useContext(PartsContext);
  return <Separator className="menu-rule" />;
}

function ItemText({ description, children }: Pick<ItemProps, 'description' | 'children'>) {
  return (
    <span className="menu-item-text">
      {children}
      {description && <small>{description}</small>}
    </span>
  );
}
