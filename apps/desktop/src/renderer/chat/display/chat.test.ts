/*
 * Drives the chat in a real page against a test server whose agent follows a script. One window
 * and one session serve all the tests, so they depend on their order: the first creates the
 * session, the following ones add to it and the last deletes it. That last test also expects no
 * page errors, so those that provoke errors clear them. The script's turns are replaced where a
 * test needs another answer.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { noDecisions } from '@orvik/shared/ports/decisions';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

let window: TestWindow;
/**
 * Holds the first scripted turn open after its tools have run, so that the permission requests
 * arrive while the agent is still at work.
 */
const rest = Promise.withResolvers<void>();
const turnId = 't';
/**
 * The parent id files the search under the agent's tool call, which makes it a step of the
 * subagent.
 */
const inAgent = { turnId, parentToolUseId: 'a' };

beforeAll(async () => {
  window = await openTestWindow({
    scene: join(import.meta.dirname, 'chat.scene.tsx'),
    server: {
      ports: {
        decisions: {
          ...noDecisions,
          isDecisionFeatureActive: (feature) => feature === 'riskBadges',
          // One risk that has a badge and one that has none: the test expects only the badge for
          // deleting.
          assessPermissionRisks: async () => ['deletes', 'unknown'],
        },
      },
      script: {
        miniAnswers: ['Old tables'],
        turns: [
          [
            { type: 'tool_start', toolName: 'Agent', toolUseId: 'a', input: { prompt: 'Look' }, turnId },
            { type: 'tool_start', toolName: 'Grep', toolUseId: 'g', input: { pattern: 'staging' }, ...inAgent },
            { type: 'tool_result', toolName: 'Grep', toolUseId: 'g', result: 'a.ts', isError: false, ...inAgent },
            { type: 'tool_result', toolName: 'Agent', toolUseId: 'a', result: 'One', isError: false, turnId },
            { wait: rest.promise },
            { type: 'text_complete', text: 'Four tables are **left**.', isIntermediate: false, turnId: 't2' },
            { type: 'complete' },
          ],
        ],
      },
    },
  });
});
// The window is undefined if opening it failed.
afterAll(() => window?.dispose());

test('a question of the agent is answered in the place of the text field', async () => {
  const { page, server } = window;
  await page.getByRole('button', { name: 'New', exact: true }).click();
  await page.getByRole('heading', { name: 'What should we work on?' }).waitFor();
  await page.getByRole('textbox').fill('Clear the old <table>s');
  await page.keyboard.press('Enter');
  // The two steps are the subagent and its search. Once they show, the script has reached the
  // point where it waits.
  await page.getByRole('button', { name: '2 steps' }).waitFor();
  await page.getByText('Clear the old <table>s').waitFor();

  const agent = server.agents.at(-1);
  const request = { toolName: 'Bash', type: 'bash', command: 'psql', description: 'Drop the tables' } as const;
  // Without the right to remember, the card must offer no button to allow it always.
  agent?.onPermissionRequest?.({ ...request, requestId: 'perm-1', canRemember: false });
  const card = page.getByRole('alertdialog', { name: 'Permission required' });
  await card.getByText('Deletes data').waitFor();
  expect(await card.locator('.pill').allTextContents()).toEqual(['Deletes data']);
  expect(await card.getByRole('button').allTextContents()).toEqual(['Allow', 'Deny']);
  expect(await page.getByRole('textbox').count()).toBe(0);

  // The agent must not be left waiting by an answer that gets lost.
  const respond = vi.spyOn(server.server.sessionManager, 'respondToPermission');
  // Fails once only; the second click on Deny reaches the real method.
  respond.mockImplementationOnce(() => {
    throw new Error('Out of order');
  });
  await card.getByRole('button', { name: 'Deny' }).click();
  await page.getByText('Out of order').first().waitFor();
  await card.getByRole('button', { name: 'Deny' }).click();
  await page.getByRole('textbox').waitFor();
  // The agent has had a single answer, so the failed attempt did not get through to it and the
  // card stayed to be used again.
  expect(agent?.callsOf('respondToPermission')).toEqual([['perm-1', false, false]]);

  // A double click does not also answer the request that takes the place of the first.
  for (const requestId of ['perm-2', 'perm-3']) agent?.onPermissionRequest?.({ ...request, requestId });
  // The name must match exactly, as Always Allow contains it too. The second click falls where the
  // card of the next request appears.
  await card.getByRole('button', { name: 'Allow', exact: true }).dblclick();
  await card.getByRole('button', { name: 'Always Allow' }).waitFor();
  // The first call belongs to the request denied above. A second answer here would mean that the
  // double click had hit both requests.
  expect(agent?.callsOf('respondToPermission').slice(1)).toEqual([['perm-2', true, false]]);

  // One that is answered elsewhere goes too.
  const [session] = server.server.sessionManager.getSessions();
  // Answers over the server's channel and not in the card, as another window would. The turn is
  // let go only afterwards.
  await server.client.invoke('sessions:respondToPermission', session?.id ?? '', 'perm-3', true, false);
  rest.resolve();
  await page.getByText('Four tables are left.').waitFor();
  await card.waitFor({ state: 'detached' });
});

test('an opened work log is open again after a reload, and notes go with the next message once', async () => {
  const { page, server } = window;
  const log = page.getByRole('button', { name: '2 steps' });
  // Opens the log and then the subagent inside it; both must be remembered.
  await log.press('Enter');
  await page.getByRole('button', { name: 'Subagent' }).click();
  await page.getByRole('button', { name: /Search staging/ }).waitFor();
  const [session] = server.server.sessionManager.getSessions();
  const sessionId = session?.id ?? '';
  // Reads the session anew on each call, because the note changes after it has been sent.
  const getAnswer = async () => {
    const messages = (await server.server.sessionManager.getSession(sessionId))?.messages ?? [];
    return messages.find(({ role }) => role === 'assistant');
  };
  const messageId = (await getAnswer())?.id ?? '';
  await server.client.invoke('sessions:command', sessionId, {
    type: 'addAnnotation',
    messageId,
    annotation: {
      id: 'note',
      target: { source: { sessionId, messageId }, selectors: [{ type: 'text-quote', exact: 'Four tables' }] },
      meta: { followUp: { text: 'Which ones?' } },
    },
  });

  await page.reload();
  // The scene does not keep the open session over a reload, so it is chosen again from the list.
  // The search step must then be visible without opening anything.
  await page.getByRole('button', { name: 'Old tables' }).click();
  await page.getByRole('button', { name: /Search staging/ }).waitFor();
  await page.getByText('Which ones?').waitFor();
  await page.getByRole('textbox').fill('Go on');
  await page.keyboard.press('Enter');
  await page.getByText('Answer', { exact: true }).waitFor();
  const sent = server.agents.at(-1)?.calls.findLast(({ method }) => method === 'chat')?.args[0];
  // The note is appended to what was typed: a rule, a heading, then the quoted text with the
  // remark below it.
  expect(sent).toContain('Go on\n\n---\n\n**Follow-ups**\n\n> [#1] Four tables\n→ Which ones?');
  // The text sent last is stored beside the note's text. Both being equal marks it as sent, and
  // the list of follow-ups at the composer disappears.
  await expect
    .poll(async () => (await getAnswer())?.annotations?.[0]?.meta)
    .toMatchObject({
      followUp: { text: 'Which ones?', lastSentText: 'Which ones?' },
    });
  await expect.poll(() => page.getByRole('list', { name: 'Follow-up' }).count()).toBe(0);
});

test('what is searched for is marked, also where it changes its look', async () => {
  const { page } = window;
  // The marks are ranges in the browser's highlight registry and not elements, so they cannot be
  // found by a locator. No entry in the registry counts as 0.
  const countMarks = () => page.evaluate(() => CSS.highlights.get('search-passive')?.size ?? 0);
  // The first text runs across the start of the bold word, the second differs in case, and the
  // third stands only in the input of a tool, which is not marked.
  const marks: Record<string, number> = { 'are left': 1, FOUR: 2, staging: 0 };
  for (const [text, count] of Object.entries(marks)) {
    await page.getByRole('searchbox').fill(text);
    await expect.poll(countMarks, { message: text }).toBe(count);
  }
  // Leaves the tests that follow without a search.
  await page.getByRole('searchbox').fill('');
});

test('a message that cannot be drawn shows its text, and the others stay', async () => {
  const { page, server } = window;
  const [{ id = '' } = {}] = server.server.sessionManager.getSessions();
  const session = await server.server.sessionManager.getSession(id);
  // As another program may have written it.
  session?.messages.push(JSON.parse('{"id":"odd","role":"user","content":"Odd one","timestamp":1,"badges":[null]}'));
  await page.reload();
  // The message is read with the session after the reload. Its null badge makes the bubble fail,
  // and the boundary puts the plain text in its place.
  await page.getByRole('button', { name: 'Old tables' }).click();
  await page.getByText('Odd one').waitFor();
  await page.getByText('Four tables are left.').waitFor();
  // The failed drawing is reported as a page error, which the last test would otherwise find.
  window.errors.length = 0;
});

test('the user can go on writing after looking at what the header opens', async () => {
  const { page } = window;
  // The status button has the current status in its name, so only the beginning is matched.
  for (const name of ['Session info', /^Status:/]) {
    await page.getByRole('button', { name }).click();
    await page.keyboard.press('Escape');
    await page.locator('.composer-text:focus').waitFor();
  }
});

test('a conversation that has grown too long can be compacted where the error says so', async () => {
  const { page, server } = window;
  const actions = [{ key: 'c', label: 'Compact', command: '/compact' }];
  const error = { code: 'invalid_request', title: 'Too long', message: 'No room', actions, canRetry: false } as const;
  // Replaces the script, so the next message is answered with the error and its one action.
  server.script.turns = [[{ type: 'typed_error', error }, { type: 'complete' }]];
  await page.getByRole('textbox').last().fill('More');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Compact' }).click();
  // Looks at the latest chat call of the latest agent; it is polled because the click returns
  // before the message is sent.
  const findSent = () => server.agents.at(-1)?.calls.findLast(({ method }) => method === 'chat')?.args[0];
  await expect.poll(findSent).toBe('/compact');
  await page.locator('.composer-text:focus').waitFor();
  // The page reports what an agent fails with.
  expect(window.errors.splice(0)).toEqual([expect.stringContaining('No room')]);
});

test('a document that an answer leads to leads to others beside it', async () => {
  const { page, server } = window;
  const folder = server.workspace.rootPath;
  // There is no desktop whose buttons an overlay could hide.
  await page.evaluate('desktopAPI.setTrafficLightsVisible = async () => {}');
  // Only this document is written. The one it links to does not exist, so the failed read at the
  // end shows that the link was followed.
  writeFileSync(join(folder, 'old list.md'), 'Go on with [the new one](new.md)');
  // The path has a plain space, which standard Markdown does not accept in a link target; the text
  // must still become a link.
  const text = `See [the old list](${folder}/old list.md)`;
  server.script.turns = [[{ type: 'text_complete', text, isIntermediate: false, turnId }, { type: 'complete' }]];
  await page.getByRole('textbox').last().fill('Which list?');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'the old list' }).click();
  await page.getByRole('link', { name: 'the new one' }).click();
  await page.getByRole('dialog').getByText('Read Failed').waitFor();
  await page.keyboard.press('Escape');
});

test('a session that is deleted while it is open says so', async () => {
  const { page, server } = window;
  const [session] = server.server.sessionManager.getSessions();
  // Deleted through the server, so the open page learns of it only from the event.
  await server.client.invoke('sessions:delete', session?.id ?? '');
  await page.getByText('This session no longer exists').waitFor();
  // The search field of the scene has another role and is not counted.
  expect(await page.getByRole('textbox').count()).toBe(0);
  expect(window.errors).toEqual([]);
});
