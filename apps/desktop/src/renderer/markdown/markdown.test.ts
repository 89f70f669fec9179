/*
 * Renders answers in one test window and checks what a reader sees there and what a click does.
 * The tests share the page: show sends an event that the scene turns into its new state, and
 * locators then wait for the result. The first test sends nothing and needs the scene's built-in
 * answer, so it has to run before those that call show.
 */
import { join } from 'node:path';
import { openTestWindow, type TestWindow } from '@orvik/testkit/window';
import { afterAll, beforeAll, expect, test } from 'vitest';

let window: TestWindow;
let page: TestWindow['page'];

beforeAll(async () => {
  window = await openTestWindow({ scene: join(import.meta.dirname, 'markdown.scene.tsx') });
  page = window.page;
});
afterAll(() => window?.dispose());

async function show(content: string, isStreaming = false): Promise<void> {
  // JSON is also a valid JavaScript literal, so quotes, line breaks and backslashes in the content
  // survive being put into the evaluated source.
  const detail = JSON.stringify({ content, isStreaming });
  await page.evaluate(`dispatchEvent(new CustomEvent('show-markdown', { detail: ${detail} }))`);
}

/**
 * A function, because page is assigned only in beforeAll.
 */
const article = () => page.locator('article');

test('an answer shows its code, changes, data, formulas and diagram', async () => {
  // Colours come only once the highlighter has loaded, so a coloured span stands for finished
  // highlighting.
  await article().locator('.code-block span[style*="color"]', { hasText: 'await' }).first().waitFor();
  await article().locator('diffs-container').getByText('insertItems').waitFor();
  await article().getByText('"stock.csv"').waitFor();
  await article().locator('.katex-display').waitFor();
  await article().locator('svg').getByText('Insert batch').waitFor();
});

test('nothing in an answer runs, loads a page or covers the window', async () => {
  // Leaves its name on the top window, also from inside a frame, so a failing check tells which
  // piece of the answer ran.
  const run = (name: string) => `(window.desktopAPI ?? parent.desktopAPI) && (top.ran = '${name}')`;
  const address = page.url();
  await show(`before

<script>${run('script')}</script>

<iframe srcdoc="<script>${run('srcdoc')}</script>"></iframe>

<img src="x" onerror="${run('onerror')}"> <svg onload="${run('svg')}"><animate onbegin="${run('animate')}" attributeName=x dur=1s></svg>

<math><mtext></table></mtext><style><img src=x onerror="${run('mutation')}"></style></math>

<details open ontoggle="${run('toggle')}"><summary>more</summary></details>

<object data="data:text/html,<script>${run('object')}</script>"></object><embed src="javascript:${run('embed')}">

<meta http-equiv="refresh" content="0;url=https://127.0.0.1/"><base href="https://127.0.0.1/"><link rel="stylesheet" href="https://127.0.0.1/x.css">

<form action="https://127.0.0.1/"><button autofocus onfocus="${run('focus')}">send</button></form>

<div class="scrim" style="position:fixed;inset:0">cover</div> <p popover id="root">over</p>

<a href="javascript:${run('href')}">harmless</a> [harmless too](javascript:${run('markdown')}) [data](data:text/html,x)

$\\href{javascript:${run('formula')}}{formula}$

\`\`\`mermaid
flowchart LR
  A["<img src=x onerror=${run('diagram')}>"] --> B
  click B href "javascript:${run('diagram link')}"
  click A call alert()
\`\`\`

after`);
  // The last paragraph stands for the whole answer. The diagram is drawn asynchronously and has to
  // be there before its links are clicked.
  await article().getByText('after', { exact: true }).waitFor();
  await article().locator('.diagram svg').waitFor();
  // Events sent directly also reach links that are hidden or covered.
  for (const link of await article().locator('a').all()) await link.dispatchEvent('click');
  // That nothing happens cannot be waited for, so late handlers and page loads get a fixed time to
  // show up.
  await page.waitForTimeout(300);
  expect(await page.evaluate('window.ran')).toBeUndefined();
  expect(page.url()).toBe(address);
  const rest =
    'script, iframe, object, embed, form, meta, base, link, button[autofocus], .scrim, [popover], #root, [onerror]';
  expect(await article().locator(rest).count()).toBe(0);
  expect(await article().locator(':is(p, div, details, a, img)[style*=fixed]').count()).toBe(0);
});

test('a click hands over the file or the address, and the page stays', async () => {
  await show('Read C:\\My Docs\\a (1).md, `https://code.example` or https://a.example/b_c and [](/a/b.md)');
  const opened = page.locator('output');
  await page.getByRole('link', { name: 'C:\\My Docs\\a (1).md' }).click();
  await expect.poll(() => opened.textContent()).toBe('file C:/My Docs/a (1).md');
  await page.getByRole('link', { name: 'https://a.example/b_c' }).click();
  await expect.poll(() => opened.textContent()).toBe('url https://a.example/b_c');
  expect(await page.getByRole('link', { name: 'code.example' }).count()).toBe(0);
});

test('tags that HTML does not know, or that a sentence only names, stay readable', async () => {
  await show('A Promise<String> in the <head>, by a <script> tag. <Note a="1">**Important**</Note>');
  await expect
    .poll(() => article().textContent())
    .toBe('A Promise<String> in the <head>, by a <script> tag. <Note a="1">Important</Note>');
});

test('Hebrew and Arabic run from right to left, the code among them does not', async () => {
  await show('**ראשון** `f()` *אחרון*.\n\n- פריט\n\n  ```\n  f();\n  ```\n\nEnglish');
  const [first, last] = [article().locator('strong'), article().locator('em')];
  await first.waitFor();
  // In a line that runs from right to left the earlier word has the larger x. A missing second box
  // counts as Infinity, which fails the check.
  expect((await first.boundingBox())?.x).toBeGreaterThan((await last.boundingBox())?.x ?? Infinity);
  const directions = await page.evaluate(
    `['ul', 'ul .rich-block'].map((each) => getComputedStyle(document.querySelector('article ' + each)).direction)`,
  );
  expect(directions).toEqual(['rtl', 'ltr']);
});

test('while an answer grows, only its last block changes', async () => {
  const start = 'same\n\nsame\n\n```ts\nconst a = 1;\n```\n\n';
  await show(`${start}la`, true);
  // Highlighting must be done before the observer starts, or its late spans would count as
  // changes.
  await article().locator('.code-block span[style*="color"]').first().waitFor();
  await page.evaluate(`
    changed = new Set();
    new MutationObserver((all) => all.forEach(({ target }) => changed.add(target.textContent)))
      .observe(document.querySelector('article'), { subtree: true, childList: true, characterData: true });
  `);
  await show(`${start}last`, true);
  // Without this wait both updates could land together, and "last" might not be recorded.
  await article().getByText('last').waitFor();
  await show(`${start}last words`, true);
  await article().getByText('last words').waitFor();
  // Each changed node adds its text, so a redrawn paragraph or code block would put "same" or its
  // code into the list.
  expect(await page.evaluate('[...changed]')).toEqual(['last', 'last words']);
  expect(await article().getByText('same').count()).toBe(2);
});

test('a list that begins makes no heading of the line above it', async () => {
  // A dash under a line makes it a heading in Markdown, but in a growing answer it may be the
  // first mark of a list. Only the finished text settles it.
  await show('Three steps:\n-', true);
  await article().getByText('Three steps:').waitFor();
  expect(await article().getByRole('heading').count()).toBe(0);
  await show('Three steps:\n-');
  await article().getByRole('heading', { name: 'Three steps:' }).waitFor();
});

test('what cannot be drawn shows its source', async () => {
  await show('```mermaid\nflowchart LR\n  [[[\n```\n\n```json\n{no}\n```\n\n```datatable\n{}\n```\n\n$\\frac{1$');
  for (const source of ['[[[', '{no}', '{}', '\\frac{1']) await article().getByText(source).first().waitFor();
  // Twenty thousand nested quotes: the text inside them must still appear.
  await show(`${'>'.repeat(20_000)} deep`);
  await article().getByText('deep').waitFor();
});
