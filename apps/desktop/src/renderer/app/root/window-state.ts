import type { createStore } from 'jotai';

/** What the window's root keeps, for the code that works outside components. */
export interface WindowState {
  store: ReturnType<typeof createStore>;
  workspaceId: string | null;
  /** Its id on the server that holds it, when that is another machine. */
  remoteWorkspaceId: string | null;
  /** The session in the focused panel. */
  getSelectedSessionId(): string | null;
}
