import type { LabelNode } from '@orvik/shared/labels/types';
import { cx } from 'class-variance-authority';
import { entityColorToCss } from '../../ui/theme/entity-color.ts';

const WIDTHS = { sm: 10, lg: 14 };

export interface LabelColorDotProps {
  label: Pick<LabelNode, 'color'>;
  /** `lg` for rows that are tapped. */
  size?: 'sm' | 'lg' | undefined;
  /** Marks a label that has others below it. */
  hasChildren?: boolean | undefined;
  className?: string | undefined;
}

/** As wide as an icon, so that names line up below each other. */
export function LabelColorDot({ label, size = 'sm', hasChildren, className }: LabelColorDotProps) {
  const width = WIDTHS[size];
  const color = entityColorToCss(label.color);
  return (
    <span className={cx('inline-flex size-4 flex-none items-center justify-center', className)}>
      <svg width={width} height={width} opacity={color ? 1 : 0.4} aria-hidden="true">
        <circle cx={width / 2} cy={width / 2} r={width / 2 - 1} style={{ fill: color ?? 'currentColor' }} />
        {hasChildren && (
          <circle
            cx={width / 2}
            cy={width / 2}
            r={1}
            style={{ fill: `color-mix(in srgb, var(--surface-paper) 85%, ${color ?? 'currentColor'} 15%)` }}
          />
        )}
      </svg>
    </span>
  );
}
