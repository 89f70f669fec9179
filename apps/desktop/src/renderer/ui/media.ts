import { useSyncExternalStore } from 'react';

/** Below this width a window shows one layer at a time. The style sheets name the same number. */
const NARROW = '(max-width: 939px)';

export function useIsNarrow(): boolean {
  return useMediaQuery(NARROW);
}

export function useMediaQuery(query: string): boolean {
  return useSyncExternalStore(
    (onChange) => {
      const list = matchMedia(query);
      list.addEventListener('change', onChange);
      return () => list.removeEventListener('change', onChange);
    },
    () => matchMedia(query).matches,
  );
}
