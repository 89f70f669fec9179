import type { ReactElement } from 'react';
import type { EditConfig } from './edit-configs.ts';

export interface EditPopoverProps extends EditConfig {
  /** The button that opens it: one element that takes a ref. */
  trigger: ReactElement;
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined;
  align?: 'start' | 'center' | 'end' | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** Shows the agent's answer in the popover instead of opening the session. */
  inlineExecution?: boolean | undefined;
}

/**
 * Asks the agent to change a configuration: `<EditPopover trigger={…} {...getEditConfig('add-skill', rootPath)} />`.
 */
export function EditPopover({ trigger }: EditPopoverProps) {
  return trigger;
}
