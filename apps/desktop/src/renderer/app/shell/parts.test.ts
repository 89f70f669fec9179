/*
 * Runs the scene of the shell's parts in a test window and answers the reset dialog twice, first
 * with sums and then with Escape.
 */
import { join } from 'node:path';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;
beforeAll(async () => {
  window = await openTestWindow({ scene: join(import.meta.dirname, 'parts.scene.tsx') });
});
afterAll(() => window?.dispose());

test('everything is deleted only after the right sum', async () => {
  const { page } = window;
  await page.getByRole('button', { name: 'Reset' }).click();
  const dialog = page.getByRole('dialog', { name: 'Reset App' });
  const confirm = dialog.getByRole('button', { name: 'Reset App' });
  const field = dialog.getByRole('textbox');
  // From "3 + 4 =" this takes '3' and '4'.
  const [, a, b] = /(\d+) \+ (\d+) =/.exec((await dialog.textContent()) ?? '') ?? [];
  const sum = Number(a) + Number(b);
  await field.fill(String(sum + 1));
  await field.press('Enter');
  expect(await confirm.isDisabled()).toBe(true);
  // For 3 + 4 this types 07: the answer counts as a number, not as text.
  await field.fill(`0${sum}`);
  expect(await confirm.isEnabled()).toBe(true);
  await field.press('Enter');
  await page.getByText('Confirmed').waitFor();
  await page.getByRole('button', { name: 'Reset' }).click();
  // An answer kept from before would leave the reopened dialog already unlocked.
  expect(await field.inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await page.getByText('Cancelled').waitFor();
});
