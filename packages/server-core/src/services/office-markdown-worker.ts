/*
 * Converts one Office file to Markdown in a worker thread: workerData is the path, and the only
 * message posted is the text. The content decides on the converter, not the file's extension.
 * Workbooks become a table for each sheet, Word archives keep their structure, and old Word files
 * and slides give plain text. An error ends the worker without a message, and
 * convertOfficeToMarkdown rejects with it.
 */
import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { CFB, read, utils, type WorkSheet } from '@e965/xlsx';
import { OfficeConverter } from 'officeparser';
import WordExtractor from 'word-extractor';

/** Records of the old PowerPoint format that hold text, in two bytes a character or in one. */
const TEXT_RECORDS: ReadonlyMap<number, BufferEncoding> = new Map([
  [0x0fa0, 'utf16le'],
  [0x0fa8, 'latin1'],
]);

parentPort?.postMessage(await toMarkdown(readFileSync(workerData)));

async function toMarkdown(file: Buffer): Promise<string> {
  const isArchive = file.subarray(0, 2).toString('latin1') === 'PK';
  // An archive lists the names of its parts in clear.
  if (isArchive) return file.includes('xl/workbook.') ? convertWorkbook(file) : convertDocument(file);

  // The older formats are streams in one container.
  const container = CFB.read(file, { type: 'buffer' });
  const hasStream = (name: string) => CFB.find(container, name) !== null;
  // Checked before the other streams, so that a protected file gets a message that says why it
  // can't be read.
  if (hasStream('EncryptedPackage')) throw new Error('The file is protected by a password');
  if (hasStream('Workbook') || hasStream('Book')) return convertWorkbook(file);
  if (hasStream('WordDocument')) return (await new WordExtractor().extract(file)).getBody().trim();
  const slides = CFB.find(container, 'PowerPoint Document');
  if (!slides) throw new Error('The file is no Office document');
  return readTexts(Buffer.from(slides.content)).join('\n\n');
}

async function convertDocument(file: Buffer): Promise<string> {
  const { value } = await OfficeConverter.convert(file, 'md', {
    generatorConfig: {
      generateIds: false,
      ignoreInternalLinks: true,
      includeImages: false,
      mdConfig: { dialect: 'github' },
    },
  });
  // Removes the block of properties at the very start only; a later '---' in the text stays.
  const withoutProperties = value.replace(/^---\n.*?\n---\n/s, '');
  return withoutProperties.replace(/\n{3,}/g, '\n\n').trim();
}

function convertWorkbook(file: Buffer): string {
  const { SheetNames, Sheets } = read(file, { type: 'buffer', cellDates: true, dateNF: 'yyyy-mm-dd' });
  const sections = SheetNames.map((name) => `## ${name}\n\n${toTable(Sheets[name])}`.trim());
  return sections.join('\n\n');
}

function toTable(sheet: WorkSheet | undefined): string {
  if (!sheet) return '';
  const rows = utils.sheet_to_json<string[]>(sheet, { header: 1, raw: false, defval: '', blankrows: false });
  // The table ends at the last column with text in some row: ['a', '', ''] counts as 1, a row
  // without text as 0. The leading 0 covers a sheet without rows.
  const width = Math.max(0, ...rows.map((row) => row.findLastIndex((cell) => cell !== '') + 1));
  if (width === 0) return '';
  const toLine = (row: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, column) => escapeCell(row[column] ?? '')).join(' | ')} |`;
  const [header = [], ...others] = rows;
  return [toLine(header), `|${' --- |'.repeat(width)}`, ...others.map(toLine)].join('\n');
}

function escapeCell(text: string): string {
  // A bare pipe would end the cell and a line break the row.
  return text.replace(/\|/g, '\\|').replace(/\r?\n/g, '<br>').trim();
}

/** Each record has a header of eight bytes: version (15 for a container of records), type and length. */
function readTexts(records: Buffer): string[] {
  const texts: string[] = [];
  // Every round moves on by at least the header, so the loop ends even for records of length 0.
  // Fewer than eight bytes left over are ignored, and a length beyond the end stops the loop.
  for (let at = 0; at + 8 <= records.length; ) {
    const isContainer = (records.readUInt16LE(at) & 0xf) === 0xf;
    const encoding = TEXT_RECORDS.get(records.readUInt16LE(at + 2));
    const length = records.readUInt32LE(at + 4);
    at += 8;
    const text =
      encoding &&
      records
        .toString(encoding, at, at + length)
        .replaceAll('\r', '\n')
        .trim();
    if (text) texts.push(text);
    // What is inside a container follows its header.
    if (!isContainer) at += length;
  }
  return texts;
}
