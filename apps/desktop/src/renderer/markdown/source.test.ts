/*
 * Pins down how Markdown source is prepared and how its links are read, mostly as tables of an
 * input and the result expected for it. In the tables for links and for marks, an undefined result
 * falls back to the source through a default parameter, so such a row demands that the text comes
 * back unchanged. In the table of clicks, undefined stays as it is and means that the link names
 * no file. Nothing is shared between the tests, so rows can be added or moved freely.
 */
import { expect, test } from 'vitest';
import { autoLinkMarkdown } from './autolink.ts';
import { getFileExtension, getFilePreviewType } from './file-types.ts';
import { readLinkTarget, transformUrl } from './links.ts';
import { normalizeSource } from './normalize-source.ts';
import { splitMarkdown } from './split-blocks.ts';

test.each([
  // Paths
  ['See C:\\My Docs\\a (1).md now', 'See [C:\\\\My Docs\\\\a (1).md](C:/My%20Docs/a%20%281%29.md) now'],
  ['\\\\server\\share\\x.md', '[\\\\\\\\server\\\\share\\\\x.md](file://server/share/x.md)'],
  ['/a/__init__.py:12.', '[/a/\\_\\_init\\_\\_.py](/a/__init__.py):12.'],
  ['请看/home/我/报告.md。', '请看[/home/我/报告.md](/home/%E6%88%91/%E6%8A%A5%E5%91%8A.md)。'],
  ['./脚本/run.sh docs/文件/a.md', undefined],
  ['/help and/or README.md main.rs /a/b.md.bak', undefined],
  // Addresses
  ['见https://x.cn/a，好', '见[https://x.cn/a](https://x.cn/a)，好'],
  ['**http://a.b/c** *http://a.b*', '**[http://a.b/c](http://a.b/c)** *[http://a.b](http://a.b)*'],
  ['example.com, done.It', '[example.com](http://example.com), done.It'],
  // What stands in code, links and tags
  ['`https://a.b` and ``/a/`b.md``', undefined],
  ['```\nhttps://a.b\n~~~\n/a/b.md\n```', undefined],
  ['[x](https://a.b) [/a/b.md][1]\n\n[1]: https://a.b', undefined],
  ['<a href="https://a.b">https://a.b</a>', undefined],
])('links in %j', (source, linked = source) => {
  // The row with './脚本/run.sh' has no second value, so `linked` is the source itself and a single
  // added link would fail it.
  expect(autoLinkMarkdown(source)).toBe(linked);
});

// The percent sign in '/a/100%.md' begins no valid escape and has to survive decoding, while '#L3'
// and ':12' are dropped from the path.
test.each([
  ['C:/My%20Docs/a%20%281%29.md', 'C:/My Docs/a (1).md'],
  ['file://server/share/x.md', '//server/share/x.md'],
  ['file:///C:/a.md', 'C:/a.md'],
  ['/a/100%.md#L3', '/a/100%.md'],
  ['C:%5CMy%20Docs%5Ca.md', 'C:\\My Docs\\a.md'],
  ['src/run.ts:12', 'src/run.ts'],
  ['javascript:alert(1)//a.md', undefined],
  ['#part', undefined],
])('a click on %s opens the file %s', (href, path) => {
  expect(readLinkTarget(href)).toEqual(path && { type: 'file', path });
});

test('pictures come from the web and this computer, not from shares of others', () => {
  const sources = [
    'https://a.b/c.png',
    '/a b/c%23.png',
    'C:\\x.png',
    '//evil/c.png',
    'file://evil/c.png',
    '/%5Cevil/c.png',
    '/a/..//evil/c.png',
    'javascript:x',
  ];
  const loaded = sources.map((source) => transformUrl(source, 'src')).map((url) => url && new URL(url).href);
  expect(loaded).toEqual([
    'https://a.b/c.png',
    'file:///a%20b/c%23.png',
    'file:///C:/x.png',
    undefined,
    undefined,
    undefined,
    'file:///evil/c.png',
    undefined,
  ]);
});

// Closing marks between punctuation and a letter, as in '**重要：**请看', do not end bold text in
// CommonMark, so tags are expected there; '**优点**：' closes behind a letter and stays.
test.each([
  ['from $5 to $10, US$3', undefined],
  ['for $x^2$ and \\(a\\)', 'for $$x^2$$ and $$a$$'],
  ['  \\[a\\]\n$$b$$', '  $$\n  a\n  $$\n$$\nb\n$$'],
  ['**重要：**请看 **`a`。**是', '<strong>重要：</strong>请看 <strong>`a`。</strong>是'],
  ['**优点**：快。**缺点 *x* y**：慢，**类型：**b', '**优点**：快。**缺点 *x* y**：慢，<strong>类型：</strong>b'],
  ['访问**http://a.b**，**http://a.b**后', '访问<strong>http://a.b</strong>，<strong>http://a.b</strong>后'],
  ['**bold** and **so.** `$x$ **a：**b`', undefined],
  ['[a](/my docs/a (1).md:5) ![](b c.png)', '[a](</my docs/a (1).md:5>) ![](<b c.png>)'],
  ['[a](b.md "My title") [a](</a b.md>) [x](so (a b) and) a.md)', undefined],
])('marks in %j', (source, normalized = source) => {
  expect(normalizeSource(source)).toBe(normalized);
});

test('a long text of begun links holds up no window', () => {
  // This makes 200,000 characters, enough for a search that starts over at each bracket to exceed
  // the limit below.
  const source = ']('.repeat(100_000);
  const start = performance.now();
  expect(normalizeSource(source)).toBe(source);
  expect(performance.now() - start).toBeLessThan(3000);
});

test.each([
  ['a\nb\n\nc\n\n\n', ['a\nb', 'c']],
  ['text\n```js\na\n\nb\n```\nmore\n\n````\n```\n', ['text', '```js\na\n\nb\n```', 'more', '````\n```\n']],
  [
    'Do:\n1. a\n\n   ```\n   x\n\n   y\n   ```\n\n2. b\n\nend',
    ['Do:\n1. a\n\n   ```\n   x\n\n   y\n   ```\n\n2. b', 'end'],
  ],
  ['$$\na\n\nb\n$$\n\nc', ['$$\na\n\nb\n$$', 'c']],
  ['<details>\n\na\n\n</details>\n\nb', ['<details>\n\na\n\n</details>', 'b']],
  ['<!--\na\n\nb -->\n\nc', ['<!--\na\n\nb -->', 'c']],
  ['a\n\n    b\n\n    c\n\nd', ['a\n\n    b\n\n    c', 'd']],
])('blocks of %j', (text, blocks) => {
  const found = splitMarkdown(text);
  expect(found.map(({ content }) => content)).toEqual(blocks);
  // Each start must point at its own content: in 'a\nb\n\nc' the blocks begin at 0 and 5.
  expect(found.every(({ content, start }) => text.startsWith(content, start))).toBe(true);
});

// Only a dot inside the file's name counts, and not one that begins it, so 'notes.d/readme' and
// '.env' have no extension.
test.each([
  ['report.tar.GZ', 'gz', null],
  ['.env', '', null],
  ['notes.d/readme', '', null],
  ['/a/b.Md', 'md', 'markdown'],
  ['a.ts', 'ts', 'code'],
])('%s is of type %s', (path, extension, type) => {
  expect(getFileExtension(path)).toBe(extension);
  expect(getFilePreviewType(path)).toEqual({ type, canPreview: type !== null });
});
