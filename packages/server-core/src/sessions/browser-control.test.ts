/*
 * Tests how a session's browser tool picks, opens, focuses, releases and closes windows, and which
 * client hosts them when the server has none. A fake manager notes most operations in `calls` and
 * serves its listing from `windows`, so a test sets up the windows, runs a function and compares
 * the noted calls. Both variables are replaced before each test, together with the sessions and
 * the functions under test. The last test swaps the local manager for a remote one and changes the
 * connected clients step by step.
 */
import type { BrowserPaneFns, BrowserPaneInfo, BrowserPaneManager } from '@orvik/shared/ports/browser-panes';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  buildBrowserPaneFns,
  getBrowserPaneManagerForSession,
  onClientDisconnected,
  setLastMessageClientId,
} from './browser-control.ts';
import type { ManagedSession } from './managed-session.ts';

let sessions: TestSessions;
let session: ManagedSession;
/**
 * The fake reads this variable at each listing, so a test may assign new windows after `fns` has
 * been built.
 */
let windows: BrowserPaneInfo[];
/**
 * One entry per noted operation, in call order: its name, followed by its arguments.
 */
let calls: unknown[][];

/** Windows on which every operation is only noted. */
function createPanes(): BrowserPaneManager {
  // `void` discards the new length that push returns, so the noting operations return undefined
  // like real ones without a result.
  const note = (name: string, ...args: unknown[]) => void calls.push([name, ...args]);
  const noting =
    (name: string) =>
    (...args: unknown[]) =>
      note(name, ...args);
  // Resolves to a text made from the name, so a test can see that the result of a page operation
  // reaches the caller.
  const page =
    (name: string) =>
    async (...args: unknown[]): Promise<unknown> => {
      note(name, ...args);
      return `${name} done`;
    };
  // Opening yields the id 'own' whatever the session; finding that id in later entries shows that
  // it was handed on.
  const open = (name: string) => async (sessionId: string, options?: unknown) => {
    note(name, sessionId, options);
    return 'own';
  };
  return {
    createForSession: open('createForSession'),
    getOrCreateForSession: open('getOrCreateForSession'),
    focusBoundForSession: open('focusBoundForSession'),
    // Not noted, since it also runs for each log line and would clutter `calls`. Its title and
    // address differ from those in the listing, which shows where focusWindow takes its answer
    // from.
    getInstance: async () => ({ title: 'Live', currentUrl: 'https://live', ownerType: 'session', isVisible: true }),
    listInstances: async () => windows,
    bindSession: noting('bindSession'),
    unbindAllForSession: noting('unbindAllForSession'),
    destroyForSession: noting('destroyForSession'),
    destroyInstance: noting('destroyInstance'),
    focus: noting('focus'),
    hide: noting('hide'),
    setAgentControl: noting('setAgentControl'),
    // Changes the listing too, because releasing everything is judged by counting the controlled
    // windows before and after this call.
    clearAgentControl(sessionId) {
      note('clearAgentControl', sessionId);
      windows = windows.map((window) =>
        window.boundSessionId === sessionId ? { ...window, agentControlActive: false } : window,
      );
    },
    clearAgentControlForInstance: () => ({ released: true }),
    clearVisualsForSession: async () => {},
    setSessionPathResolver: noting('setSessionPathResolver'),
    navigate: page('navigate'),
    getAccessibilitySnapshot: page('getAccessibilitySnapshot'),
    clickElement: page('clickElement'),
    clickAtCoordinates: page('clickAtCoordinates'),
    drag: page('drag'),
    fillElement: page('fillElement'),
    typeText: page('typeText'),
    selectOption: page('selectOption'),
    setClipboard: page('setClipboard'),
    getClipboard: page('getClipboard'),
    screenshot: page('screenshot'),
    screenshotRegion: page('screenshotRegion'),
    getConsoleLogs: page('getConsoleLogs'),
    windowResize: page('windowResize'),
    getNetworkLogs: page('getNetworkLogs'),
    waitFor: page('waitFor'),
    sendKey: page('sendKey'),
    getDownloads: page('getDownloads'),
    uploadFile: page('uploadFile'),
    scroll: page('scroll'),
    goBack: page('goBack'),
    goForward: page('goForward'),
    evaluate: page('evaluate'),
    detectSecurityChallenge: page('detectSecurityChallenge'),
  };
}

/**
 * By default a window is bound to no session and owned by none; `fields` comes last and overrides
 * the defaults.
 */
const window = (id: string, fields: Partial<BrowserPaneInfo> = {}): BrowserPaneInfo => {
  const page = {
    url: `https://${id}`,
    title: id,
    ownerType: 'manual',
    isVisible: false,
    agentControlActive: false,
  } as const;
  return { id, ...page, ...fields };
};

let fns: BrowserPaneFns;

// A local manager is installed for each test, so the functions use it without needing an RPC
// server or a client.
beforeEach(async () => {
  calls = [];
  windows = [];
  sessions = await createTestSessions();
  session = sessions.addSession();
  sessions.core.browserPaneManager = createPanes();
  fns = buildBrowserPaneFns(sessions.core, session);
});
afterEach(() => sessions.dispose());

test("an operation acts on the session's window, which is looked up each time", async () => {
  const options = { workspaceId: sessions.workspace.id };
  expect(await fns.fill('@e1', 'text')).toBe('fillElement done');
  await fns.windowResize({ width: 800, height: 600 });
  // Without arguments the panel opens in the foreground, so the expected call is
  // focusBoundForSession and its options have no `show`.
  expect(await fns.openPanel()).toEqual({ instanceId: 'own' });
  // Expected once per page operation: the window is asked for again each time and stays hidden.
  const lookUp = ['createForSession', session.id, { ...options, show: false }];
  expect(calls).toEqual([
    lookUp,
    ['fillElement', 'own', '@e1', 'text'],
    lookUp,
    ['windowResize', 'own', 800, 600],
    ['focusBoundForSession', session.id, options],
  ]);
});

// Each row gives the situation, the id asked for and the part of the result that must match. Rows
// that list only a reason leave the action to the checks at the end of the test.
test.each<[string, string | undefined, object]>([
  ['nothing is open', undefined, { action: 'noop', reason: 'No browser windows are available. Use "open" first.' }],
  [
    'only others have windows',
    undefined,
    {
      action: 'noop',
      reason: 'No close target is currently associated with this session. Use "windows", then "close <id>".',
    },
  ],
  ['it owns one and has locked another', undefined, { action: 'closed', resolvedInstanceId: 'locked' }],
  ['it names a missing one', 'x', { reason: 'Browser window "x" not found. Use "windows" to list available windows.' }],
  ['it names one locked elsewhere', 'theirs', { reason: 'Browser window "theirs" is locked to session other.' }],
  ['it names one owned elsewhere', 'left', { reason: 'Browser window "left" is currently owned by session other.' }],
])('a session closes a window when %s', async (situation, id, expected) => {
  const theirs = [window('theirs', { boundSessionId: 'other' }), window('left', { ownerSessionId: 'other' })];
  // The owned window is listed before the locked one, so closing 'locked' proves that a lock
  // counts for more than list order.
  const own = [window('owned', { ownerSessionId: session.id }), window('locked', { boundSessionId: session.id })];
  // The wording of the row picks the windows: none for the first, those of the other session for
  // the rest, and the session's own in addition where it owns one.
  if (situation !== 'nothing is open') windows = theirs;
  if (situation.startsWith('it owns')) windows = [...theirs, ...own];
  const result = await fns.closeWindow(id);
  expect(result).toMatchObject(expected);
  // Whatever the action, the reported ids and the noted calls must agree: a refused close names no
  // window and destroys none.
  expect(result.affectedIds).toEqual(result.action === 'closed' ? ['locked'] : []);
  expect(calls).toEqual(result.action === 'closed' ? [['destroyInstance', 'locked']] : []);
});

test('a window that another session only owns can be brought to the front and is then locked', async () => {
  await expect(fns.focusWindow()).rejects.toThrow('No browser windows available to focus.');
  windows = [window('left', { ownerSessionId: 'other' }), window('theirs', { boundSessionId: 'other' })];
  // Both windows belong to the other session, so without an id there is nothing to choose,
  // although 'left' could be focused by name.
  await expect(fns.focusWindow()).rejects.toThrow('No browser window is currently bound to this session.');
  await expect(fns.focusWindow('theirs')).rejects.toThrow('Browser window "theirs" is locked to session other.');
  expect(await fns.focusWindow('left')).toEqual({ instanceId: 'left', title: 'Live', url: 'https://live' });
  // The three refused attempts left no trace. Binding comes before focusing, so the window is
  // locked to the session by the time it is in front.
  expect(calls).toEqual([
    ['bindSession', 'left', session.id, { workspaceId: sessions.workspace.id }],
    ['focus', 'left'],
  ]);
});

test('all overlays of a session go at once', async () => {
  windows = [window('own', { boundSessionId: session.id, agentControlActive: true })];
  expect(await fns.releaseControl('all')).toMatchObject({ action: 'released', affectedIds: ['own'] });
  const reason = 'No active overlay was found for this session.';
  // The first release switched the overlay off in the listing, so now the count is 0 before and 0
  // after, which is reported as a noop.
  expect(await fns.releaseControl('all')).toMatchObject({ action: 'noop', affectedIds: [], reason });
});

test('without windows of its own, the server uses those of the client that wrote last', async () => {
  // Collects the host lookup given to each remote manager; its length also tells how many managers
  // were created.
  const hosts: (() => string | undefined)[] = [];
  // The RPC server below reads this variable at each call, so assigning a new list acts as clients
  // coming and going.
  let clients = ['first', 'second'];
  const rpcServer: RpcServer = {
    handle: () => {},
    push: () => {},
    updateClientWorkspace: () => {},
    hasClientCapability: (clientId) => clients.includes(clientId),
    findClientsWithCapability: () => clients,
    invokeClient: async () => undefined,
  };
  const remote = createPanes();
  const createRemote = ({ getHostClientId }: { getHostClientId: () => string | undefined }) => {
    hosts.push(getHostClientId);
    return remote;
  };
  const { core } = sessions;
  const local = core.browserPaneManager;
  core.ports.browserPanes = { createRemote };
  core.rpcServer = rpcServer;
  // The local manager wins even though a server and a remote factory are both present.
  expect(getBrowserPaneManagerForSession(core, session.id)).toBe(local);

  core.browserPaneManager = undefined;
  expect(getBrowserPaneManagerForSession(core, 'unknown')).toBeUndefined();
  expect(getBrowserPaneManagerForSession(core, session.id)).toBe(remote);
  // The second request gets the stored manager, which is why only one host lookup was collected.
  expect(getBrowserPaneManagerForSession(core, session.id)).toBe(remote);
  expect(hosts).toHaveLength(1);
  const host = () => hosts[0]?.();
  setLastMessageClientId(core, session.id, 'second');
  // A message without a client id must leave the earlier choice in place.
  setLastMessageClientId(core, session.id, undefined);
  expect(host()).toBe('second');
  // Forgets 'second' as host, so the next lookup searches the connected clients and settles on
  // 'first'.
  onClientDisconnected(core, 'second');
  clients = ['first'];
  expect(host()).toBe('first');
  // 'first' is still remembered as host here, but it no longer has the capability and the search
  // finds no other client.
  clients = [];
  expect(host()).toBeUndefined();
});
