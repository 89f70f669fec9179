/*
 * Draws a main window from the state in its atoms. `AppShell` first copies the list, panels and
 * focus mode from the address into the store and only then mounts the rest. `Layout` runs the
 * hooks that concern the whole window and picks the wide or the compact form; both read the same
 * atoms, so a change of form keeps what is open. `Splash` is drawn beside them until the session
 * list has loaded or has taken too long.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from 'jotai';
import { ArrowLeft } from 'lucide-react';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { getSettingsItems } from '../../../shared/menu-schema.ts';
import { focusComposer, hasTouchInput } from '../../chat/composer/focus-input.ts';
import { EmptySessionScreen } from '../../chat/display/EmptySessionScreen.tsx';
import { useFocusZones } from '../../ui/focus/FocusZoneProvider.tsx';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { MobileAppMenuSheet } from '../menus/MobileAppMenuSheet.tsx';
import { useNavigation } from '../navigation/context.ts';
import { routes } from '../navigation/route-table.ts';
import { parseRoute } from '../navigation/routes.ts';
import { findFocusedPanel, focusedPanelIdAtom, listRouteAtom, panelStackAtom } from '../panels/atoms.ts';
import { ColumnResizeHandle } from '../panels/ColumnResizeHandle.tsx';
import { CompactPanelStack } from '../panels/CompactPanelStack.tsx';
import { readLayout } from '../panels/layout-query.ts';
import { PanelFrame } from '../panels/PanelFrame.tsx';
import { applyPanelLayoutAtom } from '../panels/panel-stack.ts';
import { SidebarResizeHandle } from '../panels/SidebarResizeHandle.tsx';
import { selectedSessionIdAtom } from '../root/selected-session.ts';
import { isSessionListLoadedAtom, sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { SessionDialogs } from '../sessions/SessionDialogs.tsx';
import { AddWorkspace } from '../workspaces/AddWorkspaceWizard.tsx';
import { FloatingNewChatButton } from './FloatingNewChatButton.tsx';
import { HeaderMenu } from './HeaderMenu.tsx';
import { Navigator } from './Navigator.tsx';
import { PanelContent } from './PanelContent.tsx';
import { ShellSidebar, SidebarToggle } from './ShellSidebar.tsx';
import { SplashScreen } from './SplashScreen.tsx';
import { useShellActions } from './use-shell-actions.ts';
import { useTurnNotifications } from './use-turn-notifications.ts';
import { useWindowCloseHandler } from './use-window-close-handler.ts';
import { WindowNavigation } from './WindowNavigation.tsx';
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx';
import type { WindowLinks } from './window-links.ts';
import { columnsAtom, focusModeAtom, isSidebarSheetOpenAtom } from './window-view.ts';

/** Everything in a main window: sidebar, list and panels. Stands in `WindowRoot`. */
export function AppShell({ links }: { links: WindowLinks }) {
  const store = useStore();
  const [isRestored, setRestored] = useState(false);
  // A layout effect, so the state it sets is rendered before the browser paints and the empty
  // first pass is not seen.
  useLayoutEffect(() => {
    const { list, panels: entries, focusedIndex } = readLayout(location.search);
    store.set(listRouteAtom, list);
    // Only the exact text `true` turns focus mode on; a missing parameter turns it off.
    store.set(focusModeAtom, new URLSearchParams(location.search).get('focused') === 'true');
    store.set(applyPanelLayoutAtom, { entries, focusedIndex });
    setRestored(true);
  }, [store]);
  // Effects of children run before those of their parent. Mounted at once, the components below
  // would start from atoms that the address has not filled yet.
  if (!isRestored) return null;
  return (
    <WindowNavigation links={links}>
      <Layout />
      <SessionDialogs />
      <AddWorkspace />
      <Splash />
    </WindowNavigation>
  );
}

/** Longer than the first list takes from a server that answers; then the window has to say what is wrong. */
const MAX_SPLASH_MS = 1500;

/**
 * Leaves in two steps: `isExiting` starts the way out, and `isGone` removes the screen when that
 * has finished. `isGone` is not reset, so a list that loads again later does not bring the splash
 * back.
 */
function Splash() {
  const isLoaded = useAtomValue(isSessionListLoadedAtom);
  const [isLate, setLate] = useState(false);
  const [isGone, setGone] = useState(false);
  useEffect(() => {
    // Counts from mounting. A list that is there after 300 ms ends the splash then, and the timer
    // changes nothing visible; without a list, the splash goes after 1500 ms.
    const timer = setTimeout(() => setLate(true), MAX_SPLASH_MS);
    return () => clearTimeout(timer);
  }, []);
  return !isGone && <SplashScreen isExiting={isLoaded || isLate} onExitComplete={() => setGone(true)} />;
}

/**
 * The hooks stand above the choice of layout, so going from wide to compact does not start them
 * anew. Without a shell context the wide layout shows.
 */
function Layout() {
  useShellActions();
  useTurnNotifications();
  useWindowCloseHandler();
  useLostFocus();
  return useAppShell()?.isCompactMode ? <CompactLayout /> : <WideLayout />;
}

/** When what had the focus is gone with its panel or list, the keyboard goes on in what has taken the place. */
function useLostFocus(): void {
  const { focusZone } = useFocusZones();
  const list = useAtomValue(listRouteAtom);
  // The effect below watches the panel's route and not the entry itself, so an entry replaced with
  // the same route moves no focus.
  const panel = findFocusedPanel(useAtomValue(panelStackAtom), useAtomValue(focusedPanelIdAtom));
  const sessionId = useAtomValue(selectedSessionIdAtom);
  const isStart = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when something else shows
  useEffect(() => {
    // Read before the ref is cleared, as it describes the first run: a window that starts without
    // a session leaves the focus alone, while one that starts with a session goes on to its
    // composer.
    const isIdle = isStart.current && !sessionId;
    isStart.current = false;
    // The browser falls back to `body` when the focused element is removed. Any other active
    // element means someone still holds the focus, and it must not be taken away. With touch,
    // focusing the composer would also bring up the on-screen keyboard.
    if (isIdle || hasTouchInput || document.activeElement !== document.body) return;
    if (sessionId) focusComposer(sessionId);
    else focusZone('navigator');
  }, [list, panel?.route]);
}

/**
 * Limits in pixels, which the layout below hands to the two resize handles.
 */
const SIDEBAR_WIDTHS = { minWidth: 180, maxWidth: 360 };
const LIST_WIDTHS = { minWidth: 240, maxWidth: 480 };

function WideLayout() {
  const panels = useAtomValue(panelStackAtom);
  const focused = findFocusedPanel(panels, useAtomValue(focusedPanelIdAtom));
  const columns = useAtomValue(columnsAtom);
  const setColumns = useSetAtom(columnsAtom);
  // Without a panel there would be nothing left.
  const isFocusMode = useAtomValue(focusModeAtom) && panels.length > 0;
  // Focus mode hides the sidebar without touching the stored setting, so leaving it brings back
  // what was there.
  const hasSidebar = !isFocusMode && !columns.isSidebarHidden;
  const { listWidth } = columns;
  // Zero while hidden, so all that is measured from the sidebar moves to the window's edge. With a
  // sidebar of 220 and a list of 300, the list's handle stands at 520; without the sidebar, at
  // 300.
  const sidebarWidth = hasSidebar ? columns.sidebarWidth : 0;
  // Set on the document's root, where elements outside this layout can read it as well. The
  // cleanup takes it away, or the compact layout would inherit the inset of a sidebar it does not
  // have.
  useEffect(() => {
    const { style } = document.documentElement;
    style.setProperty('--toast-inset-left', `${sidebarWidth}px`);
    return () => void style.removeProperty('--toast-inset-left');
  }, [sidebarWidth]);

  // The same element while a column is pulled wider: the list need not be drawn anew.
  const reopen = useMemo(() => !hasSidebar && <SidebarToggle />, [hasSidebar]);
  // The button that reopens the sidebar belongs to the leftmost header: the list's, or the first
  // panel's in focus mode, when there is no list. A sash sits between two neighbours, so the first
  // panel has none. Panels are keyed by id and keep their state when others open or close before
  // them.
  return (
    <div
      className="window"
      style={{ ['--width-sidebar' as string]: `${sidebarWidth}px`, ['--width-navigator' as string]: `${listWidth}px` }}
    >
      {hasSidebar && <ShellSidebar />}
      <main className="panels">
        {!isFocusMode && (
          <section className="panel navigator">
            <Navigator leadingAction={reopen} />
          </section>
        )}
        {panels.length === 0 && <NothingOpen />}
        {panels.map((panel, index) => (
          <PanelFrame
            key={panel.id}
            entry={panel}
            isOnly={panels.length === 1}
            isFocusedPanel={panel === focused}
            isCompact={false}
            leadingAction={isFocusMode && index === 0 && reopen}
            menu={panel.panelType !== 'sessions' && <HeaderMenu route={panel.route} />}
            sash={index > 0 && <ColumnResizeHandle leftIndex={index - 1} rightIndex={index} />}
          >
            <PanelContent route={panel.route} />
          </PanelFrame>
        ))}
      </main>
      {hasSidebar && (
        <SidebarResizeHandle
          left={sidebarWidth}
          width={sidebarWidth}
          {...SIDEBAR_WIDTHS}
          onWidthChange={(width) => setColumns({ ...columns, sidebarWidth: width })}
        />
      )}
      {!isFocusMode && (
        <SidebarResizeHandle
          left={sidebarWidth + listWidth}
          width={listWidth}
          {...LIST_WIDTHS}
          onWidthChange={(width) => setColumns({ ...columns, listWidth: width })}
        />
      )}
    </div>
  );
}

/**
 * Looks at all sessions and not at the filtered list, so a filter that lets nothing through does
 * not make the workspace seem empty.
 */
function NothingOpen() {
  const hasSessions = useAtomValue(sessionMetaMapAtom).size > 0;
  return (
    <section className="panel detail">
      <EmptySessionScreen hasSessions={hasSessions} />
    </section>
  );
}

function CompactLayout() {
  const t = useT();
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  // One panel fits here, the focused one. When no entry has that id, the result is undefined and
  // the list is in front.
  const panel = panels.find(({ id }) => id === focusedId);
  const list = parseRoute(useAtomValue(listRouteAtom));
  const { navigate } = useNavigation();
  const hotkeys = useHotkeys();
  const startSession = () => navigate(routes.action.newSession());
  // Serves both menu entries: without a page it opens the settings as such, with one the given
  // subpage.
  const openSettings = (page?: string) => navigate(routes.view.settings(page));
  // Both layers stay mounted, and `isDetailActive` tells them which is in front, so the list is
  // still there on the way back from a panel. The settings list offers a way back where other
  // lists have the menu. The floating button shows only over the session list, with no panel open.
  return (
    <main className="window compact">
      <CompactPanelStack layer="navigator" isDetailActive={panel !== undefined}>
        <section className="panel navigator" data-list={list.navigator}>
          <Navigator
            leadingAction={
              list.navigator === 'settings' ? (
                <IconButton label={t('common.back')} onClick={() => navigate(routes.view.allSessions())}>
                  <ArrowLeft />
                </IconButton>
              ) : (
                <>
                  <MobileAppMenuSheet
                    settingsItems={getSettingsItems()}
                    onNewChat={startSession}
                    onNewWindow={() => hotkeys.execute('app.newWindow')}
                    onOpenSettings={openSettings}
                    onOpenSettingsSubpage={openSettings}
                  />
                  <SidebarToggle />
                </>
              )
            }
          />
        </section>
      </CompactPanelStack>
      <CompactPanelStack layer="detail" isDetailActive={panel !== undefined}>
        {panel && (
          <PanelFrame key={panel.id} entry={panel} isOnly isFocusedPanel isCompact>
            <PanelContent route={panel.route} />
          </PanelFrame>
        )}
      </CompactPanelStack>
      {!panel && list.navigator === 'sessions' && <FloatingNewChatButton onClick={startSession} />}
      <SidebarSheet />
    </main>
  );
}

/** What the sidebar offers, where there is no room beside the list. */
function SidebarSheet() {
  // The open state is kept in an atom, so the sheet can be opened from outside this component.
  const [isOpen, setOpen] = useAtom(isSidebarSheetOpenAtom);
  // The list and the panel's id are read only to run the effect below: choosing something changes
  // one of them, and the sheet closes. The effect also runs on mounting, so a sheet left open
  // earlier starts closed.
  const list = useAtomValue(listRouteAtom);
  const panelId = useAtomValue(focusedPanelIdAtom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever was chosen shows now
  useEffect(() => setOpen(false), [list, panelId]);
  // The sidebar goes without its own header because the workspace switcher already stands in the
  // sheet's title.
  return (
    <Sheet open={isOpen} onOpenChange={setOpen} title={<WorkspaceSwitcher />}>
      <ShellSidebar hasHeader={false} />
    </Sheet>
  );
}
