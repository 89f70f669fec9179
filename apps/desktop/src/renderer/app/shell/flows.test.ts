/*
 * Drives a real page against a test server whose agent answers from a script. The four tests share
 * one window and build on each other: the sessions, the scripted turns and the open chat of one
 * are the starting point of the next, so they must run in order. Promises in the script hold a
 * turn at a chosen point, which lets a test look at a half-finished answer. Waiting is done
 * through locators and polling, not fixed pauses.
 */
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;
/**
 * Holds the first turn open until the first test resolves it.
 */
const answered = Promise.withResolvers<void>();
/**
 * Nothing resolves this, so the second turn can end only by being stopped.
 */
const never = new Promise<void>(() => {});
const turnId = 't';
/**
 * The closing events of a turn: the full text, then completion.
 */
const say = (text: string): AgentEvent[] => [
  { type: 'text_complete', text, isIntermediate: false, turnId },
  { type: 'complete' },
];

beforeAll(async () => {
  window = await openTestWindow({
    server: {
      script: {
        miniAnswers: ['Carrier quotes', 'Returns report'],
        turns: [
          [
            { type: 'text_delta', text: 'Baltic Parcel is', turnId },
            { wait: answered.promise },
            ...say('Baltic Parcel is cheapest'),
          ],
          [{ type: 'text_delta', text: 'First ', turnId }, { wait: never }],
          say('312 returns'),
        ],
      },
    },
  });
});
// The window is undefined if opening it failed, and cleaning up must not hide that error.
afterAll(() => window?.dispose());

/**
 * Locators are functions because the window exists only after beforeAll.
 */
const button = (name: string) => window.page.getByRole('button', { name, exact: true });
const field = () => window.page.getByRole('textbox');
const text = (content: string) => window.page.getByText(content, { exact: true });
const chat = () => window.page.locator('.detail');

test('a message is typed without a click, its answer streams in, and a reload shows the same', async () => {
  const { page } = window;
  await text('No sessions yet').waitFor();
  await page.keyboard.press('Control+n');
  await page.getByRole('heading', { name: 'What should we work on?' }).waitFor();
  await page.keyboard.type('Which quote is cheapest?');
  await page.keyboard.press('Enter');
  // The script is still waiting here, so this text can only come from the first delta.
  await chat().getByText('Baltic Parcel is').waitFor();
  // The session gets its name while the answer is still running.
  await button('Carrier quotes').waitFor();
  answered.resolve();
  await text('Baltic Parcel is cheapest').waitFor();
  // Kept for use after the reload, since a locator searches the page anew each time.
  const preview = page.locator('.session').getByText('Which quote is cheapest?');
  await preview.waitFor();
  await page.reload();
  await text('Baltic Parcel is cheapest').waitFor();
  await preview.waitFor();
  // Focus may come later than the text, hence the polling.
  await expect.poll(() => field().evaluate((element) => element === document.activeElement)).toBe(true);
  // Restoring the chat must not show the message twice.
  expect(await chat().getByText('Which quote is cheapest?').count()).toBe(1);
});

test('a tool is denied and allowed, and the turn is stopped', async () => {
  const { page, server } = window;
  await field().fill('Send them an order');
  await page.keyboard.press('Enter');
  await chat().getByText('First').waitFor();
  // The newest agent is the one that runs the current turn.
  const agent = server.agents.at(-1);
  const card = page.getByRole('alertdialog', { name: 'Permission required' });
  // The answer is also the request's id, so the recorded calls show which request each click
  // settled.
  for (const answer of ['Deny', 'Allow']) {
    const request = { toolName: 'Bash', type: 'bash', command: 'curl', description: 'Order' } as const;
    agent?.onPermissionRequest?.({ ...request, requestId: answer });
    await card.getByRole('button', { name: answer, exact: true }).click();
    // The card has to go before the next request, or the second click could meet the first card.
    await card.waitFor({ state: 'detached' });
  }
  // Exactly two calls, in order: the id comes first, then whether it was allowed.
  expect(agent?.callsOf('respondToPermission')).toEqual([
    ['Deny', false, false],
    ['Allow', true, false],
  ]);
  await button('Stop response').click();
  await button('Stop response').waitFor({ state: 'detached' });
  expect(await field().evaluate((element) => element === document.activeElement)).toBe(true);
  expect(agent?.isProcessing()).toBe(false);
});

test('sessions keep their drafts while the user goes from one to the other', async () => {
  const { page } = window;
  // Typed but not sent; this draft is checked after a visit to another session.
  await field().fill('And from Riga?');
  await page.getByRole('button', { name: /^New chat/ }).click();
  await page.keyboard.type('Returns of December');
  await page.keyboard.press('Enter');
  await text('312 returns').waitFor();
  await button('Carrier quotes').click();
  await text('Baltic Parcel is cheapest').waitFor();
  // The draft is back although another message was typed and sent in between.
  expect(await field().textContent()).toBe('And from Riga?');
  // The list has the focus: the arrow keys go through it.
  await page.keyboard.press('ArrowUp');
  await text('312 returns').waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => field().evaluate((element) => element === document.activeElement)).toBe(true);
  await button('Returns report').focus();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Rename' }).waitFor();
  // With the menu open, a plain r picks Rename, but with Control it must not.
  await page.keyboard.press('Control+r');
  expect(await page.getByRole('dialog').count()).toBe(0);
  await page.keyboard.press('r');
  await page.getByRole('dialog', { name: 'Rename Session' }).waitFor();
  await page.keyboard.press('Escape');
  // The menu must be gone before the next key opens it again.
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await button('Delete').click();
  await text('Pick up where you left off').waitFor();
  const hasFocus = (name: string) => button(name).evaluate((row) => row === document.activeElement);
  // Deleting the open session leaves the focus on the remaining row.
  await expect.poll(() => hasFocus('Carrier quotes')).toBe(true);

  // A new chat's field takes the focus, but not from the arrow keys.
  await window.server.client.invoke('sessions:create', window.server.workspace.id, { name: 'Later' });
  // The session was created through the server's client, so its row shows that the list follows
  // changes from outside the page.
  await button('Later').waitFor();
  await page.keyboard.press('ArrowUp');
  await page.getByRole('heading', { name: 'What should we work on?' }).waitFor();
  // Two frames give a late grab for the focus time to happen; checked at once, the next line could
  // pass too early.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  expect(await hasFocus('Later')).toBe(true);
  await page.keyboard.press('Enter');
  await expect.poll(() => field().evaluate((element) => element === document.activeElement)).toBe(true);
  // A row that leaves the list hands the focus to the next.
  await button('Later').focus();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Archive' }).waitFor();
  await page.keyboard.press('a');
  // Archiving removes the row under the focus, and the remaining one takes it.
  await expect.poll(() => hasFocus('Carrier quotes')).toBe(true);
  // Covers the errors gathered since the window opened, including those of the earlier tests.
  expect(window.errors).toEqual([]);
});

test('an answer that came unread to a window in the back is read once the window is in front', async () => {
  const { page, server } = window;
  await button('Carrier quotes').click();
  await text('Baltic Parcel is cheapest').waitFor();
  // A dispatched event puts the window in the back without a second one.
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  const sessions = server.server.sessionManager;
  // Looks the session up anew on each call, so the poll sees the server's current state.
  const find = () => sessions.getSessions().find(({ name }) => name === 'Carrier quotes');
  await server.client.invoke('sessions:command', find()?.id ?? '', { type: 'markUnread' });
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  // The chat was open all along, so coming to the front alone must mark it read.
  await expect.poll(() => find()?.hasUnread).toBe(false);
});
