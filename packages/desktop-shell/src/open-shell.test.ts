/*
 * Runs the shell against a real browser on a virtual display, with key presses sent through that
 * display. One shell serves the whole run and is opened once, while windows are made per test and
 * destroyed after it. Pages are small files written to a temporary folder, which also decides what
 * counts as a window's own address. Much of what a window does arrives later as an event, so
 * expectations are often polled with vi.waitFor instead of being checked once.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startDisplay, type VirtualDisplay } from '@orvik/testkit/display';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { openShell } from './open-shell.ts';
import type { ShellHost, ShellWindow, WindowOptions } from './shell-host.ts';

let display: VirtualDisplay;
let shell: ShellHost;
/** One pixel. */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const folder = mkdtempSync(join(tmpdir(), 'orvik-shell-'));

beforeAll(async () => {
  display = await startDisplay();
  // The environment must be set before openShell, which connects to the session bus at once and
  // takes its folders from these variables and the home directory.
  vi.stubEnv('DISPLAY', display.name);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'none:');
  vi.stubEnv('XDG_RUNTIME_DIR', folder);
  writeFileSync(join(folder, 'other.html'), '<!doctype html><title>Other</title>');
  const opened = await openShell({ name: 'Trial', id: 'orvik-trial', command: ['true'] });
  // Null would mean that another process holds the instance and has been given this launch.
  if (!opened) throw new Error('Another instance runs');
  shell = opened;
  // The handler can be added after the shell is open, since windows are handed the same map of
  // handlers. Any name but there.png is answered with 404.
  shell.serveImages('thumbnail', async (url) =>
    url.endsWith('/there.png')
      ? { status: 200, headers: { 'Content-Type': 'image/png' }, body: PICTURE }
      : { status: 404 },
  );
});
afterEach(async () => {
  // The getter returns a copy, so windows that leave the shell's list during the loop do not make
  // it skip one.
  for (const window of shell.windows) window.destroy();
  await vi.waitFor(() => expect(shell.windows).toHaveLength(0));
});
afterAll(async () => {
  // The shell ends with process.exit, which would take the test process with it. The optional
  // calls below cover a setup that failed before the display or the shell existed.
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  await shell?.exit(0);
  exit.mockRestore();
  await display?.end();
  rmSync(folder, { recursive: true, force: true });
});

/** Opens a window on a page with this body. */
async function open(body: string, options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
  const window = shell.createWindow({
    width: 800,
    height: 600,
    backgroundColor: '#F5F2EA',
    // Files below the temporary folder are the window's own; web addresses and the application's
    // scheme are not.
    isOwnUrl: (url) => url.startsWith(pathToFileURL(folder).href),
    ...options,
  });
  await window.load(write(body));
  // Key presses go to whatever has the focus, so a test may start pressing once this returns.
  await vi.waitFor(() => expect(shell.focusedWindow).toBe(window));
  return window;
}

function write(body: string): string {
  // A folder per page gives each call an address of its own.
  const file = join(mkdtempSync(join(folder, 'page-')), 'index.html');
  writeFileSync(file, `<!doctype html><title>Own title</title>${body}`);
  return pathToFileURL(file).href;
}

it('opens windows with a place, a title and the focus of their own', async () => {
  const bounds = { x: 120, y: 90, width: 700, height: 500 };
  // The page calls itself "Own title", yet the window's title is expected to win.
  const first = await open('', { ...bounds, position: bounds, minWidth: 500, minHeight: 400, title: 'First' });
  expect(await first.getBounds()).toEqual(bounds);
  expect(await first.evaluate('document.title')).toBe('First');
  first.setTitle('Renamed');
  await vi.waitFor(async () => expect(await first.evaluate('document.title')).toBe('Renamed'));

  // Far outside the display; the window has to be brought back to where it can be seen.
  const second = await open('', { position: { x: 9000, y: 9000 } });
  expect(first.isFocused).toBe(false);
  expect((await second.getBounds()).x).toBeLessThan(1600);

  await first.setState('minimized');
  expect(await first.getState()).toBe('minimized');
  await first.focus();
  await vi.waitFor(() => expect(shell.focusedWindow).toBe(first));
  await first.setState('maximized');
  expect(await first.getState()).toBe('maximized');
  // Asked for while maximized, so the window must also return to normal. The width of 100 is
  // raised to the minWidth of 500, while place and height are kept.
  await first.setBounds({ ...bounds, width: 100 });
  await vi.waitFor(async () => expect(await first.getBounds()).toEqual({ ...bounds, width: 500 }));
});

it('shows a window that was opened hidden', async () => {
  const window = shell.createWindow({
    width: 800,
    height: 600,
    backgroundColor: '#000000',
    isOwnUrl: () => true,
    hidden: true,
  });
  await window.load(write(''));
  // A hidden window reports itself as minimized until it is shown.
  await vi.waitFor(async () => expect(await window.getState()).toBe('minimized'));
  await window.show();
  // In the middle of the display.
  await vi.waitFor(async () => expect(await window.getState()).toBe('normal'));
  // The middle is at 400 + 800 / 2 = 800 across and 200 + 600 / 2 = 500 down.
  await vi.waitFor(async () => expect(await window.getBounds()).toEqual({ x: 400, y: 200, width: 800, height: 600 }));
});

it('asks before a window closes, but not before its page is loaded again', async () => {
  const window = await open('');
  const requests: string[] = [];
  // Holds the last shortcut heard, so that the list of requests shows what led to each one. Alt+F4
  // comes with no shortcut before it and leaves the empty string, while Ctrl+W leaves "w".
  let key = '';
  let mayClose = false;
  window.on('shortcut', (press) => {
    key = press.key;
  });
  window.on('closeRequested', (request) => {
    requests.push(key);
    if (!mayClose) request.refuse();
  });
  await display.press('Trial', 'alt+F4');
  await vi.waitFor(() => expect(requests).toEqual(['']));
  // The browser's own question takes the focus for a moment.
  await vi.waitFor(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true));
  await display.press('Trial', 'ctrl+w');
  await vi.waitFor(() => expect(requests).toEqual(['', 'w']));
  // Three ways to replace the page: the shell's reload, one by the page itself and a load of
  // another file. None may count as closing, so the list stays at two entries.
  await window.reload();
  await window.evaluate('void location.reload()');
  await window.load(write(''));
  expect(requests).toHaveLength(2);

  const gone = vi.fn();
  shell.on('lastWindowClosed', gone);
  mayClose = true;
  // With refusal switched off, the same path now closes the window, and as it was the last one the
  // shell tells so.
  window.close();
  await vi.waitFor(() => expect(gone).toHaveBeenCalled());
  expect(window.isDestroyed).toBe(true);
  // A call on a destroyed window answers undefined instead of rejecting.
  expect(await window.evaluate('1')).toBeUndefined();
});

it('lets go of calls that a closed page has not answered', async () => {
  const window = await open('');
  // This promise never settles, so without being released by the window's end the await below
  // would hang.
  const answer = window.evaluate('new Promise(() => {})');
  window.destroy();
  expect(await answer).toBeUndefined();
});

it('keeps foreign pages and further browser windows out', async () => {
  const window = await open(`
    <a id="web" href="https://example.com/a">web</a>
    <a id="own" href="orvik-trial://settings">own scheme</a>
    <a id="new" href="https://example.com/b" target="_blank">new window</a>
    <a id="page" href="${pathToFileURL(join(folder, 'other.html'))}">other page</a>`);
  const refused: string[] = [];
  window.on('navigationRefused', (url) => refused.push(url));
  window.on('newWindowRefused', (url) => refused.push(`window ${url}`));
  // The click runs inside the page, so it takes the route of a link that a user follows.
  const click = (id: string) => window.evaluate(`document.getElementById('${id}').click()`);
  for (const id of ['web', 'own', 'new']) await click(id);
  await window.evaluate(`void open('https://example.com/c')`);
  await vi.waitFor(() => expect(refused).toHaveLength(4));
  // Plain links are reported as refused navigation; a link with a blank target and a scripted open
  // are reported as refused windows, marked by the prefix.
  expect(refused).toEqual([
    'https://example.com/a',
    'orvik-trial://settings',
    'window https://example.com/b',
    'window https://example.com/c',
  ]);
  expect(shell.windows).toHaveLength(1);
  // This file lies in the temporary folder, so isOwnUrl accepts it and the navigation goes
  // through.
  await click('page');
  await vi.waitFor(() => expect(window.url).toMatch(/other\.html$/));
});

it('runs the edit commands in the page', async () => {
  const window = await open('<input value="word">');
  await window.evaluate('document.querySelector("input").focus()');
  const value = () => window.evaluate('document.querySelector("input").value');
  // The steps build on one another: cut empties the field and fills the clipboard, the two pastes
  // give "word" and "wordword", undo takes the second paste back and redo restores it.
  const steps = [
    ['selectAll', 'word'],
    ['cut', ''],
    ['paste', 'word'],
    ['paste', 'wordword'],
    ['undo', 'word'],
    ['redo', 'wordword'],
  ] as const;
  for (const [command, expected] of steps) {
    await window.edit(command);
    // The command is compared along with the value, so that a failure names its step.
    await vi.waitFor(async () => expect([command, await value()]).toEqual([command, expected]));
  }
});

it('zooms one window alone', async () => {
  const [first, second] = [await open(''), await open('')];
  await first.setZoom(2);
  await vi.waitFor(async () => expect(await first.evaluate('devicePixelRatio')).toBe(2));
  // The zoom has to outlast a reload, which builds a new document.
  await first.reload();
  await vi.waitFor(async () => expect(await first.evaluate('devicePixelRatio')).toBe(2));
  expect(await second.evaluate('devicePixelRatio')).toBe(1);
});

it("hears a window's own page and no frame inside it", async () => {
  const window = shell.createWindow({ width: 800, height: 600, backgroundColor: '#000000', isOwnUrl: () => true });
  const messages: string[] = [];
  window.on('message', (text) => messages.push(text));
  // A busy browser runs it in the empty page too that a new window shows first.
  window.setPageScript('if (location.protocol === "file:") tellTest(window === top ? "page" : "frame")', 'tellTest');
  await window.load(write(`<iframe src="${pathToFileURL(join(folder, 'other.html'))}"></iframe>`));
  // Replaces the earlier script instead of joining it: after the reload "page" is not told a
  // second time. The frame loaded above would have told "frame" if it had been heard.
  window.setPageScript('tellTest("new script")', 'tellTest');
  await window.reload();
  expect(messages).toEqual(['page', 'new script']);
});

it('lets its pages copy and paste', async () => {
  const window = await open('');
  const copied = "navigator.clipboard.writeText('Copied').then(() => navigator.clipboard.readText())";
  expect(await window.evaluate(copied)).toBe('Copied');
});

it("shows images of the application's own scheme", async () => {
  const window = await open('');
  const width = (name: string) =>
    window.evaluate(`new Promise((resolve) => {
      const image = new Image();
      image.onload = () => resolve(image.naturalWidth);
      image.onerror = () => resolve('none');
      image.src = 'thumbnail://file/${name}';
    })`);
  // The width of the one-pixel picture, so the handler's bytes were decoded.
  expect(await width('there.png')).toBe(1);
  expect(await width('missing.png')).toBe('none');
});

it('asks in the page where the desktop has no dialogs', async () => {
  const window = await open('');
  const question = { buttons: ['Keep', 'Delete'], defaultId: 1, cancelId: 0, message: 'Delete it?' };
  // Return presses the default button, index 1, and Escape dismisses the dialog, which answers
  // cancelId, here 0.
  for (const [key, response] of [
    ['Return', 1],
    ['Escape', 0],
  ] as const) {
    const answer = shell.showMessageBox(window, question);
    // A key pressed before the dialog is open would go to the page.
    await settle(window);
    await display.press('Trial', key);
    expect(await answer).toEqual({ response });
  }
  // The reload takes the dialog away before anyone answers, and that counts as cancelling.
  const interrupted = shell.showMessageBox(window, question);
  await settle(window);
  await window.reload();
  expect(await interrupted).toEqual({ response: 0 });

  const start = join(folder, 'start');
  mkdirSync(join(start, 'inner'), { recursive: true });
  writeFileSync(join(start, 'page.pdf'), '');
  const path = process.env.PATH;
  // With an empty PATH no dialog program is found, so the question falls to the page. The variable
  // is put back as soon as the calls have begun.
  vi.stubEnv('PATH', '');
  const saved = shell.showSaveDialog(window, { defaultPath: join(start, 'page.pdf') });
  const chosen = shell.showOpenDialog(null, {});
  vi.stubEnv('PATH', path);
  // Without a window there is no page to draw in, so the answer is a cancelled one.
  expect(await chosen).toEqual({ canceled: true, filePaths: [] });
  await settle(window);
  await display.press('Trial', 'Return');
  // The file is there: "Cancel" comes first in the question, "Replace" after it.
  await settle(window);
  await display.press('Trial', 'Tab', 'Return');
  expect(await saved).toBe(join(start, 'page.pdf'));
});

it('takes the folder that was typed into its own dialog, of which the page hears nothing', async () => {
  const window = await open('');
  await window.evaluate(`
    heard = [];
    document.body.appendChild(document.createElement('button')).focus();
    for (const type of ['keydown', 'click']) document.addEventListener(type, () => heard.push(type));
  `);
  const start = join(folder, 'typed');
  // Two sibling names that differ by one letter, so that typing or deleting a "b" leads from one
  // to the other.
  for (const name of ['a', 'ab']) mkdirSync(join(start, name), { recursive: true });
  const path = process.env.PATH;
  vi.stubEnv('PATH', '');
  const chosen = shell.showOpenDialog(window, { defaultPath: join(start, 'a'), properties: ['openDirectory'] });
  vi.stubEnv('PATH', path);
  await settle(window);
  // Back to the field over "Cancel" and the way up.
  const toField = ['shift+Tab', 'shift+Tab', 'shift+Tab', 'End'];
  // The field holds the path of "a"; End and "b" make it "ab", and Return in the field goes there
  // and draws a new dialog.
  await display.press('Trial', ...toField, 'b', 'Return');
  await settle(window);
  // BackSpace turns the path back into "a". Three tabs pass the way up and "Cancel" to reach the
  // choosing button, which takes the typed folder although the dialog still shows "ab".
  await display.press('Trial', ...toField, 'BackSpace', 'Tab', 'Tab', 'Tab', 'Return');
  expect(await chosen).toEqual({ canceled: false, filePaths: [join(start, 'a')] });
  // The page's focused button and its document listeners must not notice the keys or clicks meant
  // for the dialog.
  expect(await window.evaluate('heard')).toEqual([]);
});

it.each(['<div contenteditable="plaintext-only">', '<textarea>'])(
  'lets one type on after its dialog in %s',
  async (field) => {
    const window = await open(field);
    await window.evaluate("document.querySelector('[contenteditable], textarea').focus()");
    // Leaves the caret between "a" and "b". The "c" typed after the dialog shows whether it came
    // back there: "acb" if so, "abc" if it had moved to the end.
    await display.press('Trial', 'a', 'b', 'Left');
    const path = process.env.PATH;
    vi.stubEnv('PATH', '');
    const start = mkdtempSync(join(folder, 'empty-'));
    const chosen = shell.showOpenDialog(window, { defaultPath: start, properties: ['openDirectory'] });
    vi.stubEnv('PATH', path);
    await settle(window);
    // Its own field takes the caret.
    await display.press('Trial', 'shift+Tab', 'shift+Tab', 'shift+Tab', 'End', 'Tab', 'Tab', 'Tab', 'Return');
    expect(await chosen).toMatchObject({ canceled: false });
    await display.press('Trial', 'c');
    // A textarea has a value; the editable div has none, so its text is read.
    const text = '(({ value, textContent }) => value ?? textContent)(document.activeElement)';
    await vi.waitFor(async () => expect(await window.evaluate(text)).toBe('acb'));
  },
);

/** Waits until the next dialog is open and drawn. */
async function settle(window: ShellWindow): Promise<void> {
  // The dialog sits in a closed shadow root, so the page sees its host div as the active element.
  // The mark on that host makes a later call wait for the next dialog instead of accepting this
  // one again.
  const isOpen = `{
    const host = document.activeElement;
    host.localName === 'div' && !host.isKnown && (host.isKnown = true);
  }`;
  await vi.waitFor(async () => expect(await window.evaluate(isOpen)).toBe(true));
}
