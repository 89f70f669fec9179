/*
 * Provides the window's navigation and feeds deep links into it. A route is first tested for being
 * an action: a new session is started, another action is refused with a toast, and a plain route
 * goes to the navigation atom. Links take the same way, except that they arrive already split into
 * view and action. Separately, changes of panels, focus and list are written into the address.
 */
import { useAtomValue, useSetAtom, useStore } from 'jotai';
import { type ReactNode, useCallback, useEffect, useMemo } from 'react';
import { focusComposer } from '../../chat/composer/focus-input.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { type Navigation, NavigationContext } from '../navigation/context.ts';
import { parseAction } from '../navigation/route-table.ts';
import { findFocusedPanel, focusedPanelIdAtom, listRouteAtom, panelStackAtom } from '../panels/atoms.ts';
import { writeLayout } from '../panels/layout-query.ts';
import { selectedSessionIdAtom } from '../root/selected-session.ts';
import { useAppShell } from '../session/shell-context.ts';
import { navigateAtom, navigationStateAtom } from './navigate.ts';
import { useNewSession } from './new-session.ts';
import type { WindowLinks } from './window-links.ts';

/** Lets everything in the window go somewhere, and follows links that lead into it. */
export function WindowNavigation({ links, children }: { links: WindowLinks; children: ReactNode }) {
  const isCompact = useAppShell()?.isCompactMode ?? false;
  const state = useAtomValue(navigationStateAtom);
  const store = useStore();
  const setRoute = useSetAtom(navigateAtom);
  // A falsy result of the atom means the route was not accepted, and the user is told instead of
  // being left where they were without a word.
  const show = useCallback(
    (route: string, options?: { newPanel?: boolean }) => {
      if (!setRoute(route, { ...options, isCompact })) return refuse();
      // Once the menu that it was chosen from has given the focus back.
      if (options?.newPanel) requestAnimationFrame(() => focusComposer(store.get(selectedSessionIdAtom) ?? undefined));
    },
    [store, setRoute, isCompact],
  );
  const startSession = useNewSession(show);
  const navigate = useCallback<Navigation['navigate']>(
    (route, options) => {
      const action = parseAction(route);
      if (!action) show(route, options);
      else if (isNewSession(action.action)) void startSession(action.params, options?.newPanel);
      else refuse();
    },
    [show, startSession],
  );
  // Before the first link moves the window.
  useSavedLayout();
  // What take returns becomes the effect's cleanup. The handler is handed over again when navigate
  // changes, for example when the window turns compact.
  useEffect(
    () =>
      links.take(({ view, action, actionParams }) => {
        if (view) navigate(view);
        else if (action && isNewSession(action)) void startSession(actionParams);
        else refuse();
      }),
    [links, navigate, startSession],
  );
  // Kept stable so that consumers redraw only when the state or navigate changes.
  const navigation = useMemo(() => ({ state, navigate }), [state, navigate]);
  return <NavigationContext value={navigation}>{children}</NavigationContext>;
}

/**
 * Both spellings start a session, from routes and from links alike.
 */
function isNewSession(action: string): boolean {
  return action === 'new-session' || action === 'new-chat';
}

function refuse(): void {
  toast.error(t('toast.invalidLink'), { description: t('toast.invalidLinkDesc') });
}

/** The window's address always says what is open, so that a reload and the next start bring it back. */
function useSavedLayout(): void {
  const store = useStore();
  useEffect(() => {
    // Reads all three atoms afresh, whichever of them changed. With the third panel focused the
    // index is 2; with none focused it is 0.
    const save = () => {
      const panels = store.get(panelStackAtom);
      const focused = findFocusedPanel(panels, store.get(focusedPanelIdAtom));
      const layout = { list: store.get(listRouteAtom), panels, focusedIndex: focused ? panels.indexOf(focused) : 0 };
      // Replacing the entry keeps each move from adding a step to the browser's history.
      history.replaceState(null, '', `?${writeLayout(location.search, layout)}`);
    };
    const stops = [panelStackAtom, focusedPanelIdAtom, listRouteAtom].map((each) => store.sub(each, save));
    return () => {
      for (const stop of stops) stop();
    };
  }, [store]);
}
