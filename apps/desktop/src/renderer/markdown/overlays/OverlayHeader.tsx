/*
 * Builds the bar at the top of overlays from small badges. The header turns its fields into badges
 * and actions and hands them to the bar, which places them in the middle and at the right end,
 * before the close button. A file path gets a badge with menus when the host of the window can
 * open or reveal files, and a plain one otherwise. The error banner is separate from the bar and
 * is placed by the overlay bodies.
 */
import { cx } from 'class-variance-authority';
import { ExternalLink, FolderSearch, X } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { ContextMenu, Menu, MenuItem } from '../../ui/kit/Menu.tsx';
import { usePlatformActions } from '../platform-actions.ts';
import { CopyButton } from './CopyButton.tsx';

export interface OverlayTypeBadge {
  icon?: ReactNode;
  label: string;
  variant?: OverlayBadgeVariant | undefined;
}

export type OverlayBadgeVariant = 'default' | 'gray' | 'blue' | 'purple' | 'green' | 'amber' | 'red';

/**
 * Spread as it is into the banner, so a field added here becomes a prop there.
 */
export interface OverlayError {
  label: string;
  message: string;
}

/** What the header of every overlay shows. */
export interface OverlayHeaderFields {
  typeBadge?: OverlayTypeBadge | undefined;
  /** Stands in the title's place. */
  filePath?: string | undefined;
  title?: string | undefined;
  /**
   * Makes the title a button. Has no effect while a non-empty `filePath` takes the title's place.
   */
  onTitleClick?: (() => void) | undefined;
  subtitle?: string | undefined;
  headerActions?: ReactNode;
  /** Adds a button that copies it, also when it is empty. */
  copyContent?: string | undefined;
}

export interface OverlayHeaderProps extends OverlayHeaderFields {
  /**
   * Without it the bar shows no close button.
   */
  onClose?: (() => void) | undefined;
}

export function OverlayHeader(props: OverlayHeaderProps) {
  const { onClose, typeBadge, filePath, title, onTitleClick, subtitle, headerActions, copyContent } = props;
  const t = useT();
  return (
    <OverlayHeaderBar
      height={48}
      onClose={onClose}
      rightActions={
        <>
          {copyContent !== undefined && <CopyButton content={copyContent} title={t('common.copyAll')} />}
          {headerActions}
        </>
      }
    >
      {typeBadge && <OverlayBadge {...typeBadge} />}
      {filePath ? (
        <FilePathBadge filePath={filePath} />
      ) : (
        title && <OverlayBadge label={title} onClick={onTitleClick} shrinkable />
      )}
      {subtitle && <OverlayBadge label={subtitle} />}
    </OverlayHeaderBar>
  );
}

/**
 * The bar knows nothing of titles or files, so it can also carry other content.
 */
export interface OverlayHeaderBarProps {
  /** Stands in the middle. */
  children?: ReactNode;
  onClose?: (() => void) | undefined;
  rightActions?: ReactNode;
  /**
   * In pixels. A `height` within `style` wins over it, because `style` is spread later.
   */
  height?: number | undefined;
  className?: string | undefined;
  style?: CSSProperties | undefined;
}

/** Drags the window where it has no controls; its left end stays free for the buttons of the window. */
export function OverlayHeaderBar(props: OverlayHeaderBarProps) {
  const { children, onClose, rightActions, height = 50, className, style } = props;
  const t = useT();
  return (
    <header className={cx('overlay-header', className)} style={{ height, ...style }}>
      <div className="overlay-header-center">{children}</div>
      <div className="overlay-header-actions">
        {rightActions}
        {onClose && (
          <IconButton label={t('common.closeEsc')} onClick={onClose}>
            <X />
          </IconButton>
        )}
      </div>
    </header>
  );
}

export interface OverlayBadgeProps extends OverlayTypeBadge {
  /** Makes it a button, which may shrink. */
  onClick?: (() => void) | undefined;
  /** Tooltip; the label when absent. */
  title?: string | undefined;
  className?: string | undefined;
  /**
   * Matters only without `onClick`, since the button form is marked as shrinkable in any case.
   */
  shrinkable?: boolean | undefined;
}

export function OverlayBadge(props: OverlayBadgeProps) {
  // The tooltip falls back to the label, so text cut off by truncation can still be read in full.
  const { icon, label, variant = 'default', onClick, title = label, className, shrinkable } = props;
  const content = (
    <>
      {icon}
      <span className="truncate">{label}</span>
    </>
  );
  const classes = cx('overlay-badge', className);
  // A badge without an action is a plain span and takes no keyboard focus. `|| undefined` leaves
  // the attribute out when false; React would otherwise write "false", which a selector for the
  // mere presence of the attribute still matches.
  if (!onClick) {
    return (
      <span className={classes} title={title} data-variant={variant} data-shrinkable={shrinkable || undefined}>
        {content}
      </span>
    );
  }
  return (
    <button type="button" className={classes} title={title} data-variant={variant} data-shrinkable onClick={onClick}>
      {content}
    </button>
  );
}

/** The path, and what the system can do with the file. */
export function FilePathBadge({ filePath }: { filePath: string }) {
  const t = useT();
  const { onOpenFileExternal, onRevealInFinder, fileManagerName = 'Finder' } = usePlatformActions();
  // Only the visible text is shortened; the tooltip and both actions get the full path.
  const label = shortenPath(filePath);
  // With neither action the menus would be empty, so the path becomes a badge that can't be
  // clicked.
  if (!onOpenFileExternal && !onRevealInFinder) return <OverlayBadge label={label} title={filePath} shrinkable />;
  // Shared by both menus below, so that a right click and a plain click offer the same actions.
  const items = (
    <>
      {onOpenFileExternal && (
        <MenuItem icon={<ExternalLink />} onSelect={() => onOpenFileExternal(filePath)}>
          {t('common.open')}
        </MenuItem>
      )}
      {onRevealInFinder && (
        <MenuItem icon={<FolderSearch />} onSelect={() => onRevealInFinder(filePath)}>
          {t('overlay.revealIn', { fileManager: fileManagerName })}
        </MenuItem>
      )}
    </>
  );
  return (
    <ContextMenu menu={items}>
      <span className="contents">
        <Menu
          align="center"
          trigger={
            <button type="button" className="overlay-badge" title={filePath} data-variant="default" data-shrinkable>
              <span className="truncate">{label}</span>
            </button>
          }
        >
          {items}
        </Menu>
      </span>
    </ContextMenu>
  );
}

/** Its last folders are what tells a path from others. */
function shortenPath(path: string): string {
  // Splits at both kinds of slash, so Windows paths work too. A leading slash yields an empty
  // first part, which counts.
  const parts = path.split(/[\\/]/);
  // Up to five parts stay as written: "/a/b/c/d" has five. "/a/b/c/d/e" has six and becomes
  // "…/b/c/d/e". A shortened path is joined with forward slashes, whatever it had before.
  return parts.length > 5 ? `…/${parts.slice(-4).join('/')}` : path;
}

export function OverlayErrorBanner({ label, message }: OverlayError) {
  return (
    <div className="overlay-error" role="alert">
      <b>{label}</b>
      <p>{message}</p>
    </div>
  );
}
