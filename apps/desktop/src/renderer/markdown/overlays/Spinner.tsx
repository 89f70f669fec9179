import { cx } from 'class-variance-authority';
import { type ReactNode, useEffect, useState } from 'react';
import { useT } from '../../ui/i18n.ts';

/** Nine squares, one text line high, that pulse one after the other. */
export function Spinner({ className }: { className?: string | undefined }) {
  const t = useT();
  return (
    <span className={cx('spinner', className)} role="status" aria-label={t('common.loading')}>
      {DELAYS.map((delay, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the squares never change places
        <i key={index} style={{ animationDelay: `${delay}s` }} />
      ))}
    </span>
  );
}

const DELAYS = [0.2, 0.3, 0.4, 0.1, 0.2, 0.3, 0, 0.1, 0.2];

export interface LoadingIndicatorProps {
  label?: ReactNode;
  /** A dot that stands still when false. */
  animated?: boolean | undefined;
  /** Since the indicator first showed, or since a time in milliseconds. */
  showElapsed?: boolean | number | undefined;
  className?: string | undefined;
  spinnerClassName?: string | undefined;
}

/** @contract */
export function LoadingIndicator(props: LoadingIndicatorProps) {
  const { label, animated = true, showElapsed = false, className, spinnerClassName } = props;
  return (
    <span className={cx('inline-flex items-center gap-2', className)}>
      {animated ? (
        <Spinner className={spinnerClassName} />
      ) : (
        <span className={spinnerClassName} aria-hidden="true">
          ●
        </span>
      )}
      {label && <span className="text-tertiary">{label}</span>}
      {showElapsed !== false && showElapsed !== 0 && <Elapsed since={showElapsed === true ? undefined : showElapsed} />}
    </span>
  );
}

function Elapsed({ since }: { since: number | undefined }) {
  const elapsed = useElapsed(since);
  return elapsed && <span className="text-tertiary tabular-nums">({elapsed})</span>;
}

/** How long it has been since a time, or since the component first showed. Null in the first second. */
export function useElapsed(since: number | undefined): string | null {
  const [shownAt] = useState(Date.now);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  const seconds = Math.floor((now - (since ?? shownAt)) / 1000);
  return seconds >= 1 ? formatSeconds(seconds) : null;
}

/** "42s", from a minute on "1:05". */
function formatSeconds(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
