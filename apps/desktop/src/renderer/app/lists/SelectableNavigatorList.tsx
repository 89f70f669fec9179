/*
 * Draws items of any type as rows, with keyboard and mouse handling from `useListNavigation`. That
 * hook knows only ids, so this component turns ids back into items for clicks and for the context
 * menu. One context menu surrounds the whole list, and its content follows the row that was last
 * right-clicked.
 */
import { type ComponentProps, type MouseEvent, type ReactNode, useRef, useState } from 'react';
import { useFocusZone } from '../../ui/focus/FocusZoneProvider.tsx';
import { ContextMenu } from '../../ui/kit/Menu.tsx';
import { findItemId, type SelectionStore, useListNavigation } from './use-list-navigation.ts';

export interface NavigatorRow {
  icon?: ReactNode;
  title: ReactNode;
  titleTrailing?: ReactNode;
  subtitle?: ReactNode;
  subtitleTrailing?: ReactNode;
  badges?: ReactNode;
  trailing?: ReactNode;
  /** Items of the context menu. */
  menu?: ReactNode;
  dataAttributes?: Readonly<Record<`data-${string}`, string>> | undefined;
}

export interface SelectableNavigatorListProps<Item> {
  items: readonly Item[];
  /**
   * Must be unique in the list: it is the React key, and a lookup takes the first item that
   * matches.
   */
  getId: (item: Item) => string;
  /**
   * Runs for each row on every render and again for the context menu, so it should be cheap and
   * have no side effects.
   */
  mapItem: (item: Item) => NavigatorRow;
  selection: SelectionStore;
  onItemClick: (item: Item) => void;
  /** The item whose details show. */
  selectedId: string | null;
  emptyState?: ReactNode;
  /** For the element around the rows, such as its `aria-label`. */
  containerProps?: ComponentProps<'ul'> | undefined;
}

/** The list of a navigator other than that of sessions. */
export function SelectableNavigatorList<Item>(props: SelectableNavigatorListProps<Item>) {
  const { items, getId, mapItem, selection, onItemClick, selectedId, emptyState, containerProps } = props;
  const list = useRef<HTMLUListElement>(null);
  // An id and not the item, so the menu is built from the current items and is empty once its item
  // has left.
  const [menuId, setMenuId] = useState<string | null>(null);
  const findItem = (id: string | null) => items.find((item) => getId(item) === id);
  const navigation = useListNavigation({
    ids: items.map(getId),
    selection,
    openId: selectedId,
    onOpen(id) {
      const item = findItem(id);
      if (item !== undefined) onItemClick(item);
    },
    listRef: list,
  });
  // The zone's element is there for an empty list too; `focusList` then finds no row and does
  // nothing.
  const zone = useFocusZone<HTMLDivElement>('navigator', navigation.focusList);
  const menuItem = findItem(menuId);
  // Notes whose menu to show. Beside the rows, on another control within a row or on a row without
  // a menu, the event is cancelled, which also keeps the browser's own menu away.
  const chooseMenu = (event: MouseEvent) => {
    const item = findItem(findItemId(event.target));
    if (item !== undefined && mapItem(item).menu) setMenuId(getId(item));
    else event.preventDefault();
  };
  // On the list, `containerProps` is spread first: the navigation's handlers, the class and
  // `onContextMenu` replace any of the same name.
  return (
    <div ref={zone} className="flex min-h-0 flex-1 flex-col">
      {items.length === 0 ? (
        emptyState
      ) : (
        <ContextMenu menu={menuItem !== undefined && mapItem(menuItem).menu}>
          <ul {...containerProps} {...navigation.listProps} ref={list} className="scroll" onContextMenu={chooseMenu}>
            {items.map((item) => (
              <Row key={getId(item)} row={mapItem(item)} rowProps={navigation.getRowProps(getId(item))} />
            ))}
          </ul>
        </ContextMenu>
      )}
    </div>
  );
}

function Row({
  row,
  rowProps,
}: {
  row: NavigatorRow;
  rowProps: ReturnType<ReturnType<typeof useListNavigation>['getRowProps']>;
}) {
  const hasLine = row.subtitle || row.subtitleTrailing || row.badges;
  return (
    <li className="session" {...row.dataAttributes} {...rowProps.row}>
      <span className="navigator-icon">{row.icon}</span>
      <span className="flex min-w-0 items-center gap-1">
        <button type="button" className="session-title" {...rowProps.button}>
          {row.title}
        </button>
        {row.titleTrailing}
      </span>
      <span className="text-tertiary">{row.trailing}</span>
      {hasLine && (
        <div className="session-line">
          <span className="truncate">{row.subtitle}</span>
          {row.badges}
          {row.subtitleTrailing}
        </div>
      )}
    </li>
  );
}
