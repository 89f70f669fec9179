import { useEffect, useRef } from 'react';
import { usePlatformActions } from '../platform-actions.ts';

let openOverlays = 0;

/** Hides the window's title-bar buttons while any overlay covers them. */
export function useHiddenTitleBarButtons(isCovered: boolean): void {
  const { onSetTrafficLightsVisible } = usePlatformActions();
  const setVisible = useRef(onSetTrafficLightsVisible);
  useEffect(() => {
    setVisible.current = onSetTrafficLightsVisible;
  });
  useEffect(() => {
    if (!isCovered) return;
    openOverlays += 1;
    if (openOverlays === 1) setVisible.current?.(false);
    return () => {
      openOverlays -= 1;
      if (openOverlays === 0) setVisible.current?.(true);
    };
  }, [isCovered]);
}
