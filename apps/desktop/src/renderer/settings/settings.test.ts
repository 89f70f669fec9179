/*
 * Walks through setup, language, connections, a workspace's model and themes in one window, with a
 * scripted server and a local model endpoint. The tests share that window and depend on their
 * order: each goes on from the page, the language and the connections that the one before left
 * behind. The first runs in Chinese; the second switches to English, and the later ones look for
 * English names.
 */
import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let endpoint: ModelEndpoint;
let window: TestWindow;
/**
 * Holds back the end of the scripted answer: the turn stops at it after the first piece of text,
 * until the test has seen that piece and resolves it.
 */
const rest = Promise.withResolvers<void>();
const turnId = 't';
/** What the desktop was told. */
const languages: unknown[] = [];

// The window starts as for a new user, so the first test begins at the welcome page. The one
// scripted turn serves the one question that is asked.
beforeAll(async () => {
  endpoint = await startModelEndpoint();
  window = await openTestWindow({
    isFirstStart: true,
    language: 'zh-Hans',
    host: { 'i18n:changeLanguage': async (language) => void languages.push(language) },
    server: {
      script: {
        miniAnswers: ['库存'],
        turns: [
          [
            { type: 'text_delta', text: '仓库里还有三百件货物。', turnId },
            { wait: rest.promise },
            { type: 'text_complete', text: '仓库里还有三百件货物。足够了。', isIntermediate: false, turnId },
            { type: 'complete' },
          ],
        ],
      },
    },
  });
});
afterAll(async () => {
  // If beforeAll fails halfway, one or both of these are still undefined.
  await window?.dispose();
  await endpoint?.close();
});

/**
 * exact applies to names given as strings; a regular expression is matched as it is, which is why
 * some below carry their own ^ and $.
 */
const button = (name: string | RegExp) => window.page.getByRole('button', { name, exact: true });
const field = (name: string) => window.page.getByRole('textbox', { name, exact: true });
const connections = () => window.server.client.invoke('LLM_Connection:list');

test('a new user connects a model and gets an answer, in Chinese', async () => {
  const { page, server } = window;
  // A second window waits at the welcome page while the first goes through setup, to show later
  // that it notices the result.
  const other = await window.openPage({ language: 'zh-Hans' });
  await other.getByRole('button', { name: '开始使用' }).waitFor();
  await button('开始使用').click();
  await button(/^使用其他提供商/).click();
  await button(/^提供商/).click();
  await page.getByRole('option', { name: '自定义端点' }).click();

  await field('接口地址').fill('https://models.example.com');
  await button('连接').click();
  await page.getByText('Please enter a valid API key').waitFor();
  // The refused attempt must leave nothing behind, or the list further down would hold more than
  // one connection.
  expect(await connections()).toEqual([]);

  // Who is told to correct something can type on.
  await field('接口地址').fill('http://127.0.0.1:9');
  // Enter is pressed with the focus in the address field, and the focus must still be there once
  // the failure shows.
  await page.keyboard.press('Enter');
  await page.getByText(/^Cannot connect to API server/).waitFor();
  expect(await field('接口地址').evaluate((input) => input === document.activeElement)).toBe(true);

  // A server on this computer needs no key.
  await field('接口地址').fill(endpoint.url);
  await field('模型').fill('claude-opus-4-8');
  await button('连接').click();
  await page.getByRole('heading', { name: '一切就绪' }).waitFor();
  // No key was entered, so the connection is stored with the authType 'none'.
  expect(await connections()).toMatchObject([{ slug: 'anthropic-api', baseUrl: endpoint.url, authType: 'none' }]);
  // Shows that the endpoint was really contacted, not just written down.
  expect(endpoint.requests.length).toBeGreaterThan(0);
  // The user goes to another window, which asks no more.
  await other.evaluate(() => dispatchEvent(new Event('focus')));
  await other.getByText('还没有会话').waitFor();
  await other.close();

  await button('开始使用').click();
  await page.keyboard.press('Control+n');
  await page.getByRole('heading', { name: '今天要做点什么？' }).waitFor();
  await page.keyboard.type('还有多少货物？');
  await page.keyboard.press('Enter');
  // exact keeps this from matching the final text, which begins with the same words. Only when the
  // unfinished answer has been seen may the rest follow.
  await page.getByText('仓库里还有三百件货物。', { exact: true }).waitFor();
  rest.resolve();
  await page.getByText('仓库里还有三百件货物。足够了。').waitFor();
  expect(server.agents).toHaveLength(1);
});

test('another language changes every text at once', async () => {
  const { page } = window;
  await button('设置').click();
  await button('外观').click();
  await page.getByRole('combobox', { name: '语言' }).click();
  await page.getByRole('option', { name: 'English' }).click();
  await page.getByRole('heading', { name: 'Appearance' }).waitFor();
  // Language and text are read in one call, so both come from the same moment.
  const { lang, text } = await page.evaluate(() => ({
    lang: document.documentElement.lang,
    text: document.querySelector('.window')?.textContent ?? '',
  }));
  expect(lang).toBe('en');
  // One entry: the desktop hears of the change, but not of the language the window started with.
  expect(languages).toEqual(['en']);
  // The session's title and the name of the language itself stay.
  expect(text.replaceAll('库存', '').match(/[\u4e00-\u9fff]+/g)).toBeNull();
});

test('a second connection stands beside the first, and becomes the default', async () => {
  const { page } = window;
  await button('AI').click();
  await button('+ Add Connection').click();
  await button(/^Anthropic API Key/).click();
  await button('Continue').click();
  await button(/^Provider/).click();
  await page.getByRole('option', { name: 'Custom endpoint' }).click();
  await field('Base URL').fill(endpoint.url);
  await field('API key').fill('sk-test');
  await field('Models').fill('claude-opus-4-8, claude-sonnet-5');
  await button('Connect').click();
  await button('Get Started').click();

  // The second connection is recognised by the " 2" at the end of its name.
  await button(/^More: .* 2$/).click();
  await page.getByRole('menuitem', { name: 'Set as default' }).click();
  // Waits until the page shows the new default, so that the model picked next goes to the second
  // connection and not to the first.
  await page.getByRole('combobox', { name: 'Connection' }).filter({ hasText: / 2$/ }).waitFor();
  await page.getByRole('combobox', { name: 'Model' }).click();
  await page.getByRole('option', { name: /Sonnet/ }).click();
  // Asks the server rather than the page for what is stored. The choice takes a moment to arrive
  // there, hence the poll.
  const stored = async () => {
    const list = await window.server.client.invoke('LLM_Connection:listWithStatus');
    return list.map(({ slug, isDefault, defaultModel }) => [slug, isDefault, defaultModel]);
  };
  // The first connection keeps its model: picking Sonnet changes the default connection alone.
  await expect.poll(stored).toEqual([
    ['anthropic-api', false, 'claude-opus-4-8'],
    ['anthropic-api-2', true, 'claude-sonnet-5'],
  ]);

  // A model may be set that the connection doesn't list.
  const [, second] = await connections();
  if (!second) throw new Error('The second connection is gone');
  // Saved directly at the server, not through the page, which has to learn of the change and show
  // it without being reloaded.
  await window.server.client.invoke('LLM_Connection:save', { ...second, defaultModel: 'claude-haiku-4-5' });
  await page.getByRole('combobox', { name: 'Model' }).filter({ hasText: /Haiku/ }).waitFor();
});

test('a workspace has a model of its own until it inherits again', async () => {
  const { page, server } = window;
  // Undefined stands for a workspace without a model of its own.
  const model = async () => (await server.client.invoke('workspaceSettings:get', server.workspace.id))?.model;
  const choose = async (option: string | RegExp) => {
    // The application's own box is called Model too and comes earlier on the page; last() takes
    // the one of the workspace.
    await page.getByRole('combobox', { name: 'Model' }).last().click();
    await page.getByRole('option', { name: option }).click();
  };
  await button(/^Test ?Using defaults$/).click();
  await choose(/Opus/);
  await expect.poll(model).toBe('claude-opus-4-8');
  await choose('Inherit from app settings');
  await expect.poll(model).toBeUndefined();
});

test('a theme colours the window when it is chosen', async () => {
  const { page } = window;
  // Reads the computed variable, so it tells what the page really uses and not what was stored.
  const accent = () => page.evaluate(() => getComputedStyle(document.documentElement).getPropertyValue('--accent'));
  await button('Appearance').click();
  const before = await accent();
  await button('Nord').click();
  await expect.poll(accent).not.toBe(before);
  // Nord's own grey, not that of the window before any theme applies.
  const desk = await page.evaluate(() => getComputedStyle(document.documentElement).backgroundColor);
  expect(desk).not.toBe('rgb(242, 243, 244)');
  expect(await window.server.client.invoke('theme:getColorTheme')).toBe('nord');
  // The window is the same for all the tests, so this check at the very end covers more than the
  // theme.
  expect(window.errors).toEqual([]);
});
