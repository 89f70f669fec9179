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
}

/** From left to right. @contract */
export const panelStackAtom = atom<readonly PanelStackEntry[]>([]);

/** @contract */
export const focusedPanelIdAtom = atom<string | null>(null);
