import { useEffect } from 'react';

const FOCUS_INPUT = 'orvik:focus-input';

/** Asks the composer of a session to take the focus. */
export function focusComposer(sessionId: string | undefined): void {
  if (sessionId) window.dispatchEvent(new CustomEvent(FOCUS_INPUT, { detail: { sessionId } }));
}

export function useFocusRequests(sessionId: string | undefined, focus: () => void): void {
  useEffect(() => {
    const onRequest = (event: Event) => {
      if (event instanceof CustomEvent && event.detail?.sessionId === sessionId) focus();
    };
    window.addEventListener(FOCUS_INPUT, onRequest);
    return () => window.removeEventListener(FOCUS_INPUT, onRequest);
  }, [sessionId, focus]);
}

/** Keyboards on the screen would come up with every focus that the user did not ask for. */
export const hasTouchInput = matchMedia('(pointer: coarse)').matches;
