/*
 * Counts the open overlays across the window in one module variable, so that only the first one
 * hides the buttons and only the last to close shows them again.
 */
import { useEffect, useEffectEvent } from 'react';
import { usePlatformActions } from '../platform-actions.ts';

let openOverlays = 0;

/** Hides the window's title-bar buttons while any overlay covers them. */
export function useHiddenTitleBarButtons(isCovered: boolean): void {
  const { onSetTrafficLightsVisible } = usePlatformActions();
  const setVisible = useEffectEvent((isVisible: boolean) => onSetTrafficLightsVisible?.(isVisible));
  useEffect(() => {
    if (!isCovered) return;
    openOverlays += 1;
    if (openOverlays === 1) setVisible(false);
    return () => {
      openOverlays -= 1;
      if (openOverlays === 0) setVisible(true);
    };
  }, [isCovered]);
}
