import { Command, defaultFilter } from 'cmdk';
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useT } from '../i18n.ts';
import { useOpenState } from './open-state.ts';
import { Popover, type PopoverProps } from './Popover.tsx';

export interface PickerItem {
  id: string;
  /** Also what the search goes through. */
  label: string;
  icon?: ReactNode;
  description?: ReactNode;
  /** Further words by which the search finds it. */
  keywords?: string[] | undefined;
  disabled?: boolean | undefined;
  /** A control of its own at the right end. */
  trailing?: ReactNode;
  /** Name by which the guided tour finds the row. */
  tutorialId?: string | undefined;
}

export interface PickerGroup {
  heading?: string | undefined;
  items: readonly PickerItem[];
}

export interface PickerListProps {
  /** Names the list and its search field. */
  'aria-label'?: string | undefined;
  groups: readonly PickerGroup[];
  /** These have a check mark. */
  selectedIds?: readonly string[] | undefined;
  onSelect: (id: string) => void;
  /** Called for the item under the pointer or the arrow keys. */
  onHover?: ((id: string) => void) | undefined;
  searchPlaceholder?: string | undefined;
  /** For a few items: no search field in sight, though the letters still find them. */
  isSearchHidden?: boolean | undefined;
  emptyText?: ReactNode;
  /** Stays below the list, such as a hint with key caps. */
  footer?: ReactNode;
}

/** A list with a search field; the arrow keys move in it while the field has the focus. */
export function PickerList(props: PickerListProps) {
  const { groups, selectedIds = [], onSelect, onHover, searchPlaceholder, isSearchHidden, emptyText, footer } = props;
  const t = useT();
  const label = props['aria-label'] ?? searchPlaceholder ?? t('common.search');
  return (
    <Command
      loop
      label={label}
      defaultValue={selectedIds[0] ?? ''}
      {...(onHover && { onValueChange: onHover })}
      filter={(_id, search, keywords = []) => defaultFilter(keywords.join(' '), search)}
    >
      <Command.Input
        className={isSearchHidden ? 'sr-only' : 'menu-search'}
        placeholder={searchPlaceholder ?? t('common.search')}
      />
      {!isSearchHidden && <div className="menu-rule" />}
      <Command.List className="menu-list" label={label}>
        {emptyText && <Command.Empty className="menu-empty">{emptyText}</Command.Empty>}
        {groups.map(({ heading, items }, index) => (
          <Command.Group key={heading ?? index} heading={heading && <span className="menu-heading">{heading}</span>}>
            {items.map((item) => (
              <Command.Item
                key={item.id}
                className="menu-item"
                data-tutorial={item.tutorialId}
                value={item.id}
                keywords={[item.label, ...(item.keywords ?? [])]}
                disabled={item.disabled ?? false}
                onSelect={() => onSelect(item.id)}
              >
                {item.icon}
                <span className="menu-item-text">
                  {item.label}
                  {item.description && <small>{item.description}</small>}
                </span>
                {item.trailing}
                {selectedIds.includes(item.id) && <Check />}
              </Command.Item>
            ))}
          </Command.Group>
        ))}
      </Command.List>
      {footer && (
        <>
          <div className="menu-rule" />
          <footer>{footer}</footer>
        </>
      )}
    </Command>
  );
}

export interface PickerProps
  extends PickerListProps,
    Pick<PopoverProps, 'trigger' | 'side' | 'align' | 'open' | 'onOpenChange' | 'aria-label'> {
  /** Choosing leaves the list open, for several choices. */
  staysOpen?: boolean | undefined;
}

/** A `PickerList` under a button. */
export function Picker({ trigger, side, align, open, onOpenChange, staysOpen, ...list }: PickerProps) {
  const [isOpen, setOpen] = useOpenState(open, onOpenChange);
  return (
    <Popover
      {...{ trigger, side, align }}
      open={isOpen}
      onOpenChange={setOpen}
      className="menu w-72 min-w-(--radix-popover-trigger-width)"
      aria-label={list['aria-label']}
    >
      <PickerList
        {...list}
        onSelect={(id) => {
          if (!staysOpen) setOpen(false);
          list.onSelect(id);
        }}
      />
    </Popover>
  );
}
