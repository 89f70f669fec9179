/** What every overlay of a result takes. */
export interface ResultOverlayProps {
  isOpen: boolean;
  onClose: () => void;
  /** The window's when absent. */
  theme?: 'light' | 'dark' | undefined;
  /** Fills its parent instead of lying above the chat. */
  embedded?: boolean | undefined;
  /** Message of what went wrong. */
  error?: string | undefined;
}
