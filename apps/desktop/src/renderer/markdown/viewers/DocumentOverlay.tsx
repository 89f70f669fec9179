import type { ReactNode } from 'react';
import type { OverlayTypeBadge } from '../overlays/OverlayHeader.tsx';

export interface DocumentOverlayProps {
  isOpen: boolean;
  onClose: () => void;
  /** Markdown. */
  content: string;
  variant?: 'response' | 'plan' | undefined;
  onOpenUrl?: ((url: string) => void) | undefined;
  onOpenFile?: ((path: string) => void) | undefined;
  filePath?: string | undefined;
  typeBadge?: OverlayTypeBadge | undefined;
  error?: string | undefined;
  /** Stands in the place of the rendered content: a view of it that takes annotations. */
  children?: ReactNode;
}

/**
 * A whole answer or plan to read.
 * @contract
 */
export function DocumentOverlay(_props: DocumentOverlayProps) {
  return null;
}
