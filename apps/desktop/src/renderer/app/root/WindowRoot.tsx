/*
 * Builds the frame of a main window and what its content needs from outside. WindowRoot holds the
 * workspace id; WorkspaceRoot is keyed by it, so a change discards the jotai store, the session
 * sync and the state below, and starts them anew. ShellProvider then gives the content its shell,
 * tells viewSession which session is selected, and shows opened files above the content. When the
 * list of workspaces lacks the current id, it switches to the first one through the opener that it
 * also hands to useShellState.
 */
import { createStore, Provider, useAtomValue } from 'jotai';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { type PlatformActions, PlatformActionsContext } from '../../markdown/platform-actions.ts';
import { bridge } from '../../ui/bridge.ts';
import { isMac, isWindows } from '../../ui/platform.ts';
import { useChosenTheme } from '../../ui/theme/chosen-theme.ts';
import { withBackground } from '../../ui/theme/kept-theme.ts';
import { UiProviders } from '../../ui/UiProviders.tsx';
import { AppShellContext } from '../session/shell-context.ts';
import { useTransportConnectionState } from '../transport/connection-state.ts';
import { TransportConnectionBanner } from '../transport/TransportConnectionBanner.tsx';
import { ChangeServer } from '../workspaces/ChangeServer.tsx';
import { CrashBoundary } from './CrashBoundary.tsx';
import { FilePreviewOverlay } from './FilePreviewOverlay.tsx';
import type { FilePreviewState } from './file-preview.ts';
import { openExternally, openFile, openUrl, revealFile } from './open-file.ts';
import { selectedSessionIdAtom } from './selected-session.ts';
import { viewOnReturn, viewSession } from './session-actions.ts';
import { startSessionSync } from './session-sync.ts';
import { useShellState } from './use-shell-state.ts';
import type { WindowState } from './window-state.ts';

const FILE_MANAGER = isMac ? 'Finder' : isWindows ? 'Explorer' : 'Files';

/**
 * Kept outside the components, so the context value is the same object at each render and its
 * readers don't draw again for it.
 */
const PLATFORM_ACTIONS: PlatformActions = {
  onReadFile: (path) => bridge().readFile(path),
  onOpenFileExternal: (path) => void openExternally(path),
  onRevealInFinder: (path) => void revealFile(path, FILE_MANAGER),
  fileManagerName: FILE_MANAGER,
  onSetTrafficLightsVisible: (visible) => {
    bridge()
      .setTrafficLightsVisible(visible)
      .catch((error) => console.error('[App] Failed to show or hide the title-bar buttons:', error));
  },
};

interface WindowRootProps {
  /** Stands in for the content until a model can be used, or the user has put that off. */
  renderSetup?: ((onFinish: () => void) => ReactNode) | undefined;
  children: ReactNode;
}

/** What a main window has around its content: look, connection, sessions, and a way out of a crash. */
export function WindowRoot({ renderSetup, children }: WindowRootProps) {
  const [workspaceId, setWorkspaceId] = useState(() => new URLSearchParams(location.search).get('workspaceId') || null);
  const theme = useChosenTheme(workspaceId);
  return (
    <CrashBoundary>
      <UiProviders {...theme}>
        <PlatformActionsContext value={PLATFORM_ACTIONS}>
          <div className="flex h-full flex-col">
            <ConnectionStrip workspaceId={workspaceId} />
            <div className="min-h-0 flex-1">
              {/* Another workspace is another window in the same frame. */}
              <WorkspaceRoot key={workspaceId} workspaceId={workspaceId} onWorkspaceChange={setWorkspaceId}>
                {renderSetup ? <SetupGate renderSetup={renderSetup}>{children}</SetupGate> : children}
              </WorkspaceRoot>
            </div>
          </div>
        </PlatformActionsContext>
      </UiProviders>
    </CrashBoundary>
  );
}

/**
 * Holds the content back until the bridge has said whether a model is set up. Each time the window
 * gets the focus it asks again, until the answer is that nothing is needed; then the listener goes
 * and the content stays.
 */
function SetupGate({ renderSetup, children }: Required<WindowRootProps>) {
  const [needsSetup, setNeedsSetup] = useState<boolean | null>(null);
  useEffect(() => {
    if (needsSetup === false) return;
    const check = () =>
      bridge()
        .getSetupNeeds()
        .then(
          ({ isFullyConfigured }) => setNeedsSetup(!isFullyConfigured),
          (error) => {
            console.error('[App] Failed to learn whether a model is set up:', error);
            // A failed first check lets the user through to the content; a later failure keeps the
            // answer that is already known.
            setNeedsSetup((known) => known ?? false);
          },
        );
    // The effect runs again when the answer changes; without this test, an answer of true would
    // cause a second request at once.
    if (needsSetup === null) void check();
    // Another window may have done it meanwhile.
    window.addEventListener('focus', check);
    return () => window.removeEventListener('focus', check);
  }, [needsSetup]);
  if (needsSetup === null) return null;
  return needsSetup ? renderSetup?.(() => setNeedsSetup(false)) : children;
}

function ConnectionStrip({ workspaceId }: { workspaceId: string | null }) {
  const state = useTransportConnectionState();
  if (!state || state.status === 'connected' || state.status === 'idle') return null;
  const retry = async () => {
    // Another window may have stored the server's new token: the answer brings it.
    if (workspaceId && state.lastError?.kind === 'auth') await bridge().switchWorkspace(workspaceId);
    else await bridge().reconnectTransport();
  };
  return (
    <TransportConnectionBanner state={state} onRetry={() => void retry()}>
      <ChangeServer workspaceId={workspaceId} />
    </TransportConnectionBanner>
  );
}

interface WorkspaceRootProps {
  workspaceId: string | null;
  onWorkspaceChange: (workspaceId: string) => void;
  children: ReactNode;
}

function WorkspaceRoot({ workspaceId, onWorkspaceChange, children }: WorkspaceRootProps) {
  // createStore is passed, not called here: React calls it for the first render, and the store
  // then lives as long as the component.
  const [store] = useState(createStore);
  // The name hides the global window in this component. The selected id is read from the store at
  // the time of the call, so a new selection needs no new object.
  const window = useMemo<WindowState>(
    () => ({ store, workspaceId, getSelectedSessionId: () => store.get(selectedSessionIdAtom) }),
    [store, workspaceId],
  );
  useEffect(() => startSessionSync(window), [window]);
  return (
    <Provider store={store}>
      <ShellProvider window={window} onWorkspaceChange={onWorkspaceChange}>
        {children}
      </ShellProvider>
    </Provider>
  );
}

function ShellProvider({
  window,
  onWorkspaceChange,
  children,
}: Pick<WorkspaceRootProps, 'onWorkspaceChange' | 'children'> & { window: WindowState }) {
  const [preview, setPreview] = useState<FilePreviewState | null>(null);
  const selectedSessionId = useAtomValue(selectedSessionIdAtom);
  // On a new selection, the cleanup first ends what viewOnReturn started and sets the viewed
  // session to null; then the next one is set.
  useEffect(() => {
    if (selectedSessionId === null) return;
    viewSession(window, selectedSessionId);
    const stop = viewOnReturn(window, selectedSessionId);
    return () => {
      stop();
      viewSession(window, null);
    };
  }, [window, selectedSessionId]);
  // Stays the same object while onWorkspaceChange does; the effect below depends on it and would
  // otherwise run after every render.
  const openers = useMemo(
    () => ({
      async onSelectWorkspace(workspaceId: string) {
        // Awaited first: if the switch fails, neither the address nor the window changes.
        await bridge().switchWorkspace(workspaceId);
        // The next start opens the window with this address.
        const background = new URLSearchParams(location.search).get('background');
        // The query is built anew from the id and the background, so the list and panels of the
        // previous workspace aren't carried over.
        history.replaceState(null, '', `?${withBackground(`workspaceId=${workspaceId}`, background)}`);
        onWorkspaceChange(workspaceId);
      },
      // A file left to the system's program gives null, which also closes a preview that is still
      // open.
      onOpenFile: (path: string, folder?: string) => void openFile(path, folder).then(setPreview),
      onOpenUrl: (url: string) => void openUrl(url),
    }),
    [onWorkspaceChange],
  );
  const shell = useShellState(window, openers);
  const { workspaces } = shell;
  useEffect(() => {
    // The window's own is gone, or the server that the window was given has others.
    const isKnown = workspaces.some(({ id }) => id === window.workspaceId);
    if (!isKnown && workspaces[0]) void openers.onSelectWorkspace(workspaces[0].id);
  }, [workspaces, window, openers]);
  return (
    <AppShellContext value={shell}>
      {children}
      {preview && <FilePreviewOverlay state={preview} onClose={() => setPreview(null)} />}
    </AppShellContext>
  );
}
