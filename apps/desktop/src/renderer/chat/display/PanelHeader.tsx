import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import { isMac } from '../../ui/platform.ts';

export interface PanelHeaderProps {
  title?: ReactNode;
  /** Beside the title. */
  badge?: ReactNode;
  /** Stands in the place of title and badge, such as a title with controls of its own. */
  titleRow?: ReactNode;
  /** Stands first; what the shell puts there when absent. */
  leadingAction?: ReactNode;
  centerButton?: ReactNode;
  /** Buttons at the right end. */
  actions?: ReactNode;
  /** Stands last; what the shell puts there when absent. */
  rightSidebarButton?: ReactNode;
  /** Keeps the place of the window's own buttons free; by default where the window has them at its upper left. */
  compensateForStoplight?: boolean | undefined;
}

/** The bar on top of a panel. Drags the window where it has no controls. */
export function PanelHeader(props: PanelHeaderProps) {
  const { title, badge, titleRow, centerButton, actions } = props;
  const shell = useAppShell();
  const isCompact = shell?.isCompactMode ?? false;
  const leadingAction = props.leadingAction ?? shell?.leadingAction;
  const rightSidebarButton = props.rightSidebarButton ?? shell?.rightSidebarButton;
  const { compensateForStoplight = isMac && isCompact } = props;
  const name = title && (
    <>
      <h1 className="truncate panel-title">{title}</h1>
      {badge}
    </>
  );
  return (
    <header
      className={cx('header', isCompact && !titleRow && 'header-centered')}
      data-inset={(compensateForStoplight && !leadingAction) || undefined}
    >
      <div className="header-start">{leadingAction}</div>
      <div className="header-title">{titleRow ?? name}</div>
      {centerButton}
      <div className="header-end">
        {actions}
        {rightSidebarButton}
      </div>
    </header>
  );
}
