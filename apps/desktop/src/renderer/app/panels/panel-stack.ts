import { atom } from 'jotai';
import { parseRoute } from '../navigation/routes.ts';
import { findFocusedPanel, focusedPanelIdAtom, listRouteAtom, type PanelStackEntry, panelStackAtom } from './atoms.ts';

const DEFAULT_PROPORTION = 0.5;

/** Proportions that differ by less draw the same. */
const PROPORTION_STEP = 0.001;

export interface PanelLayout {
  entries: readonly { route: string; proportion: number }[];
  focusedIndex?: number | undefined;
}

/** Replaces all panels; those whose route stays keep their identity. Returns whether the stack has changed. */
export const applyPanelLayoutAtom = atom(null, (get, set, { entries, focusedIndex = 0 }: PanelLayout): boolean => {
  if (entries.length === 0) return false;
  const current = get(panelStackAtom);
  const taken = new Set<string>();
  const next = entries.map(({ route, proportion }, index): PanelStackEntry => {
    const isFree = (entry: PanelStackEntry | undefined) => entry !== undefined && !taken.has(entry.id);
    const here = current[index];
    const kept =
      (here?.route === route && isFree(here) ? here : undefined) ??
      current.find((entry) => entry.route === route && isFree(entry)) ??
      (isFree(here) ? here : undefined);
    const id = kept?.id ?? createPanelId();
    taken.add(id);
    return { id, proportion, ...describeRoute(route) };
  });
  const focused = next[Math.min(focusedIndex, next.length - 1)];
  if (focused && get(focusedPanelIdAtom) !== focused.id) set(focusedPanelIdAtom, focused.id);
  const isSame = next.length === current.length && next.every((entry, index) => isSamePanel(entry, current[index]));
  if (!isSame) set(panelStackAtom, next);
  return !isSame;
});

function isSamePanel(a: PanelStackEntry, b: PanelStackEntry | undefined): boolean {
  return a.id === b?.id && a.route === b.route && Math.abs(a.proportion - b.proportion) < PROPORTION_STEP;
}

/** Shows the route in the panel that has its item already, else in the focused one, or in a new one at its right. */
export const openPanelAtom = atom(null, (get, set, route: string, { newPanel = false } = {}) => {
  const panels = get(panelStackAtom);
  const list = get(listRouteAtom);
  const focused = findFocusedPanel(panels, get(focusedPanelIdAtom));
  const item = getItemKey(route);
  const shown = panels.find((panel) => getItemKey(panel.route) === item);
  const target = shown ?? (newPanel ? undefined : focused);
  const description = describeRoute(route);
  if (target) {
    const below = getBelow(target, description.panelType, list);
    replacePanel(target.id, { ...target, ...description, below });
    set(focusedPanelIdAtom, target.id);
    return;
  }
  const panel: PanelStackEntry = {
    id: createPanelId(),
    proportion: focused?.proportion ?? DEFAULT_PROPORTION,
    ...description,
    ...(description.panelType !== 'sessions' && { below: { list } }),
  };
  const index = focused ? panels.indexOf(focused) + 1 : 0;
  set(panelStackAtom, [...panels.slice(0, index), panel, ...panels.slice(index)]);
  set(focusedPanelIdAtom, panel.id);

  function replacePanel(id: string, next: PanelStackEntry) {
    set(
      panelStackAtom,
      panels.map((entry) => (entry.id === id ? next : entry)),
    );
  }
});

/** Whatever isn't a session only covers one. */
function getBelow(panel: PanelStackEntry, nextType: string, list: string): PanelStackEntry['below'] {
  if (nextType === 'sessions') return undefined;
  return panel.panelType === 'sessions' ? { list, route: panel.route } : panel.below;
}

/**
 * Closes a panel, or the page that covers what was open in it. `keepList` leaves the list alone and shows it: the way
 * back in a narrow window.
 */
export const closePanelAtom = atom(null, (get, set, id: string, { keepList = false } = {}) => {
  const panels = get(panelStackAtom);
  const index = panels.findIndex((panel) => panel.id === id);
  const panel = panels[index];
  if (!panel) return;
  const { below, panelType } = panel;
  const uncovered = below?.route && { ...panel, ...describeRoute(below.route), below: undefined };
  const next = uncovered ? panels.with(index, uncovered) : panels.toSpliced(index, 1);
  set(panelStackAtom, next);
  if (keepList) return set(focusedPanelIdAtom, null);
  if (!uncovered && get(focusedPanelIdAtom) === id) {
    set(focusedPanelIdAtom, (next[index] ?? next.at(-1))?.id ?? null);
  }
  const isOwnList = parseRoute(get(listRouteAtom)).navigator === panelType;
  if (panelType !== 'sessions' && isOwnList) set(listRouteAtom, below?.list ?? 'allSessions');
});

/** For a session that the user has deleted: nothing is left to see of it. */
export const closeSessionPanelAtom = atom(null, (get, set, sessionId: string) => {
  const item = `session ${sessionId}`;
  const panel = get(panelStackAtom).find(({ route }) => getItemKey(route) === item);
  if (panel) set(closePanelAtom, panel.id);
});

export interface PanelResize {
  leftIndex: number;
  rightIndex: number;
  leftProportion: number;
  rightProportion: number;
}

export const resizePanelsAtom = atom(null, (get, set, resize: PanelResize) => {
  const proportions = new Map([
    [resize.leftIndex, resize.leftProportion],
    [resize.rightIndex, resize.rightProportion],
  ]);
  set(
    panelStackAtom,
    get(panelStackAtom).map((panel, index) => ({ ...panel, proportion: proportions.get(index) ?? panel.proportion })),
  );
});

function describeRoute(route: string): Pick<PanelStackEntry, 'route' | 'laneId' | 'panelType'> {
  return { route, laneId: 'main', panelType: parseRoute(route).navigator };
}

/** Panels with the same key show the same thing, whichever list led to it. */
function getItemKey(route: string): string {
  const state = parseRoute(route);
  return state.navigator === 'sessions' ? `session ${state.details?.sessionId}` : state.navigator;
}

function createPanelId(): string {
  return crypto.randomUUID();
}
