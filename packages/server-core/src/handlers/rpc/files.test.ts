import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AttachmentToStore } from '@orvik/shared/protocol/areas/files';
import { CLIENT_OPEN_FILE_DIALOG } from '@orvik/shared/protocol/capabilities';
import { getSessionAttachmentsPath } from '@orvik/shared/sessions/paths';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
const folder = mkdtempSync(join(tmpdir(), 'orvik-files-'));
const SESSION = 'files-session';

beforeAll(async () => {
  host = await startHeadlessServer();
});
afterAll(() => host.dispose());

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#123456' } });

const attachmentOf = (content: Buffer, fields: Partial<AttachmentToStore> = {}): AttachmentToStore => ({
  type: 'image',
  name: 'a.png',
  mimeType: 'image/png',
  size: content.length,
  base64: content.toString('base64'),
  ...fields,
});

const store = (attachment: AttachmentToStore) => host.client.invoke('file:storeAttachment', SESSION, attachment);
const listStored = () => readdirSync(getSessionAttachmentsPath(host.workspace.rootPath, SESSION));

test('reads files in the form that a window needs, from allowed folders alone', async () => {
  const path = join(folder, 'Icon.PNG');
  writeFileSync(path, await picture(400, 100).png().toBuffer());
  const { client } = host;
  expect(await client.invoke('file:readBinary', path)).toEqual(new Uint8Array(readFileSync(path)));
  expect(await client.invoke('file:readDataUrl', path)).toMatch(/^data:image\/png;base64,/);
  for (const [edge, width] of [
    [undefined, 64],
    [8, 16],
    [1000, 256],
  ] as const) {
    const url = await client.invoke('file:readPreviewDataUrl', path, edge);
    const { data = '' } = /base64,(?<data>.*)/.exec(url)?.groups ?? {};
    expect(await sharp(Buffer.from(data, 'base64')).metadata()).toMatchObject({ format: 'png', width });
  }
  expect(await client.invoke('file:readAttachment', path)).toMatchObject({ type: 'image', thumbnailBase64: /./ });

  writeFileSync(join(folder, 'environment.txt'), 'open');
  expect(await client.invoke('file:read', join(folder, 'environment.txt'))).toBe('open');
  writeFileSync(join(folder, '.env.local'), 'KEY=1');
  symlinkSync('/etc/hostname', join(folder, 'link.txt'));
  for (const refused of [join(folder, '.env.local'), join(folder, 'link.txt'), '/etc/hostname']) {
    await expect(client.invoke('file:read', refused)).rejects.toThrow('Failed to read file: Access denied');
    expect(await client.invoke('file:readAttachment', refused)).toBeNull();
  }
  const pipe = join(folder, 'pipe');
  execFileSync('mkfifo', [pipe]);
  await expect(client.invoke('file:read', pipe)).rejects.toThrow('Failed to read file: Not a file');
});

test('the user picks files at the calling window', async () => {
  const client = host.connect({ clientCapabilities: [CLIENT_OPEN_FILE_DIALOG] });
  client.handleCapability(CLIENT_OPEN_FILE_DIALOG, () => ({ canceled: false, filePaths: ['/a', '/b'] }));
  expect(await client.invoke('file:openDialog')).toEqual(['/a', '/b']);
  client.destroy();
});

test('images are stored in a size and form that models take', async () => {
  const large = await store(attachmentOf(await picture(9000, 3000).png().toBuffer()));
  expect(await sharp(large.storedPath).metadata()).toMatchObject({ width: 8000, height: 2666, format: 'png' });
  expect(large).toMatchObject({ wasResized: true, mimeType: 'image/png' });
  expect(large.resizedBase64).toBe(readFileSync(large.storedPath).toString('base64'));
  expect(await sharp(large.thumbnailPath).metadata()).toMatchObject({ width: 200 });

  // Noise doesn't compress: as a PNG it stays too large.
  const noise = sharp({
    create: {
      width: 1600,
      height: 1500,
      channels: 3,
      background: '#000',
      noise: { type: 'gaussian', mean: 128, sigma: 60 },
    },
  });
  const recompressed = await store(attachmentOf(await noise.png().toBuffer()));
  expect(recompressed.mimeType).toBe('image/jpeg');
  expect(await sharp(recompressed.storedPath).metadata()).toMatchObject({ format: 'jpeg', width: 1568 });

  const line = await store(attachmentOf(await picture(4000, 1).png().toBuffer()));
  expect(await sharp(line.storedPath).metadata()).toMatchObject({ width: 1568, height: 1 });

  const small = attachmentOf(await picture(300, 200).png().toBuffer());
  expect(await store(small)).not.toHaveProperty('wasResized');
});

test('an attachment that fails leaves no file', async () => {
  const before = listStored().length;
  const text = Buffer.from('x'.repeat(500));
  const asText = { type: 'text' as const, name: 'notes.txt', mimeType: 'text/plain' };
  await expect(store(attachmentOf(text, { ...asText, size: 601 }))).rejects.toThrow(
    'Failed to store attachment: Attachment corrupted: size mismatch (expected 601, got 500)',
  );
  await expect(store(attachmentOf(text))).rejects.toThrow('Invalid or unsupported image file');
  await expect(store(attachmentOf(text, { type: 'office', name: 'a.docx' }))).rejects.toThrow(
    'Failed to convert "a.docx" to readable format',
  );
  await expect(store(attachmentOf(text, { size: 0 }))).rejects.toThrow('Cannot attach empty file');
  await expect(host.client.invoke('file:storeAttachment', '../x', attachmentOf(text))).rejects.toThrow(
    'Security Error',
  );
  expect(listStored()).toHaveLength(before);

  await store(attachmentOf(text, { ...asText, size: 600 }));
  const named = await store(attachmentOf(text, { ...asText, name: `../${'报'.repeat(120)}:1.txt` }));
  expect(named.storedPath).toMatch(/attachments\/[\w-]{36}_.?_报+\.txt$/);
  await store(attachmentOf(text, { ...asText, name: `1.${'报'.repeat(80)}` }));
  expect(listStored()).toHaveLength(before + 3);
});

test('searches names from the top down and lists folders', async () => {
  const base = mkdtempSync(join(tmpdir(), 'orvik-search-'));
  for (const path of ['src/deep/report', 'node_modules/report', '.git/report', 'Reports']) {
    mkdirSync(join(base, path), { recursive: true });
  }
  writeFileSync(join(base, 'src/a-report.md'), '');
  symlinkSync(join(base, 'src'), join(base, 'linked'));
  const { client } = host;
  const found = await client.invoke('fs:search', base, 'REPORT');
  expect(found.map(({ relativePath, type }) => [relativePath, type])).toEqual([
    ['src/deep/report', 'directory'],
    ['Reports', 'directory'],
    ['src/a-report.md', 'file'],
  ]);
  expect(await client.invoke('fs:search', join(base, 'missing'), '')).toEqual([]);

  const listing = await client.invoke('fs:listDirectory', base);
  expect(listing.entries.map(({ name, isSymlink }) => [name, isSymlink])).toEqual([
    ['.git', false],
    ['linked', true],
    ['node_modules', false],
    ['Reports', false],
    ['src', false],
  ]);
  expect(await client.invoke('fs:listDirectory', '/')).toMatchObject({
    parentPath: null,
    breadcrumbs: [{ name: '/', path: '/' }],
  });
  expect(await client.invoke('fs:listDirectory', '~')).toMatchObject({ currentPath: homedir() });
  await expect(client.invoke('fs:listDirectory', 'C:\\Users')).rejects.toThrow('Windows drive path');
});
