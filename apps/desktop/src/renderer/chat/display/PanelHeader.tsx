import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';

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
  /** Keeps the place of the window's own buttons free where nothing else stands first. */
  compensateForStoplight?: boolean | undefined;
}

/** The bar on top of a panel. */
export function PanelHeader(props: PanelHeaderProps) {
  const { title, badge, titleRow, centerButton, actions, compensateForStoplight = false } = props;
  const shell = useAppShell();
  const leadingAction = props.leadingAction ?? shell?.leadingAction;
  const rightSidebarButton = props.rightSidebarButton ?? shell?.rightSidebarButton;
  const hasInset = compensateForStoplight && !leadingAction;
  const name = titleRow ?? (
    <>
      {title && <h1 className="truncate panel-title">{title}</h1>}
      {badge}
    </>
  );
  const controls = (
    <>
      {centerButton}
      {actions}
      {rightSidebarButton}
    </>
  );
  if (shell?.isCompactMode && !titleRow) {
    return (
      <header className="header header-centered">
        <div className={cx(hasInset && 'header-inset')}>{leadingAction}</div>
        <div>{name}</div>
        <div>{controls}</div>
      </header>
    );
  }
  return (
    <header className={cx('header', hasInset && 'header-inset')}>
      {leadingAction}
      {name}
      <span className="fill" />
      {controls}
    </header>
  );
}
