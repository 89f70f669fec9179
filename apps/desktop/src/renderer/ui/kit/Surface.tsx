import { cx } from 'class-variance-authority';
import { LoaderCircle, TriangleAlert } from 'lucide-react';
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';

/** A strip across the window or panel about its connection or state. */
export function Banner({
  isDanger,
  action,
  children,
}: {
  isDanger?: boolean;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div className={cx('banner', isDanger && 'banner-danger')} role={isDanger ? 'alert' : 'status'}>
      <TriangleAlert className={cx('icon-small', isDanger ? 'tone-destructive' : 'tone-info')} />
      <span className="fill truncate">{children}</span>
      {action}
    </div>
  );
}

export interface EmptyPanelProps {
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** A button with the way out. */
  action?: ReactNode;
}

/** Stands where a list or page has nothing to show. */
export function EmptyPanel({ icon, title, description, action }: EmptyPanelProps) {
  return (
    <div className="empty">
      {icon}
      <b>{title}</b>
      {description && <p>{description}</p>}
      {action}
    </div>
  );
}

/** A wheel with what it waits for. */
export function Progress({ children }: { children: ReactNode }) {
  return (
    <span className="inline-flex items-center gap-2 text-tertiary tabular-nums" role="status">
      <LoaderCircle className="spin tone-accent" />
      {children}
    </span>
  );
}

/** Holds the place of a line of text while it loads. */
export function Skeleton({ width, className }: { width?: CSSProperties['width']; className?: string }) {
  return <div className={cx('skeleton', className)} style={{ width }} aria-hidden="true" />;
}

const SKELETON_DELAY_MS = 200;
const SKELETON_STAY_MS = 400;

/** Whether to show that something loads: not before 200 ms, then for at least 400 ms, so that nothing flickers. */
export function useSkeleton(isLoading: boolean): boolean {
  const [isShown, setShown] = useState(false);
  const shownAt = useRef(0);
  useEffect(() => {
    if (isLoading === isShown) return;
    const wait = isLoading ? SKELETON_DELAY_MS : shownAt.current + SKELETON_STAY_MS - Date.now();
    const timer = setTimeout(() => {
      if (isLoading) shownAt.current = Date.now();
      setShown(isLoading);
    }, wait);
    return () => clearTimeout(timer);
  }, [isLoading, isShown]);
  return isShown;
}

/** One line of text whose end fades when it is cut. */
export function FadeOverflowText({ children, fadeWidth = 24 }: { children: ReactNode; fadeWidth?: number }) {
  const ref = useRef<HTMLSpanElement>(null);
  const [isCut, setCut] = useState(false);
  // After every render: the content may have changed.
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () => setCut(element.scrollWidth > element.clientWidth);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  });
  const maskImage = isCut ? `linear-gradient(to right, #000 calc(100% - ${fadeWidth}px), transparent)` : undefined;
  return (
    <span ref={ref} className="block min-w-0 overflow-hidden whitespace-nowrap" style={{ maskImage }}>
      {children}
    </span>
  );
}
