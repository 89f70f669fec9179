import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import type { MenuItem } from '@orvik/desktop-shell/shell-host';
import { setupI18n } from '@orvik/shared/i18n/setupI18n';
import type { UpdateInfo } from '@orvik/shared/protocol/areas/desktop';
import { APP_VERSION } from '@orvik/shared/version';
import { beforeEach, expect, test, vi } from 'vitest';
import { createApplicationMenu } from './menu.ts';

const folders = { userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' };
const info: UpdateInfo = {
  available: false,
  currentVersion: APP_VERSION,
  latestVersion: null,
  downloadState: 'idle',
  downloadProgress: 0,
};

/**
 * `vi.mock` is moved above the imports, so the flag its factory uses has to be hoisted as well.
 */
const mode = vi.hoisted(() => ({ isDebug: false }));
vi.mock('./logger.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // A getter, so that each menu built sees the current flag; a plain value would be fixed when the
  // mock is created.
  get isDebugMode() {
    return mode.isDebug;
  },
}));

// The tests find items by their English labels.
beforeEach(() => setupI18n().changeLanguage('en'));

function createMenu(platform: NodeJS.Platform = 'darwin') {
  const shell = new FakeShell(folders, platform);
  const calls: unknown[][] = [];
  // Only `getInfo` is a mock function, because one test changes its answer after the menu has been
  // built.
  const updater = {
    getInfo: vi.fn(() => info),
    check: async () => info,
    install: async () => void calls.push(['install']),
  };
  const menu = createApplicationMenu({
    shell,
    updater,
    windows: {
      getWorkspaceForWindow: () => 'workspace',
      createWindow: (options) => {
        calls.push(['createWindow', options]);
        return shell.createWindow({ width: 1, height: 1, backgroundColor: '', isOwnUrl: () => true });
      },
      pushToWindow: (window, channel, ...args) => void calls.push([channel, window.id, ...args]),
    },
  });
  // The last call counts, so after a rebuild this gives the new menu. It is `null` on platforms
  // that get no menu bar.
  const bar = () => shell.calls.findLast(([name]) => name === 'setApplicationMenu')?.[1] as MenuItem[] | null;
  return { shell, updater, menu, bar, calls };
}

/** "Menu > Item" of every item. */
function list(items: MenuItem[]): string[] {
  // A submenu puts its label before each inner item, as in "File > New Chat". Separators vanish,
  // and a role without a label appears under its role name, which is why a test expects "View >
  // toggleDevTools".
  return items.flatMap((item) => {
    if (item.type === 'submenu') return list(item.items).map((inner) => `${item.label} > ${inner}`);
    return item.type === 'separator' ? [] : (item.label ?? (item.type === 'role' ? item.role : ''));
  });
}

/**
 * Looks one level into the submenus and at actions only. A missing label throws, so a renamed item
 * fails the test instead of passing unclicked.
 */
function click(items: MenuItem[] | null, label: string): void {
  const all = (items ?? []).flatMap((item) => (item.type === 'submenu' ? item.items : item));
  const found = all.find((item) => item.type === 'action' && item.label === label);
  if (found?.type !== 'action') throw new Error(`No item ${label}`);
  found.click();
}

test('builds the menu bar of macOS, and none elsewhere', () => {
  expect(createMenu('linux').bar()).toBeNull();
  const { bar } = createMenu();
  const items = list(bar() ?? []);
  expect(items).toContain('Quenlow > Check for Updates…');
  expect(items.filter((item) => item.startsWith('View')).at(-1)).toBe('View > Toggle Sidebar');
  expect(items.filter((item) => item.startsWith('Debug'))).toEqual([]);

  mode.isDebug = true;
  const inDebug = list(createMenu().bar() ?? []);
  // Reset before the expectations, so that a failing one does not leave debug mode on for the
  // tests that follow.
  mode.isDebug = false;
  expect(inDebug).toContain('View > toggleDevTools');
  expect(inDebug).toContain('Debug > Install Update');
});

test('acts on the window that is in use', async () => {
  const { shell, bar, calls } = createMenu();
  click(bar(), 'New Chat');
  click(bar(), 'New Window');
  // No window has the focus yet, so both clicks must do nothing.
  expect(calls).toEqual([]);
  const window = shell.createWindow({ width: 1, height: 1, backgroundColor: '', isOwnUrl: () => true });
  await window.focus();
  click(bar(), 'New Chat');
  click(bar(), 'Toggle Sidebar');
  click(bar(), 'New Window');
  expect(calls).toEqual([
    ['menu:newChat', window.id],
    ['menu:toggleSidebar', window.id],
    ['createWindow', { workspaceId: 'workspace' }],
  ]);
});

test('offers an update once it has been downloaded', () => {
  const { updater, menu, bar, calls } = createMenu();
  updater.getInfo.mockReturnValue({ ...info, available: true, latestVersion: '9.1.0', downloadState: 'ready' });
  // The menu asks for the update state only while it is being built; without this call the item
  // would still offer to check for updates.
  menu.rebuild();
  click(bar(), 'Install Update v9.1.0');
  expect(calls).toEqual([['install']]);
});
