/*
 * Drives the viewer scene in a test window through roles and visible text, as a user would. One
 * window serves all tests, and the reload before each of them drops the scene's state, so neither
 * an open overlay nor the modal setting carries over.
 */
import { join } from 'node:path';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

let window: TestWindow;
let page: TestWindow['page'];

beforeAll(async () => {
  window = await openTestWindow({ scene: join(import.meta.dirname, 'viewers.scene.tsx') });
  page = window.page;
});
beforeEach(() => page.reload());
// The window is unset when opening it failed, hence the optional call.
afterAll(() => window?.dispose());

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Counts at this moment without waiting, so a change that takes time has to be polled for.
 */
const overlays = () => page.locator('[role=dialog]').count();

test('a file shows what was read of it, with its line numbers', async () => {
  await button('File').click();
  const file = page.getByRole('dialog');
  await file.getByText('Lines 10–29 of 120').waitFor();
  expect(await file.locator('.code-viewer-numbers').textContent()).toMatch(/^10\n11\n[\s\S]*\n29$/);
  // Coloured spans may appear after the plain text, so this waits for one.
  await file.locator('.code-viewer span[style*="color"]', { hasText: 'await' }).first().waitFor();
  await file.getByTitle('/home/me/stock/src/import/run.ts').click();
  await page.getByRole('menuitem', { name: 'Reveal in Files' }).waitFor();
});

test('Escape closes the upper of two overlays; the window has its buttons back after the last', async () => {
  await button('Plan').click();
  await button('Open diagram in fullscreen').click();
  await expect.poll(overlays).toBe(2);
  expect(await page.title()).toBe('No buttons');
  await button('Zoom out (⌘−)').click();
  await page.keyboard.press('Control+0');
  await button('100%').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(overlays).toBe(1);
  // The plan is still open, so closing the diagram alone must not bring the buttons back.
  expect(await page.title()).toBe('No buttons');
  await page.keyboard.press('Escape');
  await expect.poll(overlays).toBe(0);
  expect(await page.title()).toBe('Buttons');
});

test('as a modal, an overlay closes by Escape and by a click beside it', async () => {
  await button('As modals').click();
  await button('Terminal').click();
  // A click inside the modal must leave it open.
  await page.getByText('213 passed').click();
  expect(await overlays()).toBe(1);
  await page.keyboard.press('Escape');
  await expect.poll(overlays).toBe(0);
  await button('Terminal').click();
  await page.mouse.click(5, 5);
  await expect.poll(overlays).toBe(0);
});

test('a pager steps through its items and names them', async () => {
  expect(await button('Previous item').isDisabled()).toBe(true);
  await button('Next item').click();
  await button('2 / 3').click();
  // The third item has no label and is named by its position.
  await page.getByRole('menuitem', { name: 'Item 3' }).click();
  await button('3 / 3').waitFor();
  expect(await button('Next item').isDisabled()).toBe(true);
});
