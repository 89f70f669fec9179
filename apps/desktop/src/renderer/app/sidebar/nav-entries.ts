import type { ReactNode } from 'react';

/** What the sidebar lists. */
export type NavEntry = NavLink | { type: 'separator'; id: string } | { type: 'section'; id: string; title: string };

export interface NavLink {
  type: 'link';
  /** Such as "nav:state:todo". */
  id: string;
  title: string;
  /** How many there are, as text; "0" doesn't show. */
  label?: string | undefined;
  /** 16 px wide. */
  icon: ReactNode;
  isCurrent?: boolean | undefined;
  onClick: () => void;
  /** Stands in the tour of the window. */
  dataTutorial?: string | undefined;
  /** Entries below it; with them it can be unfolded. */
  items?: readonly NavEntry[] | undefined;
  expanded?: boolean | undefined;
  onToggle?: (() => void) | undefined;
  /** The entries below it, up to the first separator, can be put into another order. */
  sortable?: { onReorder: (ids: string[]) => void } | undefined;
  /** Shows while the pointer is on the row. */
  afterTitle?: ReactNode;
  contextMenu?: SidebarMenuActions | undefined;
}

/** The context menu of an entry offers what is given. */
export interface SidebarMenuActions {
  onNewSession?: (() => void) | undefined;
  onNewSessionInPanel?: (() => void) | undefined;
  onMarkAllRead?: (() => void) | undefined;
  onConfigureStatuses?: (() => void) | undefined;
  onAddLabel?: (() => void) | undefined;
  onConfigureLabels?: (() => void) | undefined;
  onConfigureViews?: (() => void) | undefined;
  onAddSource?: (() => void) | undefined;
  onAddSkill?: (() => void) | undefined;
  onAddAutomation?: (() => void) | undefined;
  onAddProject?: (() => void) | undefined;
  onDeleteLabel?: (() => void) | undefined;
  onDeleteView?: (() => void) | undefined;
}

/** "nav:state:todo" stands for the status "todo". */
export function getBareId(navId: string): string {
  return navId.slice(navId.lastIndexOf(':') + 1);
}

/** The order after an entry took another one's place. */
export function moveEntry(ids: readonly string[], id: string, to: number): string[] {
  const others = ids.filter((each) => each !== id);
  return [...others.slice(0, to), id, ...others.slice(to)];
}
