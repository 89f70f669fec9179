import { cx } from 'class-variance-authority';
import type { CSSProperties, ReactNode } from 'react';

export interface BadgeProps {
  tone?: 'success' | 'destructive' | undefined;
  className?: string | undefined;
  children: ReactNode;
}

/** One or two words about the thing beside it. */
export function Badge({ tone, className, children }: BadgeProps) {
  return <span className={cx('badge', tone && `badge-${tone}`, className)}>{children}</span>;
}

/** A label of a session, in its colour. */
export function LabelChip({ color, children }: { color?: string | undefined; children: ReactNode }) {
  return (
    <span className="label-chip" style={labelStyle(color)}>
      {children}
    </span>
  );
}

export function ColorDot({ color }: { color?: string | undefined }) {
  return <span className="dot" style={labelStyle(color)} />;
}

function labelStyle(color: string | undefined): CSSProperties | undefined {
  return color ? { ['--label' as string]: color } : undefined;
}

/** Key caps, one for each text. */
export function Keys({ keys }: { keys: readonly string[] }) {
  return (
    <span className="inline-flex gap-1">
      {keys.map((key) => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  );
}
