/*
 * Drives one window against a test server and checks what the user sees and what the window asks
 * of the desktop. The tests share the window, the recorded calls and the dismissed versions, and
 * they build on each other: the first two create the sessions First and Second, and later ones
 * start from the panels and workspaces left behind. They have to run in this order. A test that
 * changes the size of the window ends by setting it to 1400 by 900.
 */
import { registerCoreRpcHandlers } from '@orvik/server-core/handlers/register';
import { getWorkspaces, removeWorkspace } from '@orvik/shared/config/storage';
import type { UpdateInfo } from '@orvik/shared/protocol/areas/desktop';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;
/** What the window asked of the desktop. */
const calls: unknown[][] = [];
/**
 * Already downloaded, so it can be offered for installation. The tests make later updates from it
 * by replacing latestVersion.
 */
const update: UpdateInfo = {
  available: true,
  currentVersion: '1.0.0',
  latestVersion: '1.1.0',
  downloadState: 'ready',
  downloadProgress: 100,
};
/**
 * Holds the version of the update above from the start, so that one counts as dismissed before any
 * test runs. The server answers with the last entry only.
 */
const dismissed = ['1.1.0'];

beforeAll(async () => {
  // The folder dialog answers at once with a fixed path, the last part of which comes back as the
  // suggested name of a workspace. The script's short answers become the titles of the sessions,
  // in the order in which the chats are started.
  window = await openTestWindow({
    host: {
      '__dialog:showOpenDialog': () => ({ canceled: false, filePaths: ['/tmp/orvik-test/stock import'] }),
      'workspace:remove': removeWorkspace,
    },
    server: {
      script: {
        miniAnswers: ['First', 'Second'],
        turns: [
          [{ type: 'text_complete', text: 'An **answer**', isIntermediate: false, turnId: 't' }, { type: 'complete' }],
        ],
      },
      bootstrap: {
        registerRpcHandlers(server, ...context) {
          registerCoreRpcHandlers(server, ...context);
          // Makes a handler that drops the context and records its name with the arguments, so
          // menu:copy without arguments leaves ['copy']. Nothing is carried out: a window that
          // confirms its closing stays open for the next step.
          const note =
            (name: string) =>
            (_context: unknown, ...args: unknown[]): void => {
              calls.push([name, ...args]);
            };
          // Answers with this server's own workspaces, which lets it play the remote server in the
          // last test.
          server.handle('remote:testConnection', () => ({ ok: true, remoteWorkspaces: getWorkspaces() }));
          server.handle('window:cancelClose', note('stay'));
          server.handle('window:confirmClose', note('close'));
          // The window counts as being in the background, which is the condition for the
          // notifications in the first test.
          server.handle('window:getFocusState', () => false);
          server.handle('notification:show', note('notify'));
          server.handle('notification:getEnabled', () => true);
          server.handle('badge:refresh', note('badge'));
          server.handle('badge:setIcon', note('icon'));
          server.handle('menu:copy', note('copy'));
          server.handle('update:getInfo', () => update);
          server.handle('update:check', () => update);
          server.handle('update:install', note('install'));
          server.handle('update:getDismissed', () => dismissed.at(-1) ?? null);
          server.handle('update:dismiss', (_context, version) => {
            dismissed.push(version);
          });
        },
      },
    },
  });
});
afterAll(() => window?.dispose());

/**
 * A string has to match the whole name including its case, so 'New Chat' and 'New chat' are
 * different buttons. Playwright ignores exact for a regular expression, which is why /^New chat/
 * may match a longer name.
 */
const button = (name: string | RegExp) => window.page.getByRole('button', { name, exact: true });
const item = (name: string) => window.page.getByRole('menuitem', { name });
const push = (...args: Parameters<TestWindow['server']['server']['wsServer']['push']>) =>
  window.server.server.wsServer.push(...args);
/**
 * Keeps the order of the calls and reaches back to the start of the run, because the record is
 * never emptied. A test that expects an exact list relies on no earlier test having caused such a
 * call.
 */
const namesOf = (...names: string[]) => calls.flatMap(([name]) => (names.includes(String(name)) ? [name] : []));
const titles = () => window.page.locator('.detail .panel-title').allTextContents();

/**
 * Starts a chat and waits until the list shows it. The title comes from the script and not from
 * the text: the first chat is about 'One' and is called 'First'. The heading is awaited before
 * typing, since the keyboard writes to whatever has the focus.
 */
async function chatAbout(text: string, title: string): Promise<void> {
  await button(/^New chat/).click();
  await window.page.getByRole('heading', { name: 'What should we work on?' }).waitFor();
  await window.page.keyboard.type(text);
  await window.page.keyboard.press('Enter');
  await button(title).waitFor();
}

test('a turn that ends or asks while the user is elsewhere is announced, and so is the number of unread sessions', async () => {
  await chatAbout('One', 'First');
  const { workspace, server } = window.server;
  // No other chat has been started yet, so the first session is the one just created.
  const [session] = server.sessionManager.getSessions();
  const sessionId = session?.id ?? '';
  // Leaves out the name and the first argument of each notification and keeps the text, the
  // workspace and the session.
  const notified = () => calls.flatMap(([name, , ...rest]) => (name === 'notify' ? [rest] : []));
  const answer = ['An answer', workspace.id, sessionId];
  // The script's 'An **answer**' is announced without its Markdown signs.
  await expect.poll(notified).toEqual([answer]);
  const question = { toolName: 'Bash', type: 'bash', command: 'curl', description: '' } as const;
  // The first comes again to a window that loads the session.
  for (const requestId of ['perm-1', 'perm-1', 'perm-2']) {
    const request = { ...question, requestId, sessionId };
    push('session:event', { to: 'all' }, { type: 'permission_request', sessionId, request });
  }
  const waiting = ['Waiting for you', workspace.id, sessionId];
  // Three requests with two different ids give two notices: the second perm-1 is not announced
  // again.
  await expect.poll(notified).toEqual([answer, waiting, waiting]);
  push('session:event', { to: 'all' }, { type: 'interrupted', sessionId });
  push('badge:draw-windows', { to: 'all' }, { count: 100 });
  // The window draws the number itself and hands the picture to the desktop as a PNG data URL.
  await expect.poll(() => calls).toContainEqual(['icon', expect.stringMatching(/^data:image\/png/)]);
});

test('the keys that close a window close one thing at a time, its button closes it at once', async () => {
  const { page } = window;
  // Asks the window to close and returns its answer. The answers are counted before the push and
  // one more is awaited, so an answer to an earlier request can't be taken for this one.
  const close = async (source: 'keyboard-shortcut' | 'window-button') => {
    const answers = () => namesOf('stay', 'close');
    const { length } = answers();
    push('window:closeRequested', { to: 'all' }, { source });
    await expect.poll(() => answers().length).toBe(length + 1);
    return answers().at(-1);
  };
  await chatAbout('Two', 'Second');
  await button('First').click({ button: 'right' });
  await item('Open in New Panel').click();
  await expect.poll(titles).toEqual(['Second', 'First']);
  // Matches a focused panel only if the cursor is in its text field as well. The mark on the panel
  // alone would not show where typing goes.
  const typed = page.locator('.panel[data-focused=true]', {
    has: page.getByRole('textbox').and(page.locator(':focus')),
  });
  expect(await typed.locator('.panel-title').textContent()).toBe('First');

  // The address brings both back.
  await page.reload();
  await expect.poll(titles).toEqual(['Second', 'First']);
  await button('First').click({ button: 'right' });
  await item('Rename').click();
  // The rename dialog is open at this point, and the window's button still gets its consent at
  // once. Consent is only recorded here, so dialog and panels remain for the steps below.
  expect(await close('window-button')).toBe('close');
  // Each request by keyboard now takes away one layer: the dialog, then the focused panel First,
  // then Second. Only the fourth finds nothing left to close and lets the window go.
  expect(await close('keyboard-shortcut')).toBe('stay');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await titles()).toEqual(['Second', 'First']);
  expect(await close('keyboard-shortcut')).toBe('stay');
  await expect.poll(titles).toEqual(['Second']);
  expect(await close('keyboard-shortcut')).toBe('stay');
  await page.getByText('Pick up where you left off').waitFor();
  expect(await close('keyboard-shortcut')).toBe('close');
});

test('commands of the menu act on what had the focus', async () => {
  const { page } = window;
  await button('First').click();
  const field = page.getByRole('textbox');
  await field.fill('Copy me');
  await button('Quenlow Menu').click();
  // The submenu is opened and used by keyboard alone, while the focus is in the menu and no longer
  // in the field.
  await item('Edit').press('ArrowRight');
  await item('Copy').press('Enter');
  await expect.poll(() => namesOf('copy')).toEqual(['copy']);
  // The focus has to be back in the field, or the copy command would not act on the text in it.
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('of two panels the one in front is typed in after a reload, and the other closes at the first click', async () => {
  const { page } = window;
  await window.setLook({ size: { width: 1280, height: 800 } });
  await button('First').click();
  await button('Second').click({ button: 'right' });
  await item('Open in New Panel').click();
  await expect.poll(titles).toEqual(['First', 'Second']);
  const first = page.locator('.panel.detail').first();
  const last = page.locator('.panel.detail').last();
  // Second was opened last, so focusing First shows that the reload restores the focused panel and
  // doesn't simply take the newest.
  await first.getByRole('textbox').click();
  await page.reload();
  await first.getByRole('textbox').and(page.locator(':focus')).waitFor();
  // The other one slides under the list.
  await last.getByRole('textbox').click();
  // Pressing and releasing are separate steps because the press already brings the panel to the
  // front and may move it. The release must still count as a click on its Close button.
  await first.getByRole('button', { name: 'Close', exact: true }).hover();
  await page.mouse.down();
  await first.and(page.locator('[data-focused=true]')).waitFor();
  await page.mouse.up();
  await expect.poll(titles).toEqual(['Second']);
  // Puts First into the remaining panel, where the test of the links expects it.
  await button('First').click();
  await expect.poll(titles).toEqual(['First']);
  await window.setLook({ size: { width: 1400, height: 900 } });
});

test('an update that was dismissed is offered again only when somebody asks', async () => {
  const { page, server } = window;
  const toast = page.getByText('Update v1.1.0 is ready');
  push('update:available', { to: 'all' }, update);
  // That something doesn't appear can't be awaited, so the message gets a fixed time in which it
  // could show up.
  await page.waitForTimeout(200);
  expect(await toast.count()).toBe(0);
  const newer = { ...update, latestVersion: '1.2.0' };
  push('update:available', { to: 'all' }, newer);
  push('update:available', { to: 'all' }, newer);
  const newerToast = page.getByText('Update v1.2.0 is ready');
  await newerToast.waitFor();
  // The same version was pushed twice and is still offered once.
  expect(await newerToast.count()).toBe(1);
  await button('Restart').click();
  await expect.poll(() => namesOf('install')).toEqual(['install']);
  await newerToast.waitFor({ state: 'detached' });

  push('update:available', { to: 'all' }, { ...update, latestVersion: '1.3.0' });
  const last = page.getByRole('listitem').filter({ hasText: 'Update v1.3.0 is ready' });
  // Not by the mouse: the message may be gone before it has come to rest on a busy machine.
  await last.getByRole('button', { name: 'Close' }).press('Enter');
  // 1.2.0 is absent because it was installed and not dismissed; only closing the message adds a
  // version.
  await expect.poll(() => dismissed).toEqual(['1.1.0', '1.3.0']);
  expect(server.logs.filter((line) => line.startsWith('error'))).toEqual([]);
});

test('links open views and fill in texts', async () => {
  const { page } = window;
  push('deeplink:navigate', { to: 'all' }, { view: 'settings/appearance' });
  const panel = page.locator('.detail');
  await panel.getByRole('heading', { name: 'Appearance' }).first().waitFor();
  await panel.getByRole('button', { name: 'Close', exact: true }).click();
  // Closing the settings leaves the session that was open before the link came.
  await expect.poll(titles).toEqual(['First']);
  push('deeplink:navigate', { to: 'all' }, { action: 'new-session', actionParams: { input: 'Count the boxes' } });
  // The link doesn't ask for sending, so its text waits in the composer of a new session.
  await expect.poll(() => page.getByRole('textbox').textContent()).toBe('Count the boxes');
  // A link to a view that can't be shown gets a message instead of being dropped silently.
  push('deeplink:navigate', { to: 'all' }, { view: 'mail' });
  await page.getByText('Invalid link').waitFor();
});

test('a narrow window shows the list or what is open', async () => {
  const { page } = window;
  await window.setLook({ size: { width: 480, height: 800 } });
  // At this width an open session takes the place of the list, so the list is reached by going
  // back.
  await button('Back to list').click();
  // The floating one.
  await button('New Chat').click({ trial: true });
  await button('First').click();
  await expect.poll(titles).toEqual(['First']);
  await button('Back to list').click();
  await button('Quenlow Menu').click();
  await button('Settings').click();
  await button(/^AI/).waitFor();
  // The first Escape leads from the settings back to the menu, the second closes the menu.
  await page.keyboard.press('Escape');
  await button('New Window').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await button('Toggle Sidebar').click();
  await button('Archived').click();
  await page.getByText('No archived sessions').waitFor();
  await window.setLook({ size: { width: 1400, height: 900 } });
});

test('a folder becomes a workspace, and the window changes to it', async () => {
  const { page } = window;
  await button('Test').click();
  await item('Add a workspace…').click();
  await button(/^Open a folder/).click();
  await button('Browse').click();
  const name = page.getByRole('textbox', { name: 'Workspace name' });
  expect(await name.inputValue()).toBe('stock import');
  // A name of nothing but spaces counts as empty.
  await name.fill('  ');
  expect(await button('Open').isDisabled()).toBe(true);
  await name.fill('Stockroom');
  await page.keyboard.press('Enter');
  await button('Stockroom').waitFor();
  await page.getByText('No sessions yet').waitFor();
  await button('Stockroom').click();
  // Returns to the workspace that holds First; the next test starts from there and removes
  // Stockroom.
  await page.getByRole('menuitemcheckbox', { name: 'Test' }).click();
  await button('First').waitFor();
  expect(window.errors).toEqual([]);
});

test('a workspace gets the new token of its server, and another leaves the list', async () => {
  const { page, server } = window;
  const { port, token } = server.server;
  // The test server doubles as the remote one. Its address and workspace are right and only the
  // token is wrong, so typing the right token is all that the connection needs.
  const remoteServer = { url: `ws://127.0.0.1:${port}`, token: 'an older one', remoteWorkspaceId: server.workspace.id };
  await server.client.invoke('workspaces:create', '/tmp/orvik-test/far', 'Far', remoteServer);
  await button('Test').click();
  await page.getByRole('menuitemcheckbox', { name: 'Far' }).click();
  await button('Change...').click();
  await page.getByRole('textbox', { name: 'Server authentication token' }).fill(token);
  await page.keyboard.press('Enter');
  await page.getByText('Workspace reconnected').waitFor();
  // Far points to the workspace Test on the same server, so the session First shows up in it too.
  await button('First').waitFor();

  await button('Far').click();
  await item('Remove Workspace').click();
  await item('Stockroom').click();
  await button('Remove').click();
  await page.getByText('Removed workspace "Stockroom"').waitFor();
  await button('Far').click();
  expect(await page.getByRole('menuitemcheckbox').allTextContents()).toEqual(['Test', 'Far']);
});
