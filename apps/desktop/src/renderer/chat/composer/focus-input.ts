import { useEffect } from 'react';

const FOCUS_INPUT = 'orvik:focus-input';

/** A request to a composer that was not there yet, and what had the focus then. */
let awaited: { sessionId: string; from: Element | null } | undefined;

/** Asks the composer of a session to take the focus. */
export function focusComposer(sessionId: string | undefined): void {
  if (!sessionId) return;
  const isPending = window.dispatchEvent(new CustomEvent(FOCUS_INPUT, { detail: { sessionId }, cancelable: true }));
  awaited = isPending ? { sessionId, from: document.activeElement } : undefined;
}

export function useFocusRequests(sessionId: string | undefined, focus: () => void): void {
  useEffect(() => {
    const onRequest = (event: Event) => {
      if (!(event instanceof CustomEvent) || event.detail?.sessionId !== sessionId) return;
      event.preventDefault();
      focus();
    };
    window.addEventListener(FOCUS_INPUT, onRequest);
    if (awaited && awaited.sessionId === sessionId) {
      // Unless the user went elsewhere while the session was loading.
      if ([awaited.from, document.body].includes(document.activeElement)) focus();
      awaited = undefined;
    }
    return () => window.removeEventListener(FOCUS_INPUT, onRequest);
  }, [sessionId, focus]);
}

/** Whether the session shows only since the arrow keys are on their way through a list: they must go on there. */
export function isPassedInList(sessionId: string | undefined): boolean {
  const focused = document.activeElement;
  const isOnRow = !!sessionId && focused?.closest('[data-item-id]')?.getAttribute('data-item-id') === sessionId;
  return isOnRow && focused.matches(':focus-visible');
}

/** Keyboards on the screen would come up with every focus that the user did not ask for. */
export const hasTouchInput = matchMedia('(pointer: coarse)').matches;

/** The `onCloseAutoFocus` of what opens from a composer's buttons: the user goes on with the message. */
export function returnToComposer(sessionId: string | undefined): (event: Event) => void {
  return (event) => {
    if (hasTouchInput || !sessionId) return;
    event.preventDefault();
    focusComposer(sessionId);
  };
}
