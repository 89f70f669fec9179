import { useState } from 'react';

/** What had the focus last, menus apart: their items are gone when the dialog that they open closes. */
let lastFocused: HTMLElement | null = null;

export const getLastFocused = (): HTMLElement | null => lastFocused;

/** Returns the function that stops it. One in each window. */
export function trackFocus(): () => void {
  const onFocusIn = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && !target.closest('[role=menu]')) lastFocused = target;
  };
  document.addEventListener('focusin', onFocusIn);
  return () => document.removeEventListener('focusin', onFocusIn);
}

/** The handler for a dialog's `onCloseAutoFocus`: the focus goes back to where it was before the dialog opened. */
export function useReturnFocus(isOpen: boolean): (event: Event) => void {
  const [opener, setOpener] = useState({ isOpen: false, element: lastFocused });
  // In the render: once the dialog is there, it has the focus.
  if (opener.isOpen !== isOpen) setOpener({ isOpen, element: isOpen ? lastFocused : opener.element });
  return (event) => {
    event.preventDefault();
    opener.element?.focus();
  };
}

/** The handler for a menu's `onCloseAutoFocus`: the focus goes back unless what was chosen has taken it. */
export function keepTakenFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault();
}
