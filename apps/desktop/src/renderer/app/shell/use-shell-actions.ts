/*
 * Registers one handler for each action of the window and forwards menu bar events to the same
 * actions through `hotkeys.execute`, so a key and its menu entry run the same code. View actions
 * write shared atoms, and which one they write depends on whether the window is compact. Commands
 * that go over the bridge show their failure as a toast.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { useEffect } from 'react';
import { SETTINGS_PAGES } from '../../../shared/settings-registry.ts';
import { bridge } from '../../ui/bridge.ts';
import { useActionHandler, useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useNavigation } from '../navigation/context.ts';
import { routes } from '../navigation/route-table.ts';
import { useAppShell } from '../session/shell-context.ts';
import { useUpdateChecker } from './use-update-checker.ts';
import { columnsAtom, focusModeAtom, isSidebarSheetOpenAtom } from './window-view.ts';

const hasShortcutsPage = SETTINGS_PAGES.some(({ id }) => id === 'shortcuts');

/** What the whole window does on its keys, from its menus and from the menu bar. */
export function useShellActions(): void {
  const { navigate } = useNavigation();
  // Without a shell context the window counts as not compact.
  const isCompact = useAppShell()?.isCompactMode ?? false;
  const setColumns = useSetAtom(columnsAtom);
  const isFocusMode = useAtomValue(focusModeAtom);
  const setFocusMode = useSetAtom(focusModeAtom);
  const setSidebarSheetOpen = useSetAtom(isSidebarSheetOpenAtom);
  const { checkForUpdates, installUpdate } = useUpdateChecker();
  const hotkeys = useHotkeys();

  useActionHandler('app.newChat', () => navigate(routes.action.newSession()));
  useActionHandler('app.newWindow', () => run(bridge().menuNewWindow()));
  useActionHandler('app.settings', () => navigate(routes.view.settings()));
  useActionHandler('app.keyboardShortcuts', () => navigate(routes.view.settings('shortcuts')), {
    enabled: () => hasShortcutsPage,
  });
  useActionHandler('app.quit', () => run(bridge().menuQuit()));
  useActionHandler('app.checkForUpdates', () => void checkForUpdates());
  useActionHandler('app.installUpdate', () => void installUpdate());
  useActionHandler('app.toggleDevTools', () => run(bridge().menuToggleDevTools()));
  useActionHandler('view.toggleFocusMode', () => setFocusMode(!isFocusMode), { enabled: () => !isCompact });
  // In focus mode this sets `isSidebarHidden` to false whatever it was and ends the mode, so one
  // press brings the sidebar back. Outside it the flag just flips.
  useActionHandler('view.toggleSidebar', () => {
    // A compact window toggles the sheet and returns early, which leaves the stored columns as
    // they are for wide windows.
    if (isCompact) return setSidebarSheetOpen((isOpen) => !isOpen);
    // Out of focus mode, the sidebar is what was asked for.
    setColumns((columns) => ({ ...columns, isSidebarHidden: !isFocusMode && !columns.isSidebarHidden }));
    setFocusMode(false);
  });
  // Each subscription returns its own stop function. All of them are called on unmount or when
  // `hotkeys` changes, or else one menu click would run its action twice.
  useEffect(() => {
    const stops = [
      bridge().onMenuNewChat(() => hotkeys.execute('app.newChat')),
      bridge().onMenuOpenSettings(() => hotkeys.execute('app.settings')),
      bridge().onMenuKeyboardShortcuts(() => hotkeys.execute('app.keyboardShortcuts')),
      bridge().onMenuToggleFocusMode(() => hotkeys.execute('view.toggleFocusMode')),
      bridge().onMenuToggleSidebar(() => hotkeys.execute('view.toggleSidebar')),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [hotkeys]);
}

/**
 * Lets handlers start a command without awaiting it, with a rejection still reaching the user.
 */
function run(command: Promise<void>): void {
  command.catch(toast.failure);
}
