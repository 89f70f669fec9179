/*
 * Derives the selected session id from the focused panel's route, giving null without a panel,
 * under another navigator or without session details.
 */
import { atom } from 'jotai';
import { parseRoute } from '../navigation/routes.ts';
import { findFocusedPanel, focusedPanelIdAtom, panelStackAtom } from '../panels/atoms.ts';

/** The session in the focused panel. */
export const selectedSessionIdAtom = atom((get) => {
  const panel = findFocusedPanel(get(panelStackAtom), get(focusedPanelIdAtom));
  const state = panel && parseRoute(panel.route);
  return state?.navigator === 'sessions' ? (state.details?.sessionId ?? null) : null;
});
