/*
 * Renders the sidebar's entries as nested lists, with `NavListEntry` calling back into a list for
 * the children of an expanded link. Children of a sortable link go to `SortableNavList`, which
 * supports dragging and Alt with the arrow keys; both end in its `move`. A new order is shown from
 * local state at once and reported through `onReorder`, until the ids in the props change.
 */
import { closestCenter, DndContext, DragOverlay, PointerSensor, useSensor, useSensors } from '@dnd-kit/core';
import { SortableContext, useSortable, verticalListSortingStrategy } from '@dnd-kit/sortable';
import { CSS } from '@dnd-kit/utilities';
import { cx } from 'class-variance-authority';
import { Fragment, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { NavItem } from './NavItem.tsx';
import { getBareId, moveEntry, type NavEntry, type NavLink } from './nav-entries.ts';

export interface NavListProps {
  links: readonly NavEntry[];
  depth?: number | undefined;
  className?: string | undefined;
}

export function NavList({ links, depth = 0, className }: NavListProps) {
  const t = useT();
  return (
    <nav
      aria-label={t(depth > 0 ? 'sidebar.subNavigation' : 'sidebar.mainNavigation')}
      className={cx(depth > 0 && 'nav-children', className)}
    >
      {links.map((entry, index) => (
        <NavListEntry key={entry.id} entry={entry} depth={depth} index={index} />
      ))}
    </nav>
  );
}

/**
 * Separators and section titles are drawn without a `NavItem`, so they carry no `data-nav-id` and
 * the arrow keys pass over them.
 */
function NavListEntry({ entry, depth, index }: { entry: NavEntry; depth: number; index: number }) {
  if (entry.type === 'separator') return <hr className="nav-gap" />;
  if (entry.type === 'section') return <div className="menu-heading">{entry.title}</div>;
  const { items = [], expanded, sortable } = entry;
  return (
    <>
      <NavItem link={entry} depth={depth} style={{ ['--index' as string]: index }} />
      {expanded &&
        items.length > 0 &&
        (sortable ? (
          <SortableNavList links={items} depth={depth + 1} onReorder={sortable.onReorder} />
        ) : (
          <NavList links={items} depth={depth + 1} />
        ))}
    </>
  );
}

interface SortableNavListProps {
  links: readonly NavEntry[];
  depth: number;
  onReorder: (ids: string[]) => void;
}

/** Moved so far with the button held, a row is dragged and not clicked. */
const DRAG_DISTANCE = 5;

/** The links before the first separator can be dragged, or moved with Alt and the arrow keys. */
function SortableNavList({ links, depth, onReorder }: SortableNavListProps) {
  const t = useT();
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: DRAG_DISTANCE } }));
  const [draggedId, setDraggedId] = useState<string | null>(null);
  // For links a, b, a separator and c, `end` is 2: a and b can be moved, while the separator and c
  // stay fixed below them. Without a separator `end` is -1 and every link can be moved.
  const end = links.findIndex(({ type }) => type === 'separator');
  const stored = links.slice(0, end === -1 ? links.length : end).filter((entry) => entry.type === 'link');
  // Drawn after the movable rows, with indexes that go on from `rows.length`.
  const fixed = end === -1 ? [] : links.slice(end);

  const storedIds = stored.map(({ id }) => id);
  // Until the server has answered, the list shows what the user did.
  const [moved, setMoved] = useState<{ from: string; ids: string[] } | null>(null);
  // A move holds as long as the props still have the order it started from. Moving c to the front
  // of a, b, c stores `from` as `a,b,c` and shows c, a, b; once the props bring any other list,
  // the two differ and the props win.
  const isPending = moved?.from === storedIds.join();
  const ids = isPending ? moved.ids : storedIds;
  // Looks the links up anew, so a changed title or count shows even while a move is pending.
  const rows = ids.flatMap((id) => stored.find((link) => link.id === id) ?? []);
  const move = (id: string, to: number) => {
    // Covers the first row moved up (-1), the last one moved down, a drop target that isn't among
    // the movable ids (-1 from `indexOf`) and a row dropped on its own place.
    if (to < 0 || to >= ids.length || ids.indexOf(id) === to) return;
    // Starts from the order on screen, so a second move made before the props change builds on the
    // first.
    const next = moveEntry(ids, id, to);
    setMoved({ from: storedIds.join(), ids: next });
    // The local state keeps the full ids, which must match `link.id`; the callback gets them
    // through `getBareId`.
    onReorder(next.map(getBareId));
  };
  const dragged = rows.find(({ id }) => id === draggedId);
  return (
    <nav aria-label={t('sidebar.subNavigation')} className="nav-children">
      <DndContext
        sensors={sensors}
        collisionDetection={closestCenter}
        onDragStart={({ active }) => setDraggedId(String(active.id))}
        onDragCancel={() => setDraggedId(null)}
        onDragEnd={({ active, over }) => {
          // Cleared even when the row is dropped over nothing, or the overlay would stay.
          setDraggedId(null);
          // The row takes the position that the row under it has in the shown order.
          if (over) move(String(active.id), ids.indexOf(String(over.id)));
        }}
      >
        <SortableContext items={ids} strategy={verticalListSortingStrategy}>
          {rows.map((link, index) => (
            <Fragment key={link.id}>
              <SortableNavItem link={link} depth={depth} index={index} onMove={(by) => move(link.id, index + by)} />
            </Fragment>
          ))}
        </SortableContext>
        <DragOverlay dropAnimation={null}>{dragged && <NavItem link={dragged} depth={depth} isOverlay />}</DragOverlay>
      </DndContext>
      {fixed.map((entry, index) => (
        <NavListEntry key={entry.id} entry={entry} depth={depth} index={rows.length + index} />
      ))}
    </nav>
  );
}

interface SortableNavItemProps {
  link: NavLink;
  depth: number;
  index: number;
  onMove: (by: 1 | -1) => void;
}

function SortableNavItem({ link, depth, index, onMove }: SortableNavItemProps) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: link.id });
  return (
    <NavItem
      ref={setNodeRef}
      link={link}
      depth={depth}
      className={cx(isDragging && 'nav-dragged')}
      style={{ transform: CSS.Translate.toString(transform), transition, ['--index' as string]: index }}
      {...listeners}
      onKeyDown={(event) => {
        // Other keys go on to the sidebar's own handler, which moves the focus. An Alt press that
        // moves the row is consumed here, also at the ends, where `move` does nothing.
        if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
        event.preventDefault();
        event.stopPropagation();
        onMove(event.key === 'ArrowUp' ? -1 : 1);
      }}
    />
  );
}
