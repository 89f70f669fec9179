import { cx } from 'class-variance-authority';
import type { ComponentProps, KeyboardEvent, MouseEvent } from 'react';
import { useT } from '../../ui/i18n.ts';
import { usePointerGradient } from '../../ui/motion/pointer-gradient.ts';
import { dragColumns } from './drag-columns.ts';

export interface ColumnHandleProps extends ComponentProps<'div'> {
  'aria-valuenow': number;
  /** How far an arrow key moves the border, in pixels. */
  keyStep: number;
  /** Called as a move begins; what it returns is told how far the border has come, in pixels. */
  onMoveStart: (handle: HTMLElement) => (by: number) => void;
}

/** A border between two columns that the pointer and the arrow keys move. */
export function ColumnHandle({ keyStep, onMoveStart, className, ...props }: ColumnHandleProps) {
  const t = useT();
  const { ref, handlers, gradientStyle } = usePointerGradient();
  const onMouseDown = (event: MouseEvent<HTMLElement>) => {
    handlers.onMouseDown(event);
    dragColumns(event, onMoveStart(event.currentTarget));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const by = { ArrowLeft: -keyStep, ArrowRight: keyStep }[event.key];
    if (by === undefined) return;
    event.preventDefault();
    onMoveStart(event.currentTarget)(by);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      {...props}
      className={cx('column-handle', className)}
      role="separator"
      aria-orientation="vertical"
      aria-label={t('panels.resize')}
      aria-valuenow={props['aria-valuenow']}
      tabIndex={0}
      {...handlers}
      onMouseDown={onMouseDown}
      onKeyDown={onKeyDown}
    >
      <div ref={ref} className="column-grip" style={gradientStyle} />
    </div>
  );
}
