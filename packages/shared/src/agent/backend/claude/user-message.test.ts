/*
 * Checks which blocks a user message is made of and which tip a failed Read gets. The host comes
 * from the test state, with its context parts replaced by two fixed texts, so each built message
 * starts with the same two blocks. The cases of the first table run through the whole builder
 * rather than its helpers, and therefore cover the order of blocks too.
 */
import { expect, test } from 'vitest';
import type { FileAttachment } from '../../../utils/files.ts';
import type { ToolResultEvent } from '../events.ts';
import { createTestState } from './test-host.ts';
import { buildSDKUserMessage, withConversionTip } from './user-message.ts';

const { host } = createTestState({});
host.promptBuilder.buildContextParts = async () => ['<date>', '<state>'];

/**
 * Defaults describe a tiny text file without content or stored path; each case adds just what it
 * is about.
 */
function file(name: string, more: Partial<FileAttachment>): FileAttachment {
  return { type: 'text', path: `/a/${name}`, name, mimeType: '', size: 1, ...more };
}

const image = { type: 'image', base64: 'AAAA', storedPath: '/s/a' } as const;
const pdf = { type: 'pdf', base64: 'AAAA', storedPath: '/s/a' } as const;
const note = (name: string) => `[Attached file: ${name}]\n[Stored at: /s/a]`;
/**
 * Sizes are given in decimal megabytes: 12,000,000 bytes read as 12.0 MB.
 */
const large = `[b.pdf is too large to attach inline (12.0 MB). Read it from the stored path above with the Read tool, using the pages parameter for page ranges.]`;

test.each<[attachment: FileAttachment, blocks: unknown[]]>([
  [file('a.png', { ...image, mimeType: 'image/png' }), [note('a.png'), { media_type: 'image/png' }]],
  [file('a.bmp', { ...image, mimeType: 'image/bmp' }), [note('a.bmp')]],
  [file('a.pdf', { ...pdf, size: 3_000_000 }), [note('a.pdf'), { media_type: 'application/pdf' }]],
  [file('b.pdf', { ...pdf, size: 12_000_000 }), [note('b.pdf'), large]],
  [file('c.pdf', { ...pdf, size: 12_000_000, storedPath: undefined }), [{ media_type: 'application/pdf' }]],
  [
    file('d.docx', { type: 'office', storedPath: '/s/a', markdownPath: '/s/a.md' }),
    [`${note('d.docx')}\n[Markdown version: /s/a.md]`],
  ],
])('$name goes into the message as far as the model takes it', async (attachment, expected) => {
  const { message } = await buildSDKUserMessage(host, 'Look', [attachment]);
  // Media blocks shrink to their source and text blocks to their text, so one flat list can
  // describe both.
  const blocks = [message.content].flat().map((block) => {
    if (typeof block === 'string') return block;
    return 'source' in block ? block.source : 'text' in block && block.text;
  });
  // Matching is partial, so a source needs only its media type here, but the list's length and
  // order must fit exactly.
  expect(blocks).toMatchObject(['<date>', '<state>', ...expected, 'Look']);
});

test('blanks are no message of their own', async () => {
  // The two blocks are the context parts; the blank text adds none.
  expect((await buildSDKUserMessage(host, ' ')).message.content).toHaveLength(2);
});

test.each([
  ['/w/a.pdf', 'Tip: Use `markitdown "/w/a.pdf"` or `pdf-tool extract "/w/a.pdf"` to convert this file'],
  ['/w/report.DOCX', 'Tip: Use `markitdown "/w/report.DOCX"` to convert this file'],
  ['/w/notes.txt', undefined],
])('a failed read of %s gets the tip that fits', (path, tip) => {
  const event: ToolResultEvent = {
    type: 'tool_result',
    toolUseId: 't',
    toolName: 'Read',
    result: 'Unreadable',
    isError: true,
    input: { file_path: path },
  };
  // The table leaves out the tip's common ending, which is added here.
  expect(withConversionTip(event).result).toBe(tip ? `Unreadable\n\n${tip} to readable text.` : 'Unreadable');
});
