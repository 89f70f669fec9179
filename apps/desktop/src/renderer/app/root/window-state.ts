import type { createStore } from 'jotai';

/** What the window's root keeps, for the code that works outside components. */
export interface WindowState {
  store: ReturnType<typeof createStore>;
  workspaceId: string | null;
  /** The session in the focused panel. */
  getSelectedSessionId(): string | null;
}
