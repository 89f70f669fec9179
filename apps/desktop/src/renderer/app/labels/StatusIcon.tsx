/*
 * Draws a status as an icon, either one loaded for the workspace or a shape defined here. The hook
 * answers with the fallback kind until something else is loaded, so the shape for the id is seen
 * first and may be replaced on a later render.
 */
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { cx } from 'class-variance-authority';
import { createLucideIcon, type LucideIcon } from 'lucide-react';
import { EntityIcon } from '../../ui/icons/EntityIcon.tsx';
import { entityColorToCss } from '../../ui/theme/entity-color.ts';
import { useAppShell } from '../session/shell-context.ts';
import { useStatusIconValue } from './status-icons.ts';

export interface StatusIconProps {
  status: Pick<SessionStatusDef, 'id'> & Partial<SessionStatusDef>;
  /** Whose folder holds the icon; the window's own when absent. */
  workspaceId?: string | undefined;
  /** Pixels; 16 by default. */
  size?: number | undefined;
  className?: string | undefined;
}

/** The icon of a session's status, in the status's colour. Say the name beside it or on the button around it. */
export function StatusIcon({ status, workspaceId, size = 16, className }: StatusIconProps) {
  const shell = useAppShell();
  const icon = useStatusIconValue(workspaceId ?? shell?.activeWorkspaceId, status);
  const Shape = SHAPES[status.id] ?? Ring;
  const color = entityColorToCss(status.color);
  // What is closed steps back.
  const tone = cx(status.category === 'closed' && !color && 'closed', className);
  // Used in two places: alone, or handed to EntityIcon as its fallback. The span around a loaded
  // icon repeats the colour and size, so the space taken stays the same when one replaces the
  // other.
  const fallback = <Shape className={tone} style={{ color, width: size, height: size }} />;
  if (icon.kind === 'fallback') return fallback;
  return (
    <span className={cx('lucide inline-flex', tone)} style={{ color, width: size, height: size }}>
      <EntityIcon icon={icon} size={size} fallback={fallback} />
    </span>
  );
}

/**
 * With lucide's default stroke of 2, a radius of 9 reaches 10 units from the centre, as far as the
 * disc below, which has radius 10 and no stroke.
 */
const RING = ['circle', { cx: 12, cy: 12, r: 9, key: 'ring' }] as const;
const disc = ['circle', { cx: 12, cy: 12, r: 10, fill: 'currentColor', stroke: 'none', key: 'disc' }] as const;

/**
 * Spreading copies the readonly tuple into the mutable one that createLucideIcon expects.
 */
const Ring = createLucideIcon('status-todo', [[...RING]]);

/**
 * Keyed by status id. Later nodes are painted over earlier ones, so a mark has to follow its disc.
 */
const SHAPES: Readonly<Record<string, LucideIcon>> = {
  backlog: createLucideIcon('status-backlog', [
    ['circle', { cx: 12, cy: 12, r: 9, strokeDasharray: '6 5', key: 'ring' }],
  ]),
  'needs-review': createLucideIcon('status-review', [
    [...RING],
    ['circle', { cx: 12, cy: 12, r: 3, fill: 'currentColor', stroke: 'none', key: 'dot' }],
  ]),
  done: createLucideIcon('status-done', [[...disc], ['path', { d: 'M8 12l3 3 5-5', stroke: '#fff', key: 'mark' }]]),
  cancelled: createLucideIcon('status-cancelled', [
    [...disc],
    ['path', { d: 'M9 9l6 6M15 9l-6 6', stroke: '#fff', key: 'mark' }],
  ]),
};
