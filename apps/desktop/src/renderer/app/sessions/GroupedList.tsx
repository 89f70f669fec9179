import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ComponentProps, Fragment, type ReactNode, type Ref } from 'react';
import { useT } from '../../ui/i18n.ts';
import { ContextMenu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';

export interface ListGroup<Item> {
  key: string;
  label: string;
  items: readonly Item[];
  /** Absent: as the list decides, which folds groups when it has `onToggleCollapse`. */
  collapsible?: boolean | undefined;
  /** How many items the group has while it is folded; null where its label says it. */
  collapsedCount?: number | null | undefined;
}

export interface GroupedListProps<Item> extends FoldingProps {
  /** One of the two. */
  items?: readonly Item[] | undefined;
  groups?: readonly ListGroup<Item>[] | undefined;
  /** An `<li>`. The index counts over all groups, `isFirst` is the first of its group. */
  renderItem: (item: Item, index: number, isFirst: boolean) => ReactNode;
  getKey: (item: Item) => string;
  /** Stands in place of the list when there is nothing in it. */
  emptyState?: ReactNode;
  header?: ReactNode;
  /** Below the last row, scrolling with it. */
  footer?: ReactNode;
  /** Around everything. */
  containerRef?: Ref<HTMLDivElement> | undefined;
  /** The part that scrolls. */
  viewportRef?: Ref<HTMLDivElement> | undefined;
  /** For the part that scrolls: its `aria-label`, key and pointer handlers. */
  viewportProps?: Omit<ComponentProps<'div'>, 'ref' | 'children'> | undefined;
}

interface FoldingProps {
  collapsedGroups?: ReadonlySet<string> | undefined;
  onToggleCollapse?: ((key: string) => void) | undefined;
  onCollapseAll?: (() => void) | undefined;
  onExpandAll?: (() => void) | undefined;
}

/** The rows of a navigator, perhaps under headings that fold them. */
export function GroupedList<Item>(props: GroupedListProps<Item>) {
  const { items = [], groups = [], renderItem, getKey, emptyState, header, footer, viewportProps } = props;
  const isEmpty = items.length === 0 && groups.length === 0;
  let index = 0;
  const renderRows = (rows: readonly Item[]) => (
    <ul>
      {rows.map((item, position) => (
        <Fragment key={getKey(item)}>{renderItem(item, index++, position === 0)}</Fragment>
      ))}
    </ul>
  );
  return (
    <div ref={props.containerRef} className="flex min-h-0 flex-1 flex-col">
      {header}
      {isEmpty && emptyState ? (
        emptyState
      ) : (
        <div {...viewportProps} ref={props.viewportRef} className="scroll">
          {groups.map((group) => {
            const isCollapsed = props.collapsedGroups?.has(group.key) ?? false;
            return (
              <section key={group.key} aria-label={group.label}>
                <GroupHeading {...props} group={group} isCollapsed={isCollapsed} />
                {!isCollapsed && renderRows(group.items)}
              </section>
            );
          })}
          {items.length > 0 && renderRows(items)}
          {footer}
        </div>
      )}
    </div>
  );
}

function GroupHeading<Item>({
  group,
  isCollapsed,
  ...folding
}: FoldingProps & { group: ListGroup<Item>; isCollapsed: boolean }) {
  const { key, label, items, collapsible = true, collapsedCount } = group;
  const { onToggleCollapse, onCollapseAll, onExpandAll } = folding;
  if (!collapsible || !onToggleCollapse) return <div className="group-header">{label}</div>;
  return (
    <ListGroupHeader
      label={label}
      isCollapsed={isCollapsed}
      itemCount={collapsedCount === undefined ? items.length : collapsedCount}
      onToggle={() => onToggleCollapse(key)}
      onCollapseAll={onCollapseAll}
      onExpandAll={onExpandAll}
    />
  );
}

interface ListGroupHeaderProps {
  label: string;
  isCollapsed: boolean;
  itemCount: number | null;
  onToggle: () => void;
  onCollapseAll?: (() => void) | undefined;
  onExpandAll?: (() => void) | undefined;
}

function ListGroupHeader(props: ListGroupHeaderProps) {
  const { label, isCollapsed, itemCount, onToggle, onCollapseAll, onExpandAll } = props;
  const t = useT();
  const Chevron = isCollapsed ? ChevronRight : ChevronDown;
  return (
    <ContextMenu
      menu={
        <>
          <MenuItem onSelect={onToggle}>{t(isCollapsed ? 'session.expandGroup' : 'session.collapseGroup')}</MenuItem>
          <MenuSeparator />
          <MenuItem onSelect={onCollapseAll}>{t('session.collapseAllGroups')}</MenuItem>
          <MenuItem onSelect={onExpandAll}>{t('session.expandAllGroups')}</MenuItem>
        </>
      }
    >
      <button
        type="button"
        className="group-header"
        data-slot="list-group-header"
        aria-expanded={!isCollapsed}
        onClick={onToggle}
      >
        <span className="truncate">{isCollapsed && itemCount !== null ? `${label} · ${itemCount}` : label}</span>
        <Chevron className="icon-tiny" />
      </button>
    </ContextMenu>
  );
}
