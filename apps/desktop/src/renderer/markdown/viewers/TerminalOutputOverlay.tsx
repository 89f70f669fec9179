import type { ResultOverlayProps } from './types.ts';

export type TerminalToolType = 'bash' | 'grep' | 'glob';

export interface TerminalOutputOverlayProps extends ResultOverlayProps {
  command: string;
  /** May carry colour codes. */
  output: string;
  exitCode?: number | undefined;
  toolType?: TerminalToolType | undefined;
  description?: string | undefined;
}

/**
 * A command with what it printed.
 * @contract
 */
export function TerminalOutputOverlay(_props: TerminalOutputOverlayProps) {
  return null;
}
