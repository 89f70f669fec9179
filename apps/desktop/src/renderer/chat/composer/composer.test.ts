/*
 * Drives the composer scene in a real window against a test server, with keys, clipboard and input
 * method events. One window and one server serve all tests, while each test gets its own session
 * and a freshly loaded page. Results are read from the field, from the server's events and from
 * its stored drafts and sessions. Much of this arrives late, so the tests poll or wait for an
 * element before they go on.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SessionCommand } from '@orvik/shared/protocol/session-records';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

let window: TestWindow;
let sessionId: string;
/**
 * A locator looks the element up anew at each use, so it stays valid across page loads.
 */
let field: ReturnType<TestWindow['page']['locator']>;

beforeAll(async () => {
  window = await openTestWindow({ scene: join(import.meta.dirname, 'composer.scene.tsx'), server: { script: {} } });
  field = window.page.getByRole('main').getByRole('textbox');
});
afterAll(() => window.dispose());

beforeEach(async () => {
  const { client, workspace } = window.server;
  const folder = join(workspace.rootPath, 'work');
  // The space in the folder's name puts mentions and the folder choice to the test with such a
  // path.
  mkdirSync(join(folder, 'a b'), { recursive: true });
  writeFileSync(join(folder, 'a b/c.txt'), 'c');
  const session = await client.invoke('sessions:create', workspace.id, { workingDirectory: folder });
  sessionId = session.id;
  await openSession();
});

/**
 * Loads the page anew, even for the same address. Functions that a test replaced on the page's
 * desktopAPI are gone afterwards, while changes to the server stay.
 */
async function openSession(): Promise<void> {
  const url = new URL(window.page.url());
  url.searchParams.set('session', sessionId);
  await window.page.goto(url.href);
  await field.click();
}

/** What the server took as the user's message. */
async function sentText(): Promise<string> {
  // The server's events are shared by the whole file, so they are matched by session. The first
  // message of the session is the one returned.
  const find = () =>
    window.server.events.find((event) => event.type === 'user_message' && event.sessionId === sessionId);
  await expect.poll(find).toBeDefined();
  const event = find();
  return event?.type === 'user_message' ? event.message.content : '';
}

test('a file chosen after "@" shows as a badge and is sent as a mention; an unknown source is text', async () => {
  const { keyboard } = window.page;
  await keyboard.type('see @c.t');
  // The search answers late. Without this wait Enter could come before there is an option to take.
  await window.page.getByRole('option', { name: 'c.txt' }).waitFor();
  await keyboard.press('Enter');
  await keyboard.type(' now [source:github]');
  // Only the file has become a badge. The source in brackets isn't known to the scene, so it stays
  // plain text.
  expect(await field.locator('[data-mention]').allInnerTexts()).toEqual(['c.txt']);
  await keyboard.press('Enter');
  expect(await sentText()).toBe('see [file:a b/c.txt] now [source:github]');
  expect(await field.innerText()).toBe('');
});

test('Enter takes no file that was found for fewer letters', async () => {
  const { page } = window;
  await page.keyboard.type('see @c.t');
  await page.getByRole('option', { name: 'c.txt' }).waitFor();
  // From here on a search stays unanswered, so the hits for "c.t" are the last ones when the "s"
  // is typed.
  await page.evaluate('desktopAPI.searchFiles = () => new Promise(() => {})');
  await page.keyboard.type('s');
  await page.keyboard.press('Enter');
  // The text is whole and still in the field, so Enter has neither put in the old hit nor sent the
  // message.
  expect(await field.innerText()).toBe('see @c.ts');
});

test('what an input method composes neither sends nor opens a menu', async () => {
  const { page } = window;
  // The page's keyboard has no way to hold a composition open, so these events go through the
  // browser's debugging protocol.
  const input = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  const menu = page.getByRole('listbox');
  await page.keyboard.type('看 ');
  await compose('/');
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 };
  // This Enter falls into the open composition. The slash on its own must not have opened the menu
  // either.
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter });
  expect([await menu.count(), await field.innerText()]).toEqual([0, '看 /']);
  // Settles the composition. Only now does the slash count as typed, and the menu opens.
  await input.send('Input.insertText', { text: '/' });
  await menu.waitFor();

  // Escape is for the composition, then for the menu, then it leaves the field.
  await compose('x');
  await page.keyboard.press('Escape');
  // Ends the composition with no letters. The menu for the settled slash has to be there still, so
  // that the next Escape has something to close.
  await input.send('Input.insertText', { text: '' });
  await expect.poll(() => menu.count()).toBe(1);
  await page.keyboard.press('Escape');
  expect([await menu.count(), await field.evaluate((element) => element === document.activeElement)]).toEqual([
    0,
    true,
  ]);
  await page.keyboard.press('Escape');
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(false);
  // The Enter during the composition must not have reached the server either.
  expect(window.server.events.some((event) => event.type === 'user_message' && event.sessionId === sessionId)).toBe(
    false,
  );
});

test('"/" sets the permission mode, and "#" the status; the words are gone afterwards', async () => {
  const { page } = window;
  await page.keyboard.type('fix now');
  // Puts the caret between "fix " and "now", so the command word stands in the middle of the text
  // and has to be cut out there.
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('/exe');
  await page.keyboard.press('Enter');
  expect(await field.innerText()).toBe('fix now');
  await page.getByRole('button', { name: 'Permission mode: Execute' }).waitFor();

  // A menu that was closed stays so for its own sign alone.
  await page.keyboard.press('Control+a');
  await page.keyboard.type('/');
  await page.keyboard.press('Escape');
  // Selects the slash, so "#" takes its exact place. The menu closed for "/" must still open for
  // the new sign.
  await page.keyboard.press('Shift+ArrowLeft');
  await page.keyboard.type('#done');
  await page.getByRole('option', { name: 'Done' }).click();
  const session = () => window.server.client.invoke('sessions:getMessages', sessionId);
  await expect.poll(async () => (await session())?.sessionStatus).toBe('done');
  expect(await field.innerText()).toBe('');
});

test('a badge goes as a whole, comes back with undo, and is copied as a mention', async () => {
  const { page } = window;
  const badges = field.locator('[data-mention]');
  await page.keyboard.type('a [file:x/b.ts]');
  // The badge shows only the last part of the path, "b.ts"; the whole mention has to come back
  // when it is copied or sent.
  await expect.poll(() => badges.allInnerTexts()).toEqual(['b.ts']);
  await page.keyboard.press('Backspace');
  expect([await badges.count(), await field.innerText()]).toEqual([0, 'a ']);
  await page.keyboard.press('Control+z');
  expect(await badges.count()).toBe(1);

  // One press passes the badge.
  await page.keyboard.press('ArrowLeft');
  // Lands before the badge, which gives "a c[file:x/b.ts]". If the arrow had stopped inside, the
  // mention would be broken.
  await page.keyboard.type('c');
  await page.keyboard.press('Control+a');
  // Starts the drag by hand, so the handler's data can be read without a drop. All is selected at
  // this point, so the text before the badge goes along.
  const dragged = await badges.evaluate((badge) => {
    const dataTransfer = new DataTransfer();
    badge.dispatchEvent(new DragEvent('dragstart', { dataTransfer, bubbles: true }));
    return dataTransfer.getData('text/plain');
  });
  expect(dragged).toBe('a c[file:x/b.ts]');
  // Cutting and pasting takes the text through the clipboard, and the sent message shows that the
  // badge came back as a mention. Shift+Enter only breaks the line.
  await page.keyboard.press('Control+x');
  expect(await field.innerText()).toBe('');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('d');
  await page.keyboard.press('Enter');
  expect(await sentText()).toBe('a c[file:x/b.ts]\nd');
});

test('text and files outlast a new start, and go with the message', async () => {
  const { page, server } = window;
  const file = join(server.workspace.rootPath, 'notes.zip');
  writeFileSync(file, 'not really');
  await page.keyboard.type('see ');
  // Set up before the click, as the event could otherwise pass before anyone listens.
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Attach files' }).click();
  const chooser = await choosing;
  // The text goes on, whatever comes of the choice.
  await page.keyboard.type('these');
  await chooser.setFiles(file);
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(1, 1);
    canvas.getContext('2d');
    const picture = await canvas.convertToBlob();
    const clipboardData = new DataTransfer();
    // Both pictures have the same name, so they become pasted-image-1.png and pasted-image-2.png.
    for (const name of ['image.png', 'image.png']) {
      clipboardData.items.add(new File([picture], name, { type: picture.type }));
    }
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(paste);
  });
  const files = page.getByRole('list', { name: 'Attach Files' }).getByRole('listitem');
  await expect.poll(() => files.count()).toBe(3);
  // The files have to be in the server's draft before the page is loaded anew; the list on the
  // page alone would not show that they were saved.
  await expect.poll(async () => (await server.client.invoke('drafts:get', sessionId))?.attachments?.length).toBe(3);

  await openSession();
  await expect.poll(() => files.count()).toBe(3);
  expect(await field.innerText()).toBe('see these');
  await page.getByRole('button', { name: 'Remove: pasted-image-1.png' }).click();
  await page.getByRole('button', { name: 'Send message' }).click();
  await sentText();
  const sent = (await server.client.invoke('sessions:getMessages', sessionId))?.messages[0];
  // The archive is of unknown type in the composer, which hands such a file to the server as text.
  // The second picture keeps its number after the first was removed.
  expect(sent?.attachments?.map(({ name, type }) => [name, type])).toEqual([
    ['notes.zip', 'text'],
    ['pasted-image-2.png', 'image'],
  ]);
  // Sending also has to delete the draft, or the text and files would return at the next start.
  await expect.poll(() => server.client.invoke('drafts:get', sessionId)).toBeNull();
});

test('text that could not be saved is saved before the page goes', async () => {
  const { page, server, errors } = window;
  // Fails once and puts the real function back as it does so, so the next attempt to save goes
  // through.
  await page.evaluate(`{
    const { setDraft } = desktopAPI;
    desktopAPI.setDraft = async () => {
      desktopAPI.setDraft = setDraft;
      throw new Error('Connection closed');
    };
  }`);
  await page.keyboard.type('kept');
  // Waits for the failed attempt, so that the draft found later must come from a later save.
  await expect.poll(() => errors.some((error) => error.includes('Failed to save'))).toBe(true);
  await page.goto('about:blank');
  await expect.poll(async () => (await server.client.invoke('drafts:get', sessionId))?.text).toBe('kept');
  // Returns to the scene, because opening the next session builds its address from the current
  // one.
  await page.goBack();
});

test('what an office program has copied is pasted as text, not as the picture beside it', async () => {
  const paste = (types: string[]) =>
    window.page.evaluate((types) => {
      // Runs inside the page and sees nothing of the test's scope, so the types are handed in as
      // an argument. The picture is added in every case.
      const clipboardData = new DataTransfer();
      for (const type of types) clipboardData.setData(type, 'a');
      clipboardData.items.add(new File(['a'], 'image.png', { type: 'image/png' }));
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      // Dispatching gives false when a handler has prevented the default, which here means that
      // the composer took the file itself.
      return document.activeElement?.dispatchEvent(event) ? 'text' : 'file';
    }, types);
  // Plain text and HTML together mark the copy of an office program. Either of them alone leaves
  // the picture to win.
  expect(await paste(['text/plain', 'text/html'])).toBe('text');
  // A picture of a page, and a file with its name.
  expect([await paste(['text/html']), await paste(['text/plain'])]).toEqual(['file', 'file']);
});

test('a message that the server refuses comes back before what was written since', async () => {
  const { page, server } = window;
  // Held open by the test, so the second text can be written while the first message is still on
  // its way.
  const refusal = Promise.withResolvers<void>();
  vi.spyOn(server.server.sessionManager, 'sendMessage').mockReturnValueOnce(refusal.promise);
  await page.keyboard.type('first');
  await page.keyboard.press('Enter');
  await page.keyboard.type('scond');
  // Four steps back in "scond" put the caret after the "s". The "e" typed later gives "second"
  // only if the caret kept its place when the first message was put in front.
  for (let step = 0; step < 4; step += 1) await page.keyboard.press('ArrowLeft');
  refusal.reject(new Error('The disk is full'));
  await page.getByText('The disk is full').first().waitFor();
  await page.keyboard.type('e');
  expect(await field.innerText()).toBe('first\n\nsecond');
});

test('a message that comes back while an input method composes shows when the letters are settled', async () => {
  const { page, server } = window;
  const input = await page.context().newCDPSession(page);
  const refusal = Promise.withResolvers<void>();
  // Holds for one call only; later sends reach the real method again.
  vi.spyOn(server.server.sessionManager, 'sendMessage').mockReturnValueOnce(refusal.promise);
  await page.keyboard.type('first');
  await page.keyboard.press('Enter');
  await input.send('Input.imeSetComposition', { text: 'n', selectionStart: 1, selectionEnd: 1 });
  refusal.reject(new Error('The disk is full'));
  await page.getByText('The disk is full').first().waitFor();
  // The composition goes on after the refusal. Redrawing the field at that moment would tear it
  // off, so the returned message may show only once the letter is settled.
  await input.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await input.send('Input.insertText', { text: '你' });
  await page.keyboard.type('!');
  expect(await field.innerText()).toBe('first\n\n你!');
});

test('an approved plan that the server refuses to start comes back to the composer', async () => {
  const { server } = window;
  const run = (command: SessionCommand) => server.client.invoke('sessions:command', sessionId, command);
  // The plan is stored with the text that stood in the composer, and is then marked as ready by
  // the end of the compaction. Both happen before the page is opened again.
  await run({ type: 'setPendingPlanExecution', planPath: '/plans/a.md', draftInputSnapshot: 'Keep it short' });
  await run({ type: 'markCompactionComplete' });
  // Has to be in place before the page loads, so that the start of the plan meets the refusal.
  vi.spyOn(server.server.sessionManager, 'sendMessage').mockRejectedValueOnce(new Error('The disk is full'));
  await openSession();
  await window.page.getByText('The disk is full').first().waitFor();
  // The plan's file comes first and the saved text after it, with anything between them, line
  // breaks included.
  await expect.poll(() => field.innerText()).toMatch(/a\.md[\s\S]*Keep it short/);
});

test('a change that is asked for in a popover is answered there', async () => {
  const { page, server } = window;
  // The server's answer is scripted: one final text, then the end of the turn.
  server.script.turns = [
    [{ type: 'text_complete', text: 'Added the label.', isIntermediate: false, turnId: 't' }, { type: 'complete' }],
  ];
  await page.getByRole('button', { name: 'Edit' }).click();
  await page.keyboard.type('Add a red label');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: 'Label Configuration' }).getByText('Added the label.').waitFor();
  // Not narrowed to the test's session: the last user message of any session is taken. It has to
  // carry the label and the path from the edit configuration after the typed words.
  const asked = server.events.flatMap((event) => (event.type === 'user_message' ? [event.message.content] : []));
  expect(asked.at(-1)).toBe(
    'Add a red label\n\nThis is about: Label Configuration\nFile or folder: /workspace/labels/config.json',
  );
});

test('Shift+Tab goes through the modes; Escape ends an answer when it is pressed twice', async () => {
  const { page, server } = window;
  await page.keyboard.press('Shift+Tab');
  await page.getByRole('button', { name: 'Permission mode: Execute' }).waitFor();

  // After the first word the script waits for a minute, which keeps the answer running while
  // Escape is tried.
  server.script.turns = [[{ type: 'text_delta', text: 'One', turnId: 't' }, { wait: 60_000 }]];
  await page.keyboard.type('count');
  await page.keyboard.press('Enter');
  const stop = page.getByRole('button', { name: 'Stop response' });
  await stop.waitFor();
  await page.keyboard.press('Escape');
  await page.getByText('again to interrupt').waitFor();
  // The first Escape shows the hint only, so the stop button must still be there.
  expect(await stop.count()).toBe(1);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Send message' }).waitFor();
});

test('a folder to work in is chosen on the machine where the agent works', async () => {
  const { page } = window;
  // With this answer browsing leads to the dialog drawn in the page, which the test can operate,
  // unlike one of the system.
  await page.evaluate('desktopAPI.getTransportConnectionState = async () => ({ mode: "remote" })');
  await page.getByRole('button', { name: 'work', exact: true }).click();
  await page.getByRole('option', { name: 'Choose Folder...' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'a b' }).click();
  // The button is disabled until the listing of "a b" has arrived, and the click waits for that.
  await page.getByRole('button', { name: 'Choose', exact: true }).click();
  await page.getByRole('button', { name: 'a b' }).waitFor();
});

test('sources are offered only where the server has them', async () => {
  const { page } = window;
  const sources = page.getByRole('button', { name: 'Choose Sources' });
  // Shows that the composer is drawn. Without it a count of zero could just mean that the page is
  // still loading.
  await page.getByRole('button', { name: 'Attach files' }).waitFor();
  expect(await sources.count()).toBe(0);
  await page.evaluate('desktopAPI.isChannelAvailable = () => true');
  // Typing makes the composer render again, and only then is the replaced answer seen.
  await page.keyboard.type('a');
  await sources.waitFor();
});

test('without a model a message stays in the composer, and the user learns what to do', async () => {
  const { page, server } = window;
  // The server is shared and nothing here puts the connection back, so a test that needs a model
  // has to stand before this one.
  await server.client.invoke('LLM_Connection:delete', 'test');
  await page.getByText('No model is connected yet').waitFor();
  await page.keyboard.type('hello');
  await page.keyboard.press('Enter');
  await page.getByText('Add a connection to get started.').first().waitFor();
  expect(await field.innerText()).toBe('hello');
  // The text in the field is not enough: the server must not have stored the message either.
  expect((await server.client.invoke('sessions:getMessages', sessionId))?.messages).toEqual([]);
});
