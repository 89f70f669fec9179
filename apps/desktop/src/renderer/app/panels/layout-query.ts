/*
 * Turns a window's list, panels and focus into query parameters and back, so that readLayout
 * returns what writeLayout stored, with proportions rounded. Values that equal the default are
 * left out on writing and filled in on reading.
 */
import type { PanelStackEntry } from './atoms.ts';

/** What the address of a window keeps, for a reload and for the next start of the application. */
export interface SavedLayout {
  list: string;
  panels: readonly Pick<PanelStackEntry, 'route' | 'proportion'>[];
  focusedIndex: number;
}

/** Everything else in the query stays. */
export function writeLayout(query: string, { list, panels, focusedIndex }: SavedLayout): string {
  const params = new URLSearchParams(query);
  for (const name of ['list', 'panel', 'active']) params.delete(name);
  if (list !== 'allSessions') params.set('list', list);
  for (const { route, proportion } of panels) params.append('panel', `${round(proportion)} ${route}`);
  if (focusedIndex > 0) params.set('active', String(focusedIndex));
  return params.toString();
}

export function readLayout(query: string): SavedLayout {
  const params = new URLSearchParams(query);
  const panels = params.getAll('panel').flatMap((text) => {
    // The text nonsense has no match and 0 x has no share above zero, so both are dropped.
    const [, proportion, route] = /^([\d.]+) (.+)$/.exec(text) ?? [];
    return route && Number(proportion) > 0 ? [{ route, proportion: Number(proportion) }] : [];
  });
  return { list: params.get('list') || 'allSessions', panels, focusedIndex: Number(params.get('active')) || 0 };
}

/**
 * 1/3 is kept as 0.333.
 */
function round(value: number): number {
  return Math.round(value * 1000) / 1000;
}
