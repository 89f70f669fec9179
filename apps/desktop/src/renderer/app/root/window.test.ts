/*
 * Drives pages of the plain scene against a scripted server, and checks that an answer streams in,
 * is saved and survives a reload. Both tests share the window that `beforeAll` opens. Their order
 * matters: the second waits for a button in the session list, and the first creates a session.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;
/**
 * Holds the scripted answer after "Hel" until the test resolves it, so the half-finished state
 * can't pass by before it is looked at.
 */
const rest = Promise.withResolvers<void>();

beforeAll(async () => {
  window = await openTestWindow({
    scene: join(import.meta.dirname, 'window.scene.tsx'),
    server: {
      script: {
        miniAnswers: ['Greeting'],
        turns: [
          [
            { type: 'text_delta', text: 'Hel', turnId: 't' },
            { wait: rest.promise },
            { type: 'text_delta', text: 'lo', turnId: 't' },
            { type: 'text_complete', text: 'Hello', isIntermediate: false, turnId: 't' },
            { type: 'complete' },
          ],
        ],
      },
    },
  });
});
// `window` is still unset here when opening it failed.
afterAll(() => window?.dispose());

test('an answer streams in, is saved once, and is there again in a new page', async () => {
  const { page, server } = window;
  const transcript = () => page.getByRole('list', { name: 'Transcript' }).getByRole('listitem').allTextContents();
  await page.getByRole('button', { name: 'New' }).click();
  await page.getByRole('textbox', { name: 'Message' }).fill('Say hello');
  await page.keyboard.press('Enter');
  await expect.poll(transcript).toEqual(['user: Say hello', 'assistant: Hel…']);

  // A page that comes in the middle has the beginning too.
  const late = await window.openPage();
  await late.getByRole('list', { name: 'Sessions' }).getByRole('button').first().click();
  await late.getByText('assistant: Hel…').waitFor();
  rest.resolve();
  // `exact` rules out "assistant: Hello…", which is how the text looks while it still streams.
  await late.getByText('assistant: Hello', { exact: true }).waitFor();

  const expected = ['user: Say hello', 'assistant: Hello'];
  await expect.poll(transcript).toEqual(expected);
  // The reload drops what the page held in memory, so the transcript has to come from the server.
  await page.reload();
  await page.getByRole('list', { name: 'Sessions' }).getByRole('button').first().click();
  await expect.poll(transcript).toEqual(expected);

  const [session] = server.server.sessionManager.getSessions();
  const read = () => readFileSync(join(session?.sessionFolderPath ?? '', 'session.jsonl'), 'utf8');
  // Counts the saved copies: one occurrence splits the file into two pieces, and 2 - 1 = 1. Each
  // poll reads the file again.
  await expect.poll(() => read().split('"content":"Hello"').length - 1).toBe(1);
  expect(window.errors).toEqual([]);
});

test('a page for a workspace that is gone shows the first one', async () => {
  const page = await window.openPage({ query: { workspaceId: 'gone' } });
  await expect.poll(() => page.url()).toContain(window.server.workspace.id);
  await page.getByRole('list', { name: 'Sessions' }).getByRole('button').first().waitFor();
});
