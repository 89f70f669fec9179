/*
 * Drives the kit scene in one real window that all the tests share, mostly by keyboard and
 * accessible names. A reload before each test resets the components' state, but not what lives
 * outside them, such as stored values and the window's look. Tests that change the look therefore
 * set it back at their end.
 */
import { join } from 'node:path';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

let window: TestWindow;
let page: TestWindow['page'];

beforeAll(async () => {
  window = await openTestWindow({ scene: join(import.meta.dirname, 'kit.scene.tsx') });
  page = window.page;
});
beforeEach(() => page.reload());
// `window` is still unset when opening it failed; the `?.` keeps a second error from hiding the
// first.
afterAll(() => window?.dispose());

const button = (name: string) => page.getByRole('button', { name, exact: true });
/** What lies open, the lowest first. */
const openParts = () => page.locator('[role=dialog], [role=alertdialog], [role=menu]').count();

test('one Escape closes one thing, and interrupts only when nothing is open', async () => {
  await button('Popover').click();
  await button('Confirm').click();
  await page.getByText('This action cannot be undone.').waitFor();
  expect(await openParts()).toBe(2);
  await page.keyboard.press('Escape');
  // Polls, since a closed part may leave the document a moment after the key press.
  await expect.poll(openParts).toBe(1);
  await page.keyboard.press('Escape');
  await expect.poll(openParts).toBe(0);
  // Both presses so far were used up by the dialog and the popover, so only the next may
  // interrupt.
  expect(await page.getByText('Interrupted').count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.getByText('Interrupted').waitFor();
});

test('a tooltip does not take an Escape for itself', async () => {
  await button('Popover').click();
  await button('Explained').hover();
  await page.getByRole('tooltip').waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await expect.poll(openParts).toBe(0);
});

test('Escape of an input method leaves the dialog open', async () => {
  await button('Dialog').click();
  const field = page.getByRole('textbox', { name: 'Title' });
  await field.fill('价格');
  // Dispatched by hand because a plain key press can't set `isComposing`. It bubbles, so it
  // reaches the listener on the window, which must ignore it.
  await field.dispatchEvent('keydown', { key: 'Escape', code: 'Escape', isComposing: true, bubbles: true });
  expect(await field.inputValue()).toBe('价格');
  await page.keyboard.press('Escape');
  await expect.poll(openParts).toBe(0);
});

test('the keyboard goes from a button through its menu into a dialog and back', async () => {
  await button('More').focus();
  await page.keyboard.press('Enter');
  await page.locator('[data-highlighted]', { hasText: 'Status' }).waitFor();
  await page.keyboard.press('End');
  await page.locator('[data-highlighted]', { hasText: 'Delete' }).waitFor();
  await page.keyboard.press('Enter');
  const description = await page.getByRole('dialog', { name: 'Delete conversation' }).getAttribute('aria-describedby');
  expect(await page.locator(`[id="${description}"]`).textContent()).toBe('This action cannot be undone.');
  await page.keyboard.press('Tab');
  // Tab must not carry the focus out of the open dialog.
  expect(await page.evaluate('document.activeElement.closest("[role=dialog]") !== null')).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(openParts).toBe(0);
  // The menu item that opened the dialog is gone by now, so the focus has to land on the menu's
  // button.
  await expect.poll(() => page.evaluate('document.activeElement.ariaLabel')).toBe('More');
  // The page takes clicks again.
  await button('Sheet').click();
  await page.getByRole('dialog', { name: 'Session' }).waitFor();
});

test('whoever uses the pointer gets no ring and no tooltip with the focus', async () => {
  const ring = () => button('More').evaluate((element) => getComputedStyle(element).outlineColor);
  await button('More').click();
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  await expect.poll(() => page.evaluate('document.activeElement.ariaLabel')).toBe('More');
  // This is how a transparent colour reads once computed.
  expect(await ring()).toBe('rgba(0, 0, 0, 0)');
  // Takes the pointer off the button, so that hovering can't be what opens a tooltip.
  await page.mouse.move(0, 0);
  await expect.poll(() => page.getByRole('tooltip').count()).toBe(0);
  // Leaves the button and returns by keyboard; focus moved this way does open the tooltip and show
  // the ring.
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Tab');
  await page.getByRole('tooltip', { name: 'More' }).waitFor();
  expect(await ring()).not.toBe('rgba(0, 0, 0, 0)');
});

test('a picker finds by name and chooses with Enter', async () => {
  await button('Mode').click();
  // Typed without a click on the search field, so the field must have the focus once the picker is
  // open.
  await page.keyboard.type('expl');
  expect(await page.getByRole('option').allInnerTexts()).toEqual([expect.stringContaining('Explore')]);
  await page.keyboard.press('Enter');
  await expect.poll(openParts).toBe(0);
  expect(await page.getByRole('combobox', { name: 'Model' }).innerText()).toContain('Explore');
});

test('an icon from a file is drawn in the colour of the text, and does nothing else', async () => {
  const icon = page.getByRole('img', { name: 'Own icon' });
  // Only the `svg` and `path` elements with their drawing attributes may remain: no handlers,
  // class, style, script or foreign content.
  expect(await icon.innerHTML()).toMatch(
    /^<svg viewBox="0 0 24 24">\s*<path d="M4 4h16v16H4z" fill="currentColor"><\/path>\s*<\/svg>$/,
  );
  // Comes before the title is read, since one of the icon's handlers would change the title on a
  // click.
  await icon.click();
  expect(await page.title()).toBe('Quenlow');
});

test('the page follows the system’s mode unless it can read another choice', async () => {
  await window.setLook({ theme: 'dark' });
  const looks: unknown[] = [];
  // The system is dark here. The first two values are valid choices; 'light' isn't JSON and 7
  // isn't a mode, so both fall back to the system and give 'dark'.
  for (const stored of ['{"mode":"light"}', '{"mode":"dark"}', 'light', '{"mode":7}']) {
    await page.evaluate((value) => localStorage.setItem('orvik-theme', value), stored);
    await page.reload();
    looks.push(await page.evaluate('document.documentElement.className'));
  }
  expect(looks).toEqual(['light', 'dark', 'dark', 'dark']);
  // The unreadable value is still stored, so the page follows the system back to light, this time
  // without a reload.
  await window.setLook({ theme: 'light' });
  await expect.poll(() => page.evaluate('document.documentElement.className')).toBe('light');
});

test('the page says its language, also when another window changes it', async () => {
  await window.setLook({ language: 'zh-Hans' });
  await expect.poll(() => page.evaluate('document.documentElement.lang')).toBe('zh-Hans');
  await button('显示').waitFor();
  // Also restores English, which the names in the other tests depend on.
  await window.setLook({ language: 'en' });
  await button('Show').waitFor();
  expect(window.errors).toEqual([]);
});
