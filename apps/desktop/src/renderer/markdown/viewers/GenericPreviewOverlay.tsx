import type { ResultOverlayProps } from './types.ts';

export interface GenericPreviewOverlayProps extends ResultOverlayProps {
  content: string;
  language?: string | undefined;
  title?: string | undefined;
  /** Shows two texts side by side instead of `content`. */
  diffMode?: boolean | undefined;
  originalContent?: string | undefined;
  modifiedContent?: string | undefined;
}

/**
 * Any text or code.
 * @contract
 */
export function GenericPreviewOverlay(_props: GenericPreviewOverlayProps) {
  return null;
}
