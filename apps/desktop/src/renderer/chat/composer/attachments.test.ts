/*
 * Checks the pure helpers behind the composer's attachments and the detection of commands in
 * pasted console text. Plain objects stand in for files, so neither a window nor a server is
 * needed.
 */
import { expect, test } from 'vitest';
import { checkAttachmentSizes, classifyFile, formatSize, namePastedFiles } from './attachments.ts';
import { detectConsoleCommand } from './console-command.ts';

// A type that begins with "image/" or is PDF decides alone; with an empty type the ending does, in
// either case of letters.
test.each([
  ['a.svg', 'image/svg+xml', 'image'],
  ['a', 'application/pdf', 'pdf'],
  ['notes.MD', '', 'text'],
  ['a.odt', 'application/vnd.oasis.opendocument.text', 'unknown'],
  ['a.xlsx', '', 'office'],
  ['a.bin', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'office'],
  ['a.zip', 'application/zip', 'unknown'],
])('%s of type "%s" is %s', (name, mimeType, type) => {
  expect(classifyFile(name, mimeType)).toBe(type);
});

test('pasted pictures are numbered on from those that are there', () => {
  const picture = { name: 'image.png', type: 'image/png' };
  const drawing = { name: '', type: 'image/svg+xml' };
  expect(namePastedFiles([picture, picture], [])).toEqual(['pasted-image-1.png', 'pasted-image-2.png']);
  // The highest number there is 4, so the drawing gets 5. The named file uses up no number, and
  // "svg+xml" is cut at the plus.
  expect(namePastedFiles([{ name: 'a.txt', type: '' }, drawing], [{ name: 'pasted-image-4.png' }])).toEqual([
    'a.txt',
    'pasted-image-5.svg',
  ]);
});

test('sizes are checked for each file and for all, images as small as they will be', () => {
  const file = (size: number, type = '') => ({ name: 'f', size, type });
  expect(checkAttachmentSizes([file(1), file(80_000_000)])).toMatchObject({ kind: 'file', size: 80_000_000 });
  expect(checkAttachmentSizes([file(40_000_000), file(40_000_000)])).toMatchObject({ kind: 'total', size: 80_000_000 });
  // The image counts as 5 MB at most, so the total is 45 MB and stays under the limit of 70 MB.
  expect(checkAttachmentSizes([file(40_000_000), file(40_000_000, 'image/png')])).toBeUndefined();
  expect([999, 1500, 2_500_000].map(formatSize)).toEqual(['999 B', '2 KB', '2.5 MB']);
});

// Only lines after a prompt are taken, and output is dropped. A backslash at the end carries the
// command on to the next line.
test.each([
  ['$ npm test\nall passed\n$ npm run build', 'npm test\nnpm run build'],
  ['me@host:~/a$ tar \\\n  -xf a.tar\nx a', 'tar \\\n  -xf a.tar'],
  ['npm test', undefined],
  ['$5 for lunch', undefined],
])('the command in %j', (text, command) => {
  expect(detectConsoleCommand(text)?.command).toBe(command);
});
