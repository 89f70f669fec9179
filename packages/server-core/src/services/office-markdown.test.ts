/*
 * Tests convertOfficeToMarkdown with files that are built in memory, down to single bytes for the
 * old formats. Each test writes its file to the temporary folder and has a real worker convert it.
 * The cases cover workbooks in two formats, a Word archive, the streams of old Word and PowerPoint
 * files, and a text that has to be rejected.
 */
import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CFB, utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { convertOfficeToMarkdown } from './office-markdown.ts';

const convert = (name: string, content: Uint8Array) => {
  // The process id keeps runs at the same time apart. The names have no extension, as the
  // converter goes by content.
  const path = join(tmpdir(), `${process.pid}-${name}`);
  writeFileSync(path, content);
  return convertOfficeToMarkdown(path);
};

test.each(['xlsx', 'biff8'] as const)('tables of a workbook (%s)', async (bookType) => {
  const workbook = utils.book_new();
  // Holds a pipe to escape, a date to format, an empty row to drop, and a line break in a row that
  // is one cell short.
  const rows = [['Name', 'Since'], ['A|B', new Date(Date.UTC(2026, 0, 2))], [], ['two\nlines']];
  utils.book_append_sheet(workbook, utils.aoa_to_sheet(rows, { UTC: true }), 'Staff');
  // A sheet without cells still gets its heading, but no table.
  utils.book_append_sheet(workbook, utils.aoa_to_sheet([]), 'Empty');
  expect(await convert('staff', write(workbook, { type: 'buffer', bookType }))).toBe(
    '## Staff\n\n| Name | Since |\n| --- | --- |\n| A\\|B | 2026-01-02 |\n| two<br>lines |  |\n\n## Empty',
  );
});

test('a Word document keeps its headings and tables', async () => {
  const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const body = `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Plan &amp; cost</w:t></w:r></w:p><w:tbl><w:tr>${cell('a')}${cell('b')}</w:tr><w:tr>${cell('1')}${cell('2')}</w:tr></w:tbl>`;
  const archive = CFB.utils.cfb_new();
  const types = 'http://schemas.openxmlformats.org/package/2006/content-types';
  const main = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${types}"><Override PartName="/word/document.xml" ContentType="${main}"/></Types>`,
    'word/document.xml': `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
  };
  for (const [name, xml] of Object.entries(parts)) CFB.utils.cfb_add(archive, name, Buffer.from(xml));
  // Written as a zip archive, the file starts with 'PK', and since no part is named like a
  // workbook it is converted as a document.
  const file = CFB.write(archive, { type: 'buffer', fileType: 'zip' });
  expect(await convert('plan', Buffer.from(file))).toBe('# Plan & cost\n\n| a | b |\n| --- | --- |\n| 1 | 2 |');
});

test('text of an old Word document', async () => {
  const text = Buffer.from('Übersicht\rZweiter Absatz\r', 'utf16le');
  // Counted in characters, not bytes: 50 bytes of UTF-16 make 25.
  const length = text.length / 2;
  const header = Buffer.alloc(1536);
  header.writeUInt16LE(0xa5ec, 0);
  header.writeUInt16LE(0x0200, 0x0a);
  header.writeUInt32LE(length, 0x4c);
  // One piece: from character 0 to the last, right behind the header.
  const pieces = Buffer.alloc(21);
  // The 21 bytes are a mark of one byte, a length of four and 16 bytes of content: two character
  // positions, 0 and 25, and a descriptor of eight bytes from offset 13. The 0 needs no writing,
  // because the buffer starts out zeroed.
  pieces.writeUInt8(2, 0);
  pieces.writeUInt32LE(16, 1);
  pieces.writeUInt32LE(length, 9);
  // The text follows the header in the stream, so the header's length, 1536, is where the piece
  // begins.
  pieces.writeUInt32LE(header.length, 15);
  header.writeUInt32LE(pieces.length, 0x01a6);
  const container = CFB.utils.cfb_new();
  CFB.utils.cfb_add(container, 'WordDocument', Buffer.concat([header, text, Buffer.alloc(4096)]));
  CFB.utils.cfb_add(container, '1Table', Buffer.concat([pieces, Buffer.alloc(4096)]));
  const file = Buffer.from(CFB.write(container, { type: 'buffer' }));
  expect(await convert('old-letter', file)).toBe('Übersicht\nZweiter Absatz');
});

test('texts of old slides', async () => {
  // Same layout as readTexts expects: version at byte 0, type at 2, length of the content at 4,
  // all little-endian.
  const record = (version: number, type: number, content: Buffer) => {
    const header = Buffer.alloc(8);
    header.writeUInt16LE(version, 0);
    header.writeUInt16LE(type, 2);
    header.writeUInt32LE(content.length, 4);
    return Buffer.concat([header, content]);
  };
  const texts = [
    record(0, 0x0fa0, Buffer.from('标题', 'utf16le')),
    record(0, 0x0fa8, Buffer.from('caf\xe9', 'latin1')),
  ];
  const container = CFB.utils.cfb_new();
  // Version 15 makes readTexts step inside. The record of type 7 holds no text and has to be
  // passed over by its length, 8 + 9 bytes, or the texts behind it would be missed.
  const slides = record(15, 1000, Buffer.concat([record(0, 7, Buffer.alloc(9)), ...texts]));
  CFB.utils.cfb_add(container, 'PowerPoint Document', slides);
  expect(await convert('slides', Buffer.from(CFB.write(container, { type: 'buffer' })))).toBe('标题\n\ncafé');
});

test('fails for what is no Office file', async () => {
  // Any error will do, wherever in the conversion it arises.
  await expect(convert('text', Buffer.from('plain text'))).rejects.toThrow();
});
