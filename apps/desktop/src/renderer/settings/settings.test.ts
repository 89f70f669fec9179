import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let endpoint: ModelEndpoint;
let window: TestWindow;
const rest = Promise.withResolvers<void>();
const turnId = 't';

beforeAll(async () => {
  endpoint = await startModelEndpoint();
  window = await openTestWindow({
    isFirstStart: true,
    language: 'zh-Hans',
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
  window.page.setDefaultTimeout(10_000);
});
afterAll(async () => {
  await window?.dispose();
  await endpoint?.close();
});

const button = (name: string | RegExp) => window.page.getByRole('button', { name, exact: true });
const field = (name: string) => window.page.getByRole('textbox', { name, exact: true });
const connections = () => window.server.client.invoke('LLM_Connection:list');

test('a new user connects a model and gets an answer, in Chinese', async () => {
  const { page, server } = window;
  await button('开始使用').click();
  await button(/^使用其他提供商/).click();
  await button(/^提供商/).click();
  await page.getByRole('option', { name: '自定义端点' }).click();

  await field('接口地址').fill('https://models.example.com');
  await button('连接').click();
  await page.getByText('Please enter a valid API key').waitFor();
  expect(await connections()).toEqual([]);

  // A server on this computer needs no key.
  await field('接口地址').fill(endpoint.url);
  await field('模型').fill('claude-opus-4-8');
  await button('连接').click();
  await page.getByRole('heading', { name: '一切就绪' }).waitFor();
  expect(await connections()).toMatchObject([{ slug: 'anthropic-api', baseUrl: endpoint.url, authType: 'none' }]);
  expect(endpoint.requests.length).toBeGreaterThan(0);

  await button('开始使用').click();
  await page.keyboard.press('Control+n');
  await page.getByRole('heading', { name: '今天要做点什么？' }).waitFor();
  await page.keyboard.type('还有多少货物？');
  await page.keyboard.press('Enter');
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
  const { lang, text } = await page.evaluate(() => ({
    lang: document.documentElement.lang,
    text: document.querySelector('.window')?.textContent ?? '',
  }));
  expect(lang).toBe('en');
  // The session's title and the name of the language itself stay.
  expect(text.replaceAll('库存', '').match(/[\u4e00-\u9fff]+/g)).toBeNull();
});
