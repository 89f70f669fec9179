/*
 * Sends binary data, base64 text, JSON with media and oversized text through the guard, and checks
 * both the files in the session folder and the notice that replaces the result. The detectors, the
 * token estimate and the naming helpers are also tested directly at their limits. Each test has
 * its own session folder and a frozen date, which makes file names predictable and forces name
 * collisions. The relevance filter is state of the whole module, so it is replaced after each
 * test.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  detectExtensionFromMagic,
  extractBase64Binary,
  formatBytes,
  looksLikeBinary,
  sanitizeFilename,
  saveBinaryResponse,
} from './binary-detection.ts';
import {
  estimateTokensDensityAware,
  guardLargeResult,
  handleLargeResponse,
  setLargeResultFilter,
  tokenLimitFor,
} from './large-response.ts';

/**
 * Eight signature bytes and 400 filler bytes make the 408 B that the notices report. The filler is
 * a control character, so the data also counts as binary.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(400, 7)]);

let sessionPath: string;

beforeEach(() => {
  sessionPath = mkdtempSync(join(tmpdir(), 'session-'));
  // Only the date is frozen; real timers keep running for asynchronous work.
  vi.useFakeTimers({ now: new Date('2026-03-05T14:07:09.123Z'), toFake: ['Date'] });
});

afterEach(() => {
  vi.useRealTimers();
  // The module has no way to remove a filter, so one that answers nothing takes its place and lets
  // the summary or preview follow.
  setLargeResultFilter(async () => undefined);
});

/**
 * No summarizer is passed, so oversized text sent this way is shown by its beginning.
 */
const guard = (result: string | Uint8Array, toolName = 'api_gallery') =>
  guardLargeResult(result, { sessionPath, toolName });

describe('binary data', () => {
  test('is saved under its own name each time, with a notice in its place', async () => {
    const notices = [await guard(PNG), await guard(PNG)];
    // In sorted order "-" comes before ".", so the first name belongs to the second save and to
    // the second notice.
    const names = ['api_gallery_2026-03-05T14-07-09-1.png', 'api_gallery_2026-03-05T14-07-09.png'];
    expect(readdirSync(join(sessionPath, 'downloads')).sort()).toEqual(names);
    expect(readFileSync(join(sessionPath, 'downloads', names[0] ?? ''))).toEqual(PNG);
    expect(notices[1]).toContain(`File: ${sessionPath}/downloads/${names[0]}\nSize: 408 B\nType: PNG\n`);
    expect(await guard(new Uint8Array([0, 1, 2]))).toContain('Type: BIN');
  });

  test('that cannot be saved gives a notice that says so', async () => {
    // A plain file with the folder's name keeps the folder from being created.
    writeFileSync(join(sessionPath, 'downloads'), 'in the way');
    expect(await guard(PNG)).toMatch(/^\[Binary content detected but save failed: Failed to create downloads/);
  });

  test('gives up after a hundred taken names', () => {
    for (let count = 0; count < 100; count++) saveBinaryResponse(sessionPath, 'report.pdf', PNG);
    // The 101st save finds a hundred names taken and returns an error value instead of throwing.
    expect(saveBinaryResponse(sessionPath, 'report.pdf', PNG)).toEqual({
      type: 'file_download_error',
      error: 'Failed to save file after 100 attempts - too many collisions',
    });
  });

  // One control byte in ten is exactly the share still allowed; two in eleven is above it. The
  // sample is 8192 bytes, so a zero byte at index 8191 is seen and one at 8192 is not. Each
  // Chinese character takes three bytes, so the sample ends inside one, which must not make the
  // text binary.
  test.each([
    ['one control byte in ten', `${'\u0001'}${'a'.repeat(9)}`, false],
    ['more than that', `${'\u0001'.repeat(2)}${'a'.repeat(9)}`, true],
    ['line breaks and tabs', '\r\n\t'.repeat(9), false],
    ['Chinese', '一千行普通的中文。'.repeat(1000), false],
    ['a late zero byte', `${'a'.repeat(8191)}\0`, true],
    ['a zero byte behind the sample', `${'a'.repeat(8192)}\0`, false],
  ])('is told from text: %s', (_name, text, expected) => {
    expect(looksLikeBinary(Buffer.from(text))).toBe(expected);
  });

  // RIFF is shared by several formats, and the four letters after the size field tell them apart.
  // An empty answer means unknown, which the guard turns into ".bin".
  test.each([
    ['RIFF\0\0\0\0WEBPVP8 ', '.webp'],
    ['RIFF\0\0\0\0AVI LIST', '.avi'],
    ['RIFF\0\0\0\0WAVEfmt ', '.wav'],
    ['%PDF-1.7', '.pdf'],
    ['%PDF', ''],
  ])('%j has the extension "%s"', (start, extension) => {
    expect(detectExtensionFromMagic(Buffer.from(start, 'latin1'))).toBe(extension);
  });
});

describe('base64 text', () => {
  // The 544 base64 characters get a line break after every 76, plus white space at both ends.
  const wrapped = ` ${PNG.toString('base64').replace(/.{76}/g, '$&\r\n')}\n`;

  // An empty extension means that binary data was found but its format is unknown; undefined means
  // that the text is left alone. The hash and the gene use only base64 characters and are long,
  // yet must not be decoded.
  test.each([
    ['a data URL', `data:image/gif;base64,${Buffer.from('GIF89a..').toString('base64')}`, '.gif'],
    ['wrapped lines', wrapped, '.png'],
    ['data without a known format', randomBytes(999).toString('base64'), ''],
    ['a data URL of text', `data:text/plain;base64,${PNG.toString('base64')}`, undefined],
    ['encoded text', Buffer.from('plain words '.repeat(40)).toString('base64'), undefined],
    ['a long hash', randomBytes(256).toString('hex'), undefined],
    ['a gene', 'GATTACAC'.repeat(80), undefined],
    ['a payload inside other text', `see ${wrapped}`, undefined],
    ['a short payload', randomBytes(96).toString('base64'), undefined],
  ])('%s gives the extension %s', (_name, text, extension) => {
    expect(extractBase64Binary(text)?.ext).toBe(extension);
  });

  test('is decoded and saved as a whole result', async () => {
    expect(await guard(wrapped)).toContain('[Base64-encoded binary detected and saved]');
    expect(readFileSync(join(sessionPath, 'downloads/api_gallery_2026-03-05T14-07-09.png'))).toEqual(PNG);
  });
});

describe('media in JSON', () => {
  test('become files once, and the JSON is kept as received and with references', async () => {
    // The same picture stands in two places and the JSON is sent twice, so four sightings must end
    // in one asset file.
    const json = JSON.stringify({
      image: { data: PNG.toString('base64'), mimeType: 'image/png' },
      list: [1, PNG.toString('base64')],
    });
    const notice = await guard(json, 'mcp__gallery__get');
    await guard(json, 'mcp__gallery__get');

    const [asset, ...others] = readdirSync(join(sessionPath, 'downloads/assets'));
    expect(others).toEqual([]);
    expect(asset).toMatch(/^mcp_gallery_get_[0-9a-f]{16}\.png$/);
    expect(readFileSync(join(sessionPath, 'downloads/assets', asset ?? ''))).toEqual(PNG);

    const folder = join(sessionPath, 'long_responses');
    const stem = '2026-03-05T14-07-09-123_mcp_gallery_get';
    // Each of the two calls keeps its own original and linked copy, even within the same
    // millisecond.
    expect(readdirSync(folder)).toHaveLength(4);
    expect(readFileSync(join(folder, `${stem}_original.json`), 'utf8')).toBe(json);
    const linked = JSON.parse(readFileSync(join(folder, `${stem}_linked.json`), 'utf8'));
    expect(linked.image.data.assetRef).toMatchObject({ jsonPath: '$.image.data', mimeType: 'image/png', size: 408 });
    // A bare list entry has no neighbouring type, so the type is null and the extension comes from
    // the bytes.
    expect(linked.list[1].assetRef).toMatchObject({ jsonPath: '$.list[1]', mimeType: null, ext: '.png' });
    expect(notice).toContain(`1. ${sessionPath}/downloads/assets/${asset} (408 B, image/png, from $.image.data)`);
  });

  test('JSON without media passes, however deep it is nested', async () => {
    expect(await guard('{"a":[1,2]}')).toBeUndefined();
    // Nesting this deep can exhaust the stack during extraction, which the guard catches. The
    // 40,062 characters are estimated at 10,016 tokens, below the limit of 12,000, so the result
    // passes.
    const depth = 20_000;
    expect(await guard(`${'['.repeat(depth)}"${'a'.repeat(60)}"${']'.repeat(depth)}`)).toBeUndefined();
  });
});

describe('large text', () => {
  // The emoji takes positions 1999 and 2000, so a preview cut at 2,000 characters would split it.
  // The whole text has 62,001 characters, or 15,501 tokens, which is over the limit.
  const text = `${'x '.repeat(999)}x😀${'y '.repeat(30_000)}`;
  // Longer than both cuts of the goal: 200 characters in the heading and 500 in the prompt.
  const context = { toolName: 'search', intent: 'i'.repeat(800) };

  // Base64 pricing needs 20,000 characters, of which at least 70% lie in long runs. In the last
  // two cases the text has 30,000 characters: 20,999 dense ones give 30,000 / 4, and 21,000 give
  // 30,000 / 1.5.
  test.each([
    ['a '.repeat(24_000), 12_000],
    [`${'a '.repeat(24_000)}bcde`, 12_001],
    ['A'.repeat(19_999), 5_000],
    ['A'.repeat(20_000), 13_334],
    [`${'A'.repeat(20_999)}${' a'.repeat(4_500)} `, 7_500],
    [`${'A'.repeat(21_000)}${' a'.repeat(4_500)}`, 20_000],
  ])('case %# counts %i tokens', (value, tokens) => {
    expect(estimateTokensDensityAware(value)).toBe(tokens);
  });

  test('the limit is a tenth of the context window, within bounds', () => {
    // A tenth of 200,000 is capped at 12,000, and a tenth of 8,192 is raised to 2,000. A missing
    // or zero window gets the cap.
    expect([undefined, 0, 200_000, 64_000, 8_192].map(tokenLimitFor)).toEqual([12_000, 12_000, 12_000, 6_400, 2_000]);
  });

  test('is saved and shown by its beginning, without half a character', async () => {
    const notices = [await guard(text), await guard(text)];
    // Without an endpoint path the label is empty, so the name ends in an underscore; the second
    // save adds "-1" before the extension.
    expect(readdirSync(join(sessionPath, 'long_responses')).sort()).toEqual([
      '2026-03-05T14-07-09-123_api_gallery_-1.txt',
      '2026-03-05T14-07-09-123_api_gallery_.txt',
    ]);
    expect(notices[0]?.endsWith('x x...')).toBe(true);
    expect(notices[1]).toContain('inputFiles: ["long_responses/2026-03-05T14-07-09-123_api_gallery_-1.txt"]');
    expect(await guard('short')).toBeUndefined();
  });

  test('is shown by its relevant parts, else by a summary, else by its beginning', async () => {
    const prompts: string[] = [];
    const handle = async (summary: string) => {
      const summarize = async (prompt: string) => {
        prompts.push(prompt);
        return summary;
      };
      return handleLargeResponse({ text, sessionPath, context, summarize });
    };
    // The budget is twice the token limit, counted in characters: 2 × 12,000.
    setLargeResultFilter(async ({ budgetChars }) => ({ text: `budget ${budgetChars}`, kept: 3, total: 12 }));
    expect((await handle('unused'))?.message).toMatch(
      /3 of 12 parts kept as relevant to "i{200}"\]\n[\s\S]*\n\nbudget 24000$/,
    );
    // A failing filter counts as no answer, so the summary is tried next.
    setLargeResultFilter(async () => {
      throw new Error('no model');
    });
    expect(await handle('In short')).toMatchObject({
      wasSummarized: true,
      message: expect.stringMatching(/In short$/),
    });
    expect(await handle('')).toMatchObject({ wasSummarized: false, message: expect.stringContaining('Preview:') });
    expect(prompts[0]).toContain(`The AI assistant's goal: "${'i'.repeat(500)}"\n`);
    // The first call never reached the summarizer, because the filter had answered.
    expect(prompts).toHaveLength(2);
  });

  test('is shown by its beginning when it cannot be saved', async () => {
    // Saving fails on this file, so the message has no path to point to and holds only the heading
    // and the preview.
    writeFileSync(join(sessionPath, 'long_responses'), 'in the way');
    const result = await handleLargeResponse({ text, sessionPath, context });
    expect(result).toMatchObject({
      filePath: '',
      message: expect.stringMatching(/^\[Response too large [\s\S]*x x\.\.\.$/),
    });
  });
});

test('sizes and names are put for people and for file systems', () => {
  expect([0, 1023, 1536, 524_288_000].map(formatBytes)).toEqual(['0 B', '1023 B', '1.5 KB', '500.0 MB']);
  // Outer spaces go, other unfit characters become underscores, and a double underscore shrinks to
  // one.
  expect(['  my file?.png ', 'mcp__gallery__get'].map(sanitizeFilename)).toEqual(['my_file_.png', 'mcp_gallery_get']);
});
