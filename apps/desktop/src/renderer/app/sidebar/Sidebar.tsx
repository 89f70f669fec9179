/*
 * Lays out the new-session button, the main links and the footer links, and makes all link rows
 * behave as one tree for the keyboard. Focus is handled on the DOM rather than in state: rows are
 * found by `data-nav-id`, `updateTabStop` keeps one of them reachable by Tab, and `moveFocus`
 * handles the keys. The link data is needed beside the DOM to know which rows unfold and which row
 * is a parent.
 */
import { Plus } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect } from 'react';
import { useFocusZone } from '../../ui/focus/FocusZoneProvider.tsx';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Keys } from '../../ui/kit/Badge.tsx';
import { NavList } from './NavList.tsx';
import type { NavEntry, NavLink } from './nav-entries.ts';
import { SidebarContextMenu } from './SidebarContextMenu.tsx';

export interface SidebarProps {
  links: readonly NavEntry[];
  footerLinks?: readonly NavEntry[] | undefined;
  onNewSession: (inNewPanel: boolean) => void;
  /** The bar on top: application menu, workspace, and the button that hides the sidebar. */
  header?: ReactNode;
}

export function Sidebar({ links, footerLinks = [], onNewSession, header }: SidebarProps) {
  const t = useT();
  const keys = useHotkeys().getHotkeyDisplay('app.newChat');
  // Coming into the zone focuses the row that Tab would reach. `zone` is read when the callback
  // runs, after the assignment.
  const zone = useFocusZone<HTMLElement>('sidebar', () => getTabStop(zone.current)?.focus());
  // Tab reaches one row, the arrow keys all others.
  useEffect(() => updateTabStop(zone.current));
  return (
    <aside
      ref={zone}
      className="sidebar"
      data-focus-zone="sidebar"
      onFocus={({ target }) => updateTabStop(zone.current, target)}
      onKeyDown={(event) => moveFocus(event, findLinks([...links, ...footerLinks]))}
    >
      {header}
      <SidebarContextMenu
        actions={{ onNewSession: () => onNewSession(false), onNewSessionInPanel: () => onNewSession(true) }}
      >
        <button
          type="button"
          className="nav-item new-chat"
          data-tutorial="new-chat-button"
          onClick={(event) => onNewSession(event.metaKey || event.ctrlKey)}
        >
          <Plus />
          <span className="truncate">{t('shortcuts.action.newChat')}</span>
          {keys && (
            <span aria-hidden>
              <Keys keys={keys} />
            </span>
          )}
        </button>
      </SidebarContextMenu>
      <NavList links={links} className="scroll" />
      {footerLinks.length > 0 && (
        <>
          <div className="nav-rule" />
          <NavList links={footerLinks} className="flex-none" />
        </>
      )}
    </aside>
  );
}

/**
 * Rows come in document order across both lists. Children of a folded link aren't rendered, so
 * they are missing here.
 */
function getRows(sidebar: HTMLElement | null): HTMLElement[] {
  return [...(sidebar?.querySelectorAll<HTMLElement>('[data-nav-id]') ?? [])];
}

function getTabStop(sidebar: HTMLElement | null): HTMLElement | undefined {
  const rows = getRows(sidebar);
  // The fallback is for rows whose `tabIndex` hasn't been set; with no rows the result is
  // undefined.
  return rows.find((row) => row.tabIndex === 0) ?? rows[0];
}

function updateTabStop(sidebar: HTMLElement | null, focused: EventTarget | null = document.activeElement): void {
  const rows = getRows(sidebar);
  // The focused row comes first, then the current page, then the first row. Focus on something
  // else, such as the new-session button, makes the first search fail and the current page becomes
  // the stop.
  const stop = rows.find((row) => row === focused) ?? rows.find((row) => row.ariaCurrent) ?? rows[0];
  // Runs over all rows after every render, since new rows start with a button's default `tabIndex`
  // of 0 and would add further stops.
  for (const row of rows) row.tabIndex = row === stop ? 0 : -1;
}

/**
 * Includes the children of folded links, in contrast to `getRows`; separators and sections are
 * left out.
 */
function findLinks(entries: readonly NavEntry[]): NavLink[] {
  return entries.flatMap((entry) => (entry.type === 'link' ? [entry, ...findLinks(entry.items ?? [])] : []));
}

/** As in a tree: right unfolds and goes in, left folds and goes out. */
function moveFocus(event: KeyboardEvent<HTMLElement>, links: readonly NavLink[]): void {
  const rows = getRows(event.currentTarget);
  // Just the row button itself matches. A key pressed on the new-session button gives -1, so no
  // link is found and the key keeps its usual effect.
  const index = rows.findIndex((row) => row.isSameNode(event.target instanceof Node ? event.target : null));
  const link = links.find(({ id }) => id === rows[index]?.dataset.navId);
  if (!link || event.altKey || event.ctrlKey || event.metaKey) return;
  const isExpandable = (link.items?.length ?? 0) > 0;
  // Undefined for a link at the top level, where ArrowLeft on a folded row then finds nothing to
  // focus.
  const parentId = links.find(({ items }) => items?.some(({ id }) => id === link.id))?.id;
  const focus = (row: HTMLElement | undefined) => row?.focus();
  switch (event.key) {
    case 'ArrowDown':
      // Past the last row this is undefined and the focus stays; it doesn't wrap around.
      focus(rows[index + 1]);
      break;
    case 'ArrowUp':
      focus(rows[index - 1]);
      break;
    case 'Home':
      focus(rows[0]);
      break;
    case 'End':
      focus(rows.at(-1));
      break;
    case 'ArrowRight':
      // The first press unfolds and leaves the focus; the next one goes to the following row, now
      // the first link inside.
      if (isExpandable && !link.expanded) link.onToggle?.();
      else if (isExpandable) focus(rows[index + 1]);
      break;
    case 'ArrowLeft':
      if (isExpandable && link.expanded) link.onToggle?.();
      else focus(rows.find((row) => row.dataset.navId === parentId));
      break;
    default:
      return;
  }
  // Reached for the handled keys even if the focus didn't move, which keeps the list from
  // scrolling. Other keys have returned before.
  event.preventDefault();
}
