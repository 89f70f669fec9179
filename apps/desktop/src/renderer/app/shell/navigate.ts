import { atom } from 'jotai';
import { placeRoute } from '../navigation/place-route.ts';
import { parseRoute } from '../navigation/routes.ts';
import type { NavigationState } from '../navigation/types.ts';
import { findFocusedPanel, focusedPanelIdAtom, listRouteAtom, panelStackAtom } from '../panels/atoms.ts';
import { closePanelAtom, openPanelAtom } from '../panels/panel-stack.ts';

/** Shows a view. Returns whether the window has one for the route. */
export const navigateAtom = atom(
  null,
  (get, set, route: string, { newPanel = false, isCompact = false } = {}): boolean => {
    const place = placeRoute(parseRoute(route), isCompact);
    if (!place) return false;
    const { list, panel } = place;
    if (panel) {
      set(openPanelAtom, panel, { newPanel });
    } else if (isCompact) {
      set(focusedPanelIdAtom, null);
    } else {
      // A page that belongs to another list gives way; a session stays in view.
      const focused = findFocusedPanel(get(panelStackAtom), get(focusedPanelIdAtom));
      if (focused && focused.panelType !== 'sessions') set(closePanelAtom, focused.id);
    }
    if (list) set(listRouteAtom, list);
    return true;
  },
);

/** The list with the item of it that the focused panel shows. */
export const navigationStateAtom = atom((get): NavigationState => {
  const list = parseRoute(get(listRouteAtom));
  const panel = findFocusedPanel(get(panelStackAtom), get(focusedPanelIdAtom));
  const open = panel && parseRoute(panel.route);
  if (!open || open.navigator === 'whatsNew') return open ?? list;
  if (list.navigator === 'sessions' && open.navigator === 'sessions') return { ...list, details: open.details };
  return list.navigator === open.navigator ? open : list;
});
