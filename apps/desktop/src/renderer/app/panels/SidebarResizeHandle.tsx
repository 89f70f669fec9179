import type { KeyboardEvent } from 'react';
import { useT } from '../../ui/i18n.ts';
import { usePointerGradient } from '../../ui/motion/pointer-gradient.ts';
import { dragColumns } from './drag-columns.ts';

const KEY_STEP = 16;

export interface SidebarResizeHandleProps {
  /** Where the border stands, in pixels from the window's left edge. */
  left: number;
  /** Width of the column that ends there. */
  width: number;
  minWidth: number;
  maxWidth: number;
  onWidthChange: (width: number) => void;
}

/** Lies over the right border of the sidebar or of the list. */
export function SidebarResizeHandle({ left, width, minWidth, maxWidth, onWidthChange }: SidebarResizeHandleProps) {
  const t = useT();
  const { ref, handlers, gradientStyle } = usePointerGradient();
  const resize = (next: number) => onWidthChange(Math.min(Math.max(next, minWidth), maxWidth));
  const onKeyDown = (event: KeyboardEvent) => {
    const by = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (by === undefined) return;
    event.preventDefault();
    resize(width + by);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      className="column-handle sidebar-handle"
      style={{ left }}
      role="separator"
      aria-orientation="vertical"
      aria-label={t('panels.resize')}
      aria-valuenow={width}
      aria-valuemin={minWidth}
      aria-valuemax={maxWidth}
      tabIndex={0}
      {...handlers}
      onMouseDown={(event) => {
        handlers.onMouseDown(event);
        dragColumns(event, (by) => resize(width + by));
      }}
      onKeyDown={onKeyDown}
    >
      <div ref={ref} className="column-grip" style={gradientStyle} />
    </div>
  );
}
