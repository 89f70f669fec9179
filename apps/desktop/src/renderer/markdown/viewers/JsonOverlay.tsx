import type { ResultOverlayProps } from './types.ts';

export interface JsonOverlayProps extends ResultOverlayProps {
  /** A value, or a JSON text. */
  data: unknown;
  filePath?: string | undefined;
  /** "JSON" when absent. */
  title?: string | undefined;
}

/** @contract */
export function JsonOverlay(_props: JsonOverlayProps) {
  return null;
}
