import { ColumnHandle } from './ColumnHandle.tsx';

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
  return (
    <ColumnHandle
      className="sidebar-handle"
      style={{ left }}
      aria-valuenow={width}
      aria-valuemin={minWidth}
      aria-valuemax={maxWidth}
      keyStep={16}
      onMoveStart={() => (by) => onWidthChange(Math.min(Math.max(width + by, minWidth), maxWidth))}
    />
  );
}
