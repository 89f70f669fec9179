import { atom } from 'jotai';

export interface PanelStackEntry {
  /** Unique in the stack; kept across changes of the route where possible. */
  id: string;
  route: string;
  laneId: string;
  /** The navigator of the route. */
  panelType: string;
  /** Share of the width among the neighbours. */
  proportion: number;
  /** What a page such as the settings has covered, and shows again when it closes. */
  below?: { list: string; route?: string | undefined } | undefined;
}

/** From left to right. */
export const panelStackAtom = atom<readonly PanelStackEntry[]>([]);

/** In a narrow window, null while the list shows. */
export const focusedPanelIdAtom = atom<string | null>(null);

/** What the navigator beside the panels lists: a route without an item. */
export const listRouteAtom = atom('allSessions');

export function findFocusedPanel(
  panels: readonly PanelStackEntry[],
  focusedId: string | null,
): PanelStackEntry | undefined {
  return panels.find(({ id }) => id === focusedId) ?? panels.at(-1);
}
