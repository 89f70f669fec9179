/*
 * Gives a session's agent its browser: it finds the manager that holds the windows and wraps it in
 * the functions of the browser tool. Page operations first get the session's window and then act
 * on it, while release, close and hide choose among existing windows and report a refusal as a
 * result. Where the server has no windows of its own, a remote manager is kept per session in
 * `remoteBpms`. The client behind it is remembered in `browserHostByCanvas` and looked up again
 * when it is gone.
 */
import type {
  BrowserPaneFns,
  BrowserPaneInfo,
  BrowserPaneManager,
  WindowLifecycleResult,
} from '@orvik/shared/ports/browser-panes';
import { CLIENT_BROWSER_INVOKE } from '@orvik/shared/protocol/capabilities';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** The windows of this process's desktop host, else those of a connected client; undefined where there are none. */
export function getBrowserPaneManagerForSession(core: SessionCore, sessionId: string): BrowserPaneManager | undefined {
  const { rpcServer, browserPaneManager } = core;
  const { createRemote } = core.ports.browserPanes;
  // A local manager always comes first. If there is none and the server or the factory is missing
  // too, this returns undefined.
  if (browserPaneManager || !rpcServer || !createRemote) return browserPaneManager;
  // Reusing the manager keeps one per session, however often the tool functions ask for it.
  const known = core.remoteBpms.get(sessionId);
  if (known) return known;
  const session = core.sessions.get(sessionId);
  if (!session) return undefined;
  const manager = createRemote({
    sessionId,
    workspaceId: session.workspace.id,
    rpcServer,
    // Passed as a function because the manager outlives the choice of client: the host can change
    // while the stored manager stays the same.
    getHostClientId: () => getBrowserHostClient(core, sessionId),
  });
  core.remoteBpms.set(sessionId, manager);
  return manager;
}

/** The client that sent a message is the one on whose screen the user expects the browser. */
export function setLastMessageClientId(core: SessionCore, sessionId: string, clientId: string | undefined): void {
  // Without a client id the earlier host is kept, not cleared.
  if (clientId) core.browserHostByCanvas.set(sessionId, clientId);
}

/** Its sessions go to another client at their next browser call. */
export function onClientDisconnected(core: SessionCore, clientId: string): void {
  // Deleting entries of a Map while iterating over it is allowed. Just the choice of host goes;
  // the session's remote manager stays and asks for a host anew.
  for (const [sessionId, host] of core.browserHostByCanvas) {
    if (host === clientId) core.browserHostByCanvas.delete(sessionId);
  }
}

/**
 * Follows the same conditions as getBrowserPaneManagerForSession but looks at no session or
 * client. True means that a browser can be had in principle, not that a client able to host it is
 * connected now.
 */
export function hasBrowserPanes(core: SessionCore): boolean {
  return Boolean(core.browserPaneManager || (core.rpcServer && core.ports.browserPanes.createRemote));
}

/**
 * What the browser tool of a session can do. The windows are looked up at each call: the agent of a branch is made before
 * its session is known.
 */
export function buildBrowserPaneFns(core: SessionCore, session: ManagedSession): BrowserPaneFns {
  const { id: sessionId, workspace } = session;
  const options = { workspaceId: workspace.id };

  const panes = (): BrowserPaneManager => {
    const manager = getBrowserPaneManagerForSession(core, sessionId);
    if (!manager) throw new Error('No browser is available to this session.');
    return manager;
  };
  const logWindow = async (action: string, id: string) => {
    // The window may be unknown to the manager; the empty object then lets the line be logged with
    // undefined fields.
    const { ownerType, ownerSessionId, isVisible } = (await panes().getInstance(id)) ?? {};
    core.log.info(`[browser-pane] ${action}`, { sessionId, instanceId: id, ownerType, ownerSessionId, isVisible });
  };
  // `show: false` keeps page operations from bringing the window up in front of the user.
  const openHidden = () => panes().createForSession(sessionId, { ...options, show: false });
  /** Runs an operation on the session's window, which is made anew if it was closed. */
  const onPage = async <T>(tool: string, operate: (manager: BrowserPaneManager, id: string) => Promise<T>) => {
    const id = await openHidden();
    await logWindow(tool, id);
    return operate(panes(), id);
  };
  /** Ends what the session does with a window; a window that it has no right to is left alone. */
  const onTarget = async (
    command: LifecycleCommand,
    requestedInstanceId: string | undefined,
    act: (manager: BrowserPaneManager, id: string) => Pick<WindowLifecycleResult, 'action' | 'reason'>,
  ): Promise<WindowLifecycleResult> => {
    const manager = panes();
    // Yields either a window that the session may act on or a reason why not; in the latter case
    // `act` isn't called.
    const found = findTarget(await manager.listInstances(), sessionId, command, requestedInstanceId);
    const id = found.target?.id;
    const outcome = id === undefined ? { action: 'noop' as const, reason: found.reason } : act(manager, id);
    // An action can itself end as a noop, such as a release that found nothing to release. The
    // result then names the resolved window but lists none as affected.
    const affectedIds = id === undefined || outcome.action === 'noop' ? [] : [id];
    const result = { ...outcome, requestedInstanceId, resolvedInstanceId: id, affectedIds };
    core.log.info(`[browser-pane] ${command} ${requestedInstanceId ?? 'auto'}`, { sessionId, ...result });
    return result;
  };

  return {
    async openPanel({ background = false } = {}) {
      // In the background the window is made ready without being shown; otherwise the session's
      // window is brought to the front.
      const instanceId = background ? await openHidden() : await panes().focusBoundForSession(sessionId, options);
      await logWindow(background ? 'open in background' : 'open', instanceId);
      return { instanceId };
    },
    navigate: (url) => onPage('browser_navigate', (manager, id) => manager.navigate(id, url)),
    snapshot: () => onPage('browser_snapshot', (manager, id) => manager.getAccessibilitySnapshot(id)),
    click: (ref, how) => onPage('browser_click', (manager, id) => manager.clickElement(id, ref, how)),
    clickAt: (x, y) => onPage('browser_click_at', (manager, id) => manager.clickAtCoordinates(id, x, y)),
    drag: (x1, y1, x2, y2) => onPage('browser_drag', (manager, id) => manager.drag(id, x1, y1, x2, y2)),
    fill: (ref, value) => onPage('browser_fill', (manager, id) => manager.fillElement(id, ref, value)),
    type: (text) => onPage('browser_type', (manager, id) => manager.typeText(id, text)),
    select: (ref, value) => onPage('browser_select', (manager, id) => manager.selectOption(id, ref, value)),
    setClipboard: (text) => onPage('browser_set_clipboard', (manager, id) => manager.setClipboard(id, text)),
    getClipboard: () => onPage('browser_get_clipboard', (manager, id) => manager.getClipboard(id)),
    screenshot: (how) => onPage('browser_screenshot', (manager, id) => manager.screenshot(id, how)),
    screenshotRegion: (how) => onPage('browser_screenshot_region', (manager, id) => manager.screenshotRegion(id, how)),
    getConsoleLogs: (how) => onPage('browser_console', (manager, id) => manager.getConsoleLogs(id, how)),
    windowResize: ({ width, height }) =>
      onPage('browser_window_resize', (manager, id) => manager.windowResize(id, width, height)),
    getNetworkLogs: (how) => onPage('browser_network', (manager, id) => manager.getNetworkLogs(id, how)),
    waitFor: (how) => onPage('browser_wait', (manager, id) => manager.waitFor(id, how)),
    sendKey: (how) => onPage('browser_key', (manager, id) => manager.sendKey(id, how)),
    getDownloads: (how) => onPage('browser_downloads', (manager, id) => manager.getDownloads(id, how)),
    // Waits for the upload but hands back nothing, so the manager's own result stops here.
    async upload(ref, filePaths) {
      await onPage('browser_upload', (manager, id) => manager.uploadFile(id, ref, filePaths));
    },
    scroll: (direction, amount) => onPage('browser_scroll', (manager, id) => manager.scroll(id, direction, amount)),
    goBack: () => onPage('browser_back', (manager, id) => manager.goBack(id)),
    goForward: () => onPage('browser_forward', (manager, id) => manager.goForward(id)),
    evaluate: (expression) => onPage('browser_evaluate', (manager, id) => manager.evaluate(id, expression)),
    detectChallenge: () => onPage('browser_detect_challenge', (manager, id) => manager.detectSecurityChallenge(id)),
    listWindows: () => panes().listInstances(),

    async focusWindow(instanceId) {
      const manager = panes();
      const target = findWindowToFocus(await manager.listInstances(), sessionId, instanceId);
      // findWindowToFocus has ruled out locks of other sessions, so a window that is already bound
      // is this session's and needs no second binding.
      if (!target.boundSessionId) manager.bindSession(target.id, sessionId, options);
      manager.focus(target.id);
      // The listing was taken before focusing, so title and address are read again; the listed
      // values serve if the manager no longer returns the window.
      const live = await manager.getInstance(target.id);
      return { instanceId: target.id, title: live?.title ?? target.title, url: live?.currentUrl ?? target.url };
    },
    // 'all' is taken as a keyword here and isn't looked up as a window id.
    releaseControl: (instanceId) =>
      instanceId === 'all'
        ? releaseAllControl(core, panes(), sessionId)
        : onTarget('release', instanceId, (manager, id) => {
            // The manager decides whether there was anything to release, and its reason is passed
            // on to the agent.
            const { released, reason } = manager.clearAgentControlForInstance(id, sessionId);
            return { action: released ? 'released' : 'noop', reason };
          }),
    closeWindow: (instanceId) =>
      onTarget('close', instanceId, (manager, id) => {
        // This call names no session, so the check in findTarget is what keeps one session from
        // closing another's window.
        manager.destroyInstance(id);
        return { action: 'closed' };
      }),
    hideWindow: (instanceId) =>
      onTarget('hide', instanceId, (manager, id) => {
        manager.hide(id);
        return { action: 'hidden' };
      }),
  };
}

/**
 * These words also appear in messages to the agent, as in 'No close target' and "close <id>", so
 * renaming one changes that text.
 */
type LifecycleCommand = 'release' | 'close' | 'hide';

function getBrowserHostClient(core: SessionCore, sessionId: string): string | undefined {
  const { rpcServer } = core;
  if (!rpcServer) return undefined;
  const pinned = core.browserHostByCanvas.get(sessionId);
  // The remembered client is tested at each call, since it may have lost the capability or the
  // connection since it was chosen.
  if (pinned && rpcServer.hasClientCapability(pinned, CLIENT_BROWSER_INVOKE)) return pinned;
  const session = core.sessions.get(sessionId);
  if (!session) return undefined;
  const [host] = rpcServer.findClientsWithCapability(CLIENT_BROWSER_INVOKE, { workspaceId: session.workspace.id });
  // Remembering the first match keeps later calls on the same client. If none is found nothing is
  // stored, and the next call searches again.
  if (host) core.browserHostByCanvas.set(sessionId, host);
  return host;
}

async function releaseAllControl(
  core: SessionCore,
  manager: BrowserPaneManager,
  sessionId: string,
): Promise<WindowLifecycleResult> {
  // Lists afresh at each call; the comparison below depends on that.
  const listControlled = async () => (await manager.listInstances()).filter((window) => window.agentControlActive);
  const before = await listControlled();
  manager.clearAgentControl(sessionId);
  const after = await listControlled();
  core.log.info('[browser-pane] release all', { sessionId, before: before.length, after: after.length });
  const requestedInstanceId = 'all';
  // clearAgentControl's outcome is read from the counts: 2 controlled windows before and 1 after
  // is a release, while 1 and 1 is a noop.
  if (after.length < before.length) {
    return { action: 'released', requestedInstanceId, affectedIds: before.map(({ id }) => id) };
  }
  const reason = 'No active overlay was found for this session.';
  return { action: 'noop', requestedInstanceId, affectedIds: [], reason };
}

/**
 * Returns a target or a reason, not both. The reasons are written for the agent and tell it which
 * command to try next where one would help.
 */
function findTarget(
  windows: readonly BrowserPaneInfo[],
  sessionId: string,
  command: LifecycleCommand,
  instanceId: string | undefined,
): { target?: BrowserPaneInfo; reason?: string } {
  if (windows.length === 0) return { reason: 'No browser windows are available. Use "open" first.' };
  // Without an id, a window locked to the session is preferred over one it merely owns, wherever
  // they stand in the list. With an id only that window is considered.
  const target =
    instanceId === undefined
      ? (windows.find(({ boundSessionId }) => boundSessionId === sessionId) ??
        windows.find(({ ownerSessionId }) => ownerSessionId === sessionId))
      : windows.find(({ id }) => id === instanceId);
  if (!target) {
    const reason =
      instanceId === undefined
        ? `No ${command} target is currently associated with this session. Use "windows", then "${command} <id>".`
        : notFound(instanceId);
    return { reason };
  }
  const { id, boundSessionId, ownerSessionId } = target;
  // The lock is checked before ownership: a window owned by another session but locked to this one
  // passes both checks. One that is neither locked nor owned passes too, though it can only be
  // reached by its id.
  if (boundSessionId && boundSessionId !== sessionId) return { reason: lockedTo(id, boundSessionId) };
  if (!boundSessionId && ownerSessionId && ownerSessionId !== sessionId) {
    return { reason: `Browser window "${id}" is currently owned by session ${ownerSessionId}.` };
  }
  return { target };
}

/** Other than for closing, a window that another session owns will do as long as it isn't locked. */
function findWindowToFocus(
  windows: readonly BrowserPaneInfo[],
  sessionId: string,
  instanceId: string | undefined,
): BrowserPaneInfo {
  if (windows.length === 0) throw new Error('No browser windows available to focus. Use "open" first.');
  // Without an id this takes the first window in list order that is bound to the session or owned
  // by it.
  const target = windows.find(({ id, boundSessionId, ownerSessionId }) =>
    instanceId === undefined ? [boundSessionId, ownerSessionId].includes(sessionId) : id === instanceId,
  );
  // Failures are thrown here, whereas release, close and hide return them as a noop with a reason.
  if (!target) {
    throw new Error(
      instanceId === undefined
        ? 'No browser window is currently bound to this session. Use "open --foreground" to create or reuse one.'
        : notFound(instanceId),
    );
  }
  const { id, boundSessionId } = target;
  if (boundSessionId && boundSessionId !== sessionId) throw new Error(lockedTo(id, boundSessionId));
  return target;
}

function notFound(instanceId: string): string {
  return `Browser window "${instanceId}" not found. Use "windows" to list available windows.`;
}

/**
 * `sessionId` is the session that holds the lock, not the one asking.
 */
function lockedTo(instanceId: string, sessionId: string): string {
  return `Browser window "${instanceId}" is locked to session ${sessionId}.`;
}
