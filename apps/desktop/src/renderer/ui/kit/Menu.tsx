/*
 * Builds menus that open from a button or with the right mouse button, from one set of items. Each
 * menu puts its Radix family into `PartsContext`, and the items take their parts from there, so
 * they work in both. A context menu also shares a map of shortcut keys: items enter themselves
 * while mounted, and a key press in the menu looks up and runs the entry. Items need one of the
 * two menus around them.
 */
import { cx } from 'class-variance-authority';
import { Check, ChevronRight } from 'lucide-react';
import { DropdownMenu, ContextMenu as RadixContextMenu } from 'radix-ui';
import {
  createContext,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useState,
} from 'react';
import { keepTakenFocus } from '../focus/return-focus.ts';
import { useRadixLayer } from '../layers/use-layer.ts';
import { useOpenState } from './open-state.ts';

/** The same items serve a menu under a button and one under the pointer. */
const PartsContext = createContext<typeof DropdownMenu | typeof RadixContextMenu>(DropdownMenu);

/** Keys that run an item of an open context menu; null in other menus. */
const ShortcutsContext = createContext<Map<string, () => void> | null>(null);

/**
 * Leave `open` out for a menu that nobody else controls.
 */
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
  // Radix and the Escape handler close the menu through the same `setOpen`, so an owner that
  // passes `onOpenChange` has one place to listen.
  const [isOpen, setOpen] = useOpenState(state.open, state.onOpenChange);
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  // `keepTakenFocus` decides about the focus on closing unless the caller passes a handler, which
  // then replaces it.
  return (
    <DropdownMenu.Root open={isOpen} onOpenChange={setOpen}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          data-slot="dropdown-menu-content"
          className={cx('menu menu-list', className)}
          side={side ?? 'bottom'}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
          onCloseAutoFocus={onCloseAutoFocus ?? keepTakenFocus}
        >
          <PartsContext value={DropdownMenu}>{children}</PartsContext>
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

/**
 * The roles are turned round from `Menu`: the children are the thing clicked, and the items come
 * in `menu`.
 */
export interface ContextMenuProps {
  /** Same as the children of a `Menu`. */
  menu: ReactNode;
  className?: string | undefined;
  /** What is clicked with the right button: one element that takes a ref. */
  children: ReactElement;
}

export function ContextMenu({ menu, className, children }: ContextMenuProps) {
  const [isOpen, setOpen] = useOpenState();
  // One map for the life of the component. Items change it in place, which causes no render; it is
  // read only when a key is pressed.
  const [shortcuts] = useState(() => new Map<string, () => void>());
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  const runShortcut = (event: KeyboardEvent<HTMLElement>) => {
    // The pressed key is put in lower case, so items must give their `shortcut` in lower case: `d`
    // then answers to both D and Shift+D.
    const run = shortcuts.get(event.key.toLowerCase());
    // React passes events up from a submenu although its elements lie elsewhere in the page, so
    // only the DOM can tell whose key it was.
    const isOwn = event.target instanceof Node && event.currentTarget.contains(event.target);
    // In a menu that opens from this one, letters look for its own items.
    if (!run || !isOwn || event.metaKey || event.ctrlKey || event.altKey) return;
    // Radix skips its own key handling for a prevented event; otherwise the letter would also
    // start its search for an item by name.
    event.preventDefault();
    // A shortcut goes past the item's own selection, which would have closed the menu, so it is
    // closed here.
    setOpen(false);
    run();
  };
  return (
    <RadixContextMenu.Root open={isOpen} onOpenChange={setOpen}>
      <RadixContextMenu.Trigger asChild>{children}</RadixContextMenu.Trigger>
      <RadixContextMenu.Portal>
        <RadixContextMenu.Content
          data-slot="context-menu-content"
          className={cx('menu menu-list', className)}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
          onCloseAutoFocus={keepTakenFocus}
          onKeyDown={runShortcut}
        >
          <ShortcutsContext value={shortcuts}>
            <PartsContext value={RadixContextMenu}>{menu}</PartsContext>
          </ShortcutsContext>
        </RadixContextMenu.Content>
      </RadixContextMenu.Portal>
    </RadixContextMenu.Root>
  );
}

/**
 * What ordinary items, check items and submenus have in common.
 */
interface ItemProps {
  icon?: ReactNode;
  /** Second line. */
  description?: ReactNode;
  disabled?: boolean | undefined;
  children: ReactNode;
}

/**
 * `keys` is only shown, and something else must listen for it. `shortcut` is both shown and
 * handled here, but only in a context menu.
 */
export interface MenuItemProps extends ItemProps {
  /** Keys that do the same. */
  keys?: string | undefined;
  /** One key that does the same while a context menu is open. */
  shortcut?: string | undefined;
  isDanger?: boolean | undefined;
  /** Keep the menu open with `event.preventDefault()`. */
  onSelect?: ((event: Event) => void) | undefined;
}

export function MenuItem({ icon, description, isDanger, disabled, onSelect, children, ...props }: MenuItemProps) {
  const { Item } = useContext(PartsContext);
  const shortcuts = useContext(ShortcutsContext);
  // Undefined in a menu under a button and for a disabled item, which thus neither shows the key
  // nor reacts to it.
  const shortcut = shortcuts && !disabled ? props.shortcut : undefined;
  // Calls the `onSelect` of the latest render, so a new handler needs no new entry in the map. The
  // event is made here, and the menu is already closing: preventing its default doesn't keep it
  // open.
  const select = useEffectEvent(() => onSelect?.(new Event('select')));
  useEffect(() => {
    if (!shortcuts || !shortcut) return;
    // A new function for each run of the effect, so that the clean-up can recognise its own entry.
    const run = () => select();
    shortcuts.set(shortcut, run);
    return () => {
      // If two items use the same key, the later entry wins. The earlier item must not remove it
      // when it goes.
      if (shortcuts.get(shortcut) === run) shortcuts.delete(shortcut);
    };
  }, [shortcuts, shortcut]);
  // Screen readers get the key from `aria-keyshortcuts`, so the visible letter is hidden from
  // them.
  return (
    <Item
      data-slot={shortcuts ? 'context-menu-item' : 'dropdown-menu-item'}
      className={cx('menu-item', isDanger && 'menu-item-danger')}
      disabled={disabled ?? false}
      {...(shortcut && { 'aria-keyshortcuts': shortcut })}
      {...(onSelect && { onSelect })}
    >
      {icon}
      <ItemText description={description}>{children}</ItemText>
      {props.keys && <span className="keys">{props.keys}</span>}
      {shortcut && (
        <span className="keys" aria-hidden>
          {shortcut.toUpperCase()}
        </span>
      )}
    </Item>
  );
}

/**
 * The owner holds `checked`; a click only asks for the change through `onCheckedChange`.
 */
export interface MenuCheckItemProps extends ItemProps {
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  /** Keep the menu open with `event.preventDefault()`. */
  onSelect?: (event: Event) => void;
}

/** Shows a check mark at its right end. */
export function MenuCheckItem({ icon, description, disabled, children, ...state }: MenuCheckItemProps) {
  // `state` carries `checked` and both handlers to Radix unchanged. The indicator shows its check
  // mark only while the item is checked.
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

/**
 * `children` are the items of the submenu, and `label` is the text of the line that opens it.
 */
export interface SubMenuProps extends ItemProps {
  label: ReactNode;
}

export function SubMenu({ icon, label, description, disabled, children }: SubMenuProps) {
  // Radix parts work only under a root of their own family, so the submenu has to follow the menu
  // around it. Context reaches through the portal: items inside find the same parts and enter
  // their shortcuts in the same map.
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

/**
 * A heading takes no focus and can't be chosen, so the arrow keys pass over it.
 */
export function MenuHeading({ children }: { children: ReactNode }) {
  const { Label } = useContext(PartsContext);
  return <Label className="menu-heading">{children}</Label>;
}

export function MenuSeparator() {
  const { Separator } = useContext(PartsContext);
  return <Separator className="menu-rule" />;
}

/**
 * Keeps the label and its second line together in one element, between the icon and whatever
 * stands at the right end.
 */
function ItemText({ description, children }: Pick<ItemProps, 'description' | 'children'>) {
  return (
    <span className="menu-item-text">
      {children}
      {description && <small>{description}</small>}
    </span>
  );
}
