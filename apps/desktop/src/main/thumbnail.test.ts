/*
 * Checks the answers of the thumbnail handler by calling it directly through a fake shell, with
 * real files in a temporary folder. The cases cover drawn images and their reuse, requests that
 * get an error status, and previews supplied by the system.
 */
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { encodeImage, getImageSize } from '@orvik/server-core/utils/image';
import { expect, test } from 'vitest';
import { serveThumbnails } from './thumbnail.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvik-thumbnail-'));
const RED = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * The platform is a parameter because the last test needs previews from the system, which it sets
 * up on a darwin shell.
 */
function serve(platform: NodeJS.Platform = 'linux') {
  const shell = new FakeShell(
    { userData: '', sessionData: '', cache: '', logs: '', crashDumps: '', documents: '' },
    platform,
  );
  serveThumbnails(shell);
  const get = async (path: string) => {
    // Encoding the whole path keeps its slashes, spaces and percent signs apart from the syntax of
    // the URL.
    const response = await shell.imageHandlers.get('thumbnail')?.(`thumbnail://file/${encodeURIComponent(path)}`);
    if (!response) throw new Error('Nothing serves thumbnails');
    return response;
  };
  return { shell, get };
}

function write(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

test('draws images small, and anew when they have changed', async () => {
  const { get } = serve();
  const wide = await encodeImage(Buffer.from(RED, 'base64'), { width: 300, height: 100 }, { isPhoto: true });
  // The name tries several things at once: letters outside ASCII, a space, a bare percent sign and
  // an extension in capitals.
  const path = write('Größe 100%.JPG', wide?.buffer ?? '');
  const first = await get(path);
  expect(first).toMatchObject({ status: 200, headers: { 'Content-Type': 'image/png' } });
  // A source of 300 by 100 still gives a square of 64 by 64.
  expect(await getImageSize(Buffer.from(first.body ?? []))).toEqual({ width: 64, height: 64 });
  // Compares identity, not content: the second answer must hand out the very same bytes object, so
  // the image was not drawn again.
  expect((await get(path)).body).toBe(first.body);
  // Only the modification time changes, to five seconds after the epoch; the content stays the
  // same, and yet the preview must be made anew.
  utimesSync(path, new Date(), new Date(5_000));
  expect((await get(path)).body).not.toBe(first.body);
});

test('answers what has no preview', async () => {
  const { get } = serve();
  mkdirSync(join(folder, 'folder.png'));
  // Empty and relative paths are bad requests (400). A missing file, a folder with an image's
  // name, a file without an extension, undecodable content and a type without a preview all count
  // as not found (404).
  const cases: [string, number][] = [
    ['', 400],
    ['pictures/a.png', 400],
    [join(folder, 'missing.png'), 404],
    [join(folder, 'folder.png'), 404],
    [write('notes.txt', 'text'), 404],
    [write('png', RED), 404],
    [write('broken.png', 'no image'), 404],
    [write('paper.pdf', '%PDF'), 404],
  ];
  // The path stays beside its status, so a failed comparison shows which case went wrong.
  const answers = await Promise.all(cases.map(async ([path]) => [path, (await get(path)).status]));
  expect(answers).toEqual(cases);
});

test("shows the system's own preview where there is one", async () => {
  const { shell, get } = serve('darwin');
  const path = write('plan.pdf', '%PDF');
  const preview = Buffer.from(RED, 'base64');
  // Here the PDF has a preview, and its bytes must be passed on untouched; on linux above, a PDF
  // got 404.
  shell.thumbnails.set(path, preview);
  expect((await get(path)).body).toBe(preview);
});
