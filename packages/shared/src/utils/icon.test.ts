/*
 * Runs the icon helpers against real files in a new temporary folder for each test, and downloads
 * from a small HTTP server on the local machine. The first tests cover icon values and the files
 * that picture them; the command-line tests at the end go from a shell line through program names
 * to an icon. The steps in the download and thumbnail tests build on files that earlier steps left
 * in the folder, so their order matters.
 */
import { mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { beforeEach, describe, expect, test } from 'vitest';
import { extractCommandNames, loadToolIcons, resolveToolIcon } from './cli-icon-resolver.ts';
import { downloadIcon, findIconFile, validateIconValue } from './icon.ts';
import { isEmoji } from './icon-constants.ts';
import { encodeIconToDataUrl, encodeIconToDataUrlAsync } from './icon-encoder.ts';
import { getBundledAssetsDir } from './paths.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'icons-'));
});

test('single emoji are told from other text', () => {
  const emoji = ['🚀', '❤️', '👨‍👩‍👧', '1️'];
  // The flag and the hand with a skin tone are refused, and a plain digit counts only when a
  // variation selector follows it, as in the list above.
  const others = ['🇩🇪', '👍🏽', 'A', '1', '', '🚀🚀'];
  expect([emoji.every(isEmoji), others.filter(isEmoji)]).toEqual([true, []]);
});

test.each([
  [' https://example.com/a.png ', 'https://example.com/a.png'],
  ['🚀', '🚀'],
  ['<svg/>', undefined],
  ['./icon.png', undefined],
  ['icon.png', undefined],
  [5, undefined],
])('the icon value %j is kept as %j', (value, expected) => {
  expect(validateIconValue(value)).toBe(expected);
});

/**
 * Pulled on demand by the stream. With 100,000 bytes a time, the 53rd buffer takes the total to
 * 5,300,000, past the limit of 5,242,880.
 */
function* endlessPicture(): Generator<Buffer> {
  for (;;) yield Buffer.alloc(100_000);
}

test('a download is named by its type, else by its address', async () => {
  const server = createServer((request, response) => {
    // Only this address sends a type, so the others are named by their path. The part after the
    // semicolon must be dropped before the type is looked up.
    if (request.url === '/typed') response.setHeader('Content-Type', 'image/png; charset=binary');
    response.statusCode = request.url === '/missing' ? 404 : 200;
    if (request.url === '/endless.gif') Readable.from(endlessPicture()).pipe(response);
    else response.end('picture');
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const download = async (path: string) => {
    const file = await downloadIcon(folder, `http://127.0.0.1:${port}${path}`);
    return file && basename(file);
  };
  try {
    expect(await download('/typed')).toBe('icon.png');
    expect(await download('/photo.JPEG')).toBe('icon.jpg');
    expect(await download('/missing')).toBeNull();
    expect(await download('/endless.gif')).toBeNull();
    // Neither failed download left a file, and PNG is chosen although icon.jpg is there too. After
    // the next download SVG goes before PNG.
    expect(findIconFile(folder)).toBe(join(folder, 'icon.png'));
    expect(await download('/plain')).toBe('icon.svg');
    expect(findIconFile(folder)).toBe(join(folder, 'icon.svg'));
  } finally {
    server.close();
  }
});

test('large pictures are shown as a thumbnail that follows the icon', async () => {
  const icon = join(folder, 'logo.png');
  writeFileSync(icon, Buffer.alloc(60 * 1024, 1));
  expect(encodeIconToDataUrl(icon)).toBeUndefined();
  expect(await encodeIconToDataUrlAsync(icon, async () => undefined)).toBeUndefined();

  let renderings = 0;
  // The number in the bytes tells which rendering an answer came from.
  const resize = async () => Buffer.from(`thumb${++renderings}`);
  const encode = async () => (await encodeIconToDataUrlAsync(icon, resize))?.split(',')[1];
  const first = await encode();
  expect(readFileSync(join(folder, 'logo.thumb.png'), 'base64')).toBe(first);
  // A second rendering would give "thumb2" here, so this answer came from the saved thumbnail.
  expect(await encode()).toBe(first);
  // The icon is dated a minute ahead, in seconds, so that it is newer than its thumbnail however
  // fast the test runs.
  utimesSync(icon, Date.now() / 1000 + 60, Date.now() / 1000 + 60);
  expect(Buffer.from((await encode()) ?? '', 'base64').toString()).toBe('thumb2');
});

describe('command lines', () => {
  test.each([
    ["git add . && git commit -m 'a && b' | cat; ls", ['git', 'git', 'cat', 'ls']],
    ['FOO=1 sudo -E /usr/local/bin/make test', ['make']],
    ['timeout 10 curl x', ['curl']],
    ["bash -lc 'docker ps'", ['docker']],
    ['bash script.sh', ['bash']],
    ['env FOO=1 git status', ['FOO=1']],
    ['echo "a \\" | b" || npm test', ['echo', 'npm']],
    ['  ', []],
    ['A=1', []],
  ])('%s runs %j', (line, names) => {
    expect(extractCommandNames(line)).toEqual(names);
  });

  test('get the icon of the first program that has one', () => {
    writeFileSync(join(folder, 'node.svg'), '<svg/>');
    // "gone" names a file that is not in the folder, "broken" has no icon or display name, and
    // "late" shares its command with an earlier entry. So the search must go on to the second
    // program and stop at the first usable tool.
    const tools = [
      { id: 'gone', displayName: 'Gone', icon: 'gone.svg', commands: ['gone'] },
      { id: 'broken', commands: ['node'] },
      { id: 'node', displayName: 'Node.js', icon: 'node.svg', commands: ['node'] },
      { id: 'late', displayName: 'Late', icon: 'node.svg', commands: ['node'] },
    ];
    writeFileSync(join(folder, 'tool-icons.json'), JSON.stringify({ version: 1, tools }));
    expect(resolveToolIcon('gone && node x', folder)).toEqual({
      id: 'node',
      displayName: 'Node.js',
      iconDataUrl: 'data:image/svg+xml;base64,PHN2Zy8+',
    });
    expect(resolveToolIcon('node', join(folder, 'missing'))).toBeUndefined();
  });

  test('find every icon that ships, and no command twice', () => {
    const shipped = getBundledAssetsDir('tool-icons') ?? '';
    const tools = loadToolIcons(shipped);
    expect(tools.filter(({ icon }) => !encodeIconToDataUrl(join(shipped, icon)))).toEqual([]);
    const commands = tools.flatMap((tool) => tool.commands);
    // Without a lower bound, an empty list would pass the other two checks.
    expect(commands.length).toBeGreaterThan(56);
    expect(new Set(commands).size).toBe(commands.length);
  });
});
