/*
 * Draws one sidebar row: a button for the link itself and, if it has children, a second button
 * that folds them. The row button carries `data-nav-id`, by which `Sidebar` finds the rows for its
 * keyboard focus. Everything the caller passes besides the link lands on the frame around both,
 * which is how a sortable row gets its ref, listeners and transform.
 */
import { cx } from 'class-variance-authority';
import { ChevronRight } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useT } from '../../ui/i18n.ts';
import type { NavLink } from './nav-entries.ts';
import { SidebarContextMenu } from './SidebarContextMenu.tsx';

export interface NavItemProps extends Omit<ComponentProps<'div'>, 'children'> {
  link: NavLink;
  /** How far down in the tree. */
  depth?: number | undefined;
  /** The copy that follows the pointer while the row is dragged. */
  isOverlay?: boolean | undefined;
}

/** A row of the sidebar. Other properties go to the element around it. */
export function NavItem({ link, depth = 0, isOverlay, className, ...frame }: NavItemProps) {
  const t = useT();
  const { id, title, label, icon, items, expanded, onToggle, afterTitle, contextMenu } = link;
  // An empty list of items counts as none, and the dragged copy can't be unfolded.
  const isExpandable = !isOverlay && items !== undefined && items.length > 0;
  // The overlay leaves out `data-nav-id`, or the same id would be found twice during a drag. A
  // label of `'0'` is text and so truthy, hence the explicit test that hides it.
  const row = (
    <button
      type="button"
      className="nav-item"
      data-nav-id={isOverlay ? undefined : id}
      data-tutorial={link.dataTutorial}
      aria-current={link.isCurrent ? 'page' : undefined}
      aria-expanded={isExpandable ? expanded : undefined}
      title={title}
      onClick={link.onClick}
    >
      <span className="nav-icon">{icon}</span>
      <span className="truncate">{title}</span>
      {afterTitle && <span className="nav-after">{afterTitle}</span>}
      {label && label !== '0' && <span className="count">{label}</span>}
    </button>
  );
  // The class and style are merged with the caller's instead of replacing them. The toggle stops
  // `pointerdown` from reaching the frame, whose drag listeners would otherwise see the press.
  return (
    <div
      {...frame}
      className={cx('nav-row', isOverlay && 'nav-overlay', className)}
      style={{ ...frame.style, ['--depth' as string]: depth }}
    >
      {contextMenu && !isOverlay ? <SidebarContextMenu actions={contextMenu}>{row}</SidebarContextMenu> : row}
      {isExpandable && (
        <button
          type="button"
          // The arrow keys do the same on the row itself.
          tabIndex={-1}
          className="nav-toggle"
          aria-label={t(expanded ? 'session.collapseGroup' : 'session.expandGroup')}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={onToggle}
        >
          <ChevronRight className={cx('icon-small', expanded && 'rotate-90')} />
        </button>
      )}
    </div>
  );
}
