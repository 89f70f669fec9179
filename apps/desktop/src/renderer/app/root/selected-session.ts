import { atom } from 'jotai';
import { parseRoute } from '../navigation/routes.ts';
import { focusedPanelIdAtom, panelStackAtom } from '../panels/atoms.ts';

/** The session in the focused panel. */
export const selectedSessionIdAtom = atom((get) => {
  const panels = get(panelStackAtom);
  const panel = panels.find(({ id }) => id === get(focusedPanelIdAtom)) ?? panels.at(-1);
  const state = panel && parseRoute(panel.route);
  return state?.navigator === 'sessions' ? (state.details?.sessionId ?? null) : null;
});
