import { createContext, useContext } from 'react';

/** What the window's host can do for rendered content; a window lacks what is absent. */
export interface PlatformActions {
  onReadFile?: ((path: string) => Promise<string>) | undefined;
  /** With the system's program for it. */
  onOpenFileExternal?: ((path: string) => void) | undefined;
  onRevealInFinder?: ((path: string) => void) | undefined;
  /** Name of the system's file manager. */
  fileManagerName?: string | undefined;
  onSetTrafficLightsVisible?: ((visible: boolean) => void) | undefined;
}

export const PlatformActionsContext = createContext<PlatformActions>({});

export function usePlatformActions(): PlatformActions {
  return useContext(PlatformActionsContext);
}
