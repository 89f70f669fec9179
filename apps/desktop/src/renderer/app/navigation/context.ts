import { createContext, useContext } from 'react';
import type { NavigationState } from './types.ts';

export interface Navigation {
  /** What the focused panel shows. */
  state: NavigationState;
  /** Shows the route in the focused panel, or in a new one at its right. */
  navigate(route: string, options?: { newPanel?: boolean }): void;
}

/** The shell provides it. */
export const NavigationContext = createContext<Navigation | null>(null);

export function useNavigation(): Navigation {
  const navigation = useContext(NavigationContext);
  if (!navigation) throw new Error('useNavigation must be used within the window shell');
  return navigation;
}
