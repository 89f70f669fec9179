/*
 * Asks the bridge after mount; the answer is false until it arrives, and stays false if the
 * channel is unavailable or the call fails.
 */
import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

/** Whether menus offer what developers need. */
export function useDebugMode(): boolean {
  const [isDebugMode, setDebugMode] = useState(false);
  useEffect(() => {
    if (!bridge().isChannelAvailable('system:isDebugMode')) return;
    bridge()
      .isDebugMode()
      .then(setDebugMode, (error) => console.error('[AppMenu] Failed to learn of the debug mode:', error));
  }, []);
  return isDebugMode;
}
