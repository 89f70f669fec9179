/*
 * Checks Notifications against a fake shell for three platforms: who draws the unread badge, when
 * it is cleared, and which of several windows may show a notification. The create helper builds
 * the object with stubbed windows and writes pushes and shell calls into one list, so the tests
 * can compare their order. Each takeCalls empties that list, which makes an expectation cover just
 * the steps since the last one.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { expect, test } from 'vitest';
import { Notifications } from './notifications.ts';

const iconPath = join(mkdtempSync(join(tmpdir(), 'orvik-icon-')), 'icon.png');
// The file has to exist before create('darwin'), whose constructor reads it; its content needn't
// be a real image, since it is only encoded as base64.
writeFileSync(iconPath, 'icon');
const iconDataUrl = `data:image/png;base64,${Buffer.from('icon').toString('base64')}`;
const drawn = 'data:image/png;base64,ZHJhd24=';

function create(platform: NodeJS.Platform) {
  const shell = new FakeShell(
    { userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' },
    platform,
  );
  const window = shell.createWindow({ width: 1, height: 1, backgroundColor: '', isOwnUrl: () => true });
  const { calls } = shell;
  const notifications = new Notifications({
    shell,
    iconPath,
    push: (channel, _target, ...args) => void calls.push([channel, ...args]),
    windows: {
      // Both window lookups give the same fake window, and the workspace lookup below gives all
      // windows of the shell, whatever the workspace.
      focusOrCreateWindow: async () => window,
      getAllWindowsForWorkspace: () => shell.windows,
      getLastActiveWindow: () => window,
      whenConnected: async () => void calls.push(['whenConnected']),
      pushToWindow: (_window, channel, ...args) => void calls.push([channel, ...args]),
    },
  });
  const takeCalls = () => calls.splice(0);
  // Drops the calls of the setup, such as the setDockIcon with which the constructor starts on
  // macOS.
  takeCalls();
  return { notifications, shell, window, takeCalls };
}

test('puts the number of unread sessions on the icon of macOS', () => {
  const { notifications, takeCalls } = create('darwin');
  const draw = ['badge:draw', { count: 3, iconDataUrl }];
  notifications.updateBadgeCount(3);
  notifications.updateBadgeCount(3);
  // One push for two updates: the second 3 equals the count already held and returns before
  // drawing.
  expect(takeCalls()).toEqual([draw]);
  // The first window comes after the first count.
  notifications.redrawBadge();
  // An image for count 3 goes to the dock, and count 0 restores the plain icon. The image that
  // arrives after that is dropped, or it would bring back a badge for sessions already read.
  notifications.setBadgeImage(drawn);
  notifications.updateBadgeCount(0);
  notifications.setBadgeImage(drawn);
  expect(takeCalls()).toEqual([draw, ['setDockIcon', drawn], ['setDockIcon', iconPath]]);
  // The prefix is checked before the count, so this throws even though the count is 0.
  expect(() => notifications.setBadgeImage('/etc/icon.png')).toThrow();
});

test('puts the number on the taskbar of Windows and the launcher of Linux', () => {
  const windows = create('win32');
  windows.notifications.updateBadgeCount(120);
  windows.notifications.setBadgeImage(drawn);
  windows.notifications.updateBadgeCount(0);
  expect(windows.takeCalls()).toEqual([
    ['badge:draw-windows', { count: 120 }],
    ['setOverlayIcon', windows.window.id, drawn, '120 notifications'],
    ['setOverlayIcon', windows.window.id, null, ''],
  ]);

  const linux = create('linux');
  linux.notifications.updateBadgeCount(2);
  linux.notifications.updateBadgeCount(0);
  expect(linux.takeCalls()).toEqual([
    ['setBadgeCount', 2],
    ['setBadgeCount', 0],
  ]);
});

test('tells once of what several windows saw, unless the user looks at one of them', async () => {
  const { notifications, shell, window, takeCalls } = create('linux');
  const other = shell.createWindow({ width: 1, height: 1, backgroundColor: '', isOwnUrl: () => true });
  const tell = async () => {
    takeCalls();
    const notification = { title: 'Done', body: '', workspaceId: 'w', sessionId: 's' };
    // Both windows report the same answer, but only the first in the workspace's list may show it,
    // hence one call.
    for (const each of [window, other]) await notifications.showForWindow(each, notification);
    return takeCalls().length;
  };
  expect(await tell()).toBe(1);
  // The focused window is not the one that would show the notification; focus on any window of the
  // workspace silences it.
  await other.focus();
  expect(await tell()).toBe(0);
});
