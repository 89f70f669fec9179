/*
 * Drives the navigator scene in a real page, mostly by keyboard and by accessible names. The tests
 * share one window and run in order, so each finds the sessions, filter and selection that the one
 * before left; that is why they go back to "All sessions" or clear filters before they end.
 * Expected numbers come from the 11 sessions of the scene. The last test opens a page of its own
 * against the server.
 */
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;

beforeAll(async () => {
  window = await openTestWindow({ scene: 'apps/desktop/src/renderer/app/sessions/navigator.scene.tsx' });
});
afterAll(() => window.dispose());

/**
 * Exact, because a plain name matches any part of a longer one and ignores case.
 */
const button = (name: string) => window.page.getByRole('button', { name, exact: true });
/** Its name goes on with a count. */
const entry = (name: string) => window.page.getByRole('complementary').getByRole('button', { name });
/**
 * Menu items have a role of their own, so "Delete" in a menu isn't mixed up with the "Delete"
 * button of a dialog.
 */
const item = (name: string) => window.page.getByRole('menuitem', { name, exact: true });
const titles = () => window.page.locator('.session-title').allTextContents();

test('the keyboard goes through the list, selects several sessions and acts on them', async () => {
  const { page } = window;
  // Opens the first session and gives the arrow keys a place to start from.
  await button('Speed up the nightly stock import').click();
  await page.keyboard.press('ArrowDown');
  const second = button('Compare the three carrier quotes');
  expect(await second.getAttribute('aria-current')).toBe('true');
  // Extends the selection from the session just reached, so both ends of the range are in it.
  await page.keyboard.press('Shift+ArrowDown');
  expect(await page.locator('[aria-pressed="true"]').allTextContents()).toEqual([
    'Compare the three carrier quotes',
    'Answer the customs query for order 20418',
  ]);
  // The keyboard's way to open a context menu.
  await page.keyboard.press('Shift+F10');
  await item('Archive All').waitFor();
  // What makes sense for one session alone.
  expect(await item('Rename').count()).toBe(0);
  await item('Status').press('ArrowRight');
  await page.getByRole('menuitemcheckbox', { name: 'Needs Review' }).press('Enter');
  await page.keyboard.press('Escape');
  // Escape also drops the selection, so later tests start without one.
  expect(await page.locator('[aria-pressed="true"]').count()).toBe(0);
  await entry('Needs Review').click();
  // The two sessions just changed and the stock import, which has this status from the start.
  expect(await titles()).toHaveLength(3);
  await entry('All sessions').click();
});

test('a right click opens the menu and not the session', async () => {
  const { page } = window;
  await button('Returns report for December').click({ button: 'right' });
  await item('Rename').click();
  // Leaves without renaming, as the name is needed again below.
  await page.getByRole('textbox', { name: 'Rename Session' }).press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await button('Returns report for December').getAttribute('aria-current')).toBeNull();
});

test('the filter menu takes sessions in and out', async () => {
  const { page } = window;
  await button('Filter list').click();
  // The text narrows the rows, and Enter includes the one chosen among them.
  await page.keyboard.type('customs');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  expect(await titles()).toEqual(['Answer the customs query for order 20418']);
  await button('Filter list').click();
  // The name of a row in the filter contains its mode. Clicking it takes the row out again.
  await item('Customs Include').click();
  // With Alt the status is excluded. One of 11 sessions is in the backlog, so 10 remain, which
  // also shows that the customs label no longer narrows the list.
  await item('Backlog').click({ modifiers: ['Alt'] });
  await page.keyboard.press('Escape');
  expect(await titles()).toHaveLength(10);
  await button('Filter list').click();
  await item('Clear all').click();
  expect(await titles()).toHaveLength(11);
  // Where nothing is left, the way out is in sight.
  await button('Filter list').click();
  await page.keyboard.type('customs');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // The cancelled session has no customs label, so the sidebar entry and the filter together leave
  // nothing. "Clear all" removes only the filter, and the one cancelled session appears.
  await entry('Cancelled').click();
  await button('Clear all').click();
  expect(await titles()).toHaveLength(1);
  await entry('All sessions').click();

  // Less room than the list of filters needs.
  await window.setLook({ size: { width: 1400, height: 300 } });
  await button('Filter list').click();
  await page.keyboard.type('e');
  await page.keyboard.press('ArrowUp');
  // Runs inside the page and so can't use variables of the test. It asks which element is on top
  // at a point 20 pixels from the left edge, halfway down; one that is scrolled away or covered
  // fails.
  const isInSight = (element: Element) => {
    const { x, y, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + 20, y + height / 2));
  };
  expect(await page.locator('[data-filter-selected]').evaluate(isInSight)).toBe(true);
  expect(await page.getByPlaceholder('Search...').evaluate(isInSight)).toBe(true);
  await page.keyboard.press('Escape');
  // Gives the tests that follow their room back.
  await window.setLook({ size: { width: 1400, height: 900 } });
});

test('search finds titles beyond the list', async () => {
  const { page } = window;
  // The only flagged session is about shelves, so a hit for "price" has to come from outside the
  // list.
  await entry('Flagged').click();
  await button('Search titles and content...').click();
  await page.keyboard.type('ship');
  await page.getByText('No sessions found').waitFor();
  // Selects the old query so that typing replaces it.
  await page.keyboard.press('Control+a');
  await page.keyboard.type('price');
  await page.getByText('Other Conversations').waitFor();
  await page.getByText('1 results').waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await button('Which price lists are still from last year?').getAttribute('aria-current')).toBe('true');
  await button('Close search').click();
  await entry('All sessions').click();
});

test('statuses of the sidebar change places by mouse and by keyboard, and fold', async () => {
  const { page } = window;
  const names = () => page.locator('[data-nav-id^="nav:state:"] .truncate').allTextContents();
  // Taken from the page, so the expected orders below follow from what was there and not from a
  // second list of names.
  const before = await names();
  const backlog = entry('Backlog');
  await backlog.hover();
  await page.mouse.down();
  const target = await entry('Done').boundingBox();
  // Several steps make the page see a drag under way and not a single jump. Ten pixels below the
  // top edge lies within the row of Done.
  await page.mouse.move(100, (target?.y ?? 0) + 10, { steps: 8 });
  // The others make room before the row can be dropped.
  await expect.poll(async () => (await entry('Done').boundingBox())?.y).toBeLessThan(target?.y ?? 0);
  await page.mouse.up();
  // Backlog was first of six and lands right after Done, in fifth place; only Cancelled stays
  // behind it.
  await expect.poll(names).toEqual([...before.slice(1, 5), 'Backlog', ...before.slice(5)]);
  await backlog.focus();
  await page.keyboard.press('Alt+ArrowDown');
  await expect.poll(names).toEqual([...before.slice(1), 'Backlog']);
  // Two presses, starting on a status, end with the parent entry folded, which takes the status
  // rows out of the page.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  expect(await names()).toEqual([]);
  expect(await entry('All sessions').getAttribute('aria-expanded')).toBe('false');
  expect(window.errors).toEqual([]);
});

test('a project is made and deleted', async () => {
  const { page } = window;
  await entry('Projects').click();
  await button('Add Project').click();
  // Spaces alone are no name, so the button has to stay disabled.
  await page.keyboard.type('  ');
  expect(await button('Create').isDisabled()).toBe(true);
  await page.keyboard.type('Catalogue');
  await page.keyboard.press('Enter');
  await button('Catalogue').click({ button: 'right' });
  await item('Delete').click();
  // The menu item only asks; this button in the dialog confirms.
  await button('Delete').click();
  await page.getByText('Deleted project Catalogue').waitFor();
  await button('Add Project').waitFor();
});

test('what the menu of a session does reaches the server', async () => {
  const { client, workspace } = window.server;
  // Creates sessions past the interface, so the test knows their ids and can ask the server about
  // them later.
  const create = (name: string) => client.invoke('sessions:create', workspace.id, { name });
  const [first, second] = [await create('First'), await create('Second')];
  const page = await window.openPage({ query: { server: '1' } });
  const row = (name: string) => page.getByRole('button', { name, exact: true });
  const choose = async (name: string, ...path: string[]) => {
    await row(name).click({ button: 'right' });
    // A submenu is a further menu on the page, so each step of the path looks in the one opened
    // last.
    for (const step of path) await page.getByRole('menu').last().getByText(step, { exact: true }).click();
  };

  await choose('First', 'Rename');
  await page.getByRole('textbox', { name: 'Rename Session' }).fill('Price lists');
  await page.keyboard.press('Enter');
  await choose('Price lists', 'Flag');
  await choose('Price lists', 'Status', 'Needs Review');
  await choose('Price lists', 'Mark As Unread');
  // Waits until the mark is in the list, before archiving takes the row away.
  await page.locator('[data-unread]').waitFor();
  await choose('Price lists', 'Archive');
  await row('Price lists').waitFor({ state: 'detached' });
  const fields = { name: 'Price lists', isFlagged: true, sessionStatus: 'needs-review', hasUnread: true };
  // Asks the server itself, as the row alone would not show that the changes were stored.
  expect(await client.invoke('sessions:getMessages', first.id)).toMatchObject({ ...fields, isArchived: true });
  // The scene and the window's root in it both show toasts, the latter's on top.
  const undo = (text: string) =>
    page.getByRole('listitem').filter({ hasText: text }).last().getByRole('button', { name: 'Undo' }).click();
  await undo('Session archived');
  await row('Price lists').click();
  // Control, or Command on a Mac, adds to the open session, so the menu then acts on both.
  await row('Second').click({ modifiers: ['ControlOrMeta'] });
  await choose('Second', 'Archive All');
  await row('Second').waitFor({ state: 'detached' });
  await undo('2 sessions archived');
  await row('Second').waitFor();
  await row('Price lists').waitFor();

  await choose('Second', 'Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await row('Second').waitFor({ state: 'detached' });
  // Null is the answer for a session that no longer exists.
  expect(await client.invoke('sessions:getMessages', second.id)).toBeNull();
  await page.close();
});
